#include "pkg/server/wiring/blocks.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/team/teamimpl/team.h"

namespace lumeris::wiring {

void WireAccounts(Graph& graph) {
  graph.Teams = graph.Keep(team::ProvideService(*graph.SQLStore, *graph.Cfg, *graph.Clock));
}

}  // namespace lumeris::wiring
