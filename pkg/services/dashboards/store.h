#pragma once

#include "base/context/context.h"
#include "pkg/models/dashboard.h"

namespace lumeris::dashboards {

/// The table of dashboards and folders. Safe to use from any thread.
class Store {
 public:
  virtual ~Store() = default;

  /// A dashboard or a folder. Fails when there is none, or the query has neither id, slug nor uid.
  virtual Result<models::Dashboard> GetDashboard(const Context& ctx, const models::GetDashboardQuery& query) = 0;
};

}  // namespace lumeris::dashboards
