#include "pkg/server/wiring/routes.h"

#include "pkg/server/wiring/blocks.h"

namespace lumeris::wiring {

void WireRoutes(Graph& graph) {
  WireSignInRoutes(graph);
  WireAccountRoutes(graph);
  WireContentRoutes(graph);
  WireDataRoutes(graph);
  WireShellRoutes(graph);
}

}  // namespace lumeris::wiring
