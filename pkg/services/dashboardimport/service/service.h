/*
 * Declares the factory of the import service and the services that it builds on.
 */
#pragma once

#include <memory>

#include "pkg/services/dashboardimport/dashboardimport.h"

// clang-format off
namespace lumeris {
namespace dashboards { class DashboardService; }
namespace librarypanels { class Service; }
namespace plugindashboards { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::dashboardimport::service {

// The import service keeps these references, so what they refer to must outlive it.
struct Dependencies {
  dashboards::DashboardService& Dashboards;
  librarypanels::Service& LibraryPanels;
  plugindashboards::Service& PluginDashboards;
};

std::unique_ptr<Service> ProvideService(const Dependencies& dependencies);

}  // namespace lumeris::dashboardimport::service
