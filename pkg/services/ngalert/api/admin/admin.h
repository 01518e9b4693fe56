#pragma once

#include "pkg/api/response/or_answer.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace datasources { class DataSourceService; }
namespace routing { class RouteRegister; }
}  // namespace lumeris
namespace lumeris::ngalert {
namespace metrics { struct API; }
namespace sender { class ExternalAlertmanagerProvider; }
namespace store { class AdminConfigurationStore; }
}  // namespace lumeris::ngalert
// clang-format on

namespace lumeris::ngalert::api {

/// Lets administrators choose which alert managers get their organisation's alerts. `AlertsRouter` polls the choice.
class AdminConfigurationAPI {
 public:
  struct Services {
    accesscontrol::AccessControl& AccessControl;
    datasources::DataSourceService& DataSources;
    store::AdminConfigurationStore& Configurations;
    const sender::ExternalAlertmanagerProvider& ExternalAlertmanagers;
    metrics::API& Metrics;
  };

  explicit AdminConfigurationAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetConfiguration(lumeris::models::ReqContext& c) const;
  response::Response PostConfiguration(lumeris::models::ReqContext& c) const;
  response::Response DeleteConfiguration(lumeris::models::ReqContext& c) const;
  response::Response GetAlertmanagers(lumeris::models::ReqContext& c) const;
  response::Response GetStatus(lumeris::models::ReqContext& c) const;

  /// Whether a data source of the caller's organisation takes our alerts.
  response::OrAnswer<bool> HasExternalAlertmanager(const lumeris::models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::ngalert::api
