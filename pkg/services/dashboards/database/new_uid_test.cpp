/*
 * Changes the uid of saved folders and dashboards and checks that permissions, alert rules, public
 * links and comments follow. The tests go through SaveDashboard, so they cover TakeUID together
 * with the transaction around it. The helpers insert related rows directly, which also allows
 * leftovers at uids that no dashboard has. Organisation 2 often has rows with the same uids, which
 * must stay as they are. Several tests end with a change from a small letter to a capital, since a
 * database that takes both for equal could mistake a row's own data for leftovers.
 */
#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/testkit/store.h"

namespace lumeris::dashboards::database {
namespace {

using models::Dashboard;
using sqlstore::testkit::InsertRow;
using testing::ElementsAre;

/// Two organisations with a role each, which have the ids of their organisations.
class NewUIDTest : public testkit::DashboardsTest {
 protected:
  // Permissions have no organisation of their own but belong to a role, so each organisation needs
  // one.
  NewUIDTest() {
    for (const int64_t orgID : {1, 2}) {
      InsertRow(store, "role", {{"id", orgID}, {"org_id", orgID}});
    }
  }

  // Id 0 creates a row. The id of an existing row makes this an update, which is how the tests
  // change a uid. The result is returned unchecked, so that a test can also expect an error.
  Result<Dashboard> SaveAt(std::string_view uid, std::string_view title, bool isFolder, int64_t id = 0) {
    const json::Value model = json::Value::Object({{"uid", uid}, {"title", title}, {"id", id}});
    return dashboards->SaveDashboard(
        ctx, {.Dashboard = simplejson::NewFromAny(model), .Overwrite = true, .OrgId = 1, .IsFolder = isFolder});
  }

  // The id of the organisation serves as that of its role.
  void Permit(int64_t orgID, std::string_view action, std::string_view scope) {
    InsertRow(store, "permission", {{"role_id", orgID}, {"action", action}, {"scope", scope}});
  }

  // The title is also the uid of the rule. The version starts at 5, so that a move shows as 6.
  void AddRule(int64_t orgID, std::string_view folderUID, std::string_view title) {
    InsertRow(store, "alert_rule",
              {{"org_id", orgID}, {"namespace_uid", folderUID}, {"title", title}, {"uid", title}, {"version", 5}});
  }

  // Doesn't say whether the link is on. The token tells later which link has ended up where.
  void Share(int64_t orgID, std::string_view dashboardUID, std::string_view token) {
    InsertRow(store, "dashboard_public", {{"org_id", orgID}, {"dashboard_uid", dashboardUID}, {"access_token", token}});
  }

  /// The rows, each with its columns joined by spaces.
  std::vector<std::string> Rows(std::string_view query) {
    std::vector<std::string> rows;
    for (const std::vector<std::string>& row : MUST(store.NewSession(ctx).QuerySliceString(query))) {
      rows.push_back(text::Join(row, " "));
    }
    return rows;
  }

  // Lists the role instead of the organisation, which have the same id here.
  std::vector<std::string> Permissions() {
    return Rows("SELECT role_id, action, scope FROM permission ORDER BY role_id, action, scope");
  }
  std::vector<std::string> Rules() {
    return Rows("SELECT org_id, namespace_uid, title, version FROM alert_rule ORDER BY org_id, title, namespace_uid");
  }
};
ON_ALL_DATABASES(NewUIDTest);

// The folder goes from "f" to "g", where an earlier folder has left permissions and a rule. The
// permissions there must go, or people who were never given this folder could open it. The rule
// there stays.
TEST_P(NewUIDTest, AFolderKeepsItsPeopleAndItsRules) {
  const int64_t id = MUST(SaveAt("f", "Folder", true)).Id;
  for (const int64_t orgID : {1, 2}) {
    Permit(orgID, "read", "folders:uid:f");
    AddRule(orgID, "f", "a");
  }
  // The first of these equals a permission that is about to move here, and must not end up there
  // twice. The second would grant more than the folder ever did.
  Permit(1, "read", "folders:uid:g");
  Permit(1, "write", "folders:uid:g");
  Permit(2, "write", "folders:uid:g");
  // Begins like the scope of the folder, so it would move too if scopes were compared by prefix.
  Permit(1, "read", "folders:uid:ff");
  AddRule(1, "g", "left");

  MUST(SaveAt("g", "Folder", true, id));
  EXPECT_THAT(Permissions(), ElementsAre("1 read folders:uid:ff", "1 read folders:uid:g", "2 read folders:uid:f",
                                         "2 write folders:uid:g"));
  // The moved rule has gone from version 5 to 6. The rule that was already at "g" keeps its
  // version, since nothing about it has changed.
  EXPECT_THAT(Rules(), ElementsAre("1 g a 6", "1 g left 5", "2 f a 5"));

  // Some databases take both uids for equal.
  MUST(SaveAt("G", "Folder", true, id));
  // If the old scope were cleared as the new one, the folder would lose its own permissions here.
  EXPECT_THAT(Permissions(), testing::Contains("1 read folders:uid:G"));
  EXPECT_THAT(Rules(), testing::Contains("1 G a 7"));

  // The uid stays the same, so TakeUID returns at once and the rule keeps version 7.
  MUST(SaveAt("G", "Other title", true, id));
  EXPECT_THAT(Rules(), testing::Contains("1 G a 7"));
}

// Rules in one folder can't share a title, so the folder can't take a uid at which such a rule was
// left.
TEST_P(NewUIDTest, RulesOfOneTitleDoNotMeet) {
  const int64_t id = MUST(SaveAt("f", "Folder", true)).Id;
  AddRule(1, "f", "a");
  // AddRule would give both rules the uid "a". This one has none, so the title is what they have
  // in common.
  InsertRow(store, "alert_rule", {{"org_id", 1}, {"namespace_uid", "g"}, {"title", "a"}});
  Permit(1, "read", "folders:uid:f");
  EXPECT_FAILS(SaveAt("g", "Folder", true, id), ErrFolderUidHasAlertRules);
  // TakeUID moves permissions before rules. Finding them at "f" shows that the failed save was
  // undone as a whole.
  EXPECT_THAT(Permissions(), ElementsAre("1 read folders:uid:f"));
  // With no rules at the new uid, the same folder can be saved.
  MUST(SaveAt("h", "Folder", true, id));
}

// The same for a dashboard, whose public link must keep its token, as people have been given it.
TEST_P(NewUIDTest, ADashboardKeepsItsPeopleAndItsPublicLink) {
  const int64_t id = MUST(SaveAt("d", "Dashboard", false)).Id;
  for (const int64_t orgID : {1, 2}) {
    Permit(orgID, "read", "dashboards:uid:d");
    Share(orgID, "d", text::Format("link %d", orgID));
  }
  Permit(1, "write", "dashboards:uid:e");
  // Left by an earlier dashboard at the new uid. It must go, or its token would open the dashboard
  // that comes there.
  Share(1, "e", "of a dashboard that is gone");
  Share(2, "e", "other");
  // The folder of this rule has the uid of the dashboard. It must stay at version 5, since rules
  // follow a folder only when a folder is saved.
  AddRule(1, "d", "a");  // In a folder that isn't there.

  MUST(SaveAt("e", "Dashboard", false, id));
  const auto links = [&] { return Rows("SELECT dashboard_uid, access_token FROM dashboard_public ORDER BY 2"); };
  EXPECT_THAT(Permissions(), ElementsAre("1 read dashboards:uid:e", "2 read dashboards:uid:d"));
  // Sorted by token. The leftover of organisation 1 is gone, and both links of organisation 2 are
  // where they were.
  EXPECT_THAT(links(), ElementsAre("e link 1", "d link 2", "e other"));
  EXPECT_THAT(Rules(), ElementsAre("1 d a 5"));

  MUST(SaveAt("E", "Dashboard", false, id));
  EXPECT_THAT(links(), ElementsAre("E link 1", "d link 2", "e other"));
}

// A version is "author uid title panels", where the file's author is 0. A panel is "title/type/datasource/query", in
// which "0" stands for all that is missing.
TEST_P(NewUIDTest, APublicLinkDoesNotLeadToAnotherDashboardWhenAFileIsReplaced) {
  const auto save = [&](std::string_view version, int64_t id, const BeforeCommitFunc& beforeCommit = {}) {
    // Splits into at most four parts, because the panels may contain spaces, as in "-- Dashboard
    // --".
    const std::vector<std::string> parts = text::SplitN(version, " ", 4);
    json::Value panels = json::Value::Array();
    for (const std::string& panel : text::Split(parts.at(3), ",")) {
      std::vector<std::string> fields = text::Split(panel, "/");
      // A panel "a" becomes a/0/0/0. Its query is then the number 0, which still counts as a
      // query, so the panel takes part in the comparison.
      fields.resize(4, "0");
      // The id is the position in the list, so the same panel can have another id in the next
      // version. The data source is read as JSON, which allows numbers, strings and objects.
      panels.Append(json::Value::Object({{"id", panels.Size()},
                                         {"title", fields[0]},
                                         {"type", fields[1]},
                                         {"datasource", MUST(json::Unmarshal<json::Value>(fields[2]))},
                                         {"targets", json::Value::Array({json::Value::Number(fields[3])})}}));
    }
    // All panels are inside a row, so they are found only if the search goes into rows.
    const json::Value row = json::Value::Object({{"type", "row"}, {"panels", panels}});
    const json::Value model = json::Value::Object(
        {{"id", id}, {"uid", parts[1]}, {"title", parts[2]}, {"panels", json::Value::Array({row})}});
    // Saves by author 0 take over sharing, as those from files do. With any other author, the link
    // stays on whatever the dashboard becomes.
    const models::SaveDashboardCommand command{.Dashboard = simplejson::NewFromAny(model),
                                               .UserId = std::stoi(parts[0]),
                                               .Overwrite = true,
                                               .OrgId = 1,
                                               .TakeOverSharing = parts[0] == "0"};
    return dashboards->SaveDashboard(ctx, command, beforeCommit);
  };
  // The versions are saved in turn before the link is made, and then the next one replaces them.
  // StaysOn tells whether the link must still work.
  struct Case {
    std::string_view What;
    std::vector<std::string_view> Versions;
    std::string_view Next;
    bool StaysOn;
  };
  // Half of the larger set of panels must be shared. From a,b,c,d to e,a,b two of four are, which
  // is enough. From a,b,a to a,d,e it is one of three, because a panel that was there twice is
  // matched just once. In the case that goes back to "u X a", the version with uid "u" is passed
  // over, since the file's last version and the dashboard both have "v" by then.
  const Case cases[] = {
      {"another title", {"0 u X a,b"}, "0 v Y b,c", true},
      {"other panels", {"0 u X a,b"}, "0 v X c", true},
      {"half of the panels, in other places", {"0 u X a,b,c,d"}, "0 v Y e,a,b", true},
      {"a third of the panels, which was there twice", {"0 u X a,b,a"}, "0 v Y a,d,e", false},
      {"a third of the earlier panels", {"0 u X a,b,a"}, "0 v Y a", false},
      {"a third of the new panels", {"0 u X a"}, "0 v Y a,b,a", false},
      {"another data source", {"0 u X a/0/1"}, "0 v Y a/0/2", false},
      {"another query", {"0 u X a/0/0/1"}, "0 v Y a/0/0/2", false},
      {"another dashboard", {"0 u X h/text,i/row,a"}, "0 v Y h/text,i/row,b", false},
      {"another dashboard, whose panels show the results of its first one",
       {R"(0 u X a,c/0/"-- Dashboard --",d/0/{"uid":"-- Dashboard --"})"},
       R"(0 v Y b,c/0/"-- Dashboard --",d/0/{"uid":"-- Dashboard --"})",
       false},
      {"nothing but the same lists", {"0 u X h/dashlist,i/alertlist"}, "0 v Y h/dashlist,i/alertlist", false},
      {"another dashboard, but a person saved the one before", {"0 u X a", "7 u Mine b"}, "0 v Y c", false},
      {"renamed and edited by a person", {"0 u X a", "7 u Mine b"}, "0 v X c", true},
      {"the file's last version is trimmed", {"7 u Mine b"}, "0 v X a", true},
      {"back to what it was before the link's dashboard", {"0 u X a", "0 v Y b"}, "0 u X a", false},
      {"a person gives another uid", {"0 u X a"}, "7 v Y b", true},
      {"another dashboard, after a person gave another uid", {"0 u X a", "7 w X a"}, "0 v Y b", false},
      {"another uid, title and panels by a person", {"0 u X a", "7 w Mine b"}, "0 u X c", true},
  };
  for (const Case& test : cases) {
    // Starts a new dashboard for each case. The later versions of the case are saved to the same
    // row.
    int64_t id = 0;
    for (const std::string_view version : test.Versions) {
      id = MUST(save(version, id)).Id;
    }
    // A person may have changed the uid, so the link is put where the dashboard is now, not where
    // the file has it.
    const std::string uid = MUST(dashboards->GetDashboard(ctx, {.Id = id, .OrgId = 1})).Uid;
    InsertRow(store, "dashboard_public",
              {{"uid", "p"}, {"org_id", 1}, {"dashboard_uid", uid}, {"access_token", "link"}, {"is_enabled", true}});
    const lumeris::testkit::LogCapture log;
    // Lets the same save fail just before it is committed. The link must stay on and nothing may
    // be logged, or the warning would be counted twice below.
    EXPECT_FAILS(save(test.Next, id, [](auto&&...) -> Result<> { return ErrDashboardNotFound; }), ErrDashboardNotFound);
    const Dashboard next = MUST(save(test.Next, id));
    // Counts the links that are on, of which there is one at most.
    EXPECT_EQ(Rows("SELECT uid FROM dashboard_public WHERE is_enabled").size(), test.StaysOn ? 1 : 0) << test.What;
    const std::string warning = text::Format(
        R"(level=warn msg="Switched off a public link, because the file of its dashboard is about another one now" )"
        "orgId=1 oldUid=%s newUid=%s newTitle=%s",
        uid, next.Uid, next.Title);
    EXPECT_EQ(log.CountLinesWith(warning), test.StaysOn ? 0 : 1) << test.What;
    // The next case uses the same uids and the same link again. A link left here would spoil its
    // count.
    MUST(dashboards->DeleteDashboard(ctx, {.Id = id, .OrgId = 1}));
  }
}

// Rules of panels name the dashboard in a column and in an annotation, and both must change.
TEST_P(NewUIDTest, ADashboardKeepsTheAlertRulesOfItsPanels) {
  const int64_t id = MUST(SaveAt("d", "Dashboard", false)).Id;
  for (const int64_t orgID : {1, 2}) {
    // The summary is "d" as well, like the old uid. It must stay, so replacing the uid throughout
    // the text of the annotations would be wrong.
    InsertRow(store, "alert_rule",
              {{"org_id", orgID},
               {"uid", "a"},
               {"version", 5},
               {"dashboard_uid", "d"},
               {"panel_id", 3},
               {"annotations", R"({"__dashboardUid__":"d","__panelId__":"3","summary":"d"})"}});
  }
  MUST(SaveAt("e", "Dashboard", false, id));
  // The version is still 5, unlike that of rules which move with their folder. The rule of
  // organisation 2 is unchanged.
  EXPECT_THAT(Rows("SELECT version, dashboard_uid, panel_id, annotations FROM alert_rule ORDER BY org_id"),
              ElementsAre(R"(5 e 3 {"__dashboardUid__":"e","__panelId__":"3","summary":"d"})",
                          R"(5 d 3 {"__dashboardUid__":"d","__panelId__":"3","summary":"d"})"));
}

TEST_P(NewUIDTest, ADashboardKeepsItsComments) {
  // Comments depend on this feature, so it is switched on before the migrations run again.
  around.Cfg.IsFeatureToggleEnabled = [](std::string_view name) { return name == "dashboardComments"; };
  MUST(store.Migrate(/*locking=*/false));
  const int64_t id = MUST(SaveAt("d", "Dashboard", false)).Id;
  int64_t group = 0;
  // Puts each comment into a group of its own, since it is the group that names the object.
  const auto comment = [&](int64_t orgID, std::string_view objectType, std::string_view objectID,
                           std::string_view content) {
    InsertRow(store, "comment_group",
              {{"id", ++group}, {"org_id", orgID}, {"object_type", objectType}, {"object_id", objectID}});
    InsertRow(store, "comment", {{"group_id", group}, {"content", content}});
  };
  comment(1, "dashboard", "d", "own");
  comment(1, "dashboard", "e", "of a dashboard that is gone");
  // The id is the same, but the object is of another type, so this comment must not move.
  comment(1, "annotation", "d", "on an annotation");
  comment(2, "dashboard", "d", "other");
  comment(2, "dashboard", "e", "another");
  // The outer join also lists comments whose group is gone, with an empty object. Deleting a
  // leftover group without its comments would therefore show.
  const auto comments = [&] {
    return Rows(
        "SELECT object_id, content FROM comment LEFT JOIN comment_group ON comment_group.id=group_id "
        "ORDER BY comment.id");
  };
  MUST(SaveAt("e", "Dashboard", false, id));
  // In the order in which they were added. The comment left at "e" in organisation 1 is gone,
  // while the one in organisation 2 stays.
  EXPECT_THAT(comments(), ElementsAre("e own", "d on an annotation", "d other", "e another"));
  MUST(SaveAt("E", "Dashboard", false, id));
  EXPECT_THAT(comments(), ElementsAre("E own", "d on an annotation", "d other", "e another"));
}

// A new folder has no earlier uid, so nothing moves. Permissions that were left at its uid are
// deleted, but just those of its organisation.
TEST_P(NewUIDTest, ANewFolderHasNobodyElsesPeople) {
  Permit(1, "read", "folders:uid:f");
  Permit(2, "read", "folders:uid:f");
  MUST(SaveAt("f", "Folder", true));
  EXPECT_THAT(Permissions(), ElementsAre("2 read folders:uid:f"));
}

}  // namespace
}  // namespace lumeris::dashboards::database
