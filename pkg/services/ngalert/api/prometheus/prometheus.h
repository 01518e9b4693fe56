#pragma once

#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace routing { class RouteRegister; }
}  // namespace lumeris
namespace lumeris::ngalert {
namespace metrics { struct API; }
namespace state { class AlertInstanceManager; }
namespace store { class RuleStore; }
}  // namespace lumeris::ngalert
// clang-format on

namespace lumeris::ngalert::api {

/// Shows the states of rules and their alerts as Prometheus does.
class PrometheusAPI {
 public:
  struct Services {
    accesscontrol::AccessControl& AccessControl;
    store::RuleStore& Rules;
    const state::AlertInstanceManager& States;
    metrics::API& Metrics;
  };

  explicit PrometheusAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetAlertStatuses(lumeris::models::ReqContext& c) const;
  response::Response GetRuleStatuses(lumeris::models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::ngalert::api
