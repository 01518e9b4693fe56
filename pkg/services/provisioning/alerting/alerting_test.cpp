#include "pkg/services/provisioning/alerting/alerting.h"

#include "base/json/json.h"
#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/alerting.h"
#include "pkg/services/accesscontrol/role_registry.h"
#include "pkg/services/ngalert/provisioning/alert_rules.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"
#include "pkg/services/provisioning/alerting/config.h"
#include "pkg/setting/cfg.h"

namespace lumeris::provisioning::alerting {
namespace {

using ngalert::models::AlertRule;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;
using testkit::Answered;
using testkit::Console;
using testkit::LogCapture;
using testkit::MainOrgID;
using testkit::TempFolder;

const setting::NotificationServicesSettings NoServices;

Result<std::optional<AlertingFile>> Parse(std::string_view text) {
  return ParseAlertingFile("a.yaml", text, NoServices);
}

std::string Group(std::string_view rule, std::string_view options = "name: g, folder: F, interval: 1m") {
  return text::Format("groups: [{%s, rules: [{%s}]}]", options, rule);
}

/// A group of rules with these uids and titles.
std::string GroupOf(std::string_view folder, std::string_view name,
                    const std::vector<std::pair<std::string, std::string>>& titles) {
  std::string rules;
  for (const auto& [uid, title] : titles) {
    rules += text::Format(
        "{uid: %s, title: %s, condition: X, for: 0, data: [{refId: X, datasourceUid: __expr__, model: {}}]},", uid,
        title);
  }
  return text::Format("{folder: %s, name: %s, interval: 1m, rules: [%s]},", folder, name, rules);
}

TEST(AlertingFiles, AreReadIntoTheModel) {
  const testkit::ScopedEnv team("TEAM", "$ops");
  const AlertingFile file = *MUST(Parse(R"(
groups:
  - orgId: -1
    name: " g"
    folder: F
    interval: 1m30s
    rules:
      - uid: u
        title: t
        condition: A
        for: 0
        noDataState: " OK "
        data: [{refId: A, relativeTimeRange: {from: 600, to: 0}, datasourceUid: $TEAM, model: {a: $TEAM, b: [~, 1]}}]
        annotations: {a: $TEAM}
        labels: {a: $TEAM}
contactPoints:
  - orgId: 2
    name: " c "
    receivers: [{uid: " r ", type: Slack, settings: {url: "http://$TEAM"}}]
policies: [{orgId: 3, receiver: c, unknown: 1, routes: [{receiver: d, object_matchers: [[a, "=", b]]}]}]
resetPolicies: [0]
muteTimes: [{name: m, provenance: api, time_intervals: [{months: ["1:3"]}]}]
templates: [{name: t, template: x}]
deleteContactPoints: [{}]
)"));
  const AlertRuleGroup& group = file.Groups.at(0);
  EXPECT_EQ(group.Name, " g");
  EXPECT_EQ(group.Interval, 90s);
  const AlertRule& rule = group.Rules.at(0);
  EXPECT_EQ(rule.OrgID, 1);
  EXPECT_EQ(rule.For, 0s);
  EXPECT_EQ(rule.NoDataState.String() + rule.ExecErrState.String(), "OKAlerting");
  // Annotations have variables of their own, and those in a model are the data source's.
  EXPECT_EQ(rule.Annotations.at("a"), "$TEAM");
  EXPECT_EQ(rule.Labels.at("a"), "$ops");
  EXPECT_EQ(MUST(json::Marshal(rule.Data)),
            R"([{"refId":"A","queryType":"","relativeTimeRange":{"from":600,"to":0},"datasourceUid":"$ops",)"
            R"("model":{"a":"$TEAM","b":[null,1]}}])");

  EXPECT_EQ(file.ContactPoints.at(0).OrgID, 2);
  const auto& receiver = file.ContactPoints[0].ContactPoints.at(0);
  EXPECT_EQ(text::Join({receiver.UID, receiver.Name, receiver.Type, receiver.Settings.Get("url").MustString()}, " "),
            "r c Slack http://$ops");
  EXPECT_EQ(file.Policies.at(0).OrgID, 3);
  EXPECT_THAT(file.Policies[0].Policy.Routes.at(0).ObjectMatchers, SizeIs(1));
  EXPECT_THAT(file.ResetPolicies, ElementsAre(0));
  EXPECT_EQ(file.MuteTimes.at(0).OrgID, 1);
  EXPECT_THAT(file.MuteTimes[0].MuteTime.TimeIntervals, SizeIs(1));
  EXPECT_EQ(file.Templates.at(0).Data.Template, "x");
  EXPECT_THAT(file.DeleteContactPoints, SizeIs(1));

  EXPECT_EQ(MUST(Parse("# groups:")), std::nullopt);
}

TEST(AlertingFiles, SayWhatIsWrongWithThem) {
  constexpr std::string_view Failure = "failure to map file a.yaml: failure parsing ";
  const std::string rule = "uid: u, title: t, condition: A, for: 0, data: [{refId: A}]";
  const std::pair<std::string, std::string> mistakes[] = {
      {Group(rule, "folder: F"), "rules: rule group has no name set"},
      {Group(rule, "name: g, folder: F"), "rules: empty duration string"},
      {Group(rule, "name: g, folder: ' ', interval: 1m"), "rules: rule group has no folder set"},
      {Group("uid: u"), "rules: rule has no title set"},
      {Group("title: t"), "rules: rule 't' failed to parse: no UID set"},
      {Group("title: t, uid: u"), "rules: rule 't' failed to parse: empty duration string"},
      {Group("title: t, uid: u, for: 1x"), R"(rules: rule 't' failed to parse: not a valid duration string: "1x")"},
      {Group(rule + ", execErrState: x"), "rules: rule 't' failed to parse: unknown Error state option x"},
      {Group(rule + ", noDataState: nodata"), "rules: rule 't' failed to parse: unknown NoData state option nodata"},
      {Group("title: t, uid: u, for: 0"), "rules: rule 't' failed to parse: no condition set"},
      {Group("title: t, uid: u, for: 0, condition: A"), "rules: rule 't' failed to parse: no data set"},
      {"contactPoints: [{name: ' '}]", "contact points: no name is set"},
      {"contactPoints: [{name: c, receivers: [{type: x}]}]", "contact points: c: no uid is set"},
      {"contactPoints: [{name: c, receivers: [{uid: x}]}]", "contact points: c: no type is set"},
      {"contactPoints: [{name: c, receivers: [{uid: x, type: x, settings: {}}]}]",
       "contact points: c: no settings are set"},
      {"contactPoints: [{name: c, receivers: [{uid: x, type: x, settings: {a: b}}]}]",
       "contact points: c: unknown type 'x'"},
      {"muteTimes: [{name: m, time_intervals: [{location: Mars/Olympus}]}]",
       "mute times: unknown time zone Mars/Olympus"},
      {"deleteMuteTimes: [{name: ' '}]", "mute times: delete mute time missing name"},
      {"deleteTemplates: [{}]", "templates: delete template missing name"},
  };
  for (const auto& [text, failure] : mistakes) {
    EXPECT_FAILS(Parse(text), text::Concat(Failure, failure)) << text;
  }
  for (const std::string_view text :
       {"groups: 1", "groups:\n-", "policies: [{routes: [~]}]", "muteTimes: [{time_intervals: []}]",
        "resetPolicies: [x]", "groups: [{rules: [{data: [{relativeTimeRange: {from: 1h}}]}]}]", "["}) {
    EXPECT_FAILS(Parse(text), testing::StartsWith("failure to parse file a.yaml: ")) << text;
  }
}

class ProvisionedAlertingTest : public testkit::ConsoleTest {
 protected:
  ProvisionedAlertingTest() { MUST(console.Services().RoleRegistry->RegisterFixedRoles(ctx)); }

  Result<> Apply(const std::string& text) {
    folder.Write("a.yaml", text);
    return Apply(console);
  }

  Result<> Apply(Console& server) const {
    const wiring::Graph& graph = server.Services();
    const wiring::Alerting& alerting = *graph.Alerting;
    return Provision(ctx, folder.Path(),
                     {.Store = *graph.SQLStore,
                      .Dashboards = *graph.DashboardProvisioning,
                      .Rules = *alerting.AlertRules,
                      .ContactPoints = *alerting.ContactPoints,
                      .Policies = *alerting.Policies,
                      .MuteTimings = *alerting.MuteTimings,
                      .Templates = *alerting.Templates,
                      .NotificationServices = graph.Cfg->NotificationServices});
  }

  /// The uid, folder and title of each rule, and how often its alerts have begun anew.
  std::string Rules() const {
    std::vector<std::string> lines;
    for (const auto& rule : MUST(console.Services().Alerting->Store->ListAlertRules(ctx, {.OrgID = MainOrgID}))) {
      lines.push_back(
          text::Format("%s: %s/%s %d", rule->UID, rule->NamespaceUID, rule->Title, rule->Version - rule->Regroupings));
    }
    std::ranges::sort(lines);
    return text::Join(lines, ", ");
  }

  testkit::Answer Get(std::string_view resource) { return admin.Get(text::Concat("/api/v1/provisioning/", resource)); }

  testkit::Caller admin = console.As(console.Admin());
  const TempFolder folder;
};
ON_ALL_DATABASES(ProvisionedAlertingTest);

constexpr std::string_view Everything = R"(
groups:
  - name: g
    folder: New folder
    interval: 30s
    rules:
      - {uid: a, title: A, condition: X, for: 5m, data: [{refId: X, datasourceUid: __expr__, model: {type: math}}]}
      - {uid: b, title: B, condition: X, for: 0, data: [{refId: X, datasourceUid: __expr__, model: {type: math}}]}
  - {name: h, folder: new Folder, interval: 1m, rules: []}
contactPoints:
  - name: c
    receivers:
      - {uid: one, type: webhook, settings: {url: "http://localhost", password: secret}}
      - {uid: two, type: email, settings: {addresses: a@example.org}}
muteTimes: [{name: m, time_intervals: [{weekdays: [monday]}]}]
templates: [{name: t, template: x}]
policies: [{receiver: c, routes: [{receiver: c, matchers: [a=b], mute_time_intervals: [m]}]}]
)";

TEST_P(ProvisionedAlertingTest, FollowsItsFiles) {
  const auto version = [this] {
    return MUST(console.Services().Alerting->AlertRules->GetAlertRule(ctx, MainOrgID, "a")).Rule.Version;
  };
  const auto configuration = [this] {
    return MUST(console.Services().Alerting->Store->GetLatestAlertmanagerConfiguration(ctx, MainOrgID)).ID;
  };
  ASSERT_OK(Apply(std::string(Everything)));
  const int64_t firstVersion = version();
  const int64_t firstConfiguration = configuration();
  // The second time, everything is there. A new version would end the rule's alerts, and a full disk would refuse a new
  // configuration.
  for (int start = 0; start < 2; ++start) {
    EXPECT_EQ(version(), firstVersion);
    EXPECT_EQ(configuration(), firstConfiguration);
    const testkit::Answer rule = Get("alert-rules/a");
    EXPECT_THAT(rule, Answered(200, R"({"id":1,"title":"A","ruleGroup":"g","for":"5m","provenance":"file"})"));
    const std::string folderUID = rule.Json()["folderUID"].String();
    EXPECT_THAT(Get(text::Format("folder/%s/rule-groups/g", folderUID)),
                Answered(200, R"({"interval":30,"rules":[{"uid":"a"},{"uid":"b"}]})"));
    EXPECT_THAT(admin.Get("/api/folders/" + folderUID), Answered(200, R"({"title":"New folder"})"));
    EXPECT_THAT(Get("contact-points"), Answered(200, R"([
        {"uid":"one","name":"c","settings":{"password":"[REDACTED]"},"provenance":"file"},
        {"uid":"two","name":"c","provenance":"file"}, {"name":"email receiver"}])"));
    EXPECT_THAT(Get("mute-timings"), Answered(200, R"([{"name":"m","time_intervals":[{"weekdays":["monday"]}]}])"));
    EXPECT_THAT(Get("templates"), Answered(200, R"([{"name":"t"}])"));
    EXPECT_THAT(Get("policies"), Answered(200, R"({"receiver":"c","provenance":"file",
        "routes":[{"matchers":["a=\"b\""],"mute_time_intervals":["m"]}]})"));
    ASSERT_OK(Apply(std::string(Everything)));
  }

  // The rules stay in their folder when somebody renames it.
  const std::string rules = Get("alert-rules/a").Json()["folderUID"].String();
  ASSERT_THAT(admin.Put("/api/folders/" + rules, R"({"title":"Néw, folder","overwrite":true})"), Answered(200));
  ASSERT_OK(Apply(std::string(Everything)));
  EXPECT_EQ(Get("alert-rules/a").Json()["folderUID"].String(), rules);

  // What is not mentioned stays. What a policy needs can go once the policy is gone.
  ASSERT_OK(Apply("deleteRules: [{uid: a}, {uid: never}]\ndeleteContactPoints: [{uid: one}]"));
  EXPECT_THAT(Get("alert-rules/a"), testkit::Says(500, "could not find alert rule"));
  EXPECT_THAT(Get("alert-rules/b"), Answered(200));
  EXPECT_FAILS(Apply("deleteContactPoints: [{uid: two}]"),
               R"(contact points: a.yaml: "two": contact point 'c' is currently used by a notification policy)");
  ASSERT_OK(
      Apply("deleteContactPoints: [{uid: two}]\nresetPolicies: [1]\ndeleteMuteTimes: [{name: m}]\n"
            "deleteTemplates: [{name: t}]"));
  EXPECT_THAT(Get("contact-points"), Answered(200, R"([{"name":"email receiver"}])"));
  EXPECT_THAT(Get("mute-timings"), Answered(200, "[]"));
  EXPECT_THAT(Get("templates").Body, testing::AnyOf("null", "[]"));
}

TEST_P(ProvisionedAlertingTest, TakesAGroupBackAsItWasRead) {
  const auto rule = [](std::string_view uid, std::string_view panel) {
    return text::Format(
        "{uid: %s, title: %s, condition: X, for: 0, data: [{refId: X, datasourceUid: __expr__, "
        "model: {type: math, expression: '1'}}]%s}",
        uid, uid, panel);
  };
  ASSERT_OK(Apply(text::Format("groups: [{name: g, folder: F, interval: 1m, rules: [%s, %s, %s]}]", rule("none", ""),
                               rule("linked", ", dashboardUid: d, panelId: 3"),
                               rule("annotated", ", annotations: {__dashboardUid__: d, __panelId__: '3'}"))));
  const std::string path =
      text::Format("folder/%s/rule-groups/g", Get("alert-rules/none").Json()["folderUID"].String());
  EXPECT_THAT(admin.Put("/api/v1/provisioning/" + path, Get(path).Body), Answered(200));
  const std::string ruler = "/api/ruler/zephrin/api/v1/rules/F";
  EXPECT_THAT(admin.Post(ruler, admin.Get(ruler + "/g").Body),
              testkit::Says(202, "no changes detected in the rule group"));
}

TEST_P(ProvisionedAlertingTest, ChangesNothingWhenAFileIsWrongAndNothingOfSomebodyElse) {
  folder.Write("b.json", R"({"groups": [{}]})");
  const LogCapture log;
  folder.Write("c.YAML", "{");
  EXPECT_FAILS(Apply(std::string(Everything)),
               "failure to map file b.json: failure parsing rules: rule group has no name set");
  EXPECT_THAT(Get("alert-rules/a"), testkit::Says(500, "could not find alert rule"));
  folder.Write("b.json", "{}");

  ASSERT_OK(Apply(std::string(Everything)));
  EXPECT_THAT(log.Find("file has invalid suffix 'c.YAML' (.yaml,.yml,.json accepted), skipping"), SizeIs(1));
  const wiring::Alerting& alerting = *console.Services().Alerting;
  AlertRule rule = MUST(alerting.AlertRules->GetAlertRule(ctx, MainOrgID, "a")).Rule;
  rule.ID = 0;
  rule.UID = rule.Title = "mine";
  MUST(alerting.AlertRules->CreateAlertRule(ctx, rule, ngalert::models::ProvenanceAPI, 0));
  EXPECT_FAILS(Apply("deleteRules: [{uid: mine}]"),
               R"(alert rules: a.yaml: "mine": cannot delete with provided provenance 'file', needs 'api')");
  EXPECT_FAILS(Apply("contactPoints: [{name: c, receivers: [{uid: x, type: email, settings: {addresses: a@b}}, "
                     "{uid: x, type: email, settings: {addresses: a@b}}]}]"),
               HasSubstr(R"(contact points: a.yaml: "c": receiver configuration with UID 'x' already exist)"));
  EXPECT_FAILS(Apply("policies: [{receiver: nobody}]"),
               "notification policies: a.yaml: invalid object specification: receiver 'nobody' does not exist");
}

TEST_P(ProvisionedAlertingTest, PassesOverMissingOrganisations) {
  folder.Write("b.yaml", text::Concat("groups: [", GroupOf("F", "g", {{"b", "B"}}), "]\ndeleteTemplates: [{name: t}]"));
  const std::string rules = text::ReplaceAll(GroupOf("F", "g", {{"a", "A"}}), "{folder: F,", "{folder: F, orgId: 7,");
  EXPECT_FAILS(Apply(text::Concat("groups: [", rules, R"(]
contactPoints: [{orgId: 7, name: c, receivers: [{uid: x, type: email, settings: {addresses: a@b}}]}]
policies: [{orgId: 7, receiver: c}]
resetPolicies: [0]
muteTimes: [{orgId: 8, name: m, time_intervals: [{weekdays: [monday]}]}, {name: m, time_intervals: []}]
templates: [{orgId: 7, name: t, template: x}]
deleteRules: [{orgId: 7, uid: a}]
deleteContactPoints: [{orgId: 7, uid: y}]
deleteMuteTimes: [{orgId: 7, name: n}]
deleteTemplates: [{orgId: 7, name: u}]
)")),
               "a.yaml: orgId 0: organization not found\na.yaml: orgId 7: organization not found\n"
               "a.yaml: orgId 8: organization not found");
  EXPECT_THAT(Get("alert-rules/b"), Answered(200));
  EXPECT_THAT(Get("mute-timings"), Answered(200, R"([{"name":"m"}])"));
  EXPECT_THAT(MUST(console.Services().Alerting->Store->ListAlertRules(ctx, {.OrgID = 7})), SizeIs(0));
}

TEST_P(ProvisionedAlertingTest, MayReplaceARuleByOneOfTheSameTitle) {
  const auto group = [](std::string_view uid) {
    return Group(
        text::Format("uid: %s, title: t, condition: X, for: 0, data: [{refId: X, datasourceUid: __expr__, "
                     "model: {type: math}}]",
                     uid));
  };
  ASSERT_OK(Apply(group("old")));
  // The deletion comes first, whatever the order of the files.
  folder.Write("b.yaml", "deleteRules: [{uid: old}]");
  for (int start = 0; start < 2; ++start) {
    ASSERT_OK(Apply(group("new")));
    EXPECT_THAT(Get("alert-rules/new"), Answered(200, R"({"title":"t"})"));
    EXPECT_THAT(Get("alert-rules/old"), testkit::Says(500, "could not find alert rule"));
  }
  folder.Write("b.yaml", "deleteRules: [{uid: new}]");
  ASSERT_OK(Apply(group("old")));
  EXPECT_THAT(Get("alert-rules/old"), Answered(200));

  // A rule that stands in a group and is deleted by a later file is gone in the end.
  folder.Write("b.yaml", "deleteRules: [{uid: old}]");
  ASSERT_OK(Apply(group("old")));
  EXPECT_THAT(Get("alert-rules/old"), testkit::Says(500, "could not find alert rule"));
}

TEST_P(ProvisionedAlertingTest, GivesRulesTheTitlesThatOthersGiveUp) {
  for (const std::string_view uid : {"F", "G"}) {
    ASSERT_THAT(admin.Post("/api/folders", text::Format(R"({"title":%q,"uid":%q})", uid, uid)), Answered(200));
  }
  const std::string conflict =
      "a conflicting alert rule is found: rule title under the same organisation and folder should be unique";
  const std::string last = "a: F/C 3, b: F/B 3, c: G/C 2, d: F/D 1, mine: F/Mine 1, new: F/A 1";
  struct Edit {
    std::string First;
    std::string Second;
    std::string Rules;
    std::string Failure;
  };
  const Edit edits[] = {
      {GroupOf("F", "g", {{"a", "A"}, {"b", "B"}, {"mine", "Mine"}}), GroupOf("F", "h", {{"c", "C"}, {"d", "D"}}),
       "a: F/A 1, b: F/B 1, c: F/C 1, d: F/D 1, mine: F/Mine 1"},
      // The last rule only gets another group, with which its alerts go on.
      {GroupOf("F", "g", {{"a", "B"}, {"b", "A"}}), GroupOf("F", "h", {{"c", "C"}}) + GroupOf("F", "i", {{"d", "D"}}),
       "a: F/B 2, b: F/A 2, c: F/C 1, d: F/D 1, mine: F/Mine 1"},
      {GroupOf("F", "g", {{"new", "A"}, {"a", "C"}, {"b", "B"}}), GroupOf("G", "h", {{"c", "C"}}), last},
      // No file renames the rule that has the title.
      {GroupOf("F", "g", {{"other", "Mine"}, {"a", "B"}, {"b", "C"}}), "", last, R"(a.yaml: "Mine": )"},
      {GroupOf("F", "g", {{"a", "B"}, {"b", "C"}}), GroupOf("F", "h", {{"c", "Mine"}}), last, R"(b.yaml: "Mine": )"},
  };
  for (const Edit& edit : edits) {
    folder.Write("b.yaml", text::Format("groups: [%s]", edit.Second));
    const Result<> applied = Apply(text::Format("groups: [%s]", edit.First));
    if (edit.Failure.empty()) {
      EXPECT_OK(applied);
    } else {
      EXPECT_FAILS(applied, text::Concat("alert rules: ", edit.Failure, conflict));
    }
    EXPECT_EQ(Rules(), edit.Rules);
  }
}

TEST_P(ProvisionedAlertingTest, OfServersThatStartTogetherIsMadeOnce) {
  std::string rules = "groups: [{name: g, folder: F, interval: 1m, rules: [";
  std::string receivers = "contactPoints: [{name: c, receivers: [";
  std::string others = "muteTimes: [";
  for (int number = 0; number < 8; ++number) {
    rules += text::Format(
        "{uid: u%d, title: t%d, condition: X, for: 0, data: [{refId: X, datasourceUid: __expr__, model: {}}]},", number,
        number);
    receivers += text::Format("{uid: r%d, type: email, settings: {addresses: a@example.org}},", number);
    others += text::Format("{name: m%d, time_intervals: [{weekdays: [monday]}]},", number);
  }
  folder.Write("a.yaml", text::Concat(rules, "]}]\n", receivers, "]}]\n", others,
                                      "]\npolicies: [{receiver: c}]\ntemplates: [{name: t, template: x}]"));
  Console second({.Beside = &console});
  tasks::Group servers;
  for (Console* server : {&console, &second}) {
    servers.Start([this, server](const Context&) { return Apply(*server); });
  }
  ASSERT_OK(servers.Wait());
  EXPECT_THAT(Get("contact-points").Json().Items(), SizeIs(9));
  EXPECT_THAT(Get("mute-timings").Json().Items(), SizeIs(8));
  const std::string folderUID = Get("alert-rules/u0").Json()["folderUID"].String();
  EXPECT_THAT(Get(text::Format("folder/%s/rule-groups/g", folderUID)).Json()["rules"].Items(), SizeIs(8));
}

TEST_P(ProvisionedAlertingTest, OfServersThatStartTogetherOneExchangesTitles) {
  ASSERT_THAT(admin.Post("/api/folders", R"({"title":"F","uid":"F"})"), Answered(200));
  Console second({.Beside = &console});
  Console third({.Beside = &console});
  const std::string titles[] = {"A", "B", "C"};
  for (size_t start = 0; start < 6; ++start) {
    const std::string& a = titles[start % 3];
    const std::string& b = titles[(start + 1) % 3];
    const std::string& c = titles[(start + 2) % 3];
    folder.Write("a.yaml", text::Format("groups: [%s]", GroupOf("F", "g", {{"a", a}, {"b", b}, {"c", c}})));
    tasks::Group servers;
    for (Console* server : {&console, &second, &third}) {
      servers.Start([this, server](const Context&) { return Apply(*server); });
    }
    ASSERT_OK(servers.Wait());
    EXPECT_EQ(Rules(), text::Format("a: F/%s %d, b: F/%s %d, c: F/%s %d", a, start + 1, b, start + 1, c, start + 1));
  }
}

}  // namespace
}  // namespace lumeris::provisioning::alerting
