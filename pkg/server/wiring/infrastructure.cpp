/*
 * Builds the key-value store and the server lock on top of the SQL store, so WireFoundation has to
 * run first.
 */
#include "pkg/infra/kvstore/kvstoreimpl/sql.h"
#include "pkg/infra/serverlock/serverlock.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::wiring {

void WireInfrastructure(Graph& graph) {
  graph.KVStore = graph.Keep(kvstore::ProvideService(*graph.SQLStore, *graph.Clock));
  graph.ServerLock = graph.Keep(serverlock::ProvideService(*graph.SQLStore, *graph.Tracer, *graph.Clock));
}

}  // namespace lumeris::wiring
