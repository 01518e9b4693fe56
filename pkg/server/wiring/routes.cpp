/*
 * Registers the API's routes area by area; the shell goes first because account and content routes
 * dereference graph.IndexPage, which it sets.
 */
#include "pkg/server/wiring/routes.h"

#include "pkg/server/wiring/blocks.h"

namespace lumeris::wiring {

void WireRoutes(Graph& graph) {
  WireShellRoutes(graph);
  WireSignInRoutes(graph);
  WireAccountRoutes(graph);
  WireContentRoutes(graph);
  WireDataRoutes(graph);
  WireAlertingRoutes(graph);
  WireLiveRoutes(graph);
  WireExportRoutes(graph);
}

}  // namespace lumeris::wiring
