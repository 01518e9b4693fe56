#pragma once

#include <memory>

#include "pkg/services/thumbs/service.h"

// clang-format off
namespace lumeris {
namespace dashboards { class DashboardService; }
namespace dashboardthumbs { class Service; }
namespace datasources::permissions { class DatasourcePermissionsService; }
namespace featuremgmt { class FeatureToggles; }
namespace guardian { class Guardians; }
namespace live { class Publisher; }
namespace org { class Service; }
namespace rendering { class Service; }
namespace routing { class RouteRegister; }
namespace searchV2 { class SearchService; }
namespace serverlock { class ServerLockService; }
namespace serviceaccounts { class Service; class Store; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::thumbs {

struct Dependencies {
  const setting::Cfg& Cfg;
  const featuremgmt::FeatureToggles& Features;
  serverlock::ServerLockService& ServerLock;
  rendering::Service& Rendering;
  live::Publisher& Live;
  serviceaccounts::Service& ServiceAccounts;
  serviceaccounts::Store& ServiceAccountsStore;
  org::Service& Orgs;
  dashboards::DashboardService& Dashboards;
  guardian::Guardians& Guardians;
  dashboardthumbs::Service& Thumbnails;
  searchV2::SearchService& Search;
  datasources::permissions::DatasourcePermissionsService& DataSourceFilter;
  tasks::Clock& Clock;
};

/// Sets up the crawler's accounts. While previews are switched off, gives a service that does nothing and says so.
std::unique_ptr<Service> ProvideService(const Dependencies& services);

/// The service must outlive the routes.
void RegisterRoutes(routing::RouteRegister& routes, const featuremgmt::FeatureToggles& features, Service& service);

}  // namespace lumeris::thumbs
