#include "pkg/api/live/live.h"
#include "pkg/api/live/pipeline.h"
#include "pkg/server/wiring/live.h"
#include "pkg/server/wiring/routes.h"

namespace lumeris::wiring {

void WireLiveRoutes(Graph& graph) {
  Serve<api::LiveAPI>(graph, {.Live = *graph.Live->Service, .Dashboards = *graph.Live->Dashboards});
  if (graph.Live->Pipeline) {
    Serve<api::LivePipelineAPI>(graph, {.Storage = graph.Live->RuleStorage ? &*graph.Live->RuleStorage : nullptr,
                                        .Trial = *graph.Live->RuleTrial,
                                        .Secrets = *graph.Secrets});
  }
}

}  // namespace lumeris::wiring
