/*
 * Checks on a test console that a read permission on a folder, held by the folder's uid, also
 * answers requests that name the folder by title or id, or that name a dashboard inside it.
 */
#include "pkg/server/testkit/console.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/evaluator.h"
#include "pkg/services/accesscontrol/role_registry.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/folder_service.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::wiring {
namespace {

TEST(DashboardWiring, APermissionOnAFolderIsFoundUnderEveryScopeThatItCovers) {
  const testkit::Console console;
  Graph& graph = console.Services();
  MUST(graph.RoleRegistry->RegisterFixedRoles({}));
  user::SignedInUser user = console.Identity(console.Admin());
  const models::Folder folder = MUST(graph.Folders->CreateFolder({}, user, testkit::MainOrgID, "Shop", "shop"));
  dashboards::SaveDashboardDTO sales{
      .OrgId = testkit::MainOrgID, .User = &user, .Dashboard = models::NewDashboard("Sales")};
  // Puts the dashboard inside the folder; without this the folder's permission would say nothing
  // about it.
  sales.Dashboard.FolderId = folder.Id;
  const models::Dashboard dashboard = MUST(graph.Dashboards->SaveDashboard({}, sales, true));

  // Replaces what the user may do in this organisation, after the saves above have run with the
  // admin's own rights. One scope is left, so a check below passes when its scope is traced back
  // to folders:uid:shop.
  user.Permissions[testkit::MainOrgID] = {{"dashboards:read", {"folders:uid:shop"}}};
  for (const std::string& scope : {std::string("folders:name:Shop"), text::Format("folders:id:%d", folder.Id),
                                   "dashboards:uid:" + dashboard.Uid, text::Format("dashboards:id:%d", dashboard.Id)}) {
    EXPECT_TRUE(MUST(graph.AccessControl->Evaluate({}, user, {dashboards::ActionDashboardsRead, scope}))) << scope;
  }
}

}  // namespace
}  // namespace lumeris::wiring
