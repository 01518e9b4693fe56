#include "pkg/infra/usagestats/statscollector/service.h"

#include "base/tasks/ticker.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/models/stats.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::statscollector {
namespace {

void SetTotals(metrics::Catalogue& gauges, const models::SystemStats& stats) {
  const std::pair<prom::Gauge&, int64_t> totals[] = {
      {gauges.StatTotalDashboard, stats.Dashboards},
      {gauges.StatTotalFolder, stats.Folders},
      {gauges.StatTotalUsers, stats.Users},
      {gauges.StatActiveUsers, stats.ActiveUsers},
      {gauges.StatTotalPlaylists, stats.Playlists},
      {gauges.StatTotalOrgs, stats.Orgs},
      {gauges.StatTotalViewers, stats.Viewers},
      {gauges.StatTotalActiveViewers, stats.ActiveViewers},
      {gauges.StatTotalEditors, stats.Editors},
      {gauges.StatTotalActiveEditors, stats.ActiveEditors},
      {gauges.StatTotalAdmins, stats.Admins},
      {gauges.StatTotalActiveAdmins, stats.ActiveAdmins},
      {gauges.StatTotalDashboardVersions, stats.DashboardVersions},
      {gauges.StatTotalAnnotations, stats.Annotations},
      {gauges.StatTotalAlertRules, stats.AlertRules},
      {gauges.StatTotalLibraryPanels, stats.LibraryPanels},
      {gauges.StatTotalLibraryVariables, stats.LibraryVariables},
      {gauges.StatTotalDataKeys.With({"true"}), stats.ActiveDataKeys},
      {gauges.StatTotalDataKeys.With({"false"}), stats.DataKeys - stats.ActiveDataKeys},
      {gauges.StatTotalPublicDashboard, stats.PublicDashboards},
  };
  for (const auto& [gauge, total] : totals) {
    gauge.Set(static_cast<double>(total));
  }
}

}  // namespace

std::unique_ptr<Service> ProvideService(const Dependencies& dependencies) {
  return std::make_unique<Service>(dependencies);
}

Service::Service(const Dependencies& dependencies) : uses(dependencies) {
  for (const auto collect : {
           &Service::CollectSystemStats,
           &Service::CollectConcurrentUsers,
           &Service::CollectDatasourceStats,
           &Service::CollectDatasourceAccess,
           &Service::CollectElasticStats,
           &Service::CollectAlertNotifierStats,
           &Service::CollectPrometheusFlavors,
           &Service::CollectAdditionalMetrics,
       }) {
    uses.UsageStats.RegisterMetricsFunc(std::bind_front(collect, this));
  }
}

void Service::RegisterProviders(std::vector<registry::ProvidesUsageStats*> providers) {
  logger.Info("registering usage stat providers", "usageStatsProvidersLen", providers.size());
  usageStatProviders = std::move(providers);
}

Result<usagestats::Figures> Service::CollectAdditionalMetrics(const Context& ctx) {
  Figures figures;
  for (registry::ProvidesUsageStats* provider : usageStatProviders) {
    for (const auto& [name, value] : provider->GetUsageStats(ctx)) {
      figures[name] = value;
    }
  }
  return figures;
}

Result<> Service::Run(const Context& ctx) {
  tasks::Ticker ticker(uses.Clock, std::chrono::minutes(30));
  do {
    // After a failure, which has been logged, the gauges keep their values until the next tick.
    UpdateTotalStats(ctx).Ignore();
  } while (ticker.Wait(ctx));
  return ctx.Check();
}

Result<> Service::UpdateTotalStats(const Context& ctx) const {
  if (!uses.Cfg.MetricsEndpointEnabled || uses.Cfg.MetricsEndpointDisableTotalStats) {
    return {};
  }
  const auto stats = TRY_OR(uses.SQLStore.GetSystemStats(ctx), Logged("Failed to get system stats", error));
  SetTotals(uses.Metrics, stats);

  const auto byType = TRY_OR(uses.SQLStore.GetDataSourceStats(ctx), Logged("Failed to get datasource stats", error));
  for (const models::DataSourceStats& row : byType) {
    uses.Metrics.StatTotalDatasource.With({row.Type}).Set(static_cast<double>(row.Count));
  }
  return {};
}

Error Service::Logged(std::string_view message, Error error, log::Level level) const {
  // A stop of the server, or a client that has left, is nothing to report.
  if (!error.Is(ErrCanceled)) {
    logger.Log(level, message, "error", error);
  }
  return error;
}

}  // namespace lumeris::statscollector
