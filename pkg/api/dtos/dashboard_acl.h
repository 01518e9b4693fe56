#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/records/records.h"
#include "pkg/models/permission.h"
#include "pkg/models/roletype/roletype.h"

namespace lumeris::dtos {

/// A level for a user, a team or a role.
struct DashboardACLUpdateItem {
  int64_t UserID = 0;
  int64_t TeamID = 0;
  std::optional<roletype::RoleType> Role;
  models::PermissionType Permission = models::PermissionType::None;
};
RECORD(DashboardACLUpdateItem);

/// The whole list of a dashboard or folder.
struct UpdateDashboardACLCommand {
  std::vector<DashboardACLUpdateItem> Items;
};
RECORD(UpdateDashboardACLCommand);

}  // namespace lumeris::dtos
