#include "pkg/plugins/backendplugin/coreplugin/registry.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/tsdb/testdatasource/testdata.h"

namespace lumeris::wiring {

void WireBackEnds(Graph& graph) {
  graph.CoreBackEnds = graph.Keep(coreplugin::Registry());
  graph.CoreBackEnds->Add("testdata", *graph.Keep(std::make_unique<testdatasource::Service>(*graph.Cfg)));
}

}  // namespace lumeris::wiring
