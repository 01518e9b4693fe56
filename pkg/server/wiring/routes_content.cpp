/*
 * Registers the routes for dashboards and folders and for what hangs on them, such as snapshots,
 * annotations, versions, stars, playlists and public dashboards. Most areas need only services
 * already in the graph and go through Serve. Two helper objects, one for saving dashboards and one
 * holding their schema, are made midway and kept by the graph without routes being registered for
 * them. The dashboard area takes both and the version area shares the saving one, so the helpers
 * have to be made before those areas.
 */
#include "pkg/api/annotations/annotations.h"
#include "pkg/api/comments/comments.h"
#include "pkg/api/dashboard_permissions/dashboard_permissions.h"
#include "pkg/api/dashboard_versions/dashboard_versions.h"
#include "pkg/api/dashboards/dashboards.h"
#include "pkg/api/dashboardsnapshots/dashboard_snapshots.h"
#include "pkg/api/folders/folders.h"
#include "pkg/api/playlist/playlist.h"
#include "pkg/api/search/search.h"
#include "pkg/api/shorturls/shorturls.h"
#include "pkg/api/stars/stars.h"
#include "pkg/coremodel/dashboard_validator.h"
#include "pkg/coremodel/registry.h"
#include "pkg/server/wiring/live.h"
#include "pkg/server/wiring/provisioning.h"
#include "pkg/server/wiring/routes.h"
#include "pkg/server/wiring/storage.h"
#include "pkg/services/dashboardimport/api/api.h"
#include "pkg/services/libraryelements/api/api.h"
#include "pkg/services/publicdashboards/api/api.h"
#include "pkg/services/publicdashboards/service.h"
#include "pkg/services/queryhistory/api/api.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/store/storeimpl/http.h"

namespace lumeris::wiring {

// Needs graph.IndexPage, which the shell's wiring sets, because short URLs and public dashboards
// dereference it. The Provisioning, Live and Storage groups must be set as well, since members are
// read through them.
void WireContentRoutes(Graph& graph) {
  Serve<api::DashboardSnapshotAPI>(graph, {.Cfg = *graph.Cfg,
                                           .Clock = *graph.Clock,
                                           .Metrics = *graph.Metrics,
                                           .Snapshots = *graph.DashboardSnapshots,
                                           .Guardians = *graph.Guardians});
  Serve<api::AnnotationsAPI>(graph, {.Cfg = *graph.Cfg,
                                     .Features = *graph.Toggles,
                                     .AccessControl = *graph.AccessControl,
                                     .Guardians = *graph.Guardians,
                                     .Dashboards = *graph.Dashboards,
                                     .Annotations = *graph.Annotations});
  Serve<api::CommentsAPI>(graph, {.Comments = *graph.Comments});
  Serve<api::ShortURLAPI>(graph, {.Cfg = *graph.Cfg, .ShortURLs = *graph.ShortURLs, .IndexPage = *graph.IndexPage});
  // Search is filled from graph.DashboardSearch, the same object the search area gets further
  // down, so a change to it affects playlists too.
  Serve<api::PlaylistAPI>(graph, {.Playlists = *graph.Playlists,
                                  .Dashboards = *graph.Dashboards,
                                  .Search = *graph.DashboardSearch,
                                  .Guardians = *graph.Guardians});
  Serve<queryhistory::api::QueryHistoryAPI>(
      graph, {.Cfg = *graph.Cfg, .Clock = *graph.Clock, .QueryHistory = *graph.QueryHistory});
  // LibraryElements is dereferenced here and so has to be set by now, whereas the dashboard and
  // folder areas below receive the handle itself.
  Serve<libraryelements::api::LibraryElementsAPI>(graph,
                                                  {.Elements = *graph.LibraryElements, .Folders = *graph.Folders});
  // Importing works through its own Import service and is not given the saving helper made below,
  // so a change to DashboardSaving does not reach it through this wiring.
  Serve<dashboardimport::api::ImportDashboardAPI>(graph, {.Import = *graph.DashboardImport,
                                                          .Quotas = *graph.Quotas,
                                                          .Plugins = *graph.PluginStore,
                                                          .AccessControl = *graph.AccessControl,
                                                          .AccessService = *graph.AccessService});
  // Made with Keep rather than Serve because two areas below need the object itself, while Serve
  // returns nothing and would call RegisterRoutes. Keep takes over the unique_ptr and gives back a
  // plain pointer, usable for as long as the graph holds the object. In
  // *graph.Provisioning->DashboardReaders the arrow binds before the star, so it is
  // DashboardReaders that is dereferenced. LibraryPanels and Live are passed on without being
  // dereferenced, which leaves the handling of an empty one to DashboardSaving.
  const auto* saving = graph.Keep(std::make_unique<api::DashboardSaving>(
      api::DashboardSaving::Services{.Cfg = *graph.Cfg,
                                     .Metrics = *graph.Metrics,
                                     .AccessService = *graph.AccessService,
                                     .Plugins = *graph.PluginStore,
                                     .Quotas = *graph.Quotas,
                                     .Dashboards = *graph.Dashboards,
                                     .ProvisionedDashboards = *graph.DashboardProvisioning,
                                     .Provisioning = *graph.Provisioning->DashboardReaders,
                                     .LibraryPanels = graph.LibraryPanels,
                                     .Live = graph.Live->Dashboards}));
  // Built once from a new coremodel::NewBase() and kept by the graph, so the reference handed to
  // the dashboard area stays valid after this function returns.
  const auto* schema = graph.Keep(std::make_unique<coremodel::DashboardValidator>(coremodel::NewBase()));
  // Has to come after both helpers, which it receives by dereferencing saving and schema. The last
  // four fields take the graph's handles as they stand; the others are dereferenced here and must
  // be set.
  Serve<api::DashboardAPI>(graph, {.Cfg = *graph.Cfg,
                                   .DB = *graph.SQLStore,
                                   .Features = *graph.Toggles,
                                   .Metrics = *graph.Metrics,
                                   .AccessControl = *graph.AccessControl,
                                   .Guardians = *graph.Guardians,
                                   .Dashboards = *graph.Dashboards,
                                   .ProvisionedDashboards = *graph.DashboardProvisioning,
                                   .Stars = *graph.Stars,
                                   .Users = *graph.Users,
                                   .Preferences = *graph.Preferences,
                                   .Saving = *saving,
                                   .Provisioning = *graph.Provisioning->DashboardReaders,
                                   .Schema = *schema,
                                   .LibraryPanels = graph.LibraryPanels,
                                   .LibraryElements = graph.LibraryElements,
                                   .PublicDashboards = graph.PublicDashboards,
                                   .Live = graph.Live->Dashboards});
  // Gets the same saving object as the dashboard area, so a change to DashboardSaving applies to
  // both ways of writing a dashboard.
  Serve<api::DashboardVersionAPI>(graph, {.AccessControl = *graph.AccessControl,
                                          .Guardians = *graph.Guardians,
                                          .Dashboards = *graph.Dashboards,
                                          .Versions = *graph.DashboardVersions,
                                          .Users = *graph.Users,
                                          .Saving = *saving});
  // Takes no Cfg, Quotas or saving helper; a folder rule that depends on one of them would need it
  // added to the area's Services first.
  Serve<api::FolderAPI>(graph, {.DB = *graph.SQLStore,
                                .AccessControl = *graph.AccessControl,
                                .AccessService = *graph.AccessService,
                                .Guardians = *graph.Guardians,
                                .Folders = *graph.Folders,
                                .Users = *graph.Users,
                                .LibraryElements = graph.LibraryElements});
  // Serves folders as well as dashboards, with one permission service for each. Keep the two
  // fields matched to their namesakes in the graph, or one kind would be checked against the
  // other's service.
  Serve<api::DashboardPermissionsAPI>(graph, {.Cfg = *graph.Cfg,
                                              .Clock = *graph.Clock,
                                              .AccessControl = *graph.AccessControl,
                                              .FolderPermissions = *graph.FolderPermissions,
                                              .DashboardPermissions = *graph.DashboardPermissions,
                                              .Guardians = *graph.Guardians,
                                              .Dashboards = *graph.Dashboards,
                                              .Folders = *graph.Folders});
  Serve<api::SearchAPI>(
      graph, {.Metrics = *graph.Metrics, .AccessControl = *graph.AccessControl, .Search = *graph.DashboardSearch});
  Serve<api::StarAPI>(graph, {.Stars = *graph.Stars, .Dashboards = *graph.Dashboards});
  // Registered whatever the toggles say: no flag is read here, and Toggles is passed on for the
  // area's own use. PublicDashboards must therefore be set in every configuration.
  Serve<publicdashboards::api::Api>(graph, {.AccessControl = *graph.AccessControl,
                                            .Features = *graph.Toggles,
                                            .Metrics = *graph.Metrics,
                                            .IndexPage = *graph.IndexPage,
                                            .PublicDashboards = *graph.PublicDashboards});
  // Likewise registered without a flag check, so graph.Storage and its Service both have to exist
  // even if the feature is off.
  Serve<store::StorageAPI>(graph, {.Features = *graph.Toggles, .Storage = *graph.Storage->Service});
}

}  // namespace lumeris::wiring
