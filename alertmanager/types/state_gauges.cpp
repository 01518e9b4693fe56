/*
 * Registers one callback gauge per state and keeps the addresses that the registry returns, so
 * that destruction withdraws just these.
 */
#include "alertmanager/types/state_gauges.h"

#include "base/prom/registry.h"

namespace lumeris::alertmanager::types {

StateGauges::StateGauges(prom::Registry& registry, const prom::Options& options, std::vector<Gauge> gauges)
    : registry(registry) {
  for (Gauge& gauge : gauges) {
    // A fresh copy for each gauge, since it is moved away below.
    prom::Options own = options;
    own.ConstLabels["state"] = gauge.State;
    registered.push_back(&registry.AddCallbackGauge(std::move(own), std::move(gauge.Read)));
  }
}

StateGauges::~StateGauges() {
  for (const prom::CallbackGauge* gauge : registered) {
    registry.Unregister(*gauge);
  }
}

}  // namespace lumeris::alertmanager::types
