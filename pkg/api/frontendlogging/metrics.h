#pragma once

#include "pkg/api/response/response.h"

namespace lumeris::metrics {
class Catalogue;
}
namespace lumeris::routing {
class RouteRegister;
}

namespace lumeris::api {

/// Takes the timings of the front end's start from browsers.
class FrontendMetricsAPI {
 public:
  struct Services {
    const metrics::Catalogue& Metrics;
  };

  explicit FrontendMetricsAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response PostFrontendMetrics(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::api
