#pragma once

#include <memory>

// clang-format off
namespace lumeris {
class Context;
namespace bus { class Bus; }
namespace dashboardimport { class Service; }
namespace dashboards { class DashboardService; class PluginService; }
namespace plugindashboards { class Service; }
namespace plugins { class Store; }
namespace pluginsettings { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::plugindashboards::service {

struct UpdaterDependencies {
  bus::Bus& Bus;
  const plugins::Store& Plugins;
  plugindashboards::Service& PluginDashboards;
  dashboardimport::Service& Import;
  pluginsettings::Service& PluginSettings;
  dashboards::PluginService& DashboardsOfPlugins;
  dashboards::DashboardService& Dashboards;
};

/// Keeps the dashboards that apps bring along in step with the apps. In each organisation they come when the app is
/// enabled and go when it is disabled. It replaces and deletes only what the same app has brought.
class DashboardUpdater {
 public:
  virtual ~DashboardUpdater() = default;

  /// Renews those whose app has another version than before. Called at each start, before anybody is served.
  virtual void UpdateAppDashboards(const Context& ctx) = 0;
};

std::unique_ptr<DashboardUpdater> ProvideDashboardUpdater(const UpdaterDependencies& dependencies);

}  // namespace lumeris::plugindashboards::service
