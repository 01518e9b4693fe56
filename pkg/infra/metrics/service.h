#pragma once

#include <memory>
#include <optional>

#include "pkg/infra/metrics/graphitebridge/bridge.h"
#include "pkg/registry/registry.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::metrics {

class Catalogue;

/// Counts the start of this instance, and pushes the catalogue's whole registry to the server that [metrics.graphite]
/// names, if any.
class InternalMetricsService final : public registry::BackgroundService {
 public:
  InternalMetricsService(std::optional<graphitebridge::Config> graphiteCfg, Catalogue& catalogue, tasks::Clock& clock)
      : graphiteCfg(std::move(graphiteCfg)), catalogue(catalogue), clock(clock) {}

  Result<> Run(const Context& ctx) override;

 private:
  void PushUntilDone(const Context& ctx) const;

  const std::optional<graphitebridge::Config> graphiteCfg;
  Catalogue& catalogue;
  tasks::Clock& clock;
};

/// Fails when the settings have no [metrics] section.
Result<std::unique_ptr<InternalMetricsService>> ProvideService(const setting::Cfg& cfg, Catalogue& catalogue,
                                                               tasks::Clock& clock);

}  // namespace lumeris::metrics
