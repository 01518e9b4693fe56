#include "pkg/server/wiring/routes.h"
#include "pkg/services/queryhistory/api/api.h"

namespace lumeris::wiring {

void WireContentRoutes(Graph& graph) {
  Serve<queryhistory::api::QueryHistoryAPI>(
      graph, {.Cfg = *graph.Cfg, .Clock = *graph.Clock, .QueryHistory = *graph.QueryHistory});
}

}  // namespace lumeris::wiring
