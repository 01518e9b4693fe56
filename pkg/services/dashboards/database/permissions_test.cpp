#include "base/text/strings.h"
#include "pkg/models/dashboard_acl.h"
#include "pkg/models/errors.h"
#include "pkg/services/dashboards/testkit/store.h"

namespace lumeris::dashboards::database {
namespace {

using enum models::PermissionType;
using models::DashboardACL;
using sqlstore::testkit::CountRows;
using sqlstore::testkit::InsertRow;

class PermissionListsTest : public testkit::DashboardsTest {
 protected:
  static constexpr int64_t OrgID = 1;

  /// With the members 5 and 6.
  PermissionListsTest() {
    for (const int64_t userID : {5, 6}) {
      InsertRow(store, "org_user", {{"org_id", OrgID}, {"user_id", userID}, {"role", "Viewer"}});
    }
  }

  /// Each entry as "WHO PERMISSION", with a "<" where it is inherited.
  std::string List(int64_t dashboardID, int64_t orgID = OrgID) {
    const auto entries = MUST(dashboards->GetDashboardACLInfoList(ctx, orgID, dashboardID));
    return text::Join(entries, ", ", [](const models::DashboardACLInfoDTO& entry) {
      const std::string who = entry.Role ? entry.Role->String() : entry.UserLogin + entry.Team;
      return who + " " + entry.PermissionName + (entry.Inherited ? "<" : "");
    });
  }

  DashboardACL Entry(int64_t dashboardID, models::PermissionType permission) {
    const Time now = around.Clock.Now();
    return {.OrgID = OrgID, .DashboardID = dashboardID, .Permission = permission, .Created = now, .Updated = now};
  }

  DashboardACL For(const roletype::RoleType& role, models::PermissionType permission, int64_t dashboardID) {
    DashboardACL entry = Entry(dashboardID, permission);
    entry.Role = role;
    return entry;
  }

  DashboardACL ForUser(int64_t userID, models::PermissionType permission, int64_t dashboardID) {
    DashboardACL entry = Entry(dashboardID, permission);
    entry.UserID = userID;
    return entry;
  }

  DashboardACL ForTeam(int64_t teamID, models::PermissionType permission, int64_t dashboardID) {
    DashboardACL entry = Entry(dashboardID, permission);
    entry.TeamID = teamID;
    return entry;
  }

  void Replace(int64_t dashboardID, std::vector<DashboardACL> items) {
    MUST(dashboards->UpdateDashboardACL(ctx, dashboardID, std::move(items)));
  }

  const int64_t folder = Save("Folder", {.IsFolder = true}).Id;
  const int64_t inside = Save("Inside", {.FolderId = folder}).Id;
  const int64_t top = Save("Top").Id;
};
ON_ALL_DATABASES(PermissionListsTest);

TEST_P(PermissionListsTest, AddWhatIsInheritedAndTheDefaults) {
  InsertRow(store, "user", {{"id", 5}, {"login", "ann"}, {"email", "ann@example.org"}});
  InsertRow(store, "team", {{"id", 6}, {"org_id", OrgID}, {"name", "ops"}});
  EXPECT_EQ(List(0), "Viewer View, Editor Edit");
  EXPECT_EQ(List(folder), "Viewer View, Editor Edit");
  EXPECT_EQ(List(inside), "Viewer View<, Editor Edit<");
  EXPECT_EQ(List(inside, 2), "");
  EXPECT_EQ(List(999), "");

  Replace(inside, {ForUser(5, Admin, inside), For(roletype::RoleViewer, None, inside)});
  EXPECT_EQ(List(inside), "Viewer View<, Editor Edit<, ann Admin, Viewer ");
  Replace(folder, {ForTeam(6, Edit, folder)});
  EXPECT_EQ(List(inside), "ann Admin, Viewer , ops Edit<");
  EXPECT_EQ(List(folder), "ops Edit");
  Replace(top, {});
  EXPECT_EQ(List(top), "");

  const auto entries = MUST(dashboards->GetDashboardACLInfoList(ctx, OrgID, inside));
  EXPECT_EQ(entries.at(0).UserEmail, "ann@example.org");
  EXPECT_EQ(entries.at(0).Title, "Inside");
  EXPECT_EQ(entries.at(0).DashboardId, inside);
  EXPECT_EQ(entries.at(2).DashboardId, folder);
}

TEST_P(PermissionListsTest, AreReplacedAsAWhole) {
  Replace(top, {For(roletype::RoleViewer, View, top)});
  EXPECT_EQ(CountRows(store, "dashboard_acl", "dashboard_id = ? AND user_id IS NULL AND team_id IS NULL", {top}), 1);
  const std::pair<DashboardACL, Error> refused[] = {
      {For(roletype::RoleType("Owner"), View, top), models::ErrDashboardPermissionWithoutSubject},
      {ForUser(0, View, top), models::ErrDashboardPermissionWithoutSubject},
      {ForUser(5, View, 0), models::ErrDashboardPermissionWithoutDashboard},
  };
  for (const auto& [item, error] : refused) {
    EXPECT_FAILS(dashboards->UpdateDashboardACL(ctx, top, {ForUser(5, Admin, top), item}), error);
    EXPECT_EQ(List(top), "Viewer View");
  }
  EXPECT_FAILS(dashboards->UpdateDashboardACL(ctx, top, {ForUser(7, View, top)}), user::ErrUserNotFound);
  InsertRow(store, "team", {{"id", 8}, {"org_id", OrgID + 1}, {"name", "theirs"}});
  EXPECT_FAILS(dashboards->UpdateDashboardACL(ctx, top, {ForTeam(8, View, top)}), models::ErrTeamNotFound);
  EXPECT_EQ(List(top), "Viewer View");

  // Of two lists that are saved at once the later one holds, not both.
  for (const int64_t dashboard : {top, inside}) {
    const auto replace = [&](const Context& ctx, const roletype::RoleType& role) {
      return dashboards->UpdateDashboardACL(ctx, dashboard, {For(role, Admin, dashboard)});
    };
    EXPECT_OK(Race([&](const Context& within) { return replace(within, roletype::RoleViewer); },
                   [&] { return replace(ctx, roletype::RoleEditor); }));
    EXPECT_EQ(CountRows(store, "dashboard_acl", "dashboard_id = ?", {dashboard}), 1);
  }
}

TEST_P(PermissionListsTest, TellWhoMayEditFoldersOrAdministerAnything) {
  Replace(folder, {ForUser(5, Edit, folder)});
  Replace(top, {ForUser(6, Admin, top)});
  const auto user = [](int64_t id, const roletype::RoleType& role, bool isServerAdmin = false) {
    return user::SignedInUser{.UserID = id, .OrgID = OrgID, .OrgRole = role, .IsZephrinAdmin = isServerAdmin};
  };
  const std::tuple<user::SignedInUser, bool, bool> cases[] = {
      {user(4, roletype::RoleViewer), false, false}, {user(5, roletype::RoleViewer), true, false},
      {user(6, roletype::RoleViewer), false, true},  {user(4, roletype::RoleEditor), true, false},
      {user(4, roletype::RoleAdmin), true, true},    {user(4, roletype::RoleViewer, true), true, true},
  };
  around.Cfg.RBACEnabled = false;
  for (const auto& [caller, edits, administers] : cases) {
    EXPECT_EQ(MUST(dashboards->HasEditPermissionInFolders(ctx, caller)), edits) << caller.UserID;
    EXPECT_EQ(MUST(dashboards->HasAdminPermissionInDashboardsOrFolders(ctx, caller)), administers) << caller.UserID;
  }
}

}  // namespace
}  // namespace lumeris::dashboards::database
