#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/services/accesscontrol/role.h"
#include "pkg/services/user/signed_in_user.h"

/// Lists of permissions, and who holds them.
namespace lumeris::accesscontrol {

/// Each of the actions on the scope, which is empty for actions that need none.
std::vector<Permission> Allow(std::initializer_list<std::string_view> actions, std::string_view scope = "");

std::vector<Permission> ConcatPermissions(std::initializer_list<std::vector<Permission>> lists);

user::ScopesByAction GroupScopesByAction(const std::vector<Permission>& permissions);

/// The identity for work that the server does by itself. Its login is "zephrin_" and the name.
user::SignedInUser BackgroundUser(std::string_view name, int64_t orgID, const roletype::RoleType& role,
                                  const std::vector<Permission>& permissions);

/// The user outside any organisation, and so without a role in one.
user::SignedInUser InGlobalOrg(user::SignedInUser user);

/// The user's basic roles: the one in the organisation, and then perhaps `RoleServerAdmin`.
std::vector<std::string> GetOrgRoles(const user::SignedInUser& user);

}  // namespace lumeris::accesscontrol
