#include "pkg/services/dashboards/testkit/permissions.h"

#include "pkg/models/dashboard.h"
#include "pkg/server/wiring/graph.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/permissions_service.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::dashboards::testkit {

void SetPermissions(const wiring::Graph& graph, const models::Dashboard& row,
                    std::vector<models::DashboardACL> entries) {
  const Context ctx;
  if (graph.AccessControl->IsDisabled()) {
    for (models::DashboardACL& entry : entries) {
      entry.OrgID = row.OrgId;
      entry.DashboardID = row.Id;
      entry.Created = entry.Updated = row.Created;
    }
    MUST(graph.Dashboards->UpdateDashboardACL(ctx, row.Id, std::move(entries)));
    return;
  }
  const std::string scope = (row.IsFolder ? FolderScopes : DashboardScopes).GetResourceScopeUID(row.Uid);
  MUST(graph.SQLStore->NewSession(ctx).Exec("DELETE FROM permission WHERE scope = ?", scope));
  std::vector<accesscontrol::SetResourcePermissionCommand> commands;
  for (const models::DashboardACL& entry : entries) {
    commands.push_back({.UserID = entry.UserID,
                        .TeamID = entry.TeamID,
                        .BuiltinRole = entry.Role ? entry.Role->String() : "",
                        .Permission = std::string(models::String(entry.Permission))});
  }
  accesscontrol::PermissionsService& service = row.IsFolder ? *graph.FolderPermissions : *graph.DashboardPermissions;
  MUST(service.SetPermissions(ctx, row.OrgId, row.Uid, commands));
}

}  // namespace lumeris::dashboards::testkit
