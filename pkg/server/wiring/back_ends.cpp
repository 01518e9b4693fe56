#include "pkg/plugins/backendplugin/coreplugin/registry.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/tsdb/influxdb/influxdb.h"
#include "pkg/tsdb/testdatasource/testdata.h"
#include "pkg/tsdb/zephrinlog/zephrinlog.h"

namespace lumeris::wiring {

void WireBackEnds(Graph& graph) {
  graph.CoreBackEnds = graph.Keep(coreplugin::Registry());
  graph.CoreBackEnds->Add("influxdb",
                          *graph.Keep(std::make_unique<influxdb::Service>(*graph.HTTPClientProvider, *graph.Clock)));
  graph.CoreBackEnds->Add("testdata", *graph.Keep(std::make_unique<testdatasource::Service>(*graph.Cfg)));
  graph.CoreBackEnds->Add("zephrinlog",
                          *graph.Keep(std::make_unique<zephrinlog::Service>(*graph.HTTPClientProvider, *graph.Tracer)));
}

}  // namespace lumeris::wiring
