#pragma once

#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace live { class DashboardActivityChannel; class Service; }
namespace routing { class RouteRegister; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// Live connections, and what of live messaging goes without one. docs/live.md describes both.
class LiveAPI {
 public:
  struct Services {
    live::Service& Live;
    live::DashboardActivityChannel& Dashboards;
  };

  explicit LiveAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  void Connect(models::ReqContext& c) const;
  response::Response HandleHTTPPublish(models::ReqContext& c) const;
  response::Response HandleListHTTP(models::ReqContext& c) const;
  response::Response HandleInfoHTTP(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::api
