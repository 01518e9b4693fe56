#pragma once

#include "base/context/context.h"
#include "pkg/models/dashboard.h"

namespace lumeris::dashboards {

/// The dashboards and folders, with the rows that hang off them. Safe to use from any thread.
class Store {
 public:
  virtual ~Store() = default;

  /// A dashboard or a folder. `ErrDashboardNotFound` when there is none, and `ErrDashboardIdentifierMissing` when the
  /// query has neither id, slug nor uid.
  virtual Result<models::Dashboard> GetDashboard(const Context& ctx, const models::GetDashboardQuery& query) = 0;

  /// Removes the user's entries from the permission lists of dashboards and folders, in all organisations.
  virtual Result<> DeleteACLByUser(const Context& ctx, int64_t userID) = 0;
};

}  // namespace lumeris::dashboards
