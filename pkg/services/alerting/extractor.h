#pragma once

#include <cstdint>
#include <vector>

#include "base/context/context.h"
#include "pkg/models/alert.h"

namespace lumeris::models {
struct Dashboard;
}

namespace lumeris::user {
struct SignedInUser;
}

/// Legacy alerting: rules inside the panels of dashboards.
namespace lumeris::alerting {

/// Whoever saves a dashboard tells the extraction whether unified alerting is on.
inline constexpr ContextKey<bool> UnifiedAlertingEnabledKey;

struct DashAlertInfo {
  const user::SignedInUser& User;
  const models::Dashboard& Dash;
  int64_t OrgID;
};

/// Finds the rules in a dashboard. Safe to use from any thread.
class DashAlertExtractor {
 public:
  virtual ~DashAlertExtractor() = default;

  /// Fails at the first rule that is not valid, mostly with a `ValidationError`.
  virtual Result<> ValidateAlerts(const Context& ctx, const DashAlertInfo& info) = 0;

  /// Valid and ready to be stored.
  virtual Result<std::vector<models::Alert>> GetAlerts(const Context& ctx, const DashAlertInfo& info) = 0;
};

}  // namespace lumeris::alerting
