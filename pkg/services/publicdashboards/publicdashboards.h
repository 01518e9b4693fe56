#pragma once

#include <string_view>

#include "base/context/context.h"

namespace lumeris::publicdashboards {

/// Dashboards that are shown to whoever has their token. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// Whether anybody may see this dashboard at the moment.
  virtual Result<bool> PublicDashboardEnabled(const Context& ctx, int64_t orgID, std::string_view dashboardUID) = 0;
};

}  // namespace lumeris::publicdashboards
