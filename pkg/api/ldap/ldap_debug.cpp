/*
 * Lets server administrators reload the LDAP configuration, check its servers, preview how a
 * directory user would be mapped, and sync one account. Apart from the reload, handlers start with
 * `Servers`, which refuses if LDAP is off and otherwise builds a client from the current
 * configuration. Helpers return either a value or a finished answer, which `TRY` passes straight
 * to the caller. The preview changes nothing, while a sync can update an account, disable it or
 * end its sessions.
 */
#include "pkg/api/ldap/ldap_debug.h"

#include <algorithm>
#include <set>

#include "base/text/unicode.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/user_token_service.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/ldap/groups.h"
#include "pkg/services/ldap/ldap.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/login/login.h"
#include "pkg/services/multildap/multildap.h"
#include "pkg/services/org/org.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/strings.h"

namespace lumeris::api {
namespace {

struct LDAPServerDTO {
  std::string Host;
  int64_t Port = 0;
  // False goes with a text in `Error`, where the server's status has one; an unreachable server is
  // still listed.
  bool Available = false;
  std::string Error;
};
DESCRIBE(LDAPServerDTO, FIELD(Host, .json = "host"), FIELD(Port, .json = "port"), FIELD(Available, .json = "available"),
         FIELD(Error, .json = "error"));

// Pairs the attribute's name in the server's configuration with the value found for the user, so
// that a wrong mapping shows up side by side.
struct LDAPAttribute {
  std::string ConfigAttributeValue;
  std::string LDAPAttributeValue;
};
DESCRIBE(LDAPAttribute, FIELD(ConfigAttributeValue, .json = "cfgAttrValue"),
         FIELD(LDAPAttributeValue, .json = "ldapValue"));

/// A mapping that applies to the user or, without an organisation, a group that no such mapping names.
struct LDAPRoleDTO {
  // Zero marks a group without a mapping. `FetchOrgs` skips such entries, and they are removed
  // before teams are looked up.
  int64_t OrgId = 0;
  std::string OrgName;
  roletype::RoleType OrgRole;
  std::string GroupDN;
};
DESCRIBE(LDAPRoleDTO, FIELD(OrgId, .json = "orgId"), FIELD(OrgName, .json = "orgName"),
         FIELD(OrgRole, .json = "orgRole"), FIELD(GroupDN, .json = "groupDN"));

struct LDAPUserDTO {
  LDAPAttribute Name;
  LDAPAttribute Surname;
  LDAPAttribute Email;
  LDAPAttribute Username;
  std::optional<bool> IsZephrinAdmin;
  bool IsDisabled = false;
  std::vector<LDAPRoleDTO> OrgRoles;
  std::vector<ldap::TeamOrgGroupDTO> Teams;
};
// An empty list of teams is sent as null, while an empty list of roles stays a list.
DESCRIBE(LDAPUserDTO, FIELD(Name, .json = "name"), FIELD(Surname, .json = "surname"), FIELD(Email, .json = "email"),
         FIELD(Username, .json = "login"), FIELD(IsZephrinAdmin, .json = "isZephrinAdmin"),
         FIELD(IsDisabled, .json = "isDisabled"), FIELD(OrgRoles, .json = "roles"),
         FIELD(Teams, .json = "teams", .emptyAsNull = true));

constexpr std::string_view VerifyConfiguration =
    "Failed to obtain the LDAP configuration. Please verify the configuration and try again";

// Used for a missing account and for an account without an LDAP link, which both answer 404.
const response::Case UserNotFound{user::ErrUserNotFound, 404, "", response::Cause::Dropped};

response::NormalResponse BadRequest(std::string_view message, std::optional<Error> cause = {}) {
  return response::Error(http::StatusBadRequest, message, std::move(cause));
}

/// Whether the account would be linked to the directory's user when that user signs in for the first time.
bool HasNamesOf(const setting::Cfg& cfg, const user::User& account, const models::ExternalUserInfo& external) {
  // An account and a directory user that both lack an email must not count as a match. Email and
  // login both have to agree; one of them alone could belong to someone else.
  return !external.Email.empty() && sqlstore::IsSameLogin(cfg, account.Email, external.Email) &&
         sqlstore::IsSameLogin(cfg, account.Login, external.Login);
}

// Mappings are tried in the order of the configuration, and the first that gives a role settles
// its organisation. Say the groups are "cn=Admins" and "cn=Devs", mapped in that order to Admin
// and Editor in organisation 1. The result is Admin in 1 for "cn=Admins", then "cn=devs" without
// an organisation, because its mapping came too late to apply.
std::vector<LDAPRoleDTO> RolesOf(const std::vector<std::string>& groups, const ldap::ServerConfig& server) {
  std::set<std::string> unmapped;
  for (const std::string& group : groups) {
    // Lower case lets a mapping written in another case still strike out its group. It also means
    // that groups left over are listed in lower case, sorted and without duplicates.
    unmapped.insert(text::ToLower(group));
  }
  std::vector<LDAPRoleDTO> roles;
  std::set<int64_t> settledOrgs;
  for (const ldap::GroupToOrgRole& mapping : server.Groups) {
    if (settledOrgs.contains(mapping.OrgId) || !mapping.Matches(groups)) {
      continue;
    }
    // A mapping without a role leaves the organisation open, so a later one can still give the
    // role. The organisation is then listed twice.
    if (!mapping.OrgRole.Empty()) {
      settledOrgs.insert(mapping.OrgId);
    }
    roles.push_back({.OrgId = mapping.OrgId, .OrgRole = mapping.OrgRole, .GroupDN = mapping.GroupDN});
    // Reached only by mappings that apply; a group whose mapping was passed over stays in the set
    // and is shown as unmapped.
    unmapped.erase(text::ToLower(mapping.GroupDN));
  }
  for (const std::string& group : unmapped) {
    roles.push_back({.GroupDN = group});
  }
  return roles;
}

/// Without the names of organisations, and without teams.
LDAPUserDTO ViewOf(const models::ExternalUserInfo& user, const ldap::ServerConfig& server) {
  std::vector<std::string> nameAndSurname = util::SplitString(user.Name);
  // Makes both indexes below valid: a name of one part gets an empty surname, an empty name gives
  // two empty strings, and parts after the second are dropped.
  nameAndSurname.resize(2);
  return {.Name = {server.Attr.Name, nameAndSurname[0]},
          .Surname = {server.Attr.Surname, nameAndSurname[1]},
          .Email = {server.Attr.Email, user.Email},
          .Username = {server.Attr.Username, user.Login},
          .IsZephrinAdmin = user.IsZephrinAdmin,
          .IsDisabled = user.IsDisabled,
          .OrgRoles = RolesOf(user.Groups, server)};
}

// Keeps one ID for each role, including zeros and duplicates, so callers must remove what they
// can't use.
std::vector<int64_t> OrgIDsOf(const std::vector<LDAPRoleDTO>& roles) {
  std::vector<int64_t> ids;
  std::ranges::transform(roles, std::back_inserter(ids), &LDAPRoleDTO::OrgId);
  return ids;
}

// Fills in the names in place, with one search for all organisations instead of one for each role.
// On failure some roles may already have names, so the list shouldn't be used then.
Result<> FetchOrgs(const Context& ctx, org::Service& orgs, std::vector<LDAPRoleDTO>& roles) {
  const models::SearchOrgsQuery query{.Ids = OrgIDsOf(roles)};
  const std::vector<models::OrgDTO> found = TRY(orgs.Search(ctx, query));
  for (LDAPRoleDTO& role : roles) {
    if (role.OrgId <= 0) {
      continue;
    }
    const auto org = std::ranges::find(found, role.OrgId, &models::OrgDTO::Id);
    // A mapping to an organisation that doesn't exist is a mistake in the configuration, and the
    // preview is there to show it. It is therefore an error and not a blank name.
    if (org == found.end() || org->Name.empty()) {
      return errors::Format("unable to find organization with ID '%d'", role.OrgId);
    }
    role.OrgName = org->Name;
  }
  return {};
}

}  // namespace

void LDAPDebugAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using middleware::RequireServerAdmin;
  using routing::Wrap;
  // Reload, sync, lookup and status each ask for an action of their own, so that one can be
  // granted without the others.
  const accesscontrol::Middleware authorize(services.AccessControl);
  routes.Post("/api/admin/ldap/reload", authorize(RequireServerAdmin, accesscontrol::ActionLDAPConfigReload),
              Wrap(this, &LDAPDebugAPI::ReloadLDAPCfg));
  routes.Post("/api/admin/ldap/sync/:id", authorize(RequireServerAdmin, accesscontrol::ActionLDAPUsersSync),
              Wrap(this, &LDAPDebugAPI::PostSyncUserWithLDAP));
  routes.Get("/api/admin/ldap/:username", authorize(RequireServerAdmin, accesscontrol::ActionLDAPUsersRead),
             Wrap(this, &LDAPDebugAPI::GetUserFromLDAP));
  routes.Get("/api/admin/ldap/status", authorize(RequireServerAdmin, accesscontrol::ActionLDAPStatusRead),
             Wrap(this, &LDAPDebugAPI::GetLDAPStatus));
}

response::Response LDAPDebugAPI::ReloadLDAPCfg(models::ReqContext& c) const {
  // Checked directly, because a reload needs no client and so doesn't go through `Servers`.
  TRY(RequireLDAP());
  TRY_OR(services.LDAPConfig.ReloadConfig(c.Ctx()), response::For(error, "Failed to reload LDAP config"));
  return response::Success("LDAP config reloaded");
}

response::Response LDAPDebugAPI::GetLDAPStatus(models::ReqContext& c) const {
  const multildap::MultiLDAP servers = TRY(Servers(c.Ctx(), VerifyConfiguration));
  // A server that fails is reported in its own entry. Only if `Ping` as a whole fails does the
  // request end with 400.
  const std::vector<multildap::ServerStatus> statuses =
      TRY_OR(servers.Ping(c.Ctx()), BadRequest("Failed to connect to the LDAP server(s)", error));
  std::vector<LDAPServerDTO> listed;
  for (const multildap::ServerStatus& status : statuses) {
    listed.push_back(
        {status.Host, status.Port, status.Available, std::string(status.Error ? status.Error->Text() : "")});
  }
  return response::JSON(http::StatusOK, listed);
}

// Shows what the current mappings would make of a directory user, who needs no account here. It
// looks up the user, maps the groups to roles, then adds the names of organisations and the teams
// that `ViewOf` leaves out.
response::Response LDAPDebugAPI::GetUserFromLDAP(models::ReqContext& c) const {
  const multildap::MultiLDAP servers = TRY(Servers(c.Ctx(), "Failed to obtain the LDAP configuration"));
  const std::string& login = request::Param(c, ":username");
  if (login.empty()) {
    return BadRequest("Validation error. You must specify an username");
  }
  // Only a user missing from the servers gives 404. Other failures keep the general message, so
  // that an outage isn't taken for a wrong username.
  const multildap::FoundUser found = TRY_OR(
      servers.User(c.Ctx(), login), response::For(error, "Something went wrong while finding the user in LDAP",
                                                  {{multildap::ErrUserNotFoundOnServers, http::StatusNotFound,
                                                    "No user was found in the LDAP server(s) with that username"}}));
  logger.Debug("user found", "user", ldap::DumpUser(found.User));

  LDAPUserDTO view = ViewOf(found.User, *found.Server);
  logger.Debug("mapping org roles", "orgsRoles", view.OrgRoles);
  TRY_OR(FetchOrgs(c.Ctx(), services.Orgs, view.OrgRoles),
         BadRequest("An organization was not found - Please verify your LDAP configuration", error));
  std::vector<int64_t> mappedOrgs = OrgIDsOf(view.OrgRoles);
  // Zeros stand for unmapped groups and not for an organisation: {1, 0, 0} becomes {1}.
  std::erase(mappedOrgs, 0);
  view.Teams = TRY_OR(services.LDAPGroups.GetTeams(found.User.Groups, mappedOrgs),
                      BadRequest("Unable to find the teams for this user", error));
  return response::JSON(http::StatusOK, view);
}

// Brings one account in line with the directory. A user who is gone from it is disabled, one whom
// no mapping admits loses the sessions, and the others are updated. Only the update answers with
// success; the other two answer 400 although they have changed something.
response::Response LDAPDebugAPI::PostSyncUserWithLDAP(models::ReqContext& c) const {
  const multildap::MultiLDAP servers = TRY(Servers(c.Ctx(), VerifyConfiguration));
  const int64_t id = TRY(request::IDParam(c, ":id"));
  const user::User user =
      TRY_OR(services.Users.GetByID(c.Ctx(), {.Id = id}), response::For(error, "Failed to get user", {UserNotFound}));
  // Only whether a link exists matters, so the result is dropped. Without this check, an account
  // that never came from LDAP would not be found there and would be disabled as departed.
  TRY_OR(services.AuthInfo.GetAuthInfo(c.Ctx(), {.UserId = user.ID, .AuthModule = std::string(models::AuthModuleLDAP)}),
         response::For(error, "Failed to get user", {UserNotFound}));

  const auto fail = [&](const Error& cause) {
    logger.Debug("Failed to sync the user with LDAP", "err", cause);
    return BadRequest("Something went wrong while finding the user in LDAP", cause);
  };
  // Kept as a result and not unwrapped, since "not found" is an outcome to act on here.
  const Result<multildap::FoundUser> found = servers.User(c.Ctx(), user.Login);
  if (found.Is(multildap::ErrUserNotFoundOnServers)) {
    return DisableDepartedUser(c.Ctx(), user, found.Err());
  }
  // Must stay apart from the case above: a server that can't be reached says nothing about the
  // user, and no account may be disabled for it.
  if (!found) {
    return fail(found.Err());
  }
  models::ExternalUserInfo external = found->User;
  // The entry found first may be shut out while another server has one that is admitted, so those
  // are searched before giving up.
  if (external.IsDisabled) {
    std::optional<models::ExternalUserInfo> admitted = TRY_OR(FindAdmitted(c.Ctx(), servers, user), fail(error));
    if (!admitted) {
      // Ends the sessions but leaves the account itself as it is, unlike `DisableDepartedUser`.
      TRY(EndSessions(c.Ctx(), user.ID));
      return BadRequest("No LDAP group mapping admits the user. Ended the user's sessions");
    }
    external = std::move(*admitted);
  }
  // The ID ties the update to the account that was asked for, while email and login come from the
  // directory and may be newer than the account's own.
  const models::UpsertUserCommand command{
      .ReqContext = &c,
      .ExternalUser = external,
      .UserLookupParams = {.UserID = user.ID, .Email = external.Email, .Login = external.Login},
      .SignupAllowed = services.Cfg.LDAPAllowSignup};
  TRY_OR(services.Login.UpsertUser(c.Ctx(), command), response::For(error, "Failed to update the user"));
  return response::Success("User synced successfully");
}

// Returns the first admitted entry that belongs to the account, or nothing. The same login on two
// servers can mean two people, so the login alone isn't proof. For account 7, an entry linked to
// user 9 is passed over, even if its names agree; an entry without a link is taken if both email
// and login match.
Result<std::optional<models::ExternalUserInfo>> LDAPDebugAPI::FindAdmitted(const Context& ctx,
                                                                           const multildap::MultiLDAP& servers,
                                                                           const user::User& account) const {
  for (models::ExternalUserInfo& candidate : TRY(servers.Admits(ctx, account.Login))) {
    const Result<models::UserAuth> link =
        services.AuthInfo.GetAuthInfo(ctx, {.AuthModule = candidate.AuthModule, .AuthId = candidate.AuthId});
    // Only a missing link falls back to comparing names. Any other error ends the search, because
    // treating it as "no link" could hand the account someone else's entry.
    const bool isOwner =
        link.Is(user::ErrUserNotFound) ? HasNamesOf(services.Cfg, account, candidate) : TRY(link).UserId == account.ID;
    if (isOwner) {
      return std::move(candidate);
    }
  }
  return std::nullopt;
}

response::Response LDAPDebugAPI::DisableDepartedUser(const Context& ctx, const user::User& user,
                                                     const Error& cause) const {
  // Comes before any change, as a sync could otherwise lock the configured administrator out of
  // the server.
  if (user.Login == services.Cfg.AdminUser) {
    const std::string refusal =
        text::Format(R"(Refusing to sync Ardentix lumeris super admin "%s" - it would be disabled)", user.Login);
    logger.Error(refusal);
    return BadRequest(refusal, cause);
  }
  // Disabled first and signed out second; the other way round, the user could sign in again in
  // between. If this step fails, the sessions are left alone.
  TRY_OR(services.Login.DisableExternalUser(ctx, user.Login), response::For(error, "Failed to disable the user"));
  TRY(EndSessions(ctx, user.ID));
  // Answers 400 although the steps worked, so that the caller doesn't take it for a normal sync.
  return BadRequest("User not found in LDAP. Disabled the user without updating information");
}

response::OrAnswer<> LDAPDebugAPI::EndSessions(const Context& ctx, int64_t userID) const {
  // Detached, so that the sessions end even if the caller leaves meanwhile.
  TRY_OR(services.AuthTokens.RevokeAllUserTokens(ctx.Detached(), userID),
         response::For(error, "Failed to remove session tokens for the user"));
  return {};
}

response::OrAnswer<> LDAPDebugAPI::RequireLDAP() const {
  if (!services.LDAPConfig.IsEnabled()) {
    return BadRequest("LDAP is not enabled");
  }
  return {};
}

// Builds the client anew for each request, so that none is kept across a reload of the
// configuration. The caller chooses the message for a configuration that can't be loaded, while
// LDAP being switched off has the same answer everywhere.
response::OrAnswer<multildap::MultiLDAP> LDAPDebugAPI::Servers(const Context& ctx,
                                                               std::string_view messageOfFailure) const {
  TRY(RequireLDAP());
  const auto config = TRY_OR(services.LDAPConfig.GetConfig(ctx), BadRequest(messageOfFailure, error));
  return multildap::MultiLDAP(services.Cfg, config);
}

}  // namespace lumeris::api
