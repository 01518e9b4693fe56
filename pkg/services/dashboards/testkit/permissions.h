#pragma once

#include <vector>

#include "pkg/models/dashboard_acl.h"

namespace lumeris::models {
struct Dashboard;
}

namespace lumeris::wiring {
class Graph;
}

namespace lumeris::dashboards::testkit {

/// Makes `entries` all the permissions on the dashboard or folder itself, whether access control is on or off. They
/// need no ids but that of the user or team.
void SetPermissions(const wiring::Graph& graph, const models::Dashboard& row,
                    std::vector<models::DashboardACL> entries);

}  // namespace lumeris::dashboards::testkit
