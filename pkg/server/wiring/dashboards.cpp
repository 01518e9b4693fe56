#include "pkg/server/wiring/blocks.h"
#include "pkg/services/dashboards/database/store.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/store/storeimpl/entity_events.h"

namespace lumeris::wiring {

void WireDashboardStore(Graph& graph) {
  graph.EntityEvents = graph.Keep(store::ProvideEntityEventsService(*graph.SQLStore, *graph.Toggles, *graph.Clock));
  graph.DashboardStore = graph.Keep(dashboards::database::ProvideDashboardStore({.DB = *graph.SQLStore,
                                                                                 .Cfg = *graph.Cfg,
                                                                                 .Features = *graph.Toggles,
                                                                                 .Tags = *graph.Tags,
                                                                                 .Clock = *graph.Clock,
                                                                                 .Metrics = *graph.Metrics}));
}

}  // namespace lumeris::wiring
