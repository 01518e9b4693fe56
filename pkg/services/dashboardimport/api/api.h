/*
 * Declares the HTTP front of the dashboard import, which registers one route and answers it by
 * means of other services.
 */
#pragma once

#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; class Service; }
namespace dashboardimport { class Service; }
namespace plugins { class Store; }
namespace quota { class Service; }
namespace routing { class RouteRegister; }
}  // namespace lumeris
// clang-format on

namespace lumeris::dashboardimport::api {

class ImportDashboardAPI {
 public:
  // References only, so the services must outlive the object that is made from them.
  struct Services {
    dashboardimport::Service& Import;
    quota::Service& Quotas;
    const plugins::Store& Plugins;
    accesscontrol::AccessControl& AccessControl;
    accesscontrol::Service& AccessService;
  };

  explicit ImportDashboardAPI(const Services& services) : services(services) {}

  // The route's handler is bound to `this`, so the object must stay in place for as long as
  // requests are served.
  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response ImportDashboard(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::dashboardimport::api
