#pragma once

#include <memory>
#include <vector>

#include "pkg/infra/log/log.h"
#include "pkg/infra/usagestats/statscollector/memo.h"
#include "pkg/infra/usagestats/usagestats.h"
#include "pkg/registry/registry.h"

namespace lumeris::datasources {
struct DataSource;
class DataSourceService;
}  // namespace lumeris::datasources
namespace lumeris::featuremgmt {
class FeatureCatalogue;
}
namespace lumeris::httpclient {
class Provider;
}
namespace lumeris::metrics {
class Catalogue;
}
namespace lumeris::plugins {
class Store;
}
namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::social {
class Service;
}
namespace lumeris::sqlstore {
class Store;
}

namespace lumeris::statscollector {

struct Dependencies {
  usagestats::Service& UsageStats;
  const setting::Cfg& Cfg;
  sqlstore::Store& SQLStore;
  const social::Service& Social;
  const plugins::Store& Plugins;
  const featuremgmt::FeatureCatalogue& Features;
  datasources::DataSourceService& DataSources;
  const httpclient::Provider& HTTPClientProvider;
  metrics::Catalogue& Metrics;
  tasks::Clock& Clock;
};

/// Supplies most figures of the usage report, and keeps the gauges of the server's totals up to date.
class Service final : public registry::BackgroundService {
 public:
  /// Registers its metric functions with the usage statistics, which must make no report once this is gone.
  explicit Service(const Dependencies& dependencies);

  /// Services whose figures join the report. Once, before the first report.
  void RegisterProviders(std::vector<registry::ProvidesUsageStats*> providers);

  /// Refreshes the gauges at once, and then every 30 minutes.
  Result<> Run(const Context& ctx) override;

 private:
  using Figures = usagestats::Figures;

  Result<Figures> CollectSystemStats(const Context& ctx);
  Result<Figures> CollectConcurrentUsers(const Context& ctx);
  Result<Figures> CollectDatasourceStats(const Context& ctx);
  Result<Figures> CollectDatasourceAccess(const Context& ctx);
  Result<Figures> CollectElasticStats(const Context& ctx);
  Result<Figures> CollectAlertNotifierStats(const Context& ctx);
  Result<Figures> CollectPrometheusFlavors(const Context& ctx);
  Result<Figures> CollectAdditionalMetrics(const Context& ctx);

  Result<Figures> CountPrometheusVariants(const Context& ctx) const;
  Result<std::string_view> DetectPrometheusVariant(const Context& ctx, const datasources::DataSource& dataSource) const;

  Result<> UpdateTotalStats(const Context& ctx) const;

  /// Logs the error, and hands it on.
  Error Logged(std::string_view message, Error error, log::Level level = log::Level::Error) const;

  const Dependencies uses;
  const log::Logger logger = log::New("infra.usagestats.collector");
  const Instant startTime = uses.Clock.Monotonic();
  HourlyMemo<Figures> concurrentUserStatsCache{uses.Clock};
  HourlyMemo<Figures> promFlavorCache{uses.Clock};
  std::vector<registry::ProvidesUsageStats*> usageStatProviders;
};

std::unique_ptr<Service> ProvideService(const Dependencies& dependencies);

}  // namespace lumeris::statscollector
