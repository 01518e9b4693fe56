/*
 * Builds the base that other blocks stand on, from the tracer and the bus to the SQL store. Clock,
 * Metrics and Cfg must already be in the graph. Tracer, bus and cache come before the store,
 * because the store takes all three.
 */
#include "base/localcache/cache.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/bus/busimpl/in_proc_bus.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/infra/tracing/tracingimpl/service.h"
#include "pkg/registry/lifetime.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/services/ngalert/notifier/channels/factory.h"
#include "pkg/services/sqlstore/migrations/migrations.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"
#include "pkg/setting/provider.h"

namespace lumeris::wiring {

Result<> WireFoundation(Graph& graph) {
  graph.Lifetime = graph.Keep(std::make_unique<registry::Lifetime>());
  graph.RouteRegister = graph.Keep(routing::ProvideRegister());
  // On failure TRY returns the error at once; what was kept so far stays with the graph, which
  // destroys it.
  graph.Tracer = graph.Keep(TRY(tracing::ProvideService(*graph.Cfg)));
  graph.Bus = graph.Keep(bus::ProvideBus(*graph.Tracer));
  graph.LocalCache = graph.Keep(localcache::ProvideService(*graph.Clock));
  // Has no slot but is still kept in the graph: a local object would be gone on return, while the
  // store built from it lives on.
  const migrations::OSSMigrations& migrations = *graph.Keep(migrations::OSSMigrations(ngalert::channels::Factory));
  graph.SQLStore = graph.Keep(TRY(sqlstore::ProvideService({.Cfg = *graph.Cfg,
                                                            .CacheService = graph.LocalCache,
                                                            .Migrations = migrations,
                                                            .Bus = *graph.Bus,
                                                            .Tracer = *graph.Tracer,
                                                            .Metrics = graph.Metrics->Registry(),
                                                            .Clock = *graph.Clock})));
  graph.SettingsProvider = graph.Keep(setting::OSSImpl(*graph.Cfg));
  return {};
}

}  // namespace lumeris::wiring
