#pragma once

// The rows that legacy alerting keeps for dashboards. Each step works in its caller's session.

#include <cstdint>
#include <vector>

#include "pkg/infra/log/log.h"
#include "pkg/services/sqlstore/db_session.h"

namespace lumeris::models {
struct Alert;
}
namespace lumeris::tag {
class Service;
}

namespace lumeris::sqlstore {

/// Makes these the alerts of the dashboard. An alert of a panel that had one before keeps its id and state. `ctx` must
/// carry the session's transaction.
Result<> ReplaceAlerts(const Context& ctx, DBSession& session, tag::Service& tags, int64_t dashboardID,
                       const std::vector<models::Alert>& alerts, const Time& now, const log::Logger& logger);

/// With their tags and the states of their notifications. Their annotations go with the dashboards.
Result<> DeleteAlertsOfDashboards(DBSession& session, const std::vector<int64_t>& dashboardIDs,
                                  const log::Logger& logger);

}  // namespace lumeris::sqlstore
