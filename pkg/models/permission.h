#pragma once

#include <cstdint>
#include <string_view>

namespace lumeris::models {

/// What a permission entry allows on a dashboard or folder, or a membership in a team. A plain team member has `None`.
enum class PermissionType : int32_t { None = 0, View = 1, Edit = 2, Admin = 4 };

/// "View", "Edit" or "Admin"; empty for any other value.
constexpr std::string_view String(PermissionType permission) {
  switch (permission) {
    case PermissionType::View:
      return "View";
    case PermissionType::Edit:
      return "Edit";
    case PermissionType::Admin:
      return "Admin";
    default:
      return "";
  }
}

}  // namespace lumeris::models
