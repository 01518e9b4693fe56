#include "pkg/api/documentation/documentation.h"
#include "pkg/server/wiring/routes.h"

namespace lumeris::wiring {

void WireShellRoutes(Graph& graph) {
  Serve<api::DocumentationAPI>(graph, {.Features = *graph.Toggles});
}

}  // namespace lumeris::wiring
