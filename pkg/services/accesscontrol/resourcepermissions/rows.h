#pragma once

// What the store's reading and writing halves share.

#include <optional>
#include <span>

#include "pkg/services/accesscontrol/permissions_service.h"

namespace lumeris::resourcepermissions {

/// A row of the table "permission" with its role and the role's holder.
struct FlatResourcePermission {
  int64_t ID = 0;
  std::string RoleName;
  std::string Action;
  std::string Scope;
  int64_t UserId = 0;
  std::string UserLogin;
  std::optional<std::string> UserEmail;  ///< Absent if whoever reads the list may not read the user.
  int64_t TeamId = 0;
  std::string TeamEmail;
  std::string Team;
  std::string BuiltInRole;
  Time Created;
  Time Updated;

  /// Both functions take the kind of resource that is asked about, such as "dashboards".
  bool IsInherited(std::string_view resource) const;
  bool IsManaged(std::string_view resource) const;
};
RECORD(FlatResourcePermission);

/// The actions of all rows, and everything else of the first. Empty without rows.
accesscontrol::ResourcePermission Fold(std::span<const FlatResourcePermission> rows, std::string_view resource);

}  // namespace lumeris::resourcepermissions
