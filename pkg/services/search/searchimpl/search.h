#pragma once

#include <memory>

#include "pkg/services/search/search.h"

namespace lumeris::dashboards {
class DashboardService;
}

namespace lumeris::star {
class Service;
}

namespace lumeris::search {

std::unique_ptr<Service> ProvideService(dashboards::DashboardService& dashboards, star::Service& stars);

}  // namespace lumeris::search
