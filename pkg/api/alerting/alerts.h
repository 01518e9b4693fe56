#pragma once

#include "pkg/api/response/or_answer.h"

// clang-format off
namespace lumeris {
namespace alerting { class AlertEngine; class AlertStore; }
namespace dashboards { class DashboardService; }
namespace guardian { class Guardians; }
namespace models { struct Alert; }
namespace routing { class RouteRegister; }
namespace search { class Service; }
namespace setting { struct Cfg; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The alerts of legacy alerting, which live in the panels of dashboards.
class AlertsAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    alerting::AlertEngine& Engine;
    alerting::AlertStore& Alerts;
    search::Service& Search;
    dashboards::DashboardService& Dashboards;
    guardian::Guardians& Guardians;
  };

  explicit AlertsAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response ValidateOrgAlert(models::ReqContext& c) const;
  response::Response GetAlertStatesForDashboard(models::ReqContext& c) const;
  response::Response GetAlerts(models::ReqContext& c) const;
  response::Response AlertTest(models::ReqContext& c) const;
  response::Response GetAlert(models::ReqContext& c) const;
  response::Response PauseAlert(models::ReqContext& c) const;
  response::Response PauseAllAlerts(models::ReqContext& c) const;

  /// Who may see an alert's dashboard may see the alert. If the dashboard is gone, the whole organisation may.
  Result<bool> MayView(const models::ReqContext& c, const models::Alert& alert) const;
  response::OrAnswer<> RequireLegacyAlerting() const;

  const Services services;
};

}  // namespace lumeris::api
