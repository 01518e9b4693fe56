#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/testkit/store.h"

namespace lumeris::dashboards::database {
namespace {

using sqlstore::testkit::CountRows;
using sqlstore::testkit::InsertRow;

/// Two organisations with the same uids: the folder "f" with the dashboard "in", and the dashboard "top". Something
/// hangs off each dashboard in every table.
class DeletionTest : public testkit::DashboardsTest {
 protected:
  static constexpr std::string_view Tables[] = {
      "dashboard",          "dashboard_tag", "dashboard_version", "dashboard_provisioning",
      "dashboard_acl",      "star",          "playlist_item",     "annotation",
      "permission",         "alert",         "alert_rule",        "alert_notification_state",
      "alert_rule_version",
  };

  DeletionTest() {
    MUST(store.NewSession(ctx).Exec("DELETE FROM dashboard_acl"));
    for (const int64_t orgID : {1, 2}) {
      InsertRow(store, "role", {{"id", orgID}, {"org_id", orgID}});
      Add(orgID, 1, "f", true, 0);
      Add(orgID, 2, "in", false, orgID * 10 + 1);
      Add(orgID, 3, "top", false, 0);
    }
  }

  void Add(int64_t orgID, int64_t number, std::string_view uid, bool isFolder, int64_t folderID) {
    const int64_t id = orgID * 10 + number;
    InsertRow(store, "dashboard",
              {{"id", id}, {"org_id", orgID}, {"uid", uid}, {"is_folder", isFolder}, {"folder_id", folderID}});
    for (const std::string_view table :
         {"dashboard_tag", "dashboard_version", "dashboard_provisioning", "dashboard_acl", "star"}) {
      InsertRow(store, table, {{"dashboard_id", id}});
    }
    // All have the number of one alert, as those of rules may have.
    InsertRow(store, "annotation", {{"org_id", orgID}, {"dashboard_id", id}, {"alert_id", 13}});
    InsertRow(store, "playlist_item", {{"type", "dashboard_by_id"}, {"value", std::to_string(id)}});
    InsertRow(store, "alert", {{"id", id}, {"dashboard_id", id}});
    InsertRow(store, "alert_notification_state", {{"alert_id", id}});
    const std::string scope = text::Format("%s:uid:%s", isFolder ? "folders" : "dashboards", uid);
    InsertRow(store, "permission", {{"role_id", orgID}, {"scope", scope}});
  }

  /// One that came from another folder, where its version was saved.
  void AddRule(int64_t orgID) {
    InsertRow(store, "alert_rule", {{"org_id", orgID}, {"namespace_uid", "f"}, {"uid", "r"}});
    InsertRow(store, "alert_rule_version", {{"rule_org_id", orgID}, {"rule_uid", "r"}});
  }

  /// The numbers of rows in the tables, without those that have none.
  std::map<std::string_view, int64_t> Rows() {
    std::map<std::string_view, int64_t> rows;
    for (const std::string_view table : Tables) {
      if (const int64_t count = CountRows(store, table)) {
        rows[table] = count;
      }
    }
    return rows;
  }

  static std::map<std::string_view, int64_t> Each(int64_t count, int64_t rules) {
    std::map<std::string_view, int64_t> rows;
    for (const std::string_view table : Tables) {
      rows[table] = table.starts_with("alert_rule") ? rules : count;
    }
    std::erase_if(rows, [](const auto& row) { return row.second == 0; });
    return rows;
  }
};
ON_ALL_DATABASES(DeletionTest);

TEST_P(DeletionTest, TakesAllThatBelongsToTheDashboardAndNothingElse) {
  ASSERT_EQ(Rows(), Each(6, 0));
  for (const DeleteDashboardCommand& command :
       {DeleteDashboardCommand{}, {.OrgId = 1}, {.Id = 999}, {.Id = 13, .OrgId = 2}}) {
    EXPECT_FAILS(dashboards->DeleteDashboard(ctx, command), ErrDashboardNotFound);
  }
  EXPECT_EQ(Rows(), Each(6, 0));
  MUST(dashboards->DeleteDashboard(ctx, {.Id = 13, .OrgId = 1}));
  EXPECT_EQ(Rows(), Each(5, 0));
  EXPECT_EQ(CountRows(store, "permission", "role_id = 2"), 3);

  // A folder takes its dashboards along.
  MUST(dashboards->DeleteDashboard(ctx, {.Id = 21}));
  EXPECT_EQ(Rows(), Each(3, 0));
  EXPECT_EQ(CountRows(store, "dashboard", "org_id = 2 AND uid = 'top'"), 1);
  EXPECT_EQ(CountRows(store, "permission", "role_id = 2 AND scope = 'dashboards:uid:top'"), 1);
}

TEST_P(DeletionTest, RulesOfUnifiedAlertingKeepTheirFolder) {
  AddRule(2);
  EXPECT_OK(dashboards->DeleteDashboard(ctx, {.Id = 11, .OrgId = 1}));
  EXPECT_FAILS(dashboards->DeleteDashboard(ctx, {.Id = 21, .OrgId = 2}), ErrFolderHasAlertRules);
  EXPECT_FAILS(dashboards->DeleteDashboard(ctx, {.Id = 21, .OrgId = 2}),
               "folder cannot be deleted: folder contains alert rules");
  EXPECT_EQ(Rows(), Each(4, 1));
  AddRule(1);
  MUST(dashboards->DeleteDashboard(ctx, {.Id = 21, .OrgId = 2, .ForceDeleteFolderRules = true}));
  EXPECT_EQ(Rows(), Each(2, 1));
  EXPECT_EQ(CountRows(store, "alert_rule", "org_id = 1"), 1);
  EXPECT_EQ(CountRows(store, "alert_rule_version", "rule_org_id = 1"), 1);
}

class LoggedChangesTest : public testkit::DashboardsTest {
 protected:
  LoggedChangesTest() : DashboardsTest({featuremgmt::FlagPanelTitleSearch}) {}
};
ON_ALL_DATABASES(LoggedChangesTest);

TEST_P(LoggedChangesTest, EachChangeAddsOneEvent) {
  const models::Dashboard folder = Save("Folder", {.IsFolder = true});
  const models::Dashboard dashboard = Save("Dashboard", {.OrgId = 2});
  MUST(dashboards->DeleteDashboard(ctx, {.Id = folder.Id}));
  EXPECT_FALSE(dashboards->DeleteDashboard(ctx, {.Id = folder.Id}).Ok());
  using Row = std::vector<std::string>;
  const std::string now = std::to_string(around.Clock.Now().Unix());
  EXPECT_THAT(MUST(store.NewSession(ctx).QuerySliceString(
                  "SELECT event_type, entity_id, created FROM entity_event ORDER BY id")),
              testing::ElementsAre(Row{"update", "database/1/folder/" + folder.Uid, now},
                                   Row{"update", "database/2/dashboard/" + dashboard.Uid, now},
                                   Row{"delete", "database/1/folder/" + folder.Uid, now}));
}

}  // namespace
}  // namespace lumeris::dashboards::database
