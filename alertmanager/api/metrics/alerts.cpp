/*
 * Registers the received and invalid alert counters with the version as a constant label, and
 * keeps references into the registry's metrics for callers to increment.
 */
#include "alertmanager/api/metrics/alerts.h"

namespace lumeris::alertmanager::metrics {

Alerts::Alerts(std::string_view version, prom::Registry& registry)
    : Alerts(registry.AddVec<prom::Counter>({.Name = "alertmanager_alerts_received_total",
                                             .Help = "The total number of received alerts.",
                                             .ConstLabels = {{"version", std::string(version)}}},
                                            {"status"}),
             registry.Add<prom::Counter>({.Name = "alertmanager_alerts_invalid_total",
                                          .Help = "The total number of received alerts that were invalid.",
                                          .ConstLabels = {{"version", std::string(version)}}})) {}

// Looking up both label values here creates their series at once, so each is exported as 0 before
// an alert arrives.
Alerts::Alerts(prom::CounterVec& received, prom::Counter& invalid)
    : Firing(received.With({"firing"})), Resolved(received.With({"resolved"})), Invalid(invalid) {}

}  // namespace lumeris::alertmanager::metrics
