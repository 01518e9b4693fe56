#include "pkg/api/playlist/playlist.h"
#include "pkg/server/wiring/routes.h"
#include "pkg/services/dashboardimport/api/api.h"
#include "pkg/services/libraryelements/api/api.h"
#include "pkg/services/queryhistory/api/api.h"

namespace lumeris::wiring {

void WireContentRoutes(Graph& graph) {
  Serve<api::PlaylistAPI>(graph, {.Playlists = *graph.Playlists,
                                  .Dashboards = *graph.Dashboards,
                                  .Search = *graph.DashboardSearch,
                                  .Guardians = *graph.Guardians});
  Serve<queryhistory::api::QueryHistoryAPI>(
      graph, {.Cfg = *graph.Cfg, .Clock = *graph.Clock, .QueryHistory = *graph.QueryHistory});
  Serve<libraryelements::api::LibraryElementsAPI>(graph,
                                                  {.Elements = *graph.LibraryElements, .Folders = *graph.Folders});
  Serve<dashboardimport::api::ImportDashboardAPI>(graph, {.Import = *graph.DashboardImport,
                                                          .Quotas = *graph.Quotas,
                                                          .Plugins = *graph.PluginStore,
                                                          .AccessControl = *graph.AccessControl,
                                                          .AccessService = *graph.AccessService});
}

}  // namespace lumeris::wiring
