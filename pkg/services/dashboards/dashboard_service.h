#pragma once

#include "base/context/context.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::dashboards {

/// Dashboards and folders. Safe to use from any thread.
class DashboardService {
 public:
  virtual ~DashboardService() = default;

  /// Whether the user administers the server, the current organisation, or at least one dashboard or folder in it.
  virtual Result<bool> HasAdminPermissionInDashboardsOrFolders(const Context& ctx, const user::SignedInUser& user) = 0;
};

}  // namespace lumeris::dashboards
