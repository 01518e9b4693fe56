/*
 * Makes the export service and registers its administration routes, but only while the export flag
 * is on. The service is handed to the graph to keep, and the routes hold a plain pointer to it, so
 * it has to outlive them.
 */
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/server/wiring/live.h"
#include "pkg/server/wiring/routes.h"
#include "pkg/services/export/exportimpl/service.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/live/hub/node.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::wiring {

void WireExportRoutes(Graph& graph) {
  // Checked before anything is made, so with the flag off neither the service nor its routes
  // exist. A later change of the flag takes effect only when wiring runs again.
  if (!graph.Toggles->IsEnabled(featuremgmt::FlagExport)) {
    return;
  }
  using exporting::ExportService;
  using middleware::RequireServerAdmin;
  using routing::Wrap;
  // Keep returns the plain pointer that the four handlers below are bound to.
  ExportService* service = graph.Keep(exporting::ProvideService({.DB = *graph.SQLStore,
                                                                 .Toggles = *graph.Toggles,
                                                                 .Live = *graph.Live->Node,
                                                                 .Cfg = *graph.Cfg,
                                                                 .Playlists = *graph.Playlists,
                                                                 .Orgs = *graph.Orgs,
                                                                 .DataSources = *graph.DataSources,
                                                                 .Clock = *graph.Clock}));
  routing::RouteRegister& routes = *graph.RouteRegister;
  // Reading the status and requesting an export share one path and differ only by method. Each
  // route names RequireServerAdmin itself, so a new one must do so too.
  routes.Get("/api/admin/export", RequireServerAdmin, Wrap(service, &ExportService::HandleGetStatus));
  routes.Post("/api/admin/export", RequireServerAdmin, Wrap(service, &ExportService::HandleRequestExport));
  routes.Post("/api/admin/export/stop", RequireServerAdmin, Wrap(service, &ExportService::HandleRequestStop));
  routes.Get("/api/admin/export/options", RequireServerAdmin, Wrap(service, &ExportService::HandleGetOptions));
}

}  // namespace lumeris::wiring
