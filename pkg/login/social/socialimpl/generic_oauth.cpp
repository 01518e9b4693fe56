// Any OAuth 2.0 or OpenID Connect server, described by its endpoints and by paths into its answers.

#include "base/mail/address.h"
#include "base/text/numbers.h"
#include "base/text/utf8.h"
#include "pkg/login/social/socialimpl/base.h"
#include "pkg/login/social/socialimpl/id_token.h"

namespace lumeris::social {
namespace {

/// The width of the column user_auth.auth_id.
constexpr size_t MaxSubjectLength = 190;

/// The ID token or the answer of api_url.
struct Source : UserInfoJson {
  // Last choice for the login: ExtractLogin gets here after the login field, the configured path
  // and the username field.
  std::string PreferredUsername;
  // The whole document as text. The configured paths and "sub" are searched in it, since they may
  // name members that the record has no field for.
  std::string RawJSON;
  // "token" or "API", for the log.
  std::string Origin;
};
DESCRIBE(Source, EMBEDDED(UserInfoJson), FIELD(PreferredUsername, .json = "preferred_username"),
         FIELD(RawJSON, .json = "-"), FIELD(Origin, .json = "-"));

// The second shape in which ReadEmails accepts the addresses: an object with the list under
// "values" instead of the bare list.
struct EmailEnvelope {
  std::vector<EmailEntry> Values;
};
DESCRIBE(EmailEnvelope, FIELD(Values, .json = "values"));

struct Team {
  int64_t Id = 0;
};
DESCRIBE(Team, FIELD(Id, .json = "id"));

// RawJSON and Origin are marked "-" in the description, so decoding leaves them empty and they are
// set by hand afterwards.
Result<Source> ReadSource(std::string_view document, std::string_view origin) {
  Source source = TRY(json::Unmarshal<Source>(document));
  source.RawJSON = document;
  source.Origin = origin;
  return source;
}

/// Reads "sub" apart from the record, where a value of another type would spoil the rest and a "SUB" would count too.
std::string ExtractID(const Source& source) {
  // A failed search counts like a missing "sub": both give "", and FillGaps can still take the ID
  // from the next source.
  const std::string subject = SearchJSONForStringAttr("sub", source.RawJSON).Or("");
  // Characters are counted, not bytes. A subject of 190 passes, one of 191 becomes "". It is
  // dropped rather than cut, because two long subjects with the same beginning would become one
  // ID.
  return text::RuneCount(subject) <= MaxSubjectLength ? subject : "";
}

// Tries the bare list first, then the envelope. When neither fits, the caller sees the error of
// the second attempt.
Result<std::vector<EmailEntry>> ReadEmails(std::string_view document) {
  if (auto entries = json::Unmarshal<std::vector<EmailEntry>>(document)) {
    return entries;
  }
  return TRY(json::Unmarshal<EmailEnvelope>(document)).Values;
}

// Builds one user out of two sources, the claims of the ID token and the answer of api_url. Either
// may be missing. What both leave open is filled by further steps in UserInfo, which also holds
// the checks that can refuse the login.
class SocialGenericOAuth final : public SocialBase {
 public:
  explicit SocialGenericOAuth(const Setup& setup)
      : SocialBase(setup, OAuthType::Generic),
        allowedOrganizations(setup.Settings.List("allowed_organizations")),
        loginAttributePath(setup.Settings.Text("login_attribute_path")),
        nameAttributePath(setup.Settings.Text("name_attribute_path")),
        idTokenAttributeName(setup.Settings.Text("id_token_attribute_name")),
        teamIds(setup.Settings.CommaList("team_ids")) {}

  // The order matters: the sources fill the user, then the role is settled and checked, then
  // e-mail and login get their fallbacks, and the memberships come last. An error at one step
  // spares the requests of the later ones.
  Result<BasicUserInfo> UserInfo(const Context& ctx, const http::Client& client,
                                 const oauth2::Token& token) const override {
    logger.Debug("Getting user info");
    BasicUserInfo user;
    // Having no claims is no error here. The login goes on with the answer of the API alone, just
    // as it goes on with the claims alone when the API fails.
    const std::optional<Source> claims = ExtractFromToken(token);
    const Result<Source> answer = ExtractFromAPI(ctx, client);
    // The token goes first and so wins, because FillGaps leaves filled fields alone. If the token
    // has the e-mail "a@x" and the API has "b@x" and a name, the user gets "a@x" and that name.
    if (claims) {
      FillGaps(user, *claims);
    }
    if (answer) {
      FillGaps(user, *answer);
    }
    // Reached when neither document yielded a role by itself. This has to wait until both were
    // tried, or a role worked out from no groups would hide one that the API states.
    if (user.Role.Empty()) {
      TakeRole(user, RoleWithoutGroups(claims.has_value() || answer.Ok(), answer.Status()));
    }
    TRY(CheckRole(user.Role));
    // Costs another request, so it is made when both sources had no address. A failed request ends
    // the login, whereas a list without a usable entry gives "" and lets it go on.
    if (user.Email.empty()) {
      user.Email = TRY(FetchPrivateEmail(ctx, client));
      logger.Debug("Setting email from fetched private email", "email", user.Email);
    }
    // Must follow the e-mail step, since the address fetched there may be the one that serves as
    // login.
    if (user.Login.empty()) {
      logger.Debug("Defaulting to using email for user info login", "email", user.Email);
      user.Login = user.Email;
    }
    // Unlike the other connectors' refusals, these two are not shown to the user.
    if (!IsTeamMember(ctx, client)) {
      return errors::New(std::string(MissingTeamMembership.Message));
    }
    if (!IsOrganizationMember(ctx, client)) {
      return errors::New(std::string(MissingOrganizationMembership.Message));
    }
    logger.Debug("User info result", "result", user);
    return user;
  }

 private:
  // Nothing is returned for a token without the member, for one that is not in the expected form
  // and for a payload that cannot be decoded. The caller treats these cases alike, and the log
  // tells them apart.
  std::optional<Source> ExtractFromToken(const oauth2::Token& token) const {
    logger.Debug("Extracting user info from OAuth token");
    std::string_view member = "id_token";
    // The custom name replaces "id_token" and is not tried in addition to it.
    if (!idTokenAttributeName.empty()) {
      member = idTokenAttributeName;
      logger.Debug("Using custom id_token attribute name", "attribute_name", member);
    }
    const std::optional<std::string_view> idToken = token.Extra[member].AsString();
    if (!idToken) {
      logger.Debug("No id_token found");
      return std::nullopt;
    }
    const std::optional<std::string> payload = ReadIDTokenPayload(*idToken, logger);
    if (!payload) {
      return std::nullopt;
    }
    const Result<Source> source = ReadSource(*payload, "token");
    if (source) {
      logger.Debug("Received id_token", "raw_json", *payload, "data", *source);
    } else {
      logger.Error("Error decoding id_token JSON", "raw_json", *payload, "error", source.Err());
    }
    // The error was logged above, so it is dropped here and becomes "no claims".
    return source.OrNothing();
  }

  // Unlike ExtractFromToken this hands its error back, because RoleWithoutGroups must tell an
  // outage from other failures.
  Result<Source> ExtractFromAPI(const Context& ctx, const http::Client& client) const {
    logger.Debug("Getting user info from API");
    const Result<Page> answer = HttpGet(ctx, client, info.ApiUrl);
    if (!answer) {
      logger.Debug("Error getting user info from API", "url", info.ApiUrl, "error", answer.Err());
      return answer.Err();
    }
    Result<Source> source = ReadSource(answer->Body, "API");
    if (source) {
      logger.Debug("Received user info response from API", "raw_json", answer->Body, "data", *source);
    } else {
      logger.Error("Error decoding user info response", "raw_json", answer->Body, "error", source.Err());
    }
    return source;
  }

  // Called once per source, in order of precedence. A field is written when it is still empty, so
  // a call can add to what an earlier one found but not replace it.
  void FillGaps(BasicUserInfo& user, const Source& source) const {
    logger.Debug("Processing external user info", "source", source.Origin, "data", source);
    if (user.Id.empty()) {
      user.Id = ExtractID(source);
    }
    if (user.Name.empty()) {
      user.Name = ExtractUserName(source);
    }
    if (user.Login.empty()) {
      user.Login = ExtractLogin(source);
    }
    if (user.Email.empty()) {
      user.Email = ExtractEmail(source);
      if (!user.Email.empty()) {
        logger.Debug("Set user info email from extracted email", "email", user.Email);
      }
    }
    // The role and the admin flag are taken together in TakeRole, so they come from the same
    // source.
    if (user.Role.Empty()) {
      TakeRole(user, FindRole(source.RawJSON));
    }
    // The lists of two sources are not joined. With ["a"] in the token and ["b"] in the API's
    // answer, the user has the group "a" alone.
    if (user.Groups.empty()) {
      user.Groups = ExtractGroups(source);
    }
  }

  /// The role of a user without groups. Absent when no source could be read, or an outage of the API may hide groups.
  std::optional<ExtractedRole> RoleWithoutGroups(bool isKnown, const Result<>& answered) const {
    // An outage matters when there is an api_url to ask. Without one the request cannot have
    // hidden any groups, and the claims are enough to decide. When the token was read but the API
    // was down, the role stays empty and CheckRole has to judge that.
    if (!answered && answered.Err().As<Outage>() != nullptr && !info.ApiUrl.empty()) {
      WarnOfUnknownGroups(answered.Err());
      return std::nullopt;
    }
    // `isKnown` is true when at least one document was read. Otherwise nothing is known about the
    // user, and no role is derived from an empty list of groups.
    return isKnown ? std::optional(RoleOfGroups({})) : std::nullopt;
  }

  // An absent result and an empty role leave both fields as they are, so the admin flag is not set
  // without a role.
  void TakeRole(BasicUserInfo& user, const std::optional<ExtractedRole>& extracted) const {
    if (extracted && !extracted->Role.Empty()) {
      logger.Debug("Setting user info role from extracted role");
      user.Role = extracted->Role;
      user.IsZephrinAdmin = AdminFlag(extracted);
    }
  }

  /// "" when no path is set, and after a failure, which is logged with `complaint`.
  std::string Search(const Source& source, std::string_view path,
                     std::string_view complaint = "Failed to search JSON for attribute") const {
    // An unset path is the normal case and must not be logged as a failed search.
    if (path.empty()) {
      return "";
    }
    const Result<std::string> found = SearchJSONForStringAttr(path, source.RawJSON);
    if (!found) {
      logger.Error(complaint, "error", found.Err());
    }
    return found.Or("");
  }

  // The configured path comes first, then the name field, then the display name. The result may be
  // "", which leaves the field open for the next source.
  std::string ExtractUserName(const Source& source) const {
    if (std::string name = Search(source, nameAttributePath); !name.empty()) {
      logger.Debug("Setting user info name from nameAttributePath", "nameAttributePath", nameAttributePath);
      return name;
    }
    if (!source.Name.empty()) {
      logger.Debug("Setting user info name from name field");
      return source.Name;
    }
    logger.Debug(source.DisplayName.empty() ? "Unable to find user info name"
                                            : "Setting user info name from display name field");
    return source.DisplayName;
  }

  // Here the plain field beats the configured path, the other way round than in ExtractUserName.
  // With Login "ann" the path is not even searched. Username and PreferredUsername follow when
  // both give nothing.
  std::string ExtractLogin(const Source& source) const {
    std::string login = source.Login;
    if (login.empty() && !loginAttributePath.empty()) {
      logger.Debug("Searching for login among JSON", "loginAttributePath", loginAttributePath);
      login = Search(source, loginAttributePath, "Failed to search JSON for login attribute");
    }
    if (!login.empty()) {
      logger.Debug("Setting user info login from login field", "login", login);
      return login;
    }
    if (!source.Username.empty()) {
      logger.Debug("Setting user info login from username field", "username", source.Username);
      return source.Username;
    }
    return source.PreferredUsername;
  }

  // Tries the e-mail field, the configured path, the named attribute and the UPN, in this order,
  // and stops at the first that is not empty.
  std::string ExtractEmail(const Source& source) const {
    if (!source.Email.empty()) {
      return source.Email;
    }
    if (std::string email = Search(source, info.EmailAttributePath); !email.empty()) {
      return email;
    }
    // An attribute holds a list, of which the first value counts. A missing attribute, an empty
    // list and an empty first value all lead on to the UPN.
    const auto listed = source.Attributes.find(info.EmailAttributeName);
    if (listed != source.Attributes.end() && !listed->second.empty() && !listed->second.front().empty()) {
      return listed->second.front();
    }
    if (source.Upn.empty()) {
      return "";
    }
    // A UPN looks like an address but need not be one, so it is parsed. A failure gives the empty
    // mailbox and thereby "".
    const Result<mail::Mailbox> mailbox = mail::ParseAddress(source.Upn);
    if (!mailbox) {
      logger.Debug("Failed to parse e-mail address", "error", mailbox.Err());
    }
    return mailbox.Or({}).Address;
  }

  // No path, a failed search and an empty list all come back as no groups. The failure is logged
  // as a warning and does not stop the login.
  Texts ExtractGroups(const Source& source) const {
    if (info.GroupsAttributePath.empty()) {
      return {};
    }
    const Result<Texts> groups = SearchJSONForStringArrayAttr(info.GroupsAttributePath, source.RawJSON);
    if (!groups) {
      logger.Warn("Failed to extract groups", "err", groups.Err());
    } else if (!groups->empty()) {
      logger.Debug("Setting user info groups from extracted groups");
    }
    return groups.Or({});
  }

  /// The body of an answer. A failure is logged with `complaint`.
  Result<std::string> Get(const Context& ctx, const http::Client& client, std::string_view url,
                          std::string_view complaint) const {
    Result<Page> answer = HttpGet(ctx, client, url);
    if (!answer) {
      logger.Error(complaint, "url", url, "error", answer.Err());
      return answer.Err();
    }
    return std::move(answer->Body);
  }

  // Both a failed request and an unreadable list are errors, which UserInfo passes on. An
  // unreadable list is logged here, a failed request already in Get.
  Result<std::string> FetchPrivateEmail(const Context& ctx, const http::Client& client) const {
    const std::string body = TRY_OR(Get(ctx, client, info.ApiUrl + "/emails", "Error getting email address"),
                                    errors::Format("Error getting email address: %w", error));
    const Result<std::vector<EmailEntry>> entries = ReadEmails(body);
    if (!entries) {
      logger.Error("Error decoding email addresses response", "raw_json", body, "error", entries.Err());
      return errors::Format("Error decoding email addresses response: %w", entries.Err());
    }
    logger.Debug("Received email addresses", "emails", *entries);
    // The first entry that is marked primary by either flag and is not unverified wins. If the
    // first is primary but unverified, the second unmarked and the third primary, the third is
    // taken.
    const auto primary = std::ranges::find_if(
        *entries, [](const EmailEntry& entry) { return (entry.Primary || entry.IsPrimary) && !entry.IsUnverified(); });
    // The check for end() must come before the access, as nothing may match.
    std::string email = primary != entries->end() ? primary->Email : "";
    logger.Debug("Using email address", "email", email);
    return email;
  }

  // Without team_ids everyone passes and no request is made. With them, a failed fetch counts as
  // an empty list of teams.
  bool IsTeamMember(const Context& ctx, const http::Client& client) const {
    return teamIds.empty() || IsMember(teamIds, FetchTeamMemberships(ctx, client).Or({}));
  }

  Result<Texts> FetchTeamMemberships(const Context& ctx, const http::Client& client) const {
    Texts ids;
    // Three cases: without teams_url the numeric IDs are read from "/teams" below api_url; with
    // teams_url and a path, the path is searched in that answer; with teams_url alone, nothing is
    // requested and the list stays empty.
    if (info.TeamsUrl.empty()) {
      ids = TRY(ReadTeamIDs(TRY(Get(ctx, client, info.ApiUrl + "/teams", "Error getting team memberships"))));
    } else if (!info.TeamIdsAttributePath.empty()) {
      const std::string body = TRY(Get(ctx, client, info.TeamsUrl, "Error getting team memberships"));
      ids = TRY(SearchJSONForStringArrayAttr(info.TeamIdsAttributePath, body));
    }
    logger.Debug("Received team memberships", "ids", ids);
    return ids;
  }

  // The numbers are turned into text because `teamIds` holds text and IsMember compares the two
  // lists: the ID 42 becomes "42".
  Result<Texts> ReadTeamIDs(std::string_view body) const {
    const Result<std::vector<Team>> teams = json::Unmarshal<std::vector<Team>>(body);
    if (!teams) {
      logger.Error("Error decoding team memberships response", "raw_json", body, "error", teams.Err());
      return teams.Err();
    }
    Texts ids;
    for (const Team& team : *teams) {
      ids.push_back(text::FormatInt(team.Id));
    }
    return ids;
  }

  // Works like IsTeamMember: no configured organisations means no request and no check, and a
  // failed fetch counts as no organisations.
  bool IsOrganizationMember(const Context& ctx, const http::Client& client) const {
    return allowedOrganizations.empty() || IsMember(allowedOrganizations, FetchOrganizations(ctx, client).Or({}));
  }

  Result<Texts> FetchOrganizations(const Context& ctx, const http::Client& client) const {
    const std::string body = TRY(Get(ctx, client, info.ApiUrl + "/orgs", "Error getting organizations"));
    // Not const, so that it can be moved out on return. A failed request has already left through
    // TRY, logged by Get; this branch logs what cannot be decoded.
    Result<Texts> logins = ReadOrganizations(body);
    if (logins) {
      logger.Debug("Received organizations", "logins", *logins);
    } else {
      logger.Error("Error decoding organization response", "response", body, "error", logins.Err());
    }
    return logins;
  }

  // Empty switches the check for organisations off.
  const Texts allowedOrganizations;
  const std::string loginAttributePath;
  const std::string nameAttributePath;
  // Empty stands for the usual member "id_token".
  const std::string idTokenAttributeName;
  // Empty switches the check for teams off.
  const Texts teamIds;
};

}  // namespace

std::unique_ptr<SocialConnector> NewGenericOAuth(const Setup& setup) {
  return std::make_unique<SocialGenericOAuth>(setup);
}

}  // namespace lumeris::social
