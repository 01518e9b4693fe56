#include "pkg/services/ngalert/api/ruler/ruler.h"

#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/server/wiring/alerting.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ngalert::api {
namespace {

using lumeris::testkit::Account;
using lumeris::testkit::Answer;
using lumeris::testkit::Answered;
using lumeris::testkit::BothAccessesTest;
using lumeris::testkit::Caller;
using lumeris::testkit::Console;
using lumeris::testkit::Says;
using testing::AnyOf;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Lines = std::vector<std::string>;

constexpr std::string_view Rules = "/api/ruler/zephrin/api/v1/rules";
constexpr std::string_view Updated = "rule group updated successfully";
constexpr std::string_view Unchanged = "no changes detected in the rule group";

/// A rule whose condition is the expression, as a browser sends it. `uid` is empty for a new one.
std::string Rule(std::string_view title, std::string_view uid = "", std::string_view expression = "1") {
  return text::Format(R"({"for":"0s","zephrin_alert":{"title":%q,"uid":%q,"condition":"A","data":[{"refId":"A",)"
                      R"("datasourceUid":"__expr__","model":{"type":"math","expression":%q}}]}})",
                      title, uid, expression);
}

std::string Group(std::string_view name, const Lines& rules) {
  return text::Format(R"({"name":%q,"interval":"10s","rules":[%s]})", name, text::Join(rules, ","));
}

class RulerTest : public BothAccessesTest {
 protected:
  RulerTest() { EXPECT_THAT(editor.Post("/api/folders", R"({"title":"Day / Night","uid":"f"})"), Answered(200)); }

  Answer Post(std::string_view name, const Lines& rules) { return editor.Post(Folder, Group(name, rules)); }

  /// Title, place and version of each rule of a group.
  Lines Contents(std::string_view group) {
    Lines lines;
    for (const models::AlertRulePtr& rule : Stored(group)) {
      lines.push_back(text::Format("%s %d v%d", rule->Title, rule->RuleGroupIndex, rule->Version));
    }
    return lines;
  }

  models::RulesGroup Stored(std::string_view group) {
    return MUST(alerting.Store->ListAlertRules(ctx, {.OrgID = 1, .RuleGroup = std::string(group)}));
  }

  std::string UIDOf(std::string_view group, size_t index) { return Stored(group).at(index)->UID; }

  const std::string Folder = text::Concat(Rules, "/Day%20%2F%20Night");
  const wiring::Alerting& alerting = *graph.Alerting;
  Caller editor = console.As(console.NewUser("edna", "Editor"));
};
WITH_AND_WITHOUT_ACCESS_CONTROL(RulerTest);

TEST_P(RulerTest, LeadsARuleThroughItsLife) {
  const std::string statuses = "/api/prometheus/zephrin/api/v1/rules";
  const std::string alerts = "/api/prometheus/zephrin/api/v1/alerts";
  const auto waitFor = [&](std::string_view state) {
    for (int second = 0; second < 3000; ++second) {
      const json::Value groups = editor.Get(statuses).Json()["data"]["groups"];
      if (groups.Items().size() == 1 && groups.Items()[0]["rules"].Items()[0]["state"].AsString() == state) {
        return;
      }
      console.Clock.Advance(1s);
    }
    errors::Fail("the rule never is %s", state);
  };
  EXPECT_EQ(editor.Get(alerts).Body, R"({"status":"success","data":{"alerts":[]}})");
  EXPECT_THAT(Post("g", {Rule("a")}), Says(202, Updated));
  waitFor("firing");
  EXPECT_THAT(editor.Get(statuses), Answered(200, R"({"status":"success","data":{"groups":[{
      "name":"g","file":"Day / Night","interval":10,
      "rules":[{"state":"firing","name":"a","health":"ok","type":"alerting","alerts":[{"state":"Alerting",
                "labels":{"alertname":"a","zephrin_folder":"Day / Night"},"value":"1e+00"}]}]}]}})"));
  EXPECT_THAT(editor.Get(alerts), Answered(200, R"({"data":{"alerts":[{"state":"Alerting"}]}})"));
  EXPECT_THAT(editor.Get(alerts).Body, Not(HasSubstr("__alert_rule")));
  const std::string uid = UIDOf("g", 0);
  EXPECT_THAT(editor.Get(alerts + "?includeInternalLabels=true").Body,
              HasSubstr(text::Format(R"("__alert_rule_uid__":%q)", uid)));

  EXPECT_THAT(Post("g", {Rule("a", uid, "0")}), Says(202, Updated));
  waitFor("inactive");
  EXPECT_THAT(editor.Delete(Folder + "/g"), Says(202, "rules deleted"));
  EXPECT_EQ(editor.Get(statuses).Body, R"({"status":"success","data":{"groups":[]}})");
  EXPECT_EQ(editor.Get(alerts).Body, R"({"status":"success","data":{"alerts":[]}})");
}

TEST_P(RulerTest, AChangedRuleResolvesNoAlertsOfOtherRules) {
  struct Alert {
    std::string Since;
    std::string EvaluatedAt;
  };
  const auto firing = [&] {
    std::map<std::string, Alert> alerts;
    const json::Value groups = editor.Get("/api/prometheus/zephrin/api/v1/rules").Json()["data"]["groups"];
    for (const json::Value& group : groups.Items()) {
      for (const json::Value& rule : group["rules"].Items()) {
        for (const json::Value& alert : rule["alerts"].Items()) {
          alerts[rule["name"].String()] = {alert["activeAt"].String(), rule["lastEvaluation"].String()};
        }
      }
    }
    return alerts;
  };
  /// The firing alerts, as soon as `begins` fires and all of `rules` have been evaluated since.
  const auto after = [&](const std::string& begins, const Lines& rules) {
    for (int second = 0; second < 3000; ++second) {
      std::map<std::string, Alert> alerts = firing();
      const std::string since = alerts[begins].Since;
      if (!since.empty() &&
          std::ranges::all_of(rules, [&](const auto& rule) { return alerts[rule].EvaluatedAt >= since; })) {
        return alerts;
      }
      console.Clock.Advance(1s);
    }
    errors::Fail("%s never fires", begins);
  };
  EXPECT_THAT(Post("g", {Rule("a"), Rule("b"), Rule("c"), Rule("d")}), Says(202, Updated));
  auto before = after("d", {"a", "b", "c", "d"});
  const std::string a = UIDOf("g", 0);
  const std::string b = UIDOf("g", 1);
  const std::string d = UIDOf("g", 3);

  EXPECT_THAT(Post("h", {Rule("d", d)}), Says(202, Updated));
  EXPECT_THAT(Post("g", {Rule("new"), Rule("a", a, "2"), Rule("b", b)}), Says(202, Updated));
  auto now = after("new", {"a", "b", "d"});
  EXPECT_EQ(now.size(), 4);
  EXPECT_GT(now["a"].Since, before["a"].Since);
  EXPECT_EQ(now["b"].Since, before["b"].Since);
  EXPECT_EQ(now["d"].Since, before["d"].Since);
}

TEST_P(RulerTest, WritesOnlyWhatDiffers) {
  EXPECT_THAT(Post("g", {Rule("a"), Rule("b"), Rule("c")}), Says(202, Updated));
  EXPECT_THAT(Contents("g"), ElementsAre("a 1 v1", "b 2 v1", "c 3 v1"));
  const std::string a = UIDOf("g", 0);
  const std::string b = UIDOf("g", 1);
  const std::string c = UIDOf("g", 2);
  EXPECT_THAT(editor.Post(Folder, editor.Get(Folder + "/g").Body), Says(202, Unchanged));
  EXPECT_THAT(Post("g", {Rule("a", a), Rule("", b), Rule("c", c)}), Says(202, Unchanged));
  EXPECT_THAT(Contents("g"), ElementsAre("a 1 v1", "b 2 v1", "c 3 v1"));

  EXPECT_THAT(Post("g", {Rule("A", a), Rule("b", b), Rule("c", c)}), Says(202, Updated));
  EXPECT_THAT(Contents("g"), ElementsAre("A 1 v2", "b 2 v2", "c 3 v2"));

  EXPECT_THAT(Post("h", {Rule("d"), Rule("a", a)}), Says(202, Updated));
  EXPECT_THAT(Contents("h"), ElementsAre("d 1 v1", "a 2 v3"));
  EXPECT_THAT(Contents("g"), ElementsAre("b 1 v3", "c 2 v3"));

  EXPECT_THAT(Post("h", {}), Says(202, Updated));
  EXPECT_THAT(Contents("h"), IsEmpty());
  EXPECT_THAT(Post("h", {}), Says(202, Unchanged));
}

TEST_P(RulerTest, LetsRulesHaveTitlesThatOthersGiveUp) {
  EXPECT_THAT(Post("g", {Rule("a"), Rule("b"), Rule("c")}), Says(202, Updated));
  const Lines uids{UIDOf("g", 0), UIDOf("g", 1), UIDOf("g", 2)};
  EXPECT_THAT(Post("g", {Rule("b", uids[0]), Rule("a", uids[1]), Rule("d", uids[2]), Rule("c")}), Says(202, Updated));
  EXPECT_THAT(Contents("g"), ElementsAre("b 1 v2", "a 2 v2", "d 3 v2", "c 4 v1"));

  // New rules in place of the same ones would end their alerts with every such post.
  EXPECT_THAT(Post("g", {Rule("b"), Rule("a"), Rule("d"), Rule("c")}),
              Says(500,
                   "failed to update rule group: failed to add rules: a conflicting alert rule is found: rule title "
                   "under the same organisation and folder should be unique"));
}

TEST_P(RulerTest, SavesOneOfSimultaneousChangesWhole) {
  EXPECT_THAT(Post("g", {Rule("a"), Rule("b")}), Says(202, Updated));
  const std::string a = UIDOf("g", 0);
  const std::string b = UIDOf("g", 1);
  std::vector<int> statuses(16);
  tasks::Group clients(ctx);
  for (size_t client = 0; client < statuses.size(); ++client) {
    clients.Start([&, client, caller = editor](const Context&) mutable -> Result<> {
      const std::string number = std::to_string(client);
      statuses[client] = caller.Post(Folder, Group("g", {Rule("a" + number, a), Rule("b" + number, b)})).Status;
      return {};
    });
  }
  MUST(clients.Wait());
  EXPECT_THAT(statuses, Contains(202));
  EXPECT_THAT(statuses, Each(AnyOf(202, 409)));
  const models::RulesGroup rules = Stored("g");
  EXPECT_EQ(rules.at(0)->Title.substr(1), rules.at(1)->Title.substr(1));
}

TEST_P(RulerTest, LeavesNoRuleWithoutAFolder) {
  std::vector<int> statuses(16);
  tasks::Group clients(ctx);
  for (size_t client = 0; client < statuses.size(); ++client) {
    clients.Start([&, client, caller = editor](const Context&) mutable -> Result<> {
      const std::string name = std::to_string(client);
      statuses[client] = client == 4 ? caller.Delete("/api/folders/f?forceDeleteRules=true").Status
                                     : caller.Post(Folder, Group(name, {Rule(name)})).Status;
      return {};
    });
  }
  MUST(clients.Wait());
  EXPECT_EQ(statuses[4], 200);
  EXPECT_THAT(statuses, Each(AnyOf(200, 202, 403, 404)));
  EXPECT_THAT(Stored(""), IsEmpty());
}

TEST_P(RulerTest, ShowsTheGroupsOfFolders) {
  EXPECT_THAT(Post("g", {Rule("a")}), Says(202, Updated));
  const std::string group = text::Format(
      R"({"name":"g","interval":"10s","rules":[{"expr":"","for":"0s","zephrin_alert":{"title":"a","version":1,)"
      R"("intervalSeconds":10,"namespace_uid":"f","rule_group":"g","no_data_state":"NoData","exec_err_state":"Alerting",)"
      R"("uid":%q}}]})",
      UIDOf("g", 0));
  const std::string folder = text::Format(R"({"Day / Night":[%s]})", group);
  EXPECT_THAT(editor.Get(Folder + "/g"), Answered(202, group));
  EXPECT_THAT(editor.Get(Folder), Answered(202, folder));
  EXPECT_THAT(editor.Get(Rules), Answered(200, folder));
  EXPECT_EQ(editor.Get(Folder + "/unknown").Body, R"({"name":"unknown","rules":[]})");
  EXPECT_THAT(editor.Get(text::Concat(Rules, "/unknown")), Answered(404));

  EXPECT_EQ(editor.Get(text::Concat(Rules, "?dashboard_uid=d&panel_id=%20")).Body, "{}");
  EXPECT_THAT(editor.Get(text::Concat(Rules, "?panel_id=5")), Says(400, "panel_id must be set with dashboard_uid"));
  EXPECT_THAT(editor.Get(text::Concat(Rules, "?panel_id=x")).Body, HasSubstr("invalid panel_id: "));

  Caller stranger = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  EXPECT_EQ(stranger.Get(Rules).Body, "{}");
}

TEST_P(RulerTest, RefusesWhatCannotBeSaved) {
  EXPECT_THAT(Post("g", {Rule("a")}), Says(202, Updated));
  const std::string uid = UIDOf("g", 0);
  const std::tuple<std::string, int, std::string_view> cases[] = {
      {"{", 400, "bad request data"},
      {Group("h", {"{}"}), 400, "bad request data"},
      {Group("h", {R"({"expr":"up"})"}), 500, "unexpected backend type (zephrin) for payload type (vindra)"},
      {Group("h", {Rule("")}), 400, "invalid rule specification at index [0]: alert rule title cannot be empty"},
      {Group("h", {Rule("b", "unknown")}), 404,
       "failed to update rule group: failed to update rule with UID unknown because could not find alert rule"},
      {Group("h", {Rule("b", uid), Rule("a"), Rule("a")}), 500,
       "failed to update rule group: failed to add rules: a conflicting alert rule is found: rule title under the same "
       "organisation and folder should be unique"},
  };
  for (const auto& [body, status, message] : cases) {
    EXPECT_THAT(editor.Post(Folder, body), Says(status, message)) << body;
  }
  EXPECT_THAT(editor.Post(text::Concat(Rules, "/unknown"), Group("h", {Rule("b")})), Answered(404));

  graph.Cfg->Quota.Enabled = true;
  graph.Cfg->Quota.Org.AlertRule = 2;
  EXPECT_THAT(Post("h", {Rule("b"), Rule("c")}), Says(403, "quota has been exceeded"));
  EXPECT_THAT(Contents("h"), IsEmpty());
  EXPECT_THAT(Post("h", {Rule("b")}), Says(202, Updated));
  graph.Cfg->Quota.Org.AlertRule = 1;
  EXPECT_THAT(Post("g", {Rule("A", uid)}), Says(202, Updated));
}

TEST_P(RulerTest, SavesAGroupOfWhichARuleHasLostItsDataSource) {
  Caller admin = console.As(console.Admin());
  EXPECT_THAT(admin.Post("/api/datasources", R"({"name":"t","uid":"t","type":"testdata","access":"proxy"})"),
              Answered(200));
  const auto asking = [](std::string_view title, std::string_view uid = "", std::string_view scenario = "random_walk") {
    return text::Format(R"({"for":"0s","zephrin_alert":{"title":%q,"uid":%q,"condition":"A","data":[{"refId":"A",)"
                        R"("datasourceUid":"t","relativeTimeRange":{"from":60,"to":0},"model":{"scenarioId":%q}}]}})",
                        title, uid, scenario);
  };
  EXPECT_THAT(Post("g", {asking("a"), Rule("b")}), Says(202, Updated));
  const std::string a = UIDOf("g", 0);
  const std::string b = UIDOf("g", 1);
  EXPECT_THAT(admin.Delete("/api/datasources/uid/t"), Answered(200));

  EXPECT_THAT(Post("h", {asking("A", a), Rule("b", b), Rule("c")}), Says(202, Updated));
  EXPECT_THAT(Contents("h"), ElementsAre("A 1 v2", "b 2 v2", "c 3 v1"));
  for (const std::string& refused : {asking("d"), asking("d", a, "slow_query"), asking("d", b), asking("d", "none")}) {
    EXPECT_THAT(Post("h", {refused}),
                Says(400,
                     "invalid rule specification at index [0]: failed to validate condition of alert rule d: failed to "
                     "build query 'A': data source not found"))
        << refused;
  }
}

TEST_P(RulerTest, LeavesProvisionedRulesAlone) {
  EXPECT_THAT(Post("g", {Rule("a"), Rule("b")}), Says(202, Updated));
  EXPECT_THAT(Post("h", {Rule("c")}), Says(202, Updated));
  const std::string a = UIDOf("g", 0);
  const std::string b = UIDOf("g", 1);
  MUST(alerting.Store->SetProvenance(ctx, *Stored("g")[0], 1, models::ProvenanceAPI));
  EXPECT_THAT(editor.Get(Folder + "/g"), Answered(202, R"({"rules":[{"zephrin_alert":{"provenance":"api"}},{}]})"));

  const std::string_view refusal =
      "failed to update rule group: request affects resources created via provisioning API: alert rule group "
      "[{orgID: 1, namespaceUID: f, groupName: g}]";
  EXPECT_THAT(Post("g", {Rule("a", a), Rule("b", b)}), Says(202, Unchanged));
  EXPECT_THAT(Post("g", {Rule("a", a), Rule("B", b)}), Says(400, refusal));
  EXPECT_THAT(Post("h", {Rule("b", b)}), Says(400, refusal));
  EXPECT_THAT(editor.Delete(Folder + "/g"),
              Says(400, "failed to delete rule group: request affects resources created via provisioning API"));
  EXPECT_THAT(editor.Delete(Folder), Says(202, "rules deleted"));
  EXPECT_THAT(Contents("h"), IsEmpty());
  EXPECT_THAT(Contents("g"), ElementsAre("a 1 v1", "b 2 v1"));
  EXPECT_THAT(editor.Delete(Folder + "/h"), Says(202, "rules deleted"));
}

TEST_P(RulerTest, LeavesTheRulesOfClosedFoldersThere) {
  Caller admin = console.As(console.Admin());
  EXPECT_THAT(admin.Post("/api/folders", R"({"title":"Closed","uid":"closed"})"), Answered(200));
  EXPECT_THAT(admin.Post("/api/folders/closed/permissions", R"({"items":[]})"), Answered(200));
  EXPECT_THAT(admin.Post(text::Concat(Rules, "/Closed"), Group("g", {Rule("a")})), Says(202, Updated));
  const std::string uid = UIDOf("g", 0);
  EXPECT_THAT(Post("h", {Rule("a", uid)}),
              Says(401, "user is not authorized to delete alert rules from folder UID closed"));
  EXPECT_THAT(Contents("h"), IsEmpty());
  EXPECT_THAT(admin.Post(Folder, Group("h", {Rule("a", uid)})), Says(202, Updated));
}

TEST_P(RulerTest, LinksNoPanelThatItsAuthorMayNotSee) {
  Caller admin = console.As(console.Admin());
  EXPECT_THAT(admin.Post("/api/folders", R"({"title":"Closed","uid":"closed"})"), Answered(200));
  EXPECT_THAT(admin.Post("/api/folders/closed/permissions", R"({"items":[]})"), Answered(200));
  EXPECT_THAT(admin.Post("/api/dashboards/db", R"({"folderUid":"closed","dashboard":{"uid":"secret","title":"S"}})"),
              Answered(200));
  EXPECT_THAT(admin.Post("/api/dashboards/db", R"({"dashboard":{"uid":"open","title":"O"}})"), Answered(200));
  const auto linked = [](std::string_view dashboard, std::string_view uid = "", int panel = 1) {
    return text::Format(R"({"annotations":{"__dashboardUid__":%q,"__panelId__":"%d"},%s)", dashboard, panel,
                        Rule("a", uid).substr(1));
  };
  EXPECT_THAT(Post("g", {linked("secret")}),
              Says(401, "user is not authorized to link alert rule 'a' to dashboard secret"));
  EXPECT_THAT(Post("g", {linked("open")}), Says(202, Updated));
  const std::string uid = UIDOf("g", 0);
  EXPECT_THAT(Post("g", {linked("secret", uid)}), Answered(401));
  EXPECT_THAT(Post("g", {linked("yet to come", uid)}), Says(202, Updated));

  // He may still change a rule that an administrator has linked.
  EXPECT_THAT(admin.Post(Folder, Group("g", {linked("secret", uid)})), Says(202, Updated));
  EXPECT_THAT(Post("g", {linked("secret", uid), Rule("b")}), Says(202, Updated));
  EXPECT_THAT(Post("h", {linked("secret", uid)}), Says(202, Updated));
  EXPECT_THAT(Post("h", {linked("secret", uid, 2)}), Answered(401));
  const Account chief = console.NewUser("chief", "Editor");
  MUST(graph.Users->UpdatePermissions(chief.ID, /*isAdmin=*/true));
  EXPECT_THAT(console.As(chief).Post(Folder, Group("h", {linked("secret", uid, 2)})), Says(202, Updated));
}

TEST(RulerAccess, HidesGroupsWithAForeignDataSource) {
  Console console;
  wiring::Graph& graph = console.Services();
  Caller admin = console.As(console.Admin());
  EXPECT_THAT(admin.Post("/api/folders", R"({"title":"F","uid":"f"})"), Answered(200));
  const auto rule = [](std::string_view source) {
    return models::AlertRule{.OrgID = 1,
                             .Title = std::string(source),
                             .Condition = "A",
                             .Data = {{.RefID = "A",
                                       .RelativeTimeRange = {.From = 10min},
                                       .DatasourceUID = std::string(source),
                                       .Model = {"{}"}}},
                             .IntervalSeconds = 10,
                             .NamespaceUID = "f",
                             .RuleGroup = std::string(source),
                             .NoDataState = models::NoDataStateOK,
                             .ExecErrState = models::ExecutionErrorStateError};
  };
  MUST(graph.Alerting->Store->InsertAlertRules({}, {rule("mine"), rule("theirs")}));
  const Account account = console.NewUser("vera", "Nobody");
  accesscontrol::testkit::Grant(*graph.SQLStore, {.UserID = account.ID},
                                {{.Action = "alert.rules:read", .Scope = "folders:uid:f"},
                                 {.Action = "alert.rules:delete", .Scope = "folders:uid:f"},
                                 {.Action = "alert.rules:write", .Scope = "folders:uid:f"},
                                 {.Action = "folders:read", .Scope = "folders:uid:f"},
                                 {.Action = "datasources:query", .Scope = "datasources:uid:mine"}});
  Caller vera = console.As(account);
  const std::string folder = text::Concat(Rules, "/F");
  for (const auto& [path, status] : {std::pair(std::string(Rules), 200), std::pair(folder, 202)}) {
    EXPECT_THAT(vera.Get(path), Answered(status, R"({"F":[{"name":"mine"}]})"));
  }
  EXPECT_THAT(vera.Get("/api/prometheus/zephrin/api/v1/rules"),
              Answered(200, R"({"data":{"groups":[{"name":"mine"}]}})"));
  EXPECT_THAT(vera.Get(folder + "/theirs"),
              Says(401,
                   "user is not authorized to access the group because it does not have access to one or many "
                   "data sources one or many rules in the group use"));
  EXPECT_THAT(vera.Delete(folder + "/theirs"),
              Says(401, "failed to delete rule group: user is not authorized to delete group of the rules"));
  EXPECT_THAT(vera.Post(folder, R"({"name":"theirs","rules":[]})"),
              Says(401,
                   "user is not authorized to change group theirs because it does not have access to one or many "
                   "rules in this group"));
  const std::string theirs =
      MUST(graph.Alerting->Store->ListAlertRules({}, {.OrgID = 1, .RuleGroup = "theirs"})).at(0)->UID;
  EXPECT_THAT(
      vera.Post(folder, text::Format(R"({"name":"new","interval":"10s","rules":[{"zephrin_alert":{"uid":%q,)"
                                     R"("condition":"A","data":[{"refId":"A","datasourceUid":"theirs",)"
                                     R"("relativeTimeRange":{"from":600,"to":0},"model":{}}]}}]})",
                                     theirs)),
      Says(401, text::Format("user is not authorized to update alert rule 'theirs' (UID: %s) because the user does "
                             "not have read permissions for one or many datasources the rule uses",
                             theirs)));
  EXPECT_THAT(vera.Delete(folder), Says(202, "rules deleted"));
  EXPECT_EQ(MUST(graph.Alerting->Store->ListAlertRules({}, {.OrgID = 1})).size(), 1);
}

}  // namespace
}  // namespace lumeris::ngalert::api
