#pragma once

#include <string_view>

/// What a permission can allow.
namespace lumeris::accesscontrol {

inline constexpr std::string_view ActionUsersRead = "users:read";
inline constexpr std::string_view ActionOrgUsersRead = "org.users:read";
inline constexpr std::string_view ActionTeamsRead = "teams:read";
inline constexpr std::string_view ActionAlertingRuleRead = "alert.rules:read";
inline constexpr std::string_view ActionAlertingRuleCreate = "alert.rules:create";

}  // namespace lumeris::accesscontrol
