#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "base/http/round_tripper.h"
#include "pkg/infra/log/log.h"
#include "pkg/registry/registry.h"
#include "pkg/services/ngalert/models/admin_configuration.h"
#include "pkg/services/ngalert/schedule/schedule.h"
#include "pkg/services/ngalert/sender/external_alertmanagers.h"

// clang-format off
namespace lumeris {
namespace datasources { class DataSourceService; struct DataSource; }
namespace setting { struct UnifiedAlertingSettings; }
namespace tasks { class Clock; }
}  // namespace lumeris
namespace lumeris::ngalert {
namespace notifier { class Alertmanagers; }
namespace store { class AdminConfigurationStore; }
}  // namespace lumeris::ngalert
// clang-format on

namespace lumeris::ngalert::sender {

class ExternalAlertmanager;

/// Sends the alerts of rules to the organisation's own alert manager, to external ones, or to both. From time to time
/// it reads where to: the URLs and the choice in the organisation's admin configuration, and the data sources that are
/// marked to receive our alerts.
class AlertsRouter final : public registry::BackgroundService,
                           public schedule::AlertsSender,
                           public ExternalAlertmanagerProvider {
 public:
  struct Dependencies {
    const setting::UnifiedAlertingSettings& Cfg;
    notifier::Alertmanagers& MultiOrgNotifier;
    store::AdminConfigurationStore& AdminConfigStore;
    datasources::DataSourceService& DataSourceService;
    tasks::Clock& Clock;
  };

  explicit AlertsRouter(const Dependencies& dependencies);
  ~AlertsRouter() override;

  /// Reads the configurations and puts them in force. Fails only when they can't be read. Called once before `Run`,
  /// which repeats it.
  Result<> SyncAndApplyConfigFromDatabase(const Context& ctx);

  /// Goes on until the context ends. Then nothing is sent to external alert managers any more.
  Result<> Run(const Context& ctx) override;

  void Send(const Context& ctx, const models::AlertRuleKey& key, const definitions::PostableAlerts& alerts) override;
  void RestoreAlerts(int64_t orgID, const notifier::FormerAlerts& alerts) override;

  std::vector<url::URL> AlertmanagersFor(int64_t orgID) const override;
  std::vector<url::URL> DroppedAlertmanagersFor(int64_t orgID) const override;

 private:
  struct Route {
    models::AlertmanagersChoice SendAlertsTo = models::AlertmanagersChoice::All;
    std::shared_ptr<ExternalAlertmanager> External;  ///< Null where there are no external alert managers.
    std::string ConfigHash;                          ///< Of what it sends to; empty if that could not be applied.

    bool LeadsOnlyOutside() const;
  };

  Route RouteFor(int64_t orgID) const;
  void SetRoute(int64_t orgID, Route route);
  bool ApplyConfig(const Context& ctx, models::AdminConfiguration configuration);
  void StopAllBut(const std::set<int64_t>& orgIDs);

  Result<std::vector<std::string>> AlertmanagersFromDatasources(const Context& ctx, int64_t orgID) const;
  Result<std::string> BuildExternalURL(const Context& ctx, const datasources::DataSource& dataSource) const;

  const Dependencies services;
  const http::Sender transport;
  const log::Logger logger = log::New("alerts-router");

  mutable std::mutex mutex;
  std::map<int64_t, Route> routes;
};

}  // namespace lumeris::ngalert::sender
