/*
 * Registers three gauges under one namespace and subsystem and keeps references to them, so that
 * the ticker's owner can set them directly.
 */
#include "pkg/services/alerting/metrics/ticker.h"

namespace lumeris::alerting::metrics {
namespace {

// The gauge stays in the registry and the caller gets a reference, which is why the struct can
// hold plain references.
prom::Gauge& AddGauge(prom::Registry& registry, std::string name, std::string help) {
  return registry.Add<prom::Gauge>(
      {.Namespace = "zephrin", .Subsystem = "alerting", .Name = std::move(name), .Help = std::move(help)});
}

}  // namespace

Ticker::Ticker(prom::Registry& registry)
    : LastTickTime(AddGauge(registry, "ticker_last_consumed_tick_timestamp_seconds",
                            "Timestamp of the last consumed tick in seconds.")),
      NextTickTime(AddGauge(registry, "ticker_next_tick_timestamp_seconds",
                            "Timestamp of the next tick in seconds before it is consumed.")),
      IntervalSeconds(AddGauge(registry, "ticker_interval_seconds", "Interval at which the ticker is meant to tick.")) {
}

}  // namespace lumeris::alerting::metrics
