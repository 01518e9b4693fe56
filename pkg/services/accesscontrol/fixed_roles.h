#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "pkg/services/accesscontrol/permissions.h"
#include "pkg/services/accesscontrol/role.h"

/// The basic roles are not stored. They are put together at each start from the fixed roles that the services declare:
///
///   TRY(accessControl.DeclareFixedRoles({{.Role = {.Name = "fixed:teams:reader",
///                                                  .Permissions = Allow({ActionTeamsRead}, ScopeTeamsAll)},
///                                         .Grants = {"Editor"}}}));
namespace lumeris::accesscontrol {

class Service;

inline constexpr errors::Named ErrFixedRolePrefixMissing{"fixed role should be prefixed with 'fixed:'"};
inline constexpr errors::Named ErrInvalidBuiltinRole{"built-in role is not valid"};

struct RoleRegistration {
  RoleDTO Role;
  /// The basic roles that receive the role. The basic roles above them receive it too.
  std::vector<std::string> Grants;
};

Result<> ValidateFixedRole(const RoleDTO& role);

/// Each is "Viewer", "Editor", "Admin" or `RoleServerAdmin`.
Result<> ValidateBuiltInRoles(const std::vector<std::string>& names);

/// The roles and those above them. `RoleServerAdmin` stands apart, above and below none.
std::set<std::string> BuiltInRolesWithParents(const std::vector<std::string>& names);

/// The four basic roles by the names that users have them under, as yet without permissions.
std::map<std::string, RoleDTO> BuildBasicRoleDefinitions();

/// Declares the roles for administering users, LDAP, settings and statistics.
Result<> DeclareFixedRoles(Service& service);

}  // namespace lumeris::accesscontrol
