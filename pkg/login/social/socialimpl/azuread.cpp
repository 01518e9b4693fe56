/*
 * Signs users in through Azure AD, taking the identity from the ID token's claims instead of a
 * user info request. `UserInfo` reads the claims, settles the address and the role, then gets the
 * groups and holds them against the allowed ones. Groups come from the token or, when it only
 * points to them or the settings force it, from a POST to the Graph API. That address is the one
 * the token names or one built from tenant and user id.
 */
#include "base/jose/token.h"
#include "base/text/unicode.h"
#include "pkg/login/external_role.h"
#include "pkg/login/social/socialimpl/base.h"

namespace lumeris::social {
namespace {

struct ClaimNames {
  std::string Groups;
};
DESCRIBE(ClaimNames, FIELD(Groups, .json = "groups"));

struct ClaimSource {
  std::string Endpoint;
};
DESCRIBE(ClaimSource, FIELD(Endpoint, .json = "endpoint"));

struct AzureClaims {
  std::string Email;
  std::string PreferredUsername;
  Texts Roles;
  Texts Groups;
  std::string Name;
  std::string ID;
  /// When a user has more groups than a token can carry, `Names` and `Sources` say where to ask for them.
  ClaimNames Names;
  // Keyed by what `Names` holds: a `Names.Groups` of "src1" leads to the entry "src1".
  std::map<std::string, ClaimSource> Sources;
  std::string TenantID;
};
DESCRIBE(AzureClaims, FIELD(Email, .json = "email"), FIELD(PreferredUsername, .json = "preferred_username"),
         FIELD(Roles, .json = "roles"), FIELD(Groups, .json = "groups"), FIELD(Name, .json = "name"),
         FIELD(ID, .json = "oid"), FIELD(Names, .json = "_claim_names"), FIELD(Sources, .json = "_claim_sources"),
         FIELD(TenantID, .json = "tid"));

struct AzureAccessClaims {
  std::string TenantID;
};
DESCRIBE(AzureAccessClaims, FIELD(TenantID, .json = "tid"));

struct GetAzureGroupResponse {
  Texts Value;
};
DESCRIBE(GetAzureGroupResponse, FIELD(Value, .json = "value"));

// The ID token's own tenant wins. The access token is parsed only without one, so an access token
// in another format is an error only then.
Result<std::string> TenantOf(const AzureClaims& claims, const oauth2::Token& token) {
  if (!claims.TenantID.empty()) {
    return claims.TenantID;
  }
  const jose::SignedToken access =
      TRY_OR(jose::SignedToken::Parse(token.AccessToken), errors::Format("error parsing access token: %w", error));
  return TRY_OR(json::Unmarshal<AzureAccessClaims>(access.UnverifiedPayload()),
                errors::Format("error getting claims from access token: %w", error))
      .TenantID;
}

class SocialAzureAD final : public SocialBase {
 public:
  explicit SocialAzureAD(const Setup& setup)
      : SocialBase(setup, OAuthType::AzureAD),
        allowedGroups(setup.Settings.List("allowed_groups")),
        forceUseGraphAPI(setup.Settings.Flag("force_use_graph_api")),
        graphHost(setup.Settings.Section.Key("graph_host").MustString("graph.microsoft.com")),
        legacyGraphHost(setup.Settings.Section.Key("legacy_graph_host").MustString("graph.windows.net")) {}

  Result<BasicUserInfo> UserInfo(const Context& ctx, const http::Client& client,
                                 const oauth2::Token& token) const override {
    if (token.IDToken().empty()) {
      return ErrIDTokenNotFound;
    }
    AzureClaims claims;
    TRY(ReadIDTokenClaims(token.IDToken(), claims));
    // The preferred username stands in only when the email claim is empty. Whichever is chosen
    // becomes the login too.
    const std::string& email = claims.Email.empty() ? claims.PreferredUsername : claims.Email;
    if (email.empty()) {
      return ErrEmailNotFound;
    }
    const ExtractedRole extracted = HighestRole(claims.Roles);
    // Refuses before any request for groups is sent. In strict mode `HighestRole` gives an empty
    // role when no app role matches, which ends the login here.
    TRY(CheckRole(extracted.Role));
    packageLogger.Debug("AzureAD OAuth: extracted role", "email", email, "role", extracted.Role);

    const Texts groups =
        TRY_OR(ExtractGroups(ctx, client, claims, token), errors::Format("failed to extract groups: %w", error));
    packageLogger.Debug("AzureAD OAuth: extracted groups", "email", email, "groups", groups);
    if (!IsMember(allowedGroups, groups)) {
      return errors::Of(MissingGroupMembership);
    }
    return BasicUserInfo{.Id = claims.ID,
                         .Name = claims.Name,
                         .Email = email,
                         .Login = email,
                         .Role = extracted.Role,
                         .IsZephrinAdmin = AdminFlag(extracted),
                         .Groups = groups};
  }

 private:
  // Tries the strongest role first, so the order in the token is irrelevant: app roles matching
  // both viewer and editor give editor, in any letter case. Without a match the default role
  // applies, which strict mode leaves empty.
  ExtractedRole HighestRole(const Texts& appRoles) const {
    const auto holds = [&](std::string_view wanted) {
      return std::ranges::any_of(appRoles, [&](std::string_view role) { return text::EqualFold(role, wanted); });
    };
    // The role is Admin whatever the settings; `AdminFlag` withholds the server administrator part
    // unless `AllowAssignZephrinAdmin` is set.
    if (holds(login::ClaimedZephrinAdmin)) {
      return {roletype::RoleAdmin, true};
    }
    for (const roletype::RoleType& role : {roletype::RoleAdmin, roletype::RoleEditor, roletype::RoleViewer}) {
      if (holds(role.String())) {
        return {role};
      }
    }
    return {DefaultRole(true)};
  }

  Result<Texts> ExtractGroups(const Context& ctx, const http::Client& client, const AzureClaims& claims,
                              const oauth2::Token& token) const {
    if (!forceUseGraphAPI) {
      packageLogger.Debug("checking the claim for groups");
      // An empty list is final unless the token names a source for groups. With no groups and
      // `Names.Groups` "src1" the request follows; with both empty the user simply has no groups.
      if (!claims.Groups.empty() || claims.Names.Groups.empty()) {
        return claims.Groups;
      }
    }
    const std::string url = TRY(GroupsGraphAPIURL(claims, token));
    const http::Response response = TRY(client.Post(ctx, url, "application/json", R"({"securityEnabledOnly":false})"));
    // Kept as a result because a failed read matters only after a 200. For other statuses the body
    // serves just the log, where a failure shows as empty text.
    const Result<std::string> body = io::ReadAll(*response.Body, oauth2::MaxAnswerSize);
    if (response.StatusCode == http::StatusOK) {
      return TRY(json::Unmarshal<GetAzureGroupResponse>(TRY(body))).Value;
    }
    if (response.StatusCode == http::StatusForbidden) {
      packageLogger.Warn("AzureAD OAuh: Token need GroupMember.Read.All permission to fetch all groups");
    } else {
      packageLogger.Warn("AzureAD OAuh: could not fetch user groups", "code", response.StatusCode, "body", body.Or(""));
    }
    // A refusal by the API counts as having no groups, and `IsMember` then judges the empty list.
    // A request that fails outright has already returned its error.
    return Texts();
  }

  Result<std::string> GroupsGraphAPIURL(const AzureClaims& claims, const oauth2::Token& token) const {
    std::string url;
    if (!claims.Names.Groups.empty()) {
      const auto source = claims.Sources.find(claims.Names.Groups);
      // A name without an entry in `Sources` gives an empty address, which is replaced below.
      url = source != claims.Sources.end() ? source->second.Endpoint : "";
      packageLogger.Debug(text::Format("endpoint to fetch groups specified in the claims: %s", url));
    }
    // Tokens still name the retired API, which does not take the access token.
    if (url.empty() || url.contains(legacyGraphHost)) {
      const std::string tenant = TRY(TenantOf(claims, token));
      // Tenant "t1" and user "u1" give the path /v1.0/t1/users/u1/getMemberObjects. Escaping keeps
      // a slash in either value from adding a segment.
      url = text::Format("https://%s/v1.0/%s/users/%s/getMemberObjects", graphHost, url::PathEscape(tenant),
                         url::PathEscape(claims.ID));
      packageLogger.Debug(text::Format("handcrafted endpoint to fetch groups: %s", url));
    }
    return url;
  }

  const Texts allowedGroups;
  const bool forceUseGraphAPI;
  const std::string graphHost;
  const std::string legacyGraphHost;
  const log::Logger packageLogger = log::New("social");
};

}  // namespace

std::unique_ptr<SocialConnector> NewAzureAD(const Setup& setup) {
  return std::make_unique<SocialAzureAD>(setup);
}

}  // namespace lumeris::social
