#pragma once

#include "pkg/services/ngalert/api/external/proxy.h"

// clang-format off
namespace lumeris {
class Time;
namespace accesscontrol { class AccessControl; }
namespace datasourceproxy { class DataSourceProxyService; }
namespace datasources { class CacheService; }
namespace routing { class RouteRegister; }
namespace tasks { class Clock; }
}  // namespace lumeris
namespace lumeris::ngalert {
namespace eval { class Evaluator; }
namespace metrics { struct API; }
namespace models { struct AlertQuery; }
}  // namespace lumeris::ngalert
// clang-format on

namespace lumeris::ngalert::api {

/// Tries out the condition of a rule before it is saved.
class TestingAPI {
 public:
  struct Services {
    accesscontrol::AccessControl& AccessControl;
    eval::Evaluator& Evaluator;
    datasources::CacheService& DataSourceCache;
    datasourceproxy::DataSourceProxyService& DataProxy;
    const tasks::Clock& Clock;
    metrics::API& Metrics;
  };

  explicit TestingAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response EvalQueries(lumeris::models::ReqContext& c) const;
  response::Response TestRule(lumeris::models::ReqContext& c) const;
  response::Response TestExternalRule(lumeris::models::ReqContext& c) const;

  Result<> MayQuery(const lumeris::models::ReqContext& c, const std::vector<models::AlertQuery>& queries) const;

  const Services services;
  const AlertingProxy proxy{services.AccessControl, services.DataProxy};
};

}  // namespace lumeris::ngalert::api
