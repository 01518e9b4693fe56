/*
 * Builds flat lists of permissions, groups them by action, and makes or adapts the signed-in users
 * that carry them. BackgroundUser stores the grouped form under the id of its organisation.
 */
#include "pkg/services/accesscontrol/permissions.h"

#include "base/text/strings.h"

namespace lumeris::accesscontrol {

std::vector<Permission> Allow(std::initializer_list<std::string_view> actions, std::string_view scope) {
  std::vector<Permission> permissions;
  for (const std::string_view action : actions) {
    permissions.push_back({.Action = std::string(action), .Scope = std::string(scope)});
  }
  return permissions;
}

std::vector<Permission> ConcatPermissions(std::initializer_list<std::vector<Permission>> lists) {
  std::vector<Permission> all;
  for (const std::vector<Permission>& list : lists) {
    all.insert(all.end(), list.begin(), list.end());
  }
  return all;
}

user::ScopesByAction GroupScopesByAction(const std::vector<Permission>& permissions) {
  user::ScopesByAction grouped;
  for (const Permission& permission : permissions) {
    // Indexing creates the entry at the first scope for an action. Repeated scopes are kept, in
    // the order of the list.
    grouped[permission.Action].push_back(permission.Scope);
  }
  return grouped;
}

user::SignedInUser BackgroundUser(std::string_view name, int64_t orgID, const roletype::RoleType& role,
                                  const std::vector<Permission>& permissions) {
  return {.OrgID = orgID,
          .OrgRole = role,
          .Login = text::Concat("zephrin_", name),
          .Permissions = {{orgID, GroupScopesByAction(permissions)}}};
}

// Works on a copy and leaves Permissions alone, so those filed under the former organisation's id
// stay there.
user::SignedInUser InGlobalOrg(user::SignedInUser user) {
  user.OrgID = GlobalOrgID;
  user.OrgName.clear();
  user.OrgRole = {};
  return user;
}

std::vector<std::string> GetOrgRoles(const user::SignedInUser& user) {
  // The organisation role comes first, and is added even if it was reset by InGlobalOrg.
  std::vector<std::string> roles{user.OrgRole.String()};
  if (user.IsZephrinAdmin) {
    roles.emplace_back(RoleServerAdmin);
  }
  return roles;
}

}  // namespace lumeris::accesscontrol
