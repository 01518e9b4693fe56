/*
 * Fills the registry of back ends that run inside the server, one entry for each kind of data
 * source, under the identifier of its plug-in. The graph keeps every back end, and the registry is
 * only given references.
 */
#include "pellow/driver.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/plugins/backendplugin/coreplugin/registry.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/tsdb/elasticsearch/elasticsearch.h"
#include "pkg/tsdb/graphite/graphite.h"
#include "pkg/tsdb/influxdb/influxdb.h"
#include "pkg/tsdb/mssql/mssql.h"
#include "pkg/tsdb/mysql/mysql.h"
#include "pkg/tsdb/opentsdb/opentsdb.h"
#include "pkg/tsdb/postgres/postgres.h"
#include "pkg/tsdb/prometheus/prometheus.h"
#include "pkg/tsdb/testdatasource/testdata.h"
#include "pkg/tsdb/zephrinds/zephrinds.h"
#include "pkg/tsdb/zephrinlog/zephrinlog.h"

namespace lumeris::wiring {

void WireBackEnds(Graph& graph) {
  // Runs before any back end is constructed, so the drivers are registered by the time one of them
  // could open a connection.
  pellow::RegisterDrivers();
  graph.CoreBackEnds = graph.Keep(coreplugin::Registry());
  graph.ConsoleSources = graph.Keep(zephrinds::Sources());

  // Takes `backEnd` as `auto` because each call passes a `unique_ptr` to a different class. `Keep`
  // must take the object first, since `Add` gets a reference and something has to own what it
  // refers to.
  const auto add = [&](const char* plugin, auto backEnd) {
    graph.CoreBackEnds->Add(plugin, *graph.Keep(std::move(backEnd)));
  };
  const setting::Cfg& cfg = *graph.Cfg;
  const httpclient::Provider& clients = *graph.HTTPClientProvider;
  add("elasticsearch", std::make_unique<elasticsearch::Service>(clients));
  add("graphite", std::make_unique<graphite::Service>(clients, *graph.Tracer));
  add("influxdb", std::make_unique<influxdb::Service>(clients, *graph.Clock));
  add("mssql", std::make_unique<mssql::Service>(cfg, *graph.Bus, *graph.Clock));
  add("mysql", std::make_unique<mysql::Service>(cfg, clients, *graph.Bus, *graph.Clock));
  add("opentsdb", std::make_unique<opentsdb::Service>(clients));
  add("postgres", std::make_unique<postgres::Service>(cfg, *graph.Bus, *graph.Clock));
  add("prometheus", std::make_unique<prometheus::Service>(clients, cfg, *graph.Toggles, graph.Tracer, *graph.Clock));
  add("testdata", std::make_unique<testdatasource::Service>(cfg, *graph.Toggles, *graph.Clock));
  // Uses the sources made at the top of this block, which have a slot of their own in the graph
  // and so can be reached by other blocks too.
  add("zephrin", std::make_unique<zephrinds::Service>(*graph.ConsoleSources, graph.Metrics->Registry()));
  add("zephrinlog", std::make_unique<zephrinlog::Service>(clients, *graph.Toggles, *graph.Tracer, *graph.Clock));
}

}  // namespace lumeris::wiring
