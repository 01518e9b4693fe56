/*
 * Registers the routes for live messaging and pushing, and those for managing the pipeline only if
 * there is one.
 */
#include "pkg/api/live/live.h"
#include "pkg/api/live/pipeline.h"
#include "pkg/api/live/push.h"
#include "pkg/server/wiring/live.h"
#include "pkg/server/wiring/routes.h"

namespace lumeris::wiring {

void WireLiveRoutes(Graph& graph) {
  const Live& live = *graph.Live;
  Serve<api::LiveAPI>(graph, {.Live = *live.Service, .Dashboards = *live.Dashboards});
  // The push area works without a pipeline and is then given a null pointer, which it has to test
  // before use.
  Serve<api::LivePushAPI>(graph, {.Live = *live.Service,
                                  .ManagedStreams = *live.ManagedStreams,
                                  .Pipeline = live.Pipeline ? &*live.Pipeline : nullptr,
                                  .Clock = *graph.Clock});
  // RuleTrial is dereferenced unchecked, so it must exist whenever Pipeline does; RuleStorage may
  // be missing and then arrives as null.
  if (live.Pipeline) {
    Serve<api::LivePipelineAPI>(graph, {.Storage = live.RuleStorage ? &*live.RuleStorage : nullptr,
                                        .Trial = *live.RuleTrial,
                                        .Secrets = *graph.Secrets});
  }
}

}  // namespace lumeris::wiring
