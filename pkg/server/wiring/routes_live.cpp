#include "pkg/api/live/live.h"
#include "pkg/server/wiring/live.h"
#include "pkg/server/wiring/routes.h"

namespace lumeris::wiring {

void WireLiveRoutes(Graph& graph) {
  Serve<api::LiveAPI>(graph, {.Live = *graph.Live->Service, .Dashboards = *graph.Live->Dashboards});
}

}  // namespace lumeris::wiring
