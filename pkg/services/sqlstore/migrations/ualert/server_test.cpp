/*
 * Takes legacy alerts through the switch to unified alerting with real servers. The first server,
 * which has unified alerting off, is filled through its API and by direct SQL; a second one then
 * starts beside it and must have the alerts as rules. The test checks who sees the rules, that the
 * one unpaused alert notifies its webhook, and that the paused ones got silences. The data must be
 * complete before the second server starts.
 */
#include "base/http/testkit/test_server.h"
#include "base/ini/ini.h"
#include "base/json/json.h"
#include "base/tasks/queue.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::ualert {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using testkit::Answered;
using testkit::Caller;
using testkit::Console;
using Lines = std::vector<std::string>;

/// A server with legacy alerting, after which one with unified alerting starts.
class SwitchingOnTest : public testkit::BothAccessesTest {
 protected:
  SwitchingOnTest()
      : BothAccessesTest(text::Concat("[", ini::DefaultSection,
                                      "]\nforce_migration = true\n[unified_alerting]\nenabled = false\n")) {
    // The alerts refer to this data source by the id 1, so it has to be the first one made.
    EXPECT_THAT(admin.Post("/api/datasources", R"({"name":"t","uid":"t","type":"testdata","access":"proxy"})"),
                Answered(200));
  }

  // The title equals the uid. Without permissions the dashboard keeps the default ones.
  void SaveDashboard(const std::string& uid, const std::string& permissions = "") {
    const std::string dashboard = text::Format(R"({"dashboard":{"uid":%q,"title":%q}})", uid, uid);
    EXPECT_THAT(admin.Post("/api/dashboards/db", dashboard), Answered(200));
    if (!permissions.empty()) {
      EXPECT_THAT(admin.Post(text::Format("/api/dashboards/uid/%s/permissions", uid), permissions), Answered(200));
    }
  }

  void Exec(std::string_view statement) {
    MUST(graph.SQLStore->FromSession(ctx, [&](db::DBSession& session) { return session.Exec(statement); }));
  }

  /// Stores a legacy alert that fires as soon as it is evaluated.
  void GiveAlert(const std::string& dashboardUID, std::string_view state) {
    // The id and times come from the dashboard's row, so a uid that doesn't exist inserts nothing,
    // without an error. The query yields 1 and 20, whose maximum is above 3, and "for" is 0, so
    // nothing delays the alert.
    Exec(text::Format(
        "INSERT INTO alert (org_id, dashboard_id, name, state, settings, `for`, frequency, panel_id, message, version, "
        "handler, severity, silenced, execution_error, new_state_date, state_changes, created, updated) "
        "SELECT 1, id, 'alert on %s', '%s', '%s', 0, 10, 1, 'hot', 0, 1, '', FALSE, '', created, 0, created, created "
        "FROM dashboard WHERE uid = '%s'",
        dashboardUID, state,
        R"({"conditions":[{"evaluator":{"params":[3],"type":"gt"},"operator":{"type":"and"},"reducer":{"type":"max"},)"
        R"("query":{"params":["A","5m","now"],"datasourceId":1,)"
        R"("model":{"refId":"A","scenarioId":"csv_metric_values","stringInput":"1,20"}}}]})",
        dashboardUID));
  }

  /// The names of the rules that somebody sees.
  static Lines RulesSeenBy(Caller caller) {
    Lines names;
    const json::Value answer = caller.Get("/api/prometheus/zephrin/api/v1/rules").Json();
    for (const json::Value& group : answer["data"]["groups"].Items()) {
      for (const json::Value& rule : group["rules"].Items()) {
        names.push_back(rule["name"].String());
      }
    }
    return names;
  }

  // Initialised after the base class, which has the console, and before the constructor's body,
  // which already posts with it.
  Caller admin = console.As(console.Admin());
};
WITH_AND_WITHOUT_ACCESS_CONTROL(SwitchingOnTest);

TEST_P(SwitchingOnTest, AlertsGoOnAsRulesForThoseWhoSawThem) {
  // Filled by the receiver's handler and emptied by the loop below. Declared first, it outlives
  // the receiver that refers to it.
  tasks::Queue<std::string> notifications{100};
  const http::testkit::TestServer receiver{[&](http::ResponseWriter&, http::Request& request) {
    EXPECT_EQ(request.Header.Get("Authorization"), "Basic bWU6c2VjcmV0");  // me:secret
    notifications.Offer(MUST(io::ReadAll(*request.Body)));
  }};
  SaveDashboard("open");
  SaveDashboard("quiet");
  // These permissions name only editors, so viewers lose this dashboard and must not see its rule
  // later.
  SaveDashboard("secret", R"({"items":[{"role":"Editor","permission":2}]})");
  GiveAlert("open", "ok");
  // Both paused alerts would fire as well if nothing held them back.
  GiveAlert("quiet", "paused");
  GiveAlert("secret", "paused");
  // The alerts name no channel of their own, so they reach this one because it is the default.
  Exec(
      text::Format("INSERT INTO alert_notification (org_id, uid, name, type, is_default, settings, created, updated) "
                   "VALUES (1, 'hook', 'hook', 'webhook', TRUE, "
                   "'{\"url\":\"%s\",\"username\":\"me\",\"password\":\"secret\"}', '2020-01-01', '2020-01-01')",
                   receiver.URL()));
  // Created on the first server, the users then sign in to the second with the same accounts.
  const testkit::Account editor = console.NewUser("edna", "Editor");
  const testkit::Account viewer = console.NewUser("victor", "Viewer");

  Console unified({.Driver = std::get<0>(GetParam()),
                   .Settings = text::Format("[rbac]\nenabled = %t", hasAccessControl),
                   .Beside = &console});
  unified.Start();
  EXPECT_THAT(RulesSeenBy(unified.As(editor)),
              UnorderedElementsAre("alert on open", "alert on quiet", "alert on secret"));
  // The rule of "secret" is missing here, so the dashboard's permissions still hold for its rule.
  EXPECT_THAT(RulesSeenBy(unified.As(viewer)), UnorderedElementsAre("alert on open", "alert on quiet"));

  std::optional<json::Value> received;
  // Moves the server's clock by up to 300 seconds, one at a time, with at most 20ms of real
  // waiting after each: about six seconds if nothing arrives.
  for (int seconds = 0; !received && seconds < 300; ++seconds) {
    unified.Clock.Advance(1s);
    if (const Result<std::string> notification = notifications.Receive(Context().WithTimeout(20ms))) {
      received = MUST(json::Parse(*notification));
    }
  }
  ASSERT_TRUE(received);
  // Only "open" may be in the notification.
  ASSERT_EQ((*received)["alerts"].Size(), 1u);
  EXPECT_EQ((*received)["alerts"].At(0)["labels"]["alertname"].String(), "alert on open");
  EXPECT_EQ((*received)["alerts"].At(0)["annotations"]["message"].String(), "hot");
  // One silence for each paused alert; neither has "keep_state", which would add more.
  EXPECT_EQ(unified.As(editor).Get("/api/alertmanager/zephrin/api/v2/silences").Json().Size(), 2u);
}

}  // namespace
}  // namespace lumeris::ualert
