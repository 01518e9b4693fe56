#include "pkg/models/stats.h"

#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::sqlstore::testkit {
namespace {

using testing::IsEmpty;
using testing::UnorderedElementsAre;
using Figures = std::map<std::string_view, int64_t>;

/// The figures that are not 0.
template <class Stats>
Figures NonZero(const Result<Stats>& read) {
  const Stats stats = MUST(Result<Stats>(read));
  const auto record = records::ConstRef::To(stats);
  Figures figures;
  for (const records::Field& field : record.type->fields) {
    if (const int64_t figure = records::GetInteger(record[field]); figure != 0) {
      figures[field.name] = figure;
    }
  }
  return figures;
}

class StatsTest : public StoreTest {
 protected:
  /// The clock then shows the 20th of the month.
  StatsTest() { around.Clock.Advance(18 * 24h); }

  void Add(int count, std::string_view table, const brelko::ValueMap& values = {}) {
    for (int i = 0; i < count; ++i) {
      InsertRow(store, table, values);
    }
  }

  void AddMember(Duration unseenFor, std::initializer_list<std::string_view> roles, bool serviceAccount = false) {
    user::User account{.Email = std::to_string(++accounts),
                       .Login = std::to_string(accounts),
                       .IsServiceAccount = serviceAccount,
                       .Created = around.Clock.Now(),
                       .Updated = around.Clock.Now(),
                       .LastSeenAt = around.Clock.Now() - unseenFor};
    MUST(store.NewSession(ctx).Insert(account));
    for (const std::string_view role : roles) {
      Add(1, "org_user", {{"user_id", account.ID}, {"role", role}});
    }
  }

  int accounts = 0;
};
ON_ALL_DATABASES(StatsTest);

TEST_P(StatsTest, FindsNothingInAnEmptyDatabase) {
  EXPECT_THAT(NonZero(store.GetSystemStats(ctx)), IsEmpty());
  EXPECT_THAT(NonZero(store.GetAdminStats(ctx)), IsEmpty());
  EXPECT_TRUE(MUST(store.GetDataSourceStats(ctx)).empty());
}

TEST_P(StatsTest, CountsEachKindOfRow) {
  Add(1, "dashboard", {{"id", 100}, {"is_folder", false}});
  Add(1, "dashboard", {{"id", 101}, {"is_folder", true}});
  Add(1, "dashboard", {{"id", 102}, {"is_folder", true}});
  Add(1, "dashboard_acl", {{"dashboard_id", 100}, {"role", "Editor"}, {"permission", 2}});
  Add(1, "dashboard_acl", {{"dashboard_id", 100}, {"role", "Viewer"}, {"permission", 2}});
  Add(2, "dashboard_acl", {{"dashboard_id", 100}, {"role", "Viewer"}, {"permission", 4}});
  Add(3, "dashboard_acl", {{"dashboard_id", 101}, {"role", "Viewer"}, {"permission", 2}});
  Add(4, "dashboard_acl", {{"dashboard_id", 101}, {"role", "Viewer"}, {"permission", 4}});
  Add(2, "dashboard_tag", {{"term", "twice"}});
  Add(1, "dashboard_tag", {{"term", "once"}});
  Add(1, "api_key");
  Add(2, "api_key", {{"service_account_id", 7}});
  Add(1, "library_element", {{"kind", 1}});
  Add(2, "library_element", {{"kind", 2}});
  Add(1, "data_keys", {{"active", true}});
  Add(2, "data_keys", {{"active", false}});
  Add(1, "dashboard_public", {{"is_enabled", true}});
  Add(2, "dashboard_public", {{"is_enabled", false}});
  for (const Duration age : {1h, 48h, 31 * 24h}) {
    Add(1, "user_auth_token", {{"rotated_at", (around.Clock.Now() - age).Unix()}});
  }
  int count = 0;
  for (const std::string_view table :
       {"org", "data_source", "star", "playlist", "alert", "dashboard_snapshot", "dashboard_provisioning",
        "dashboard_version", "annotation", "team", "alert_rule"}) {
    Add(++count, table);
  }

  const Figures common{{"Dashboards", 1}, {"Orgs", 1},   {"Datasources", 2}, {"Stars", 3},
                       {"Playlists", 4},  {"Alerts", 5}, {"Snapshots", 6}};
  Figures system{{"ProvisionedDashboards", 7},
                 {"DashboardVersions", 8},
                 {"Annotations", 9},
                 {"Teams", 10},
                 {"AlertRules", 11},
                 {"Folders", 2},
                 {"DashboardPermissions", 4},
                 {"FolderPermissions", 7},
                 {"DashboardsViewersCanEdit", 1},
                 {"DashboardsViewersCanAdmin", 2},
                 {"FoldersViewersCanEdit", 3},
                 {"FoldersViewersCanAdmin", 4},
                 {"APIKeys", 1},
                 {"LibraryPanels", 1},
                 {"LibraryVariables", 2},
                 {"DataKeys", 3},
                 {"ActiveDataKeys", 1},
                 {"PublicDashboards", 1},
                 {"AuthTokens", 3}};
  Figures admin{{"Tags", 2}, {"ActiveSessions", 2}, {"DailyActiveSessions", 1}};
  system.insert(common.begin(), common.end());
  admin.insert(common.begin(), common.end());
  EXPECT_EQ(NonZero(store.GetSystemStats(ctx)), system);
  EXPECT_EQ(NonZero(store.GetAdminStats(ctx)), admin);
}

TEST_P(StatsTest, CountsUsersByActivityAndHighestRole) {
  AddMember(23h + 59min, {"Viewer", "Admin", "Editor"});
  AddMember(24h + 1min, {"Editor", "Editor", "Viewer"});
  AddMember(25 * 24h, {"Editor"});
  AddMember(31 * 24h, {"Viewer", "Viewer"});
  AddMember(1h, {});
  AddMember(1h, {"Viewer"}, true);

  const Figures expected{
      {"Users", 5},         {"ActiveUsers", 4},  {"MonthlyActiveUsers", 3}, {"DailyActiveUsers", 2},
      {"Admins", 1},        {"ActiveAdmins", 1}, {"DailyActiveAdmins", 1},  {"Editors", 2},
      {"ActiveEditors", 2}, {"Viewers", 2},      {"ActiveViewers", 1},      {"DailyActiveViewers", 1}};
  EXPECT_EQ(NonZero(store.GetSystemStats(ctx)), expected);
  EXPECT_EQ(NonZero(store.GetAdminStats(ctx)), expected);
  EXPECT_EQ(MUST(store.GetSystemUserCountStats(ctx)).Count, 6);
}

TEST_P(StatsTest, KeepsTheRoleCountsForFiveMinutesAndWhileTheyCannotBeRead) {
  const auto editors = [&] { return MUST(store.GetSystemStats(ctx)).Editors; };
  AddMember(1h, {"Editor"});
  EXPECT_EQ(editors(), 1);
  AddMember(1h, {"Editor"});
  around.Clock.Advance(5min);
  EXPECT_EQ(editors(), 1);

  around.Clock.Advance(1s);
  ASSERT_OK(store.NewSession(ctx).Exec("ALTER TABLE org_user RENAME TO hidden"));
  EXPECT_EQ(editors(), 1);
  ASSERT_OK(store.NewSession(ctx).Exec("ALTER TABLE hidden RENAME TO org_user"));
  EXPECT_EQ(editors(), 2);
}

TEST_P(StatsTest, GroupsDataSourcesAndChannelsByType) {
  Add(2, "data_source", {{"type", "sql"}, {"access", "proxy"}});
  Add(1, "data_source", {{"type", "sql"}, {"access", "direct"}});
  Add(1, "data_source", {{"type", "logs"}, {"access", "proxy"}});
  Add(2, "alert_notification", {{"type", "email"}});
  using testing::FieldsAre;
  EXPECT_THAT(MUST(store.GetDataSourceStats(ctx)), UnorderedElementsAre(FieldsAre(3, "sql"), FieldsAre(1, "logs")));
  EXPECT_THAT(
      MUST(store.GetDataSourceAccessStats(ctx)),
      UnorderedElementsAre(FieldsAre("sql", "proxy", 2), FieldsAre("sql", "direct", 1), FieldsAre("logs", "proxy", 1)));
  EXPECT_THAT(MUST(store.GetAlertNotifiersUsageStats(ctx)), UnorderedElementsAre(FieldsAre("email", 2)));
}

}  // namespace
}  // namespace lumeris::sqlstore::testkit
