#pragma once

#include "pkg/api/response/or_answer.h"
#include "pkg/models/dashboard.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class Service; }
namespace dashboards { class DashboardProvisioningService; class DashboardService; struct SaveDashboardDTO; }
namespace librarypanels { class Service; }
namespace live { class DashboardActivityChannel; }
namespace metrics { class Catalogue; }
namespace plugins { class Store; }
namespace provisioning { class DashboardReaders; }
namespace quota { class Service; }
namespace setting { struct Cfg; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// Every save through the API comes here, be it of a new model or of an old version. Safe to use from any thread.
class DashboardSaving {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    metrics::Catalogue& Metrics;
    accesscontrol::Service& AccessService;
    const plugins::Store& Plugins;
    quota::Service& Quotas;
    dashboards::DashboardService& Dashboards;
    dashboards::DashboardProvisioningService& ProvisionedDashboards;
    const provisioning::DashboardReaders& Provisioning;
    librarypanels::Service* LibraryPanels = nullptr;  ///< Null: models are stored as they are.
    live::DashboardActivityChannel* Live = nullptr;   ///< Null: nobody is told.
  };

  explicit DashboardSaving(const Services& services) : services(services) {}

  /// Saves as the caller, in the caller's organisation, and answers the request.
  response::Response PostDashboard(models::ReqContext& c, models::SaveDashboardCommand command) const;

 private:
  /// Whatever the caller's rights: the save checks them, and who may edit a dashboard need not see its folder.
  response::OrAnswer<int64_t> FolderIDOf(const models::ReqContext& c, const std::string& uid) const;

  /// Refuses a new dashboard where the organisation or the server has as many as it may.
  response::OrAnswer<> CheckQuota(const models::ReqContext& c, const models::Dashboard& dashboard) const;

  /// Whether a dashboard that comes from a file may be changed here. That is up to the file's reader.
  response::OrAnswer<bool> AllowsUIUpdates(const models::ReqContext& c, const models::Dashboard& dashboard) const;

  /// Tells those who look at the dashboard how the save went; false when that failed.
  bool Broadcast(const models::ReqContext& c, const dashboards::SaveDashboardDTO& save,
                 const Result<models::Dashboard>& saved) const;

  const Services services;
};

}  // namespace lumeris::api
