#include "pkg/api/documentation/documentation.h"
#include "pkg/server/wiring/blocks.h"

namespace lumeris::wiring {
namespace {

template <class Area>
void Serve(Graph& graph, const typename Area::Services& services) {
  graph.Keep(std::make_unique<Area>(services))->RegisterRoutes(*graph.RouteRegister);
}

}  // namespace

void WireRoutes(Graph& graph) {
  Serve<api::DocumentationAPI>(graph, {.Features = *graph.Toggles});
}

}  // namespace lumeris::wiring
