/*
 * Registers the search metrics and refreshes the three usage gauges from a search index. The
 * SearchMetrics constructor adds seven metrics to the registry and keeps references to them, so
 * the metrics have to outlive the struct. UpdateUsageStats later counts panels by datasource type,
 * panel type and transformer, and writes each count to the gauge labelled with that value.
 */
#include "pkg/services/searchV2/searchimpl/usage.h"

#include "pkg/infra/tracing/tracing.h"
#include "pkg/services/searchV2/searchimpl/matching.h"

namespace lumeris::searchV2 {
namespace {

// Passed to CountPanels for each field separately, not shared among the three.
constexpr int64_t MostFrequentValues = 50;

prom::GaugeVec& Gauges(prom::Registry& registry, const char* name, const char* help) {
  return registry.AddVec<prom::Gauge>({.Namespace = "zephrin", .Name = name, .Help = help}, {"name"});
}

prom::CounterVec& Counters(prom::Registry& registry, const char* name, const char* help) {
  return registry.AddVec<prom::Counter>({.Namespace = "zephrin", .Subsystem = "search", .Name = name, .Help = help},
                                        {"reason"});
}

// Bucket bounds are upper limits in seconds, from 5 ms to 100 s. A request of 0.03 s first counts
// in the 0.05 bucket, and one of 120 s exceeds every bound listed here.
prom::Histogram& Durations(prom::Registry& registry, const char* name) {
  return registry.Add<prom::Histogram>(
      {.Namespace = "zephrin",
       .Subsystem = "search",
       .Name = name,
       .Buckets = {0.005, 0.01, 0.025, 0.05, 0.1, 0.25, 0.5, 1, 2.5, 5, 10, 25, 50, 100}});
}

}  // namespace

SearchMetrics::SearchMetrics(prom::Registry& registry)
    : PanelDatasources(Gauges(registry, "panel_datasource_usage",
                              "indicates how many panels across all dashboards reference each datasource type")),
      PanelTypes(Gauges(registry, "panel_type_usage",
                        "a metric indicating how many panels across all dashboards use each plugin panel type")),
      PanelTransformers(
          Gauges(registry, "panel_transformer_usage", "indicates how many panels use each transformer type")),
      RequestsNotServed(Counters(registry, "dashboard_search_requests_not_served_total",
                                 "A counter for dashboard search requests that could not be served due to an ongoing "
                                 "search engine indexing")),
      RequestFailures(
          Counters(registry, "dashboard_search_failures_total", "A counter for failed dashboard search requests")),
      SuccessDuration(Durations(registry, "dashboard_search_successes_duration_seconds")),
      FailureDuration(Durations(registry, "dashboard_search_failures_duration_seconds")) {}

void UpdateUsageStats(const Context& ctx, const OrgIndex& index, const SearchMetrics& metrics,
                      tracing::Tracer& tracer) {
  const auto span = tracer.Start(ctx, "searchV2 updateUsageStats");
  // The struct is const, but its members are references, so the gauges behind them can still be
  // changed through these pointers.
  const std::pair<Field, prom::GaugeVec*> usage[] = {{Field::DsType, &metrics.PanelDatasources},
                                                     {Field::PanelType, &metrics.PanelTypes},
                                                     {Field::Transformer, &metrics.PanelTransformers}};
  for (const auto& [field, gauges] : usage) {
    for (const FacetValue& value : CountPanels(index, field, MostFrequentValues)) {
      // An empty value would otherwise become a series with an empty "name" label.
      if (!value.Value.empty()) {
        // Set replaces the old figure, so repeated runs don't add up: 12 panels in one run and 9
        // in the next leave the gauge at 9.
        gauges->With({value.Value}).Set(static_cast<double>(value.Count));
      }
    }
  }
}

}  // namespace lumeris::searchV2
