#pragma once

#include <memory>
#include <vector>

#include "base/tasks/mutex.h"
#include "pkg/infra/kvstore/kvstore.h"
#include "pkg/infra/log/log.h"
#include "pkg/infra/usagestats/usagestats.h"
#include "pkg/registry/registry.h"

namespace lumeris {
class Time;
}
namespace lumeris::plugins {
class Store;
}
namespace lumeris::routing {
class RouteRegister;
}
namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::usagestats::service {

class UsageStats final : public Service, public registry::BackgroundService {
 public:
  UsageStats(const setting::Cfg& cfg, const plugins::Store& pluginStore, kvstore::KVStore& store, tasks::Clock& clock);

  Report GetUsageReport(const Context& ctx) override;
  void RegisterMetricsFunc(MetricsFunc function) override;
  void RegisterSendReportCallback(SendReportCallbackFunc callback) override;
  bool ShouldBeReported(const Context& ctx, std::string_view pluginID) const override;

  /// Ends a reporting period every 24 hours, counted across restarts.
  Result<> Run(const Context& ctx) override;

  /// Made and stored when it is first asked for. Empty when that fails.
  std::string GetUsageStatsId(const Context& ctx);

 private:
  Figures GatherMetrics(const Context& ctx) const;
  std::optional<Time> LastSent(const Context& ctx) const;
  void EndPeriod(const Context& ctx) const;

  const setting::Cfg& cfg;
  const plugins::Store& pluginStore;
  const kvstore::NamespacedKVStore kvStore;
  tasks::Clock& clock;
  const log::Logger logger = log::New("infra.usagestats");
  std::vector<MetricsFunc> externalMetrics;
  std::vector<SendReportCallbackFunc> sendReportCallbacks;
  tasks::Mutex idMutex;  ///< Keeps two first reports from making an id each.
};

/// Also adds the route GET /api/admin/usage-report-preview, for server administrators.
std::unique_ptr<UsageStats> ProvideService(const setting::Cfg& cfg, const plugins::Store& pluginStore,
                                           kvstore::KVStore& store, routing::RouteRegister& routes,
                                           tasks::Clock& clock);

}  // namespace lumeris::usagestats::service
