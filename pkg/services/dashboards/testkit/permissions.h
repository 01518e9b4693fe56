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

/// Makes these all the entries of the dashboard or folder itself, where access control is on as where it is off. They
/// need no ids but that of the user or team.
void SetPermissions(const wiring::Graph& graph, const models::Dashboard& row,
                    std::vector<models::DashboardACL> entries);

}  // namespace lumeris::dashboards::testkit
