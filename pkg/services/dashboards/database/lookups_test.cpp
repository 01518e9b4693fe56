/*
 * Exercises the lookups, search, alert storage and provisioning links of the dashboard store
 * against a database. Rows come from the store's own save methods or, where a test needs fixed ids
 * or leftovers, straight from InsertRow. Results are read back through the store or with plain
 * SQL. Most tests also plant a near miss, such as a row of organisation 2, a folder among
 * dashboards or a neighbour's alert, and fail if it is returned or changed. The fixtures for
 * alerts and provisioning add helpers that build the input for SaveAlerts and
 * SaveProvisionedDashboard.
 */
#include "base/json/json.h"
#include "pkg/models/alert.h"
#include "pkg/models/errors.h"
#include "pkg/models/folder.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/testkit/store.h"
#include "pkg/services/sqlstore/searchstore/filters.h"

namespace lumeris::dashboards::database {
namespace {

using models::Dashboard;
using sqlstore::testkit::CountRows;
using sqlstore::testkit::InsertRow;
using sqlstore::testkit::Pluck;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class DashboardStoreTest : public testkit::DashboardsTest {};
ON_ALL_DATABASES(DashboardStoreTest);

// Both organisations have a row with the same uid and slug, so the ids 10 and 20 tell which one
// was found.
TEST_P(DashboardStoreTest, FindsTheRowThatMeetsAllConditions) {
  for (const int64_t orgID : {1, 2}) {
    // The stored JSON has the id 3 and no uid. The lookups below expect 20 and "abc" in it, so
    // both must be filled in from the columns of the row.
    InsertRow(store, "dashboard",
              {{"id", orgID * 10}, {"org_id", orgID}, {"uid", "abc"}, {"slug", "sales"}, {"data", R"({"id":3})"}});
  }
  // An id is enough without an organisation, whereas the uid and the slug need one here, because
  // both rows have them.
  const models::GetDashboardQuery hits[] = {{.Id = 20}, {.Uid = "abc", .OrgId = 2}, {.Slug = "sales", .OrgId = 2}};
  for (const auto& query : hits) {
    EXPECT_EQ(MUST(json::Marshal(MUST(dashboards->GetDashboard(ctx, query)).Data)), R"({"id":20,"uid":"abc"})");
  }
  // Without the data, the other columns are still read.
  const Dashboard columns = MUST(dashboards->GetDashboard(ctx, {.Id = 20, .WithoutData = true}));
  EXPECT_EQ(columns.Slug, "sales");
  EXPECT_TRUE(columns.Data.IsZero());
  // Each query has one condition that a row meets and one that this row fails: id 20 is of
  // organisation 2, "abc" isn't in organisation 3, and row 20 has another uid. Conditions joined
  // by OR would find something.
  const models::GetDashboardQuery misses[] = {
      {.Id = 20, .OrgId = 1}, {.Uid = "abc", .OrgId = 3}, {.Id = 20, .Uid = "other", .OrgId = 2}};
  for (const auto& query : misses) {
    EXPECT_FAILS(dashboards->GetDashboard(ctx, query), ErrDashboardNotFound);
  }
  // An organisation alone doesn't identify a dashboard. That is a mistake in the query, so it has
  // an error of its own and isn't reported as a missing row.
  EXPECT_FAILS(dashboards->GetDashboard(ctx, {.OrgId = 1}), ErrDashboardIdentifierMissing);
}

TEST_P(DashboardStoreTest, FindsDashboardsOfAnyOrganisationByTheirIdentifiers) {
  // All three rows have the same plugin id. The last check of this test must find this one alone,
  // since the second is of another organisation and the third is a folder.
  const Dashboard ours = Save("Ours", {.PluginId = "app"});
  const Dashboard theirs = Save("Theirs", {.OrgId = 2, .PluginId = "app"});
  Save("Folder", {.PluginId = "app", .IsFolder = true});
  // This lookup takes no organisation, so it also finds the row of organisation 2.
  EXPECT_EQ(MUST(dashboards->GetDashboardUIDById(ctx, theirs.Id)).Uid, theirs.Uid);
  EXPECT_EQ(MUST(dashboards->GetDashboardUIDById(ctx, theirs.Id)).Slug, "theirs");
  EXPECT_FAILS(dashboards->GetDashboardUIDById(ctx, 999), ErrDashboardNotFound);

  const auto ids = [](const Result<std::vector<Dashboard>>& found) { return Pluck(MUST(found), &Dashboard::Id); };
  // The uids of two organisations are found in one call. Their order is left open.
  EXPECT_THAT(ids(dashboards->GetDashboards(ctx, {.DashboardUIds = {ours.Uid, theirs.Uid}})),
              UnorderedElementsAre(ours.Id, theirs.Id));
  // Ids take precedence over uids: the dashboard whose uid is given isn't returned. The unknown id
  // 999 is passed over without an error.
  EXPECT_THAT(ids(dashboards->GetDashboards(ctx, {{theirs.Id, 999}, {ours.Uid}})), ElementsAre(theirs.Id));
  // A query with neither ids nor uids is refused, where a query without conditions would return
  // the whole table.
  EXPECT_FAILS(dashboards->GetDashboards(ctx, {}), models::ErrCommandMissingFields);
  EXPECT_THAT(ids(dashboards->GetDashboardsByPluginID(ctx, 1, "app")), ElementsAre(ours.Id));
}

TEST_P(DashboardStoreTest, FindsFoldersButNoDashboards) {
  const Dashboard folder = Save("Folder", {.IsFolder = true});
  const Dashboard dashboard = Save("Dashboard");
  const auto uid = [](const Result<models::Folder>& found) { return MUST(found).Uid; };
  EXPECT_EQ(uid(dashboards->GetFolderByTitle(ctx, 1, "Folder")), folder.Uid);
  EXPECT_EQ(uid(dashboards->GetFolderByID(ctx, 1, folder.Id)), folder.Uid);
  EXPECT_EQ(uid(dashboards->GetFolderByUID(ctx, 1, folder.Uid)), folder.Uid);
  // These miss because the row is a dashboard, the organisation is another one, or the id is 0.
  // The loose search by name must tell folders from dashboards as well.
  const Result<models::Folder> misses[] = {
      dashboards->GetFolderByTitle(ctx, 1, "Dashboard"), dashboards->GetFolderByTitle(ctx, 2, "Folder"),
      dashboards->GetFolderByID(ctx, 1, dashboard.Id),   dashboards->GetFolderByID(ctx, 1, 0),
      dashboards->GetFolderByUID(ctx, 1, dashboard.Uid), dashboards->GetFolderNamedLike(ctx, 1, "Dashboard"),
  };
  for (const Result<models::Folder>& miss : misses) {
    EXPECT_FAILS(miss, ErrFolderNotFound);
  }
  // Empty titles and uids are reported as bad input, with errors that differ from that for a
  // folder that doesn't exist.
  EXPECT_FAILS(dashboards->GetFolderByTitle(ctx, 1, ""), ErrEmptyFolderTitle);
  EXPECT_FAILS(dashboards->GetFolderByUID(ctx, 1, ""), ErrDashboardIdentifierMissing);
}

// Folders are saved with their successive titles, then looked up by titles as files may spell
// them. The cases show an order of preference: a folder's present title, then titles that differ
// in case, then those that differ in spaces and punctuation. An earlier title counts too, if the
// folder's present title still has the same slug.
TEST_P(DashboardStoreTest, FindsTheFolderThatFilesMeanByATitle) {
  // All titles of each folder, in this order.
  const std::vector<std::vector<std::string_view>> folders{
      {"Network Switches"},
      {"ops-team"},
      {"OPS team"},
      {"node1"},
      {"C"},
      {"db-prod"},
      {"Bán hàng"},
      {"試験環境"},
      {"reseau", "Réseau"},
      {"Storage & Backup", "Storage", "Storage and Backup"},
      {"CPU / Memory", "cpu - memory."},
      {"Ops (EU)", "Ops EU"},
      {"db__test", "db test"},
      {"開發環境", "开发环境"},
      {"Ops", "Mine"},
      {"Billing & Tax", "Billing and Tax"},
      {"Billing & Tax"},
      {"Sales & Stock", "Sales and Stock"},
      {"Sales & Stock", "Sales, and Stock"},
      {"Sales / and / Stock"},
      {"Rack (old)", "Rack, old", "Rack old."},
  };
  // The order of the folders matters, because among several that had a title the last one is
  // expected.
  for (const auto& titles : folders) {
    // With id 0 the first title creates a folder. Later titles reuse the id that the save
    // returned, so they rename that folder and leave its earlier titles in its versions.
    int64_t id = 0;
    for (const std::string_view title : titles) {
      const auto model = simplejson::NewFromAny(json::Value::Object({{"id", id}, {"title", title}}));
      id = MUST(dashboards->SaveDashboard(ctx, {.Dashboard = model, .Overwrite = true, .OrgId = 1, .IsFolder = true}))
               .Id;
    }
  }
  // An ordinary dashboard, whose title the search below must not find.
  Save("Dashboard");
  // Removes the version in which this folder was called "Rack (old)". The oldest one left says
  // "Rack, old", so no kept version proves that the folder had the title, and it must be found all
  // the same. The subquery relies on a single row having the title "Rack old.".
  MUST(store.NewSession(ctx).Exec(
      "DELETE FROM dashboard_version WHERE version = 1 AND dashboard_id = (SELECT id FROM dashboard WHERE title = ?)",
      "Rack old."));
  // MySQL compares these titles without regard to accents, so "Bản hàng" finds "Bán hàng" there
  // and nothing elsewhere.
  const bool isMySQL = store.GetDialect().DriverName() == migrator::MySQL;
  // Each pair has the title to look for and the present title of the folder expected, which is
  // empty if there should be none. "ops TEAM" and "Ops-Team" tell "OPS team" and "ops-team" apart,
  // although these differ just in case and a hyphen. "Sales & Stock" must not lead to "Sales / and
  // / Stock", which was saved later but never had that title.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"OPS team", "OPS team"},
      {"ops TEAM", "OPS team"},
      {"Ops-Team", "ops-team"},
      {"network-switches", "Network Switches"},
      {" network -- switches", "Network Switches"},
      {"reseau", "Réseau"},
      {"Reseau", "Réseau"},
      {"Storage & Backup", "Storage and Backup"},
      {"storage-&-backup", "Storage and Backup"},
      {"CPU / Memory", "cpu - memory."},
      {"Ops (EU)", "Ops EU"},
      {"db__test", "db test"},
      {"開發環境", "开发环境"},
      // The title has gone to a new folder.
      {"Billing & Tax", "Billing & Tax"},
      // Of several folders, the last that had the title is found.
      {"Sales & Stock", "Sales, and Stock"},
      // This folder may have had the title before the first version of it that is kept.
      {"Rack (old)", "Rack old."},
      // No folder ever had these titles.
      {"C++", ""},
      {"db_prod", ""},
      {"node 1", ""},
      {"実験環境", ""},
      {"Storage / Backup", ""},
      {"Dashboard", ""},
      {"Bản hàng", isMySQL ? "Bán hàng" : ""},
      // The folders that had these titles have titles with other slugs now.
      {"Ops", ""},
      {"Storage", ""},
  };
  for (const auto& [title, expected] : cases) {
    const Result<models::Folder> found = dashboards->GetFolderNamedLike(ctx, 1, title);
    // Any other error, such as a failed query, would otherwise pass for a miss in the cases that
    // expect no folder.
    EXPECT_TRUE(found.Ok() || found.Is(ErrFolderNotFound));
    EXPECT_EQ(found.Ok() ? found->Title : "", expected) << title;
  }
  // Neither a present title nor an earlier one may be found from another organisation.
  EXPECT_FAILS(dashboards->GetFolderNamedLike(ctx, 2, "OPS team"), ErrFolderNotFound);
  EXPECT_FAILS(dashboards->GetFolderNamedLike(ctx, 2, "reseau"), ErrFolderNotFound);
}

// An organisation without tags gets an empty list, not an error.
TEST_P(DashboardStoreTest, CountsTheTagsOfAnOrganisation) {
  EXPECT_THAT(MUST(dashboards->GetDashboardTags(ctx, 1)), IsEmpty());
  // Saves through the store, so that the tags have to get from the JSON into what GetDashboardTags
  // reads.
  const auto tagged = [&](std::string_view model, int64_t orgID) {
    MUST(dashboards->SaveDashboard(ctx, {.Dashboard = MUST(simplejson::NewJson(model)), .OrgId = orgID}));
  };
  tagged(R"({"title":"1","tags":["b","a"]})", 1);
  tagged(R"({"title":"2","tags":["b"]})", 1);
  tagged(R"({"title":"3","tags":["b","c"]})", 2);
  // The tag "b" is on two dashboards here and on one of organisation 2, so a count of 3 would mean
  // that organisations are mixed. The terms come in alphabetical order, although the first
  // dashboard lists "b" before "a".
  EXPECT_EQ(MUST(json::Marshal(MUST(dashboards->GetDashboardTags(ctx, 1)))),
            R"([{"term":"a","count":1},{"term":"b","count":2}])");
}

// One small set of rows serves all queries, and each case varies one part of the query. "Inside"
// is in the folder, while "Top" is beside it.
TEST_P(DashboardStoreTest, SearchesByEachPartOfTheQuery) {
  const Dashboard folder = Save("Folder", {.IsFolder = true});
  const Dashboard inside = Save("Inside", {.FolderId = folder.Id});
  const Dashboard top = Save("Top");
  Save("Foreign", {.OrgId = 2});
  // The star belongs to user 5, which is the id of both users below.
  InsertRow(store, "star", {{"user_id", 5}, {"dashboard_id", inside.Id}});
  InsertRow(store, "dashboard_tag", {{"dashboard_id", top.Id}, {"term", "t"}});

  const user::SignedInUser admin{.UserID = 5, .OrgID = 1, .OrgRole = roletype::RoleAdmin};
  // This user has no role and may read dashboards, but nothing is said of folders.
  const user::SignedInUser reader{
      .UserID = 5, .OrgID = 1, .Permissions = {{1, {{{"dashboards:read", {"dashboards:*"}}}}}}};
  // The query is taken by value, so that the user can be set without changing the table of cases.
  // It keeps a pointer to the user, who must outlive the call.
  const auto search = [&](FindPersistedDashboardsQuery query, const user::SignedInUser& user) {
    query.SignedInUser = &user;
    return Pluck(MUST(dashboards->FindDashboards(ctx, query)), &DashboardSearchProjection::Title);
  };
  // The empty query returns all of organisation 1, sorted by title. The title "i" matches inside a
  // title and in either case; "Foreign" has an "i" too, but is of another organisation. If both
  // ids and uids are given, the uids decide. Page -1 is taken for the first page, and page 2 with
  // a limit of 2 starts at the third row. Folder 0 stands for the top level, where the folder
  // itself is.
  const std::pair<FindPersistedDashboardsQuery, std::vector<std::string>> cases[] = {
      {{}, {"Folder", "Inside", "Top"}},
      {{.Title = "i"}, {"Inside"}},
      {{.OrgId = 2}, {"Foreign"}},
      {{.IsStarred = true}, {"Inside"}},
      {{.DashboardIds = {top.Id}}, {"Top"}},
      {{.DashboardIds = {top.Id}, .DashboardUIDs = {inside.Uid}}, {"Inside"}},
      {{.Type = "dash-folder"}, {"Folder"}},
      {{.FolderIds = {folder.Id}}, {"Inside"}},
      {{.Tags = {"t"}}, {"Top"}},
      {{.Limit = 2, .Page = -1}, {"Folder", "Inside"}},
      {{.Limit = 2, .Page = 2}, {"Top"}},
      {{.Sort = {.Filter = {searchstore::TitleSorter{true}}}}, {"Top", "Inside", "Folder"}},
      {{.Filters = {searchstore::FolderFilter{{0}}}}, {"Folder", "Top"}},
  };
  // The administrator has a role but no permissions, so these results depend on access control by
  // roles.
  around.Cfg.RBACEnabled = false;
  for (size_t i = 0; i < std::size(cases); ++i) {
    EXPECT_EQ(search(cases[i].first, admin), cases[i].second) << "case " << i;
  }
  // Now the permissions decide. "Folder" disappears, as there is no permission for folders, but
  // the dashboard inside it stays.
  around.Cfg.RBACEnabled = true;
  EXPECT_THAT(search({}, reader), ElementsAre("Inside", "Top"));
  // Permission to read isn't enough when the query asks for what the user may edit.
  EXPECT_THAT(search({.Permission = models::PermissionType::Edit}, reader), IsEmpty());

  const user::SignedInUser& user = admin;
  around.Cfg.RBACEnabled = false;
  // Calls the store directly, because the helper above keeps nothing but titles. A hit must also
  // name its folder by both uid and id.
  const auto found = MUST(dashboards->FindDashboards(ctx, {.Title = "Inside", .SignedInUser = &user}));
  EXPECT_EQ(found.at(0).FolderUID, folder.Uid);
  EXPECT_EQ(found.at(0).FolderID, folder.Id);
}

// Saves the alerts of dashboard 7, for which there is no row in the dashboard table.
class AlertsTest : public testkit::DashboardsTest {
 protected:
  // The tags are put into the settings as they are, so they must be a JSON object.
  static models::Alert OnPanel(int64_t panelID, std::string_view name, std::string_view tags = "{}") {
    return {.OrgId = 1,
            .DashboardId = 7,
            .PanelId = panelID,
            .Name = std::string(name),
            .Settings = MUST(simplejson::NewJson(text::Format(R"({"alertRuleTags":%s})", tags)))};
  }

  // All cells come back as text, which is why numbers are compared with strings such as "0".
  std::vector<std::vector<std::string>> Query(std::string_view query) {
    return MUST(store.NewSession(ctx).QuerySliceString(query));
  }
};
ON_ALL_DATABASES(AlertsTest);

// Saves two sets of alerts for one dashboard. The panel identifies an alert: the one on panel 1
// stays although its name changes, the one on panel 2 goes, and the one on panel 3 is new.
TEST_P(AlertsTest, KeepTheirIdsAndStatesUntilTheirPanelsAreGone) {
  using Row = std::vector<std::string>;
  models::Alert first = OnPanel(1, "cpu", R"({"env":"prod","team":"ops"})");
  first.Message = "too hot";
  first.For = 5min;
  // Has the same panel id on another dashboard, so it would be overwritten or deleted if alerts
  // were matched by panel alone.
  InsertRow(store, "alert", {{"id", 90}, {"dashboard_id", 8}, {"panel_id", 1}, {"name", "neighbour"}});
  MUST(dashboards->SaveAlerts(ctx, 7, {first, OnPanel(2, "disk")}));
  // Changes the state behind the store's back, as the alerts passed to SaveAlerts don't set one.
  // The second save must not reset it.
  MUST(store.NewSession(ctx).Exec("UPDATE alert SET state = 'alerting' WHERE dashboard_id = 7"));
  // Sorted by panel, so the first row has the id of "cpu" and the second that of "disk".
  const auto before = Query("SELECT id FROM alert WHERE dashboard_id = 7 ORDER BY panel_id");
  InsertRow(store, "annotation", {{"alert_id", before.at(1).at(0)}, {"dashboard_id", 7}});
  // Has the same alert id but another dashboard, so it must survive when the annotations of "disk"
  // are deleted.
  InsertRow(store, "annotation", {{"alert_id", before.at(1).at(0)}, {"dashboard_id", 8}});  // A rule's.

  first.Name = "load";
  // Empty values must be written as well. An update that left them out would keep "too hot" and
  // the five minutes.
  first.Message = "";
  first.For = {};
  // Takes just the settings of the new alert. Without "team", one of the two tags has to go.
  first.Settings = OnPanel(1, "", R"({"env":"prod"})").Settings;
  MUST(dashboards->SaveAlerts(ctx, 7, {first, OnPanel(3, "net")}));
  // "for" is a keyword in SQL, and databases differ in how they quote it. Sorting by dashboard
  // puts the neighbour last.
  EXPECT_THAT(Query("SELECT panel_id, name, state, message, " + store.GetDialect().Quote("for") +
                    " FROM alert ORDER BY dashboard_id, panel_id"),
              ElementsAre(Row{"1", "load", "alerting", "", "0"}, Row{"3", "net", "unknown", "", "0"},
                          testing::Contains("neighbour")));
  EXPECT_EQ(Query("SELECT id FROM alert WHERE dashboard_id = 7 ORDER BY panel_id").at(0), before.at(0));
  EXPECT_EQ(CountRows(store, "alert_rule_tag"), 1);
  EXPECT_EQ(CountRows(store, "annotation", "dashboard_id = 7"), 0);
  EXPECT_EQ(CountRows(store, "annotation"), 1);

  // An empty list means that no panel has an alert any more. What remains is the neighbour.
  MUST(dashboards->SaveAlerts(ctx, 7, {}));
  EXPECT_EQ(CountRows(store, "alert"), 1);
  EXPECT_EQ(CountRows(store, "alert_rule_tag"), 0);
}

class ProvisioningTest : public testkit::DashboardsTest {
 protected:
  // The model has neither id nor uid, so each call creates a new dashboard in organisation 1,
  // outside any folder.
  Dashboard Provision(std::string_view title, DashboardProvisioning provisioning) {
    const auto model = simplejson::NewFromAny(json::Value::Object({{"title", title}}));
    return MUST(dashboards->SaveProvisionedDashboard(ctx, {.Dashboard = model, .OrgId = 1}, provisioning));
  }
};
ON_ALL_DATABASES(ProvisioningTest);

TEST_P(ProvisioningTest, LinksDashboardsToTheirFiles) {
  const Dashboard dashboard = Provision("A", {.Name = "files", .ExternalId = "/a.json", .CheckSum = "1"});
  // Reads the link anew at each call. It is empty for a dashboard that isn't provisioned.
  const auto stored = [&] { return MUST(dashboards->GetProvisionedDataByDashboardID(ctx, dashboard.Id)); };
  EXPECT_EQ(stored()->ExternalId, "/a.json");
  // No time was given, so the store takes that of the clock. The next save gives 5, which must be
  // kept.
  EXPECT_EQ(stored()->Updated, around.Clock.Now().Unix());

  // The same reader saves the same dashboard from another file. The link must be replaced, or the
  // list below would have two entries.
  MUST(dashboards->SaveProvisionedDashboard(ctx, {.Dashboard = dashboard.Data, .OrgId = 1},
                                            {.Name = "files", .ExternalId = "/b.json", .CheckSum = "2", .Updated = 5}));
  EXPECT_EQ(stored()->ExternalId, "/b.json");
  EXPECT_EQ(MUST(dashboards->GetProvisionedDataByDashboardUID(ctx, 1, dashboard.Uid)).Updated, 5);
  const auto filesOf = [&](int64_t orgID, std::string_view reader) {
    std::vector<std::string> files;
    for (const ProvisionedDashboardData& file : MUST(dashboards->GetProvisionedDashboardData(ctx, orgID, reader))) {
      files.push_back(text::Format("%s(%s): %s", file.ExternalId, file.CheckSum, file.Title));
    }
    return files;
  };
  EXPECT_THAT(filesOf(1, "files"), ElementsAre("/b.json(2): A"));
  // The key is the id of the link, not that of the dashboard. The folder 0 is where the dashboard
  // already is, so the checksum "2" stays and only the path changes.
  MUST(dashboards->ChangeProvisionedFiles(ctx, {{stored()->Id, {"/c.json", 0}}}));
  EXPECT_THAT(filesOf(1, "files"), ElementsAre("/c.json(2): A"));
  EXPECT_THAT(filesOf(2, "files"), IsEmpty());
  // Names of readers are compared with regard to case, also on databases that would take both for
  // equal.
  EXPECT_THAT(filesOf(1, "Files"), IsEmpty());
  // Organisation 2 has no dashboard with this uid. Further down the dashboard exists but has no
  // link, which is another error.
  EXPECT_FAILS(dashboards->GetProvisionedDataByDashboardUID(ctx, 2, dashboard.Uid), ErrDashboardNotFound);

  // Cuts the link and leaves the dashboard.
  MUST(dashboards->UnprovisionDashboard(ctx, dashboard.Id));
  EXPECT_FALSE(stored());
  EXPECT_FAILS(dashboards->GetProvisionedDataByDashboardUID(ctx, 1, dashboard.Uid), ErrDashboardNotProvisioned);
  EXPECT_OK(dashboards->GetDashboard(ctx, {.Id = dashboard.Id}));
}

// A new path keeps the checksum if the file wants the dashboard as it is. Otherwise the checksum
// is emptied, so that the file no longer looks like what was last saved.
TEST_P(ProvisioningTest, TakesDashboardsThatHaveToChangeFoldersOrUIDsForUnsaved) {
  std::map<int64_t, NewProvisionedFile> files;
  // Title, folder and uid that the new file asks for. All dashboards are in folder 0, so 7 is a
  // move; a folder without a value isn't known, and an empty uid asks for none.
  const std::tuple<const char*, std::optional<int64_t>, const char*> cases[] = {
      {"stays", 0, ""}, {"moves", 7, ""}, {"unknown", {}, ""}, {"gets a uid", 0, "new"}};
  for (const auto& [title, folder, uid] : cases) {
    const Dashboard dashboard = Provision(title, {.Name = "files", .ExternalId = "/v1", .CheckSum = "1"});
    files[MUST(dashboards->GetProvisionedDataByDashboardID(ctx, dashboard.Id))->Id] = {"/v2", folder, uid};
  }
  MUST(dashboards->ChangeProvisionedFiles(ctx, files));
  std::vector<std::string> stored;
  for (const ProvisionedDashboardData& dashboard : MUST(dashboards->GetProvisionedDashboardData(ctx, 1, "files"))) {
    stored.push_back(text::Format("%s: %s(%s)", dashboard.Title, dashboard.ExternalId, dashboard.CheckSum));
  }
  // All have the new path, but just "stays" keeps the checksum "1".
  EXPECT_THAT(stored, ElementsAre("stays: /v2(1)", "moves: /v2()", "unknown: /v2()", "gets a uid: /v2()"));
}

// The file asks for folder 0, where the dashboard is until the other save moves it. If
// ChangeProvisionedFiles judged by the folder from before the move, it would keep the checksum,
// and the dashboard would stay in the wrong folder.
TEST_P(ProvisioningTest, NoticesThatAnotherServerIsMovingTheDashboard) {
  const Dashboard dashboard = Provision("A", {.Name = "files", .ExternalId = "/v1", .CheckSum = "1"});
  const int64_t otherFolder = Save("Folder", {.IsFolder = true}).Id;
  const int64_t id = MUST(dashboards->GetProvisionedDataByDashboardID(ctx, dashboard.Id))->Id;
  // Saves with the context that it is given, so that Race can run it together with the change of
  // the files.
  const auto move = [&](const Context& inside) {
    return dashboards
        ->SaveProvisionedDashboard(inside, {.Dashboard = dashboard.Data, .OrgId = 1, .FolderId = otherFolder},
                                   {.Name = "files", .ExternalId = "/v1", .CheckSum = "1"})
        .Status();
  };
  EXPECT_OK(Race(move, [&] { return dashboards->ChangeProvisionedFiles(ctx, {{id, {"/v2", 0}}}); }));
  EXPECT_EQ(MUST(dashboards->GetProvisionedDataByDashboardID(ctx, dashboard.Id))->CheckSum, "");
}

// Two readers claim one dashboard. The first one then saves again, which must not put its link
// behind that of the other, as deleting and inserting it anew could do.
TEST_P(ProvisioningTest, FindsTheReaderThatHadTheDashboardFirst) {
  const Dashboard dashboard = Provision("A", {.Name = "first"});
  InsertRow(store, "dashboard_provisioning", {{"dashboard_id", dashboard.Id}, {"name", "another"}});
  MUST(dashboards->SaveProvisionedDashboard(ctx, {.Dashboard = dashboard.Data, .OrgId = 1}, {.Name = "first"}));
  EXPECT_EQ(MUST(dashboards->GetProvisionedDataByDashboardID(ctx, dashboard.Id))->Name, "first");
}

TEST_P(ProvisioningTest, DeletesTheDashboardsOfReadersThatAreGone) {
  const Dashboard kept = Provision("Kept", {.Name = "kept"});
  const Dashboard gone = Provision("Gone", {.Name = "gone"});
  const Dashboard ordinary = Save("Ordinary");
  // The link of a dashboard that no longer exists must not keep the others from being deleted.
  InsertRow(store, "dashboard_provisioning", {{"dashboard_id", 999}, {"name", "gone"}});
  const auto remaining = [&] {
    return MUST(store.NewSession(ctx).SQL("SELECT id FROM dashboard ORDER BY id").Find<int64_t>());
  };
  // A reader without an organisation still covers "Gone". In the next call it has organisation 2,
  // so nobody is left who provides that dashboard in organisation 1.
  MUST(dashboards->DeleteOrphanedProvisionedDashboards(ctx, {{.Name = "kept", .OrgId = 1}, {.Name = "gone"}}));
  EXPECT_THAT(remaining(), ElementsAre(kept.Id, gone.Id, ordinary.Id));
  MUST(dashboards->DeleteOrphanedProvisionedDashboards(ctx,
                                                       {{.Name = "kept", .OrgId = 1}, {.Name = "gone", .OrgId = 2}}));
  EXPECT_THAT(remaining(), ElementsAre(kept.Id, ordinary.Id));
  // Without any readers, all provisioned dashboards go. The ordinary one has no link and stays.
  MUST(dashboards->DeleteOrphanedProvisionedDashboards(ctx, {}));
  EXPECT_THAT(remaining(), ElementsAre(ordinary.Id));
}

// An empty result means that a dashboard isn't provisioned, so a query that fails must give an
// error instead. Dropping the table makes it fail.
TEST_P(ProvisioningTest, AFailedReadIsNotTakenForAnOrdinaryDashboard) {
  MUST(store.NewSession(ctx).Exec("DROP TABLE dashboard_provisioning"));
  EXPECT_FALSE(dashboards->GetProvisionedDataByDashboardID(ctx, 1).Ok());
}

}  // namespace
}  // namespace lumeris::dashboards::database
