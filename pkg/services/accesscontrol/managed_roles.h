#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/text/format.h"
#include "base/text/unicode.h"

/// Managed roles hold the permissions that were granted on single resources.
namespace lumeris::accesscontrol {

inline std::string ManagedUserRoleName(int64_t userID) {
  return text::Format("managed:users:%d:permissions", userID);
}

inline std::string ManagedTeamRoleName(int64_t teamID) {
  return text::Format("managed:teams:%d:permissions", teamID);
}

inline std::string ManagedBuiltInRoleName(std::string_view basicRole) {
  return text::Format("managed:builtins:%s:permissions", text::ToLower(basicRole));
}

}  // namespace lumeris::accesscontrol
