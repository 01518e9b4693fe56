/*
 * Declares the HTTP handlers for a user's starred dashboards, which become reachable once
 * `RegisterRoutes` has been called.
 */
#pragma once

#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace dashboards { class DashboardService; }
namespace routing { class RouteRegister; }
namespace star { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The caller's favourite dashboards.
class StarAPI {
 public:
  // Holds references only, so both services must outlive the `StarAPI`.
  struct Services {
    star::Service& Stars;
    dashboards::DashboardService& Dashboards;
  };

  explicit StarAPI(const Services& services) : services(services) {}

  // The handlers are bound to `this`, so the object must live as long as the routes are served.
  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetStars(models::ReqContext& c) const;
  response::Response StarDashboard(models::ReqContext& c) const;
  response::Response UnstarDashboard(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::api
