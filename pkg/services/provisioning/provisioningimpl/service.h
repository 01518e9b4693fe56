#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/tasks/mutex.h"
#include "pkg/infra/log/log.h"
#include "pkg/registry/registry.h"
#include "pkg/services/provisioning/alerting/alerting.h"
#include "pkg/services/provisioning/dashboard_readers.h"
#include "pkg/services/provisioning/provisioning.h"
#include "pkg/services/provisioning/reloading.h"

// clang-format off
namespace lumeris {
namespace alerting { class AlertNotificationService; }
namespace correlations { class Service; }
namespace dashboards { class DashboardProvisioningService; }
namespace datasources { class DataSourceService; }
namespace plugins { class Store; }
namespace pluginsettings { class Service; }
namespace searchV2 { class SearchService; }
namespace setting { struct Cfg; }
namespace sqlstore { class Store; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::provisioning {

namespace dashboards {
class Provisioner;
}

struct Dependencies {
  const setting::Cfg& Cfg;
  tasks::Clock& Clock;
  sqlstore::Store& SQLStore;
  const lumeris::plugins::Store& PluginStore;
  lumeris::dashboards::DashboardProvisioningService& DashboardProvisioning;
  lumeris::datasources::DataSourceService& DataSources;
  correlations::Service& Correlations;
  pluginsettings::Service& PluginSettings;
  lumeris::alerting::AlertNotificationService& Notifications;
  alerting::Services Alerting;
  searchV2::SearchService* Search = nullptr;  ///< Null while there is no index.
};

/// Applies the files below the settings' provisioning path, which has a directory for each kind. Dashboards follow
/// in the background, and are then kept in line with their files; the others are applied at the start and on request.
class ProvisioningServiceImpl final : public ProvisioningService,
                                      public DashboardReaders,
                                      public Reloading,
                                      public registry::BackgroundService {
 public:
  explicit ProvisioningServiceImpl(const Dependencies& services);
  ~ProvisioningServiceImpl() override;

  Result<> RunInitProvisioners(const Context& ctx) override;

  /// Fails, and thereby ends the server, when the dashboards can't be provisioned at first.
  Result<> Run(const Context& ctx) override;

  /// Waits for the walks of the readers that it replaces. After a failure the former readers stay, unless all that has
  /// failed are providers that were passed over.
  Result<> ProvisionDashboards(const Context& ctx) override;
  Result<> ProvisionDatasources(const Context& ctx) override;
  Result<> ProvisionPlugins(const Context& ctx) override;
  Result<> ProvisionNotifications(const Context& ctx) override;
  /// Also while unified alerting is switched off. Contact points then fail, for an organisation that never had it on.
  Result<> ProvisionAlerting(const Context& ctx) override;

  // Before the first provisioning every reader is unknown.

  bool GetAllowUIUpdatesFromConfig(std::string_view name) const override;
  std::string GetDashboardProvisionerResolvedPath(std::string_view name) const override;

 private:
  std::string PathOf(std::string_view kind) const;
  /// Logs a failure, with a line for each entry that was passed over. Returns it with the prefix.
  Result<> Report(const Result<>& provisioned, std::string_view prefix, std::string_view message) const;
  std::shared_ptr<dashboards::Provisioner> Current() const;

  const Dependencies services;
  const log::Logger logger = log::New("provisioning");

  tasks::Mutex provisioningDashboards;  ///< Held by whoever replaces the provisioner, starts its polling or ends that.
  std::optional<Context> running;       ///< While the dashboards are polled.
  mutable std::mutex mutex;             ///< Guards only the pointer, so that nobody who asks waits for a walk.
  std::shared_ptr<dashboards::Provisioner> dashboardProvisioner;
};

}  // namespace lumeris::provisioning
