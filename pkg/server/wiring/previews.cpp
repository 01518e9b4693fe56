#include "pkg/server/wiring/blocks.h"
#include "pkg/server/wiring/live.h"
#include "pkg/server/wiring/rendering.h"
#include "pkg/server/wiring/search.h"
#include "pkg/services/dashboard_thumbs/dashboardthumbsimpl/service.h"
#include "pkg/services/live/hub/node.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/thumbs/thumbsimpl/service.h"

namespace lumeris::wiring {

void WirePreviews(Graph& graph) {
  dashboardthumbs::Service* thumbnails = graph.Keep(dashboardthumbs::ProvideService(*graph.SQLStore, *graph.Clock));
  graph.Rendering->Previews = graph.Keep(thumbs::ProvideService({.Cfg = *graph.Cfg,
                                                                 .Features = *graph.Toggles,
                                                                 .ServerLock = *graph.ServerLock,
                                                                 .Rendering = *graph.Rendering->Service,
                                                                 .Live = *graph.Live->Node,
                                                                 .ServiceAccounts = *graph.ServiceAccounts,
                                                                 .ServiceAccountsStore = *graph.ServiceAccountStore,
                                                                 .Orgs = *graph.Orgs,
                                                                 .Dashboards = *graph.Dashboards,
                                                                 .Guardians = *graph.Guardians,
                                                                 .Thumbnails = *thumbnails,
                                                                 .Search = *graph.Search->Service,
                                                                 .DataSourceFilter = *graph.DataSourceFilter,
                                                                 .Clock = *graph.Clock}));
  thumbs::RegisterRoutes(*graph.RouteRegister, *graph.Toggles, *graph.Rendering->Previews);
}

}  // namespace lumeris::wiring
