/*
 * Builds the dashboard store in one step and the services on top of it in a later one. The gap is
 * needed: folder and dashboard permissions are built on the store, and the guardians and the
 * dashboard service here need those permissions. Within the second step each service leans on the
 * ones before it, from guardians through dashboards, search and folders to library panels, imports
 * and the updater for plug-ins. Moving a statement up can make it read a slot that is still empty.
 */
#include "pkg/server/wiring/blocks.h"
#include "pkg/server/wiring/legacy_alerting.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/dashboardimport/service/service.h"
#include "pkg/services/dashboards/database/store.h"
#include "pkg/services/dashboards/scope_resolvers.h"
#include "pkg/services/dashboards/service/dashboard_service.h"
#include "pkg/services/dashboards/service/folder_service.h"
#include "pkg/services/dashboardsnapshots/dashboardsnapshotsimpl/service.h"
#include "pkg/services/dashver/dashverimpl/dashver.h"
#include "pkg/services/guardian/guardianimpl/guardians.h"
#include "pkg/services/libraryelements/libraryelementsimpl/service.h"
#include "pkg/services/librarypanels/librarypanelsimpl/service.h"
#include "pkg/services/plugindashboards/service/dashboard_updater.h"
#include "pkg/services/plugindashboards/service/service.h"
#include "pkg/services/search/searchimpl/search.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/store/storeimpl/entity_events.h"

namespace lumeris::wiring {

void WireDashboardStore(Graph& graph) {
  graph.EntityEvents = graph.Keep(store::ProvideEntityEventsService(*graph.SQLStore, *graph.Toggles, *graph.Clock));
  // Needs `Tags`, so the block for accounts comes first. This slot is what
  // `WireResourcePermissions` and the second step below build on.
  graph.DashboardStore = graph.Keep(dashboards::database::ProvideDashboardStore({.DB = *graph.SQLStore,
                                                                                 .Cfg = *graph.Cfg,
                                                                                 .Features = *graph.Toggles,
                                                                                 .Tags = *graph.Tags,
                                                                                 .Clock = *graph.Clock,
                                                                                 .Metrics = *graph.Metrics}));
}

void WireDashboards(Graph& graph) {
  dashboards::Store& store = *graph.DashboardStore;
  // The braced list needs one common type, so every function in it must have the same signature; a
  // resolver with other needs has to be registered separately. The loop makes four registrations,
  // for dashboards by ID and UID and for folders by name and ID.
  for (const auto make : {dashboards::NewDashboardIDScopeResolver, dashboards::NewDashboardUIDScopeResolver,
                          dashboards::NewFolderNameScopeResolver, dashboards::NewFolderIDScopeResolver}) {
    const dashboards::ScopeResolver resolver = make(store);
    graph.AccessControl->RegisterScopeAttributeResolver(std::string(resolver.Prefix), resolver.Resolve);
  }
  // Reads the permission services of folders and dashboards, so `WireResourcePermissions` must
  // have succeeded. It comes before the dashboard service, which takes the guardians.
  graph.Guardians = graph.Keep(guardian::ProvideGuardians({.Cfg = *graph.Cfg,
                                                           .Dashboards = store,
                                                           .AccessControl = *graph.AccessControl,
                                                           .FolderPermissions = *graph.FolderPermissions,
                                                           .DashboardPermissions = *graph.DashboardPermissions,
                                                           .Teams = *graph.Teams}));
  using dashboards::service::DashboardServiceImpl;
  // Held by its concrete type at first, because the three slots below are filled from it. The
  // extractor of alerts comes from legacy alerting, which therefore has to be in the graph
  // already.
  auto* service = graph.Keep(std::make_unique<DashboardServiceImpl>(
      DashboardServiceImpl::Services{.Cfg = *graph.Cfg,
                                     .Clock = *graph.Clock,
                                     .Store = store,
                                     .Guardians = *graph.Guardians,
                                     .FolderPermissions = *graph.FolderPermissions,
                                     .DashboardPermissions = *graph.DashboardPermissions,
                                     .Alerts = graph.LegacyAlerting->Extractor}));
  // One object serves three roles: general use, provisioning, and the dashboards of plug-ins. They
  // share its state, so replacing it in one slot alone would split them.
  graph.Dashboards = service;
  graph.DashboardProvisioning = service;
  graph.DashboardsOfPlugins = service;
  // Must stand between dashboards and folders: it is built on the first, and the folder service is
  // built on it. It also reads `Stars` from the block for accounts.
  graph.DashboardSearch = graph.Keep(search::ProvideService(*graph.Dashboards, *graph.Stars));
  graph.Folders = graph.Keep(dashboards::service::ProvideFolderService({.Store = store,
                                                                        .Dashboards = *graph.Dashboards,
                                                                        .Search = *graph.DashboardSearch,
                                                                        .Guardians = *graph.Guardians}));
  graph.DashboardVersions = graph.Keep(dashver::ProvideService(*graph.SQLStore, *graph.Cfg));
  // Takes the folders and the guardians, so it follows both; the library panels below are a layer
  // over this service alone.
  graph.LibraryElements = graph.Keep(libraryelements::ProvideService({.Cfg = *graph.Cfg,
                                                                      .Clock = *graph.Clock,
                                                                      .DB = *graph.SQLStore,
                                                                      .Folders = *graph.Folders,
                                                                      .Guardians = *graph.Guardians}));
  graph.LibraryPanels = graph.Keep(librarypanels::ProvideService(*graph.LibraryElements));

  // Gets the dashboards through `DashboardsOfPlugins` and not `Dashboards`, though both lead to
  // the same object.
  graph.PluginDashboards =
      graph.Keep(plugindashboards::service::ProvideService(*graph.PluginStore, *graph.DashboardsOfPlugins));
  // Joins two lines of services, the library panels and the dashboards of plug-ins, so both must
  // be complete.
  graph.DashboardImport =
      graph.Keep(dashboardimport::service::ProvideService({.Dashboards = *graph.Dashboards,
                                                           .LibraryPanels = *graph.LibraryPanels,
                                                           .PluginDashboards = *graph.PluginDashboards}));
  // Comes after the import because it is given that service along with nearly all it rests on.
  // `PluginSettings` is filled by the block for data sources, and `PluginStore` by an earlier
  // block as well.
  graph.PluginDashboardUpdater =
      graph.Keep(plugindashboards::service::ProvideDashboardUpdater({.Bus = *graph.Bus,
                                                                     .Plugins = *graph.PluginStore,
                                                                     .PluginDashboards = *graph.PluginDashboards,
                                                                     .Import = *graph.DashboardImport,
                                                                     .PluginSettings = *graph.PluginSettings,
                                                                     .DashboardsOfPlugins = *graph.DashboardsOfPlugins,
                                                                     .Dashboards = *graph.Dashboards}));
  // Independent of the dashboard services above; besides the database, settings and clock it needs
  // only `Secrets`.
  graph.DashboardSnapshots =
      graph.Keep(dashboardsnapshots::ProvideService(*graph.SQLStore, *graph.Cfg, *graph.Clock, *graph.Secrets));
}

}  // namespace lumeris::wiring
