#pragma once

#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace featuremgmt { class FeatureToggles; }
namespace query { class Service; }
namespace routing { class RouteRegister; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// Queries of data sources, and expressions over them.
class QueryAPI {
 public:
  struct Services {
    accesscontrol::AccessControl& AccessControl;
    const featuremgmt::FeatureToggles& Toggles;
    query::Service& Queries;
  };

  explicit QueryAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response QueryMetricsV2(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::api
