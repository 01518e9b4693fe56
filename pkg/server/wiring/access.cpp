/*
 * Builds the role service and the permission check on top of it, and later the permission services
 * of teams, folders and dashboards. The two steps can't be joined: the second also reads the teams
 * and the dashboard store, which other blocks fill in between. Both stop at the first failure and
 * hand it to the caller.
 */
#include "pkg/server/wiring/access.h"

#include "pkg/api/roles/roles.h"
#include "pkg/plugins/roles.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/services/accesscontrol/acimpl/accesscontrol.h"
#include "pkg/services/accesscontrol/acimpl/service.h"
#include "pkg/services/accesscontrol/ossaccesscontrol/permissions_services.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::wiring {

Result<> WireAccess(Graph& graph) {
  const accesscontrol::RoleService::Services services{.Cfg = *graph.Cfg,
                                                      .DB = *graph.SQLStore,
                                                      .Cache = *graph.LocalCache,
                                                      .Clock = *graph.Clock,
                                                      .Metrics = *graph.Metrics};
  // One object fills both slots, so roles registered through one are held by the same service that
  // answers through the other.
  accesscontrol::RoleService* roles = graph.Keep(TRY(accesscontrol::ProvideService(services, *graph.RouteRegister)));
  graph.AccessService = roles;
  graph.RoleRegistry = roles;
  // Both declarations must succeed before `AccessControl` is set; if one fails, that slot stays
  // unfilled while the two above are already set.
  TRY(plugins::DeclareRBACRoles(*roles, *graph.Cfg));
  TRY(api::DeclareFixedRoles(*roles, *graph.Cfg));
  graph.AccessControl =
      graph.Keep(accesscontrol::ProvideAccessControl(*graph.Cfg, *roles, *graph.Clock, *graph.Metrics));
  return {};
}

// Reads `AccessControl`, `AccessService` and `Teams` at the moment of the call, so all three slots
// must be filled by then.
resourcepermissions::Services ResourcePermissionServices(const Graph& graph) {
  return {.Cfg = *graph.Cfg,
          .RouteRegister = *graph.RouteRegister,
          .AccessControl = *graph.AccessControl,
          .AccessService = *graph.AccessService,
          .SQLStore = *graph.SQLStore,
          .Teams = *graph.Teams,
          .Clock = *graph.Clock};
}

Result<> WireResourcePermissions(Graph& graph) {
  const resourcepermissions::Services services = ResourcePermissionServices(graph);
  dashboards::Store& store = *graph.DashboardStore;
  // A failure here leaves the later slots unfilled, and the guardians and the dashboard service
  // read two of them.
  graph.TeamPermissions = graph.Keep(TRY(ossaccesscontrol::ProvideTeamPermissions(services)));
  graph.FolderPermissions = graph.Keep(TRY(ossaccesscontrol::ProvideFolderPermissions(services, store)));
  graph.DashboardPermissions = graph.Keep(TRY(ossaccesscontrol::ProvideDashboardPermissions(services, store)));
  return {};
}

}  // namespace lumeris::wiring
