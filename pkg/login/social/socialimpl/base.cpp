/*
 * Holds what the OAuth connectors share: splitting list settings, fetching pages over HTTP, and
 * turning a provider's JSON into roles, texts and organisations. A role is looked for in the
 * user's document first and then in the groups, with the same `role_attribute_path`. The search
 * itself refuses nobody: `CheckRole` enforces strict mode, and `AdminFlag` decides whether
 * administrator status is reported. Failed requests are split into outages and refusals, so that
 * callers can tell a struggling provider from one that says no.
 */
#include "pkg/login/social/socialimpl/base.h"

#include "base/jmespath/jmespath.h"
#include "base/jose/token.h"
#include "base/regex/regex.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/login/external_role.h"
#include "pkg/util/strings.h"

namespace lumeris::social {

DESCRIBE(UserInfoJson, FIELD(Name, .json = "name"), FIELD(DisplayName, .json = "display_name"),
         FIELD(Login, .json = "login"), FIELD(Username, .json = "username"), FIELD(Email, .json = "email"),
         FIELD(Upn, .json = "upn"), FIELD(Attributes, .json = "attributes"));
DESCRIBE(EmailEntry, FIELD(Email, .json = "email"), FIELD(Primary, .json = "primary"),
         FIELD(IsPrimary, .json = "is_primary"), FIELD(Verified, .json = "verified"),
         FIELD(IsConfirmed, .json = "is_confirmed"));
DESCRIBE(Organization, FIELD(Login, .json = "login"));

namespace {

constexpr int MaxPages = 100;

// Takes the target marked "next" out of a header such as `<a>; rel="prev", <b>; rel="next"`, here
// "b". Without one the result is empty, which ends `WalkPages`.
std::string NextURL(const http::Header& header) {
  static const regex::Regex nextLink = regex::Regex::MustCompile(R"re(<([^>]+)>; rel="next")re");
  const std::optional<regex::Match> match = nextLink.Find(header.Get("Link"));
  return std::string(match ? (*match)[1] : "");
}

Result<json::Value> SearchJSONForAttr(std::string_view path, std::string_view document) {
  if (path.empty()) {
    return errors::New("no attribute path specified");
  }
  if (document.empty()) {
    return errors::New("empty user info JSON response provided");
  }
  const json::Value value =
      TRY_OR(json::Parse(document), errors::Format("failed to unmarshal user info JSON response: %w", error));
  return TRY_OR(jmespath::Search(path, value),
                errors::Format("failed to search user info JSON response with provided path: %q: %w", path, error));
}

}  // namespace

Texts Settings::List(std::string_view key) const {
  return util::SplitString(Text(key));
}

// Splits at commas, except those after a backslash, which stay in the entry without the backslash.
// The text `a\,b, c` is cut into `a\`, `b` and ` c`; the first piece leaves "a," waiting in
// `entry`, so the entries are "a,b" and "c". An empty piece between two commas is kept as an empty
// entry, but a trailing comma adds none.
Texts Settings::CommaList(std::string_view key) const {
  const std::string value = Text(key);
  Texts entries;
  std::string entry;
  for (std::string_view rest = value; !rest.empty();) {
    auto [piece, after, found] = text::Cut(rest, ",");
    rest = after;
    const bool escaped = found && text::ConsumeSuffix(piece, "\\");
    entry += text::Concat(piece, escaped ? "," : "");
    // The second condition saves an entry that ends in an escaped comma: no further piece would
    // come to complete it.
    if (!escaped || rest.empty()) {
      entries.emplace_back(text::TrimSpace(entry));
      entry.clear();
    }
  }
  return entries;
}

SocialBase::SocialBase(const Setup& setup, OAuthType type)
    : SocialConnector(setup.Config, setup.Clock),
      info(setup.Info),
      logger(log::New(text::Concat("oauth.", setup.Key))),
      type(type),
      autoAssignOrgRole(setup.AutoAssignOrgRole) {
  const auto path = jmespath::Expression::Compile(info.RoleAttributePath);
  // An empty path means that none is set, so it is not reported. A bad one is only logged, and
  // construction goes on.
  if (!path && !info.RoleAttributePath.empty()) {
    logger.Error("Invalid role_attribute_path", "error", path.Err());
  }
}

bool SocialBase::IsEmailAllowed(std::string_view email) const {
  const std::string address = text::ToLower(email);
  const auto holdsAddress = [&](const std::string& domain) { return address.ends_with("@" + text::ToLower(domain)); };
  return info.AllowedDomains.empty() || std::ranges::any_of(info.AllowedDomains, holdsAddress);
}

Result<Page> SocialBase::HttpGet(const Context& ctx, const http::Client& client, std::string_view url) const {
  const http::Response response = TRY_OR(client.Get(ctx, url), errors::Of(Outage{error}));
  std::string body = TRY_OR(io::ReadAll(*response.Body, oauth2::MaxAnswerSize), errors::Of(Outage{error}));
  if (response.StatusCode >= http::StatusMultipleChoices) {
    // A 429 or 5xx may pass, so it is wrapped as an `Outage`, like a failed transfer. Other
    // statuses from 300 up become a plain error whose text is the body.
    const bool isOutage =
        response.StatusCode == http::StatusTooManyRequests || response.StatusCode >= http::StatusInternalServerError;
    lumeris::Error refusal = errors::New(std::move(body));
    return isOutage ? errors::Of(Outage{std::move(refusal)}) : refusal;
  }
  logger.Debug("HTTP GET", "url", url, "status", response.Status, "response_body", body);
  return Page{std::move(body), NextURL(response.Header)};
}

Result<> SocialBase::WalkPages(const Context& ctx, const http::Client& client, std::string url,
                               const std::function<Result<>(std::string_view)>& read) const {
  for (int count = 0; !url.empty(); ++count) {
    // Checked before fetching, so a list of exactly 100 pages succeeds and a 101st is an error.
    // This also stops a provider whose pages link in a circle.
    if (count == MaxPages) {
      return errors::Format("the list has more than %d pages", MaxPages);
    }
    Page page = TRY(HttpGet(ctx, client, url));
    TRY(read(page.Body));
    url = std::move(page.NextURL);
  }
  return {};
}

ExtractedRole SocialBase::ExtractRoleAndAdmin(std::string_view document, const Texts& groups) const {
  const std::optional<ExtractedRole> found = FindRole(document);
  return found ? *found : RoleOfGroups(groups);
}

std::optional<ExtractedRole> SocialBase::FindRole(std::string_view document) const {
  // A failed search counts as finding nothing, so an unset path or an empty document leads on to
  // the groups.
  const std::string found = SearchJSONForStringAttr(info.RoleAttributePath, document).Or("");
  if (found.empty()) {
    return std::nullopt;
  }
  if (text::EqualFold(found, login::ClaimedZephrinAdmin)) {
    return ExtractedRole{roletype::RoleAdmin, true};
  }
  const roletype::RoleType role(text::TitleCase(found));
  // An invalid role is still returned. It therefore blocks the fallback to groups, and `CheckRole`
  // refuses it in strict mode.
  if (!role.IsValid()) {
    logger.Warn("role_attribute_path finds an invalid role", "role", found);
  }
  return ExtractedRole{role};
}

// Wraps the groups as {"groups": [...]} so that the same path can search them. With the path
// `contains(groups, 'ops') && 'Editor'`, the group "ops" gives Editor. Finding nothing leaves the
// role empty, never the auto-assigned one.
ExtractedRole SocialBase::RoleOfGroups(const Texts& groups) const {
  const std::optional<ExtractedRole> found = FindRole(MUST(json::Marshal(json::Value::Object({{"groups", groups}}))));
  return found ? *found : ExtractedRole{DefaultRole(false)};
}

void SocialBase::WarnOfUnknownGroups(const lumeris::Error& reason) const {
  logger.Warn("The provider can't tell the user's groups now, skipping role sync", "error", reason);
}

// Strict mode overrides `allowed`, so the auto-assigned role can't stand in for a missing one
// there.
roletype::RoleType SocialBase::DefaultRole(bool allowed) const {
  if (info.RoleAttributeStrict) {
    logger.Debug("RoleAttributeStrict is set, returning no role.");
    return {};
  }
  if (!allowed) {
    logger.Warn(
        info.RoleAttributePath.empty()
            ? "No valid role found, skipping role sync. Set role_attribute_path to take roles from the provider."
            : "No valid role found, skipping role sync. role_attribute_path finds none.");
    return {};
  }
  if (!autoAssignOrgRole.Empty()) {
    logger.Debug("No role found, returning default.");
  }
  return autoAssignOrgRole;
}

Result<> SocialBase::CheckRole(const roletype::RoleType& role) const {
  if (info.RoleAttributeStrict && !role.IsValid()) {
    return ErrInvalidBasicRole;
  }
  return {};
}

// Absent, not false, when no role was extracted or the setting is off. False is thus a statement
// that the user is no server administrator.
std::optional<bool> SocialBase::AdminFlag(const std::optional<ExtractedRole>& extracted) const {
  return extracted && info.AllowAssignZephrinAdmin ? std::optional(extracted->IsZephrinAdmin) : std::nullopt;
}

// A value that is not a string gives empty text, not an error; errors come only from the search.
Result<std::string> SearchJSONForStringAttr(std::string_view path, std::string_view document) {
  const json::Value found = TRY(SearchJSONForAttr(path, document));
  return std::string(found.AsString().value_or(""));
}

Result<Texts> SearchJSONForStringArrayAttr(std::string_view path, std::string_view document) {
  const json::Value found = TRY(SearchJSONForAttr(path, document));
  Texts texts;
  for (const json::Value& item : found.Items()) {
    if (item.IsString()) {
      texts.emplace_back(*item.AsString());
    }
  }
  return texts;
}

// Decodes the payload without verifying the signature, so the token must have come straight from
// the provider.
Result<> ReadIDTokenClaims(std::string_view token, json::Target claims) {
  const jose::SignedToken parsed =
      TRY_OR(jose::SignedToken::Parse(token), errors::Format("error parsing id token: %w", error));
  TRY_OR(json::Unmarshal(parsed.UnverifiedPayload(), claims),
         errors::Format("error getting claims from id token: %w", error));
  return {};
}

std::string UserInfoJson::String() const {
  return text::Format("Name: %s, Displayname: %s, Login: %s, Username: %s, Email: %s, Upn: %s, Attributes: %v", Name,
                      DisplayName, Login, Username, Email, Upn, Attributes);
}

Result<Texts> ReadOrganizations(std::string_view document) {
  Texts logins;
  // The reference is mutable so that each login can be moved out of the temporary list.
  for (Organization& organization : TRY(json::Unmarshal<std::vector<Organization>>(document))) {
    logins.push_back(std::move(organization.Login));
  }
  return logins;
}

}  // namespace lumeris::social
