#pragma once

#include "base/context/context.h"
#include "base/prom/registry.h"

namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::searchV2 {

class OrgIndex;

struct SearchMetrics {
  explicit SearchMetrics(prom::Registry& registry);

  // By "name".
  prom::GaugeVec& PanelDatasources;
  prom::GaugeVec& PanelTypes;
  prom::GaugeVec& PanelTransformers;

  // By "reason".
  prom::CounterVec& RequestsNotServed;
  prom::CounterVec& RequestFailures;

  prom::Histogram& SuccessDuration;
  prom::Histogram& FailureDuration;
};

/// Sets the gauges to what the panels use. What nobody uses any more keeps its last figure.
void UpdateUsageStats(const Context& ctx, const OrgIndex& index, const SearchMetrics& metrics, tracing::Tracer& tracer);

}  // namespace lumeris::searchV2
