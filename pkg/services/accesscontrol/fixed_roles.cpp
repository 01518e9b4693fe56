/*
 * Defines the basic and fixed roles as data and checks role names. Small builders in the unnamed
 * namespace each return one role; a writer starts from the permissions of its reader, so an action
 * added to a reader reaches the writer as well. DeclareFixedRoles hands the fixed roles to the
 * service together with the names of built-in roles, and BuildBasicRoleDefinitions returns the
 * basic ones. The other functions validate roles and names, or extend names with their parent
 * roles.
 */
#include "pkg/services/accesscontrol/fixed_roles.h"

#include "base/text/strings.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/scope.h"

namespace lumeris::accesscontrol {
namespace {

// The name serves as map key and display name, while the identifier completes UID and Name.
// "Editor" and "editor" give the key "Editor", the description "Editor role" and a UID of
// BasicRoleUIDPrefix followed by "editor". No permissions are set here.
std::pair<std::string, RoleDTO> BasicRole(std::string_view name, std::string_view identifier) {
  return {std::string(name),
          {.Version = 1,
           .UID = text::Concat(BasicRoleUIDPrefix, identifier),
           .Name = text::Concat(BasicRolePrefix, identifier),
           .DisplayName = std::string(name),
           .Description = text::Concat(name, " role"),
           .Group = "Basic",
           .Hidden = true}};
}

RoleDTO LDAPReader() {
  return {.Name = "fixed:ldap:reader",
          .DisplayName = "LDAP reader",
          .Description = "Read LDAP configuration and status.",
          .Group = "LDAP",
          .Permissions = Allow({ActionLDAPUsersRead, ActionLDAPStatusRead})};
}

RoleDTO LDAPWriter() {
  return {.Name = "fixed:ldap:writer",
          .DisplayName = "LDAP writer",
          .Description = "Read and update LDAP configuration and read LDAP status.",
          .Group = "LDAP",
          .Permissions =
              ConcatPermissions({LDAPReader().Permissions, Allow({ActionLDAPUsersSync, ActionLDAPConfigReload})})};
}

// Uses ScopeUsersAll, not the ScopeGlobalUsersAll of UsersReader; OrgUsersWriter has to keep to
// the same scope as this reader.
RoleDTO OrgUsersReader() {
  return {.Name = "fixed:org.users:reader",
          .DisplayName = "Organization user reader",
          .Description = "Read users within a single organization.",
          .Group = "User administration (organizational)",
          .Permissions = Allow({ActionOrgUsersRead}, ScopeUsersAll)};
}

RoleDTO OrgUsersWriter() {
  return {.Name = "fixed:org.users:writer",
          .DisplayName = "Organization user writer",
          .Description =
              "Within a single organization, add a user, invite a user, read information about a user and their role, "
              "remove a user from that organization, or change the role of a user.",
          .Group = "User administration (organizational)",
          .Permissions = ConcatPermissions(
              {OrgUsersReader().Permissions,
               Allow({ActionOrgUsersAdd, ActionOrgUsersWrite, ActionOrgUsersRemove}, ScopeUsersAll)})};
}

RoleDTO SettingsReader() {
  return {.Name = "fixed:settings:reader",
          .DisplayName = "Setting reader",
          .Description = "Read Lumeris instance settings.",
          .Group = "Settings",
          .Permissions = Allow({ActionSettingsRead}, ScopeSettingsAll)};
}

RoleDTO StatsReader() {
  return {.Name = "fixed:stats:reader",
          .DisplayName = "Statistics reader",
          .Description = "Read Lumeris instance statistics.",
          .Group = "Statistics",
          .Permissions = Allow({ActionServerStatsRead})};
}

RoleDTO UsersReader() {
  return {
      .Name = "fixed:users:reader",
      .DisplayName = "User reader",
      .Description =
          "Read all users and their information, such as team memberships, authentication tokens, and quotas.",
      .Group = "User administration (global)",
      .Permissions = Allow({ActionUsersRead, ActionUsersAuthTokenRead, ActionUsersQuotasRead}, ScopeGlobalUsersAll)};
}

// Adds to UsersReader in groups because the scopes differ: creating names no existing user and is
// the one action allowed without ScopeGlobalUsersAll.
RoleDTO UsersWriter() {
  return {.Name = "fixed:users:writer",
          .DisplayName = "User writer",
          .Description =
              "Read and update all attributes and settings for all users in Lumeris: update user information, read "
              "user information, create or enable or disable a user, make a user a Lumeris administrator, sign out a "
              "user, update a user’s authentication token, or update quotas for all users.",
          .Group = "User administration (global)",
          .Permissions = ConcatPermissions({
              UsersReader().Permissions,
              Allow({ActionUsersPasswordWrite}, ScopeGlobalUsersAll),
              Allow({ActionUsersCreate}),
              Allow({ActionUsersWrite, ActionUsersDelete, ActionUsersEnable, ActionUsersDisable,
                     ActionUsersPermissionsWrite, ActionUsersLogout, ActionUsersAuthTokenWrite, ActionUsersQuotasWrite},
                    ScopeGlobalUsersAll),
          })};
}

}  // namespace

// Asks only whether the role counts as fixed; other fields, such as an empty permission list, are
// not looked at.
Result<> ValidateFixedRole(const RoleDTO& role) {
  if (!role.IsFixed()) {
    return ErrFixedRolePrefixMissing;
  }
  return {};
}

// Stops at the first unknown name and puts it into the error; an empty list passes.
Result<> ValidateBuiltInRoles(const std::vector<std::string>& names) {
  for (const std::string& name : names) {
    // RoleServerAdmin is accepted by its own comparison, so it passes whether or not RoleType
    // counts it as valid.
    if (!roletype::RoleType(name).IsValid() && name != RoleServerAdmin) {
      return errors::Format("'%s' %w", name, Error(ErrInvalidBuiltinRole));
    }
  }
  return {};
}

// Each name stays in the result beside its parents, and the set removes repeats, as when two names
// share a parent. Names are not checked, so an unknown one is kept too.
std::set<std::string> BuiltInRolesWithParents(const std::vector<std::string>& names) {
  std::set<std::string> roles(names.begin(), names.end());
  // Loops over the given names and not the growing set, so an added parent is not expanded in
  // turn.
  for (const std::string& name : names) {
    for (const roletype::RoleType& parent : roletype::RoleType(name).Parents()) {
      roles.insert(parent.String());
    }
  }
  return roles;
}

std::map<std::string, RoleDTO> BuildBasicRoleDefinitions() {
  return {BasicRole("Admin", "admin"), BasicRole("Editor", "editor"), BasicRole("Viewer", "viewer"),
          BasicRole(RoleServerAdmin, "zephrin_admin")};
}

// A new fixed role reaches the service only when it is listed here. Each entry pairs a role with
// built-in role names: all go with the server administrator, and only the two for users within an
// organisation also go with "Admin". A failure in the service is returned to the caller.
Result<> DeclareFixedRoles(Service& service) {
  const std::string serverAdmin(RoleServerAdmin);
  return service.DeclareFixedRoles({
      {LDAPReader(), {serverAdmin}},
      {LDAPWriter(), {serverAdmin}},
      {OrgUsersReader(), {serverAdmin, "Admin"}},
      {OrgUsersWriter(), {serverAdmin, "Admin"}},
      {SettingsReader(), {serverAdmin}},
      {StatsReader(), {serverAdmin}},
      {UsersReader(), {serverAdmin}},
      {UsersWriter(), {serverAdmin}},
  });
}

}  // namespace lumeris::accesscontrol
