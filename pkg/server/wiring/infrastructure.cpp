#include "pkg/infra/kvstore/kvstoreimpl/sql.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::wiring {

void WireInfrastructure(Graph& graph) {
  graph.KVStore = graph.Keep(kvstore::ProvideService(*graph.SQLStore, *graph.Clock));
}

}  // namespace lumeris::wiring
