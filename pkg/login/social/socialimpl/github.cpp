/*
 * Signs users in with GitHub. The connector asks the API for the user and then for all pages of
 * teams, which serve twice: as groups from which the role may follow, and for the check against
 * team_ids. Role, teams and organisations are checked in this order, and the private e-mail is
 * fetched last, if the profile shows none. A failed request for user, teams or e-mail ends the
 * login with an error, while one for the organisations counts as having none.
 */
#include "base/text/numbers.h"
#include "pkg/login/social/socialimpl/base.h"

namespace lumeris::social {
namespace {

struct GithubUser {
  int64_t Id = 0;
  std::string Login;
  std::string Email;
  std::string Name;
};
DESCRIBE(GithubUser, FIELD(Id, .json = "id"), FIELD(Login, .json = "login"), FIELD(Email, .json = "email"),
         FIELD(Name, .json = "name"));

struct GithubTeam {
  int64_t Id = 0;
  std::string Slug;
  std::string URL;
  // The type is qualified because the member has the same name, which would otherwise change its
  // meaning inside the struct.
  social::Organization Organization;

  /// "@organisation/team", when both are known.
  std::optional<std::string> GetShorthand() const {
    if (Organization.Login.empty() || Slug.empty()) {
      return std::nullopt;
    }
    return text::Format("@%s/%s", Organization.Login, Slug);
  }
};
DESCRIBE(GithubTeam, FIELD(Id, .json = "id"), FIELD(Slug, .json = "slug"), FIELD(URL, .json = "html_url"),
         FIELD(Organization, .json = "organization"));

using Teams = std::vector<GithubTeam>;

// A team adds up to two entries, so that a group can be named either way in the settings. A team
// with the slug "core" in "acme" adds its URL and "@acme/core"; without a slug it adds the URL
// alone.
Texts ConvertToGroupList(const Teams& teams) {
  Texts groups;
  for (const GithubTeam& team : teams) {
    if (!team.URL.empty()) {
      groups.push_back(team.URL);
    }
    if (std::optional<std::string> shorthand = team.GetShorthand()) {
      groups.push_back(std::move(*shorthand));
    }
  }
  return groups;
}

std::vector<int64_t> ReadTeamIDs(const Settings& settings) {
  const ini::Key key = settings.Section.Key("team_ids");
  // Must run before CommaList below reads the same key, or the quotes would end up in the first
  // and last entry.
  key.MustWord();  // Removes quotes around the whole list from the key's value.
  std::vector<int64_t> ids;
  for (const std::string& entry : settings.CommaList(key.Name())) {
    const Result<int64_t> id = text::ParseInt(entry, text::BaseFromPrefix);
    if (!id) {
      key.ReportUnreadable("0 for an entry that is no number");
    }
    // A bad entry is kept as 0 instead of being skipped. Thus "abc" gives {0} and not {}, and the
    // check in IsTeamMember stays switched on.
    ids.push_back(id.Or(0));
  }
  return ids;
}

class SocialGithub final : public SocialBase {
 public:
  explicit SocialGithub(const Setup& setup)
      : SocialBase(setup, OAuthType::GitHub),
        allowedOrganizations(setup.Settings.List("allowed_organizations")),
        teamIds(ReadTeamIDs(setup.Settings)) {}

  // The teams are fetched even when no team_ids are set, because the role and the groups of the
  // result depend on them.
  Result<BasicUserInfo> UserInfo(const Context& ctx, const http::Client& client, const oauth2::Token&) const override {
    const Page answer = TRY_OR(HttpGet(ctx, client, info.ApiUrl), errors::Format("error getting user info: %s", error));
    const GithubUser user =
        TRY_OR(json::Unmarshal<GithubUser>(answer.Body), errors::Format("error unmarshalling user info: %s", error));
    const Teams teams =
        TRY_OR(FetchTeamMemberships(ctx, client), errors::Format("error getting user teams: %s", error));
    const Texts groups = ConvertToGroupList(teams);
    const ExtractedRole extracted = ExtractRoleAndAdmin(answer.Body, groups);
    TRY(CheckRole(extracted.Role));
    if (!IsTeamMember(teams)) {
      return errors::Of(MissingTeamMembership);
    }
    // Comes after the team check, which needs no further request, while this one may.
    if (!IsOrganizationMember(ctx, client)) {
      return errors::Of(MissingOrganizationMembership);
    }
    // An error of the fetch ends the login, but a list without a verified primary address gives ""
    // and the user is returned without an e-mail.
    const std::string email = user.Email.empty() ? TRY(FetchPrivateEmail(ctx, client)) : user.Email;
    return BasicUserInfo{.Id = text::FormatInt(user.Id),
                         .Name = user.Name.empty() ? user.Login : user.Name,
                         .Email = email,
                         .Login = user.Login,
                         .Role = extracted.Role,
                         .IsZephrinAdmin = AdminFlag(extracted),
                         .Groups = groups};
  }

 private:
  Result<Teams> FetchTeamMemberships(const Context& ctx, const http::Client& client) const {
    Teams teams;
    // Called by WalkPages with the body of a page. The teams gather across the calls, and a page
    // that cannot be decoded is reported back as an error, so no partial list leaves this method.
    const auto append = [&](std::string_view body) -> Result<> {
      const Teams page = TRY(json::Unmarshal<Teams>(body));
      teams.insert(teams.end(), page.begin(), page.end());
      return {};
    };
    TRY_OR(WalkPages(ctx, client, info.ApiUrl + "/teams?per_page=100", append),
           errors::Format("Error getting team memberships: %s", error));
    return teams;
  }

  bool IsTeamMember(const Teams& teams) const {
    // One common ID is enough: teams 3 and 7 against {7, 9} match at 7. The projection compares
    // the Id of the teams with the plain numbers.
    return teamIds.empty() || std::ranges::find_first_of(teams, teamIds, {}, &GithubTeam::Id) != teams.end();
  }

  bool IsOrganizationMember(const Context& ctx, const http::Client& client) const {
    if (allowedOrganizations.empty()) {
      return true;
    }
    const Result<Texts> logins = FetchOrganizations(ctx, client);
    if (!logins) {
      // The user is only told that they are no member.
      logger.Warn("Membership could not be checked", "error",
                  errors::Format("error getting organizations: %s", logins.Err()));
    }
    // After a failure the list is empty, so the user is refused just like somebody without
    // organisations. The warning above is what tells the two apart.
    return IsMember(allowedOrganizations, logins.Or({}));
  }

  Result<Texts> FetchOrganizations(const Context& ctx, const http::Client& client) const {
    return ReadOrganizations(TRY(HttpGet(ctx, client, info.ApiUrl + "/orgs")).Body);
  }

  Result<std::string> FetchPrivateEmail(const Context& ctx, const http::Client& client) const {
    const auto entries = TRY_OR(Fetch<std::vector<EmailEntry>>(ctx, client, info.ApiUrl + "/emails"),
                                errors::Format("Error getting email address: %s", error));
    std::string email;
    // There is no break, so with several verified primary entries the last one wins. An entry that
    // is primary but unverified is passed over.
    for (const EmailEntry& entry : entries) {
      if (entry.Primary && !entry.IsUnverified()) {
        email = entry.Email;
      }
    }
    return email;
  }

  const Texts allowedOrganizations;
  // Empty switches the team check off.
  const std::vector<int64_t> teamIds;
};

}  // namespace

std::unique_ptr<SocialConnector> NewGithub(const Setup& setup) {
  return std::make_unique<SocialGithub>(setup);
}

}  // namespace lumeris::social
