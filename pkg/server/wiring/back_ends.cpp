#include "pellow/driver.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/plugins/backendplugin/coreplugin/registry.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/tsdb/elasticsearch/elasticsearch.h"
#include "pkg/tsdb/mysql/mysql.h"
#include "pkg/tsdb/postgres/postgres.h"
#include "pkg/tsdb/mssql/mssql.h"
#include "pkg/tsdb/graphite/graphite.h"
#include "pkg/tsdb/influxdb/influxdb.h"
#include "pkg/tsdb/opentsdb/opentsdb.h"
#include "pkg/tsdb/prometheus/prometheus.h"
#include "pkg/tsdb/testdatasource/testdata.h"
#include "pkg/tsdb/zephrinds/zephrinds.h"
#include "pkg/tsdb/zephrinlog/zephrinlog.h"

namespace lumeris::wiring {

void WireBackEnds(Graph& graph) {
  pellow::RegisterDrivers();
  graph.CoreBackEnds = graph.Keep(coreplugin::Registry());
  graph.CoreBackEnds->Add("influxdb",
                          *graph.Keep(std::make_unique<influxdb::Service>(*graph.HTTPClientProvider, *graph.Clock)));
  graph.CoreBackEnds->Add(
      "prometheus", *graph.Keep(std::make_unique<prometheus::Service>(*graph.HTTPClientProvider, *graph.Cfg,
                                                                      *graph.Toggles, graph.Tracer, *graph.Clock)));
  graph.CoreBackEnds->Add("elasticsearch",
                          *graph.Keep(std::make_unique<elasticsearch::Service>(*graph.HTTPClientProvider)));
  graph.CoreBackEnds->Add("mysql",
                          *graph.Keep(std::make_unique<mysql::Service>(*graph.Cfg, *graph.HTTPClientProvider)));
  graph.CoreBackEnds->Add("postgres", *graph.Keep(std::make_unique<postgres::Service>(*graph.Cfg)));
  graph.CoreBackEnds->Add("mssql", *graph.Keep(std::make_unique<mssql::Service>(*graph.Cfg)));
  graph.CoreBackEnds->Add(
      "testdata", *graph.Keep(std::make_unique<testdatasource::Service>(*graph.Cfg, *graph.Toggles, *graph.Clock)));
  graph.CoreBackEnds->Add("zephrinlog",
                          *graph.Keep(std::make_unique<zephrinlog::Service>(*graph.HTTPClientProvider, *graph.Toggles,
                                                                            *graph.Tracer, *graph.Clock)));
                          *graph.Keep(std::make_unique<zephrinlog::Service>(*graph.HTTPClientProvider, *graph.Tracer)));
  graph.CoreBackEnds->Add("graphite",
                          *graph.Keep(std::make_unique<graphite::Service>(*graph.HTTPClientProvider, *graph.Tracer)));
  graph.CoreBackEnds->Add("opentsdb", *graph.Keep(std::make_unique<opentsdb::Service>(*graph.HTTPClientProvider)));
  graph.ConsoleSources = graph.Keep(zephrinds::Sources());
  graph.CoreBackEnds->Add(
      "zephrin", *graph.Keep(std::make_unique<zephrinds::Service>(*graph.ConsoleSources, graph.Metrics->Registry())));
}

}  // namespace lumeris::wiring
