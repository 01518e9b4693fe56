#include "pkg/plugins/backendplugin/coreplugin/registry.h"
#include "pkg/server/wiring/blocks.h"

namespace lumeris::wiring {

// Each joins with a line such as `graph.CoreBackEnds->Add("testdata", *graph.Keep(...))`.
void WireBackEnds(Graph& graph) {
  graph.CoreBackEnds = graph.Keep(coreplugin::Registry());
}

}  // namespace lumeris::wiring
