#include "pkg/services/sqlstore/permissions/dashboard.h"

#include "base/text/strings.h"
#include "pkg/services/sqlstore/searchstore/builder.h"
#include "pkg/services/sqlstore/searchstore/filters.h"
#include "pkg/services/sqlstore/sql_builder.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::permissions {
namespace {

using enum models::PermissionType;
using sqlstore::testkit::InsertRow;

/// The folder "open" and its dashboard "o" have no permission rows, nor has the dashboard "top". The folder "shut" has,
/// and holds "s1" and "s2". The dashboard "own" has its own.
class DashboardPermissionsTest : public sqlstore::testkit::AccountsTest {
 protected:
  static constexpr int64_t TeamMemberID = 7;
  static constexpr int64_t GuestID = 8;
  static constexpr int64_t NobodyID = 9;

  DashboardPermissionsTest() {
    Add(1, "open", {{"is_folder", true}});
    Add(2, "o", {{"folder_id", 1}});
    Add(3, "shut", {{"is_folder", true}, {"has_acl", true}});
    Add(4, "s1", {{"folder_id", 3}});
    Add(5, "s2", {{"folder_id", 3}, {"has_acl", true}});
    Add(6, "top", {});
    Add(7, "own", {{"has_acl", true}});
    Add(8, "foreign", {{"org_id", 2}});
    InsertRow(store, "team_member", {{"org_id", 1}, {"team_id", 20}, {"user_id", TeamMemberID}});
    InsertRow(store, "dashboard_acl", {{"org_id", 1}, {"dashboard_id", 3}, {"team_id", 20}, {"permission", Edit}});
    InsertRow(store, "dashboard_acl",
              {{"org_id", 1}, {"dashboard_id", 5}, {"user_id", GuestID}, {"permission", Admin}});
    InsertRow(store, "dashboard_acl", {{"org_id", 1}, {"dashboard_id", 7}, {"role", "Viewer"}, {"permission", View}});
  }

  void Add(int64_t id, std::string_view name, brelko::ValueMap row) {
    row.insert({{"id", id}, {"org_id", 1}, {"uid", name}, {"title", name}});
    InsertRow(store, "dashboard", row);
  }

  /// What a hand-written query finds for the user.
  std::string Permitted(const user::SignedInUser& user, models::PermissionType level) {
    sqlstore::SQLBuilder builder(around.Cfg, store.GetDialect());
    builder.Write("SELECT uid FROM dashboard WHERE org_id = ?", user.OrgID);
    builder.WriteDashboardPermissionFilter(user, level);
    builder.Write(" AND id > ? ORDER BY id", 0);
    return text::Join(MUST(store.NewSession(ctx).SQL(builder.Text(), builder.Args()).Find<std::string>()), " ");
  }

  std::string Searched(const searchstore::Filter& permitted) {
    const auto search = searchstore::Builder{store.GetDialect(), {permitted, searchstore::OrgFilter{1}}}.ToSQL(50, 1);
    const auto rows = MUST(store.NewSession(ctx).Query(search.Text, search.Args));
    return text::Join(rows, " ", [](const auto& row) { return row.at("uid"); });
  }
};
ON_ALL_DATABASES(DashboardPermissionsTest);

TEST_P(DashboardPermissionsTest, FollowsThePermissionRowsWithoutAccessControl) {
  around.Cfg.RBACEnabled = false;
  const std::tuple<std::string_view, int64_t, models::PermissionType, std::string_view> cases[] = {
      {"Viewer", NobodyID, View, "open o top own"},
      {"Viewer", NobodyID, Edit, ""},
      {"Editor", NobodyID, View, "open o top own"},
      {"Editor", NobodyID, Edit, "open o top"},
      {"Editor", NobodyID, Admin, ""},
      {"Viewer", TeamMemberID, View, "open o shut s1 s2 top own"},
      {"Viewer", TeamMemberID, Edit, "shut s1 s2"},
      {"Viewer", TeamMemberID, Admin, ""},
      {"Viewer", GuestID, Admin, "s2"},
      {"Admin", NobodyID, Admin, "open o shut s1 s2 top own"},
      {"", NobodyID, View, ""},
  };
  for (const auto& [role, userID, level, expected] : cases) {
    EXPECT_EQ(Permitted({.UserID = userID, .OrgID = 1, .OrgRole = roletype::RoleType(role)}, level), expected)
        << role << " " << userID << " " << String(level);
  }

  EXPECT_EQ(Searched(DashboardPermissionFilter{roletype::RoleEditor, store.GetDialect(), GuestID, 1, Edit}),
            "o open s2 top");
  EXPECT_EQ(Searched(DashboardPermissionFilter{roletype::RoleAdmin, store.GetDialect(), GuestID, 1, Edit}),
            "o open own s1 s2 shut top");
}

TEST_P(DashboardPermissionsTest, FollowsActionsAndScopesWithAccessControl) {
  const std::tuple<user::ScopesByAction, models::PermissionType, std::string_view> cases[] = {
      {{}, View, ""},
      {{{"dashboards:read", {"*"}}}, View, "o s1 s2 top own"},
      {{{"dashboards:read", {"folders:*"}}}, View, "o s1 s2"},
      {{{"folders:read", {"folders:uid:*"}}}, View, "open shut"},
      {{{"dashboards:read", {"folders:uid:shut", "dashboards:uid:top", "dashboards:uid:open"}}}, View, "s1 s2 top"},
      {{{"dashboards:read", {"dashboards:uid:o"}}, {"folders:read", {"folders:uid:shut", "folders:uid:top"}}},
       View,
       "o shut"},
      {{{"dashboards:read", {"*"}}, {"folders:read", {"*"}}}, Edit, ""},
      {{{"dashboards:read", {"*"}}, {"dashboards:write", {"folders:uid:open"}}}, Edit, "o"},
      {{{"dashboards:write", {"*"}}, {"dashboards:create", {"*"}}}, Edit, ""},
      {{{"folders:read", {"*"}}, {"dashboards:create", {"folders:uid:shut"}}}, Admin, "shut"},
  };
  for (const auto& [held, level, expected] : cases) {
    EXPECT_EQ(Permitted(Holder(held), level), expected) << testing::PrintToString(held);
  }
  EXPECT_EQ(Permitted({.OrgID = 1, .OrgRole = roletype::RoleAdmin}, View), "");
}

TEST_P(DashboardPermissionsTest, FindsAlertFoldersByTheActionsOnRules) {
  user::ScopesByAction held{{"dashboards:read", {"*"}}, {"folders:read", {"*"}}};
  const auto alertFolders = [&](models::PermissionType level) {
    return Searched(AccessControlDashboardPermissionFilter(Holder(held), level, searchstore::TypeAlertFolder));
  };
  EXPECT_EQ(Searched(AccessControlDashboardPermissionFilter(Holder(held), View)), "o open own s1 s2 shut top");
  EXPECT_EQ(alertFolders(View), "");
  held["alert.rules:read"] = {"folders:*"};
  held["alert.rules:create"] = {"folders:uid:shut"};
  EXPECT_EQ(alertFolders(View), "open shut");
  EXPECT_EQ(alertFolders(Edit), "shut");
}

}  // namespace
}  // namespace lumeris::permissions
