#pragma once

#include <cstdint>
#include <string>

#include "base/text/format.h"

/// Managed roles hold the permissions that were granted on single resources.
namespace lumeris::accesscontrol {

inline std::string ManagedUserRoleName(int64_t userID) {
  return text::Format("managed:users:%d:permissions", userID);
}

}  // namespace lumeris::accesscontrol
