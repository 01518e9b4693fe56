#pragma once

#include "base/prom/registry.h"

namespace lumeris::alerting::metrics {

/// What a ticker shows of itself, in seconds. The registry must outlive it, and has one for each prefix.
struct Ticker {
  explicit Ticker(prom::Registry& registry);

  prom::Gauge& LastTickTime;
  prom::Gauge& NextTickTime;
  prom::Gauge& IntervalSeconds;
};

}  // namespace lumeris::alerting::metrics
