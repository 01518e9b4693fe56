/*
 * Runs the whole server against data sources that a test server plays, and checks what alerting
 * sends to external Alertmanagers and rulers and what it makes of their answers. The fixture's
 * Serve records each request and replies with the status, type and body that its members hold. A
 * test therefore sets these members first, then calls the API, and then compares the answer and
 * the recorded request. Some tests use other counterparts: a server that never answers, or a real
 * Prometheus.
 */
#include <algorithm>
#include <atomic>
#include <filesystem>

#include "base/http/testkit/raw_server.h"
#include "base/http/testkit/test_server.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/testkit/reference/api.h"
#include "pkg/server/testkit/stop.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/role_registry.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/tsdb/prometheus/testkit/prometheus_server.h"

namespace lumeris::ngalert::api {
namespace {

using lumeris::testkit::Answer;
using lumeris::testkit::Answered;
using lumeris::testkit::Caller;
using lumeris::testkit::Console;
using lumeris::testkit::Says;
using testing::HasSubstr;

// The UID is also the name. `settings` goes into the request as it is, so it must be valid JSON,
// while the other arguments are quoted.
Answer AddDataSource(Caller& admin, std::string_view uid, std::string_view type, std::string_view url,
                     std::string_view settings = "{}") {
  return admin.Post("/api/datasources",
                    text::Format(R"({"name":%q,"uid":%q,"type":%q,"access":"proxy","url":%q,"jsonData":%s})", uid, uid,
                                 type, url, settings));
}

/// Plays the external systems. The server skips the folders of their plug-ins, so it gets a copy with other names.
class ExternalAlertingTest : public ::testing::Test {
 protected:
  // CopyOfPublic runs while `console` is being initialized, so it may use only members declared
  // before it, here `folder`.
  ExternalAlertingTest() : console("[server]\nstatic_root_path = " + CopyOfPublic()) {
    MUST(console.Services().RoleRegistry->RegisterFixedRoles({}));
    const std::string url = upstream.URL();
    // Together these cover the ways in which paths are built. "am" has a base path and names no
    // implementation, so its API is expected below /base/alertmanager, while that of "plain" is
    // expected directly at /api/v2. "odd" has an implementation that is refused. "prom" and "logs"
    // are rulers with different paths.
    EXPECT_THAT(AddDataSource(admin, "am", "alertmanager", url + "/base"), Answered(200));
    EXPECT_THAT(AddDataSource(admin, "plain", "alertmanager", url, R"({"implementation":"prometheus"})"),
                Answered(200));
    EXPECT_THAT(AddDataSource(admin, "odd", "alertmanager", url, R"({"implementation":"x"})"), Answered(200));
    EXPECT_THAT(AddDataSource(admin, "prom", "prometheus", url), Answered(200));
    EXPECT_THAT(AddDataSource(admin, "logs", "zephrinlog", url), Answered(200));
  }

  std::string CopyOfPublic() const {
    const std::filesystem::path root = folder / "public";
    // The path is relative, so the test has to run in the folder that contains "public". If that
    // or one of the plug-in folders is missing, these calls throw and no test of the fixture runs.
    std::filesystem::copy("public", root, std::filesystem::copy_options::recursive);
    const std::filesystem::path plugins = root / "app/plugins/datasource";
    std::filesystem::rename(plugins / "zephrinlog", plugins / "logs");
    std::filesystem::rename(plugins / "alertmanager", plugins / "am");
    return root.string();
  }

  void Serve(http::ResponseWriter& writer, http::Request& request) {
    // Records the target as it was sent and not a decoded path, so that tests can tell whether
    // "%2F" is still escaped.
    asked = text::Concat(request.Method, " ", request.RequestURI);
    askedBody = request.Body ? MUST(io::ReadAll(*request.Body)) : "";
    writer.Header().Set("Content-Type", type);
    writer.WriteHeader(status);
    writer.Write(body).Ignore();
    if (neverEnds) {
      // Sends what has been written so far, so that the client has the start of an answer, and
      // then holds the request open until its context ends.
      writer.Flush();
      std::ignore = tasks::WaitForEnd(request.Context);
    }
    if (breaksOff) {
      // Ends the answer without completing it, so the client sees it break off in the middle.
      http::Abort();
    }
  }

  const lumeris::testkit::TempFolder folder;
  int status = 200;
  std::string type = "application/json";
  std::string body;
  // These two are read after the body has been written, when the test may already have its answer
  // and be setting them for the next request. Hence they are atomic.
  std::atomic<bool> breaksOff = false;
  std::atomic<bool> neverEnds = false;
  std::string asked;
  std::string askedBody;
  // Its place among the members matters. It is destroyed before the members that Serve uses, and
  // after `console`, whose requests it answers.
  const http::testkit::TestServer upstream{std::bind_front(&ExternalAlertingTest::Serve, this)};
  Console console;
  Caller admin = console.As(console.Admin());
};

TEST_F(ExternalAlertingTest, RequestsAndAnswersAreHandedOn) {
  // Serves both as the posted body and as the body expected upstream. These are compared as exact
  // text, so the order of the members and the milliseconds count.
  constexpr std::string_view Silence =
      R"({"comment":"c","createdBy":"ann","endsAt":"2030-01-02T00:00:00.000Z",)"
      R"("matchers":[{"isEqual":true,"isRegex":false,"name":"a","value":"b"}],"startsAt":"2030-01-01T00:00:00.000Z"})";
  constexpr std::string_view Group = R"({"name":"g","interval":"1m","rules":[{"alert":"A","expr":"up == 0"}]})";
  constexpr std::string_view Config =
      R"({"alertmanager_config":{"route":{"receiver":"r"},"receivers":[{"name":"r"}]}})";
  struct Exchange {
    std::string_view Request;
    std::string_view Posted;
    std::string_view Asked;  ///< Of the external system.
    std::string_view AskedBody;
    // Type and Body are what the external system answers.
    std::string_view Type;
    std::string_view Body;
    std::string_view Answer;  ///< The members that the caller gets.
  };
  // The charset is there to show that a content type with parameters is still taken for JSON.
  constexpr std::string_view JSON = "application/json; charset=utf-8";
  constexpr std::string_view YAML = "application/yaml";
  constexpr std::string_view Text = "text/plain";
  // Paths, bodies and answers are all converted. Rules of "prom" are at /rules, or at
  // /config/v1/rules with subtype=quennet, and those of "logs" at /api/prom/rules. Configurations
  // and rule groups are JSON for the caller but YAML upstream, where alertmanager_config is a
  // string that holds YAML itself. Plain text such as "gone" reaches the caller as
  // {"message":"gone"}.
  const Exchange exchanges[] = {
      {"GET /api/alertmanager/am/api/v2/alerts?filter=a%3Db", "", "GET /base/alertmanager/api/v2/alerts?filter=a%3Db",
       "", JSON, "[]", "[]"},
      {"GET /api/alertmanager/plain/api/v2/alerts/groups", "", "GET /api/v2/alerts/groups", "", JSON, "[]", "[]"},
      {"GET /api/alertmanager/plain/api/v2/status", "", "GET /api/v2/status", "", JSON,
       R"({"cluster":{"status":"ready"},"config":{"original":"route: {receiver: r}\nreceivers: [{name: r}]"}})",
       R"({"cluster":{"status":"ready"},"config":{"route":{"receiver":"r"}}})"},
      {"GET /api/alertmanager/am/config/api/v1/alerts", "", "GET /base/api/v1/alerts", "", YAML,
       "template_files: {a: b}\nalertmanager_config: |\n  route: {receiver: r, unknown: 1}\n  receivers: [{name: r}]\n",
       R"({"template_files":{"a":"b"},"alertmanager_config":{"route":{"receiver":"r","unknown":1}}})"},
      {"POST /api/alertmanager/am/config/api/v1/alerts", Config, "POST /base/api/v1/alerts",
       "template_files: {}\nalertmanager_config: |\n  receivers:\n  - name: r\n  route:\n    receiver: r\n", Text,
       "done", R"({"message":"done"})"},
      {"DELETE /api/alertmanager/am/config/api/v1/alerts", "", "DELETE /base/api/v1/alerts", "", Text, "", ""},
      {"POST /api/alertmanager/plain/api/v2/alerts", R"({"PostableAlerts":[{"labels":{"a":"b"}}]})",
       "POST /api/v2/alerts",
       R"([{"endsAt":"0001-01-01T00:00:00.000Z","startsAt":"0001-01-01T00:00:00.000Z","labels":{"a":"b"}}])", Text, "",
       ""},
      {"GET /api/alertmanager/plain/api/v2/silences", "", "GET /api/v2/silences", "", JSON, "[]", "[]"},
      {"POST /api/alertmanager/am/api/v2/silences", Silence, "POST /base/alertmanager/api/v2/silences", Silence, JSON,
       R"({"silenceID":"1"})", R"({"silenceID":"1"})"},
      {"DELETE /api/alertmanager/plain/api/v2/silence/a%2Fb", "", "DELETE /api/v2/silence/a%2Fb", "", Text, "gone",
       R"({"message":"gone"})"},

      {"GET /api/ruler/prom/api/v1/rules?subtype=quennet", "", "GET /config/v1/rules?subtype=quennet", "", YAML,
       "n:\n  - name: g\n    rules: [{record: r, expr: x}]", R"({"n":[{"name":"g","rules":[{"record":"r"}]}]})"},
      {"GET /api/ruler/logs/api/v1/rules/a%2Fb", "", "GET /api/prom/rules/a%2Fb", "", YAML, "{}", "{}"},
      {"GET /api/ruler/prom/api/v1/rules/n/g", "", "GET /rules/n/g", "", YAML, "name: g\nrules: []", R"({"name":"g"})"},
      {"POST /api/ruler/prom/api/v1/rules/n", Group, "POST /rules/n",
       "name: g\ninterval: 1m\nrules:\n- alert: A\n  expr: up == 0\n", JSON, R"({"status":"success"})",
       R"({"status":"success"})"},
      {"DELETE /api/ruler/prom/api/v1/rules/n", "", "DELETE /rules/n", "", Text, "x", R"({"message":"x"})"},
      {"DELETE /api/ruler/logs/api/v1/rules/n/g", "", "DELETE /api/prom/rules/n/g", "", Text, "", ""},
      {"GET /api/prometheus/logs/api/v1/alerts", "", "GET /prometheus/api/v1/alerts", "", JSON,
       R"({"status":"success","data":{"alerts":[]}})", R"({"status":"success","data":{"alerts":[]}})"},
  };
  for (const Exchange& each : exchanges) {
    type = each.Type;
    body = each.Body;
    const text::Halves request = text::Cut(each.Request, " ");
    EXPECT_THAT(admin.Do(request.Before, request.After, std::string(each.Posted)), Answered(200, each.Answer))
        << each.Request;
    // No two rows expect the same target, so a call that didn't get through would show up here
    // with the target of the row before.
    EXPECT_EQ(asked, each.Asked);
    EXPECT_EQ(askedBody, each.AskedBody) << each.Request;
  }
}

/// The test that runs the examples of docs/api leaves these out.
TEST_F(ExternalAlertingTest, RequestsMayLookAsInTheirExamples) {
  // One answer, a query result without samples, serves all examples, since only the status is
  // compared.
  body = R"({"status":"success","data":{"resultType":"vector","result":[]}})";
  const std::vector<reference::Page>& pages = reference::API::Documented().Pages;
  const auto page = std::ranges::find(pages, "docs/api/external-alerting.md", &reference::Page::Path);
  // If the page has been moved or renamed, this stops the test before the end iterator is
  // dereferenced.
  ASSERT_NE(page, pages.end());
  for (const reference::Section& section : page->Sections) {
    for (const reference::Exchange& example : section.Examples) {
      if (!example.IsCarriedOut() && !example.Body.empty()) {
        // The data source has to fit the route, because one of the wrong type is answered with
        // 400. All targets outside /api/alertmanager get the Prometheus one.
        const std::string_view uid = example.Target.starts_with("/api/alertmanager") ? "am" : "prom";
        EXPECT_THAT(admin.Do(example.Method, text::ReplaceAll(example.Target, ":DatasourceUID", uid), example.Body),
                    Answered(example.Status))
            << section.Title;
      }
    }
  }
}

TEST_F(ExternalAlertingTest, PendingRequestsDelayNoShutdown) {
  http::testkit::RawServer silent;
  // The long timeout rules out that the request ends by itself while the server is being stopped.
  ASSERT_THAT(AddDataSource(admin, "silent", "prometheus", silent.URL(), R"({"timeout":3600})"), Answered(200));
  http::testkit::RawClient client(console.Address());
  // Sent over a raw connection because a Caller would wait for the answer, which never comes. The
  // session is borrowed from the admin's cookies.
  client.Send(
      text::Format("GET /api/prometheus/silent/api/v1/rules HTTP/1.1\r\nHost: a\r\nCookie: zephrin_session=%s\r\n\r\n",
                   admin.Cookies.at("zephrin_session")));
  // Waits until the request has got as far as the data source. Otherwise the server might be
  // stopped before anything is pending. The connection is held until the end of the test.
  const auto peer = silent.Accept();

  lumeris::testkit::Stop(console);
}

TEST_F(ExternalAlertingTest, WhatIsWrongIsSaid) {
  constexpr std::string_view Alerts = "/api/alertmanager/plain/api/v2/alerts";
  // Sets the next answer from upstream and then asks for it, over the same route each time.
  const auto answered = [&](int newStatus, std::string_view newType, std::string_view newBody) {
    status = newStatus;
    type = newType;
    body = newBody;
    return admin.Get(Alerts);
  };
  // An error from upstream keeps its status. Its message is the "message" of a JSON body or else
  // the text itself, but HTML is replaced by a fixed text.
  EXPECT_THAT(answered(404, "application/json", R"({"message":"x"})"), Says(404, "x"));
  EXPECT_THAT(answered(503, "text/plain", "down"), Says(503, "down"));
  EXPECT_THAT(answered(500, "text/html; charset=utf-8", "<p>"), Says(500, "redacted html"));
  EXPECT_THAT(answered(200, "text/plain", "[]"),
              Says(500, "unexpected content type from upstream. expected JSON, got text/plain"));
  EXPECT_THAT(answered(200, "application/json", "["), Answered(500));
  // One byte more than 64 MiB. The status tells the two failures apart: a body that can't be
  // parsed, like the one above, gives 500, and one that can't be read to its end gives 502.
  EXPECT_THAT(answered(200, "application/json", std::string((64 << 20) + 1, ' ')), Answered(502));

  // Stays set for the rest of the test. The body of 1 MiB is far below the limit, so the 502 comes
  // from the broken connection.
  breaksOff = true;
  EXPECT_THAT(answered(200, "application/json", std::string(1 << 20, ' ')), Answered(502));

  neverEnds = true;
  // The status and the start of the body arrive at once, so the timeout of 1 has to cover reading
  // the body too, and not just the wait for an answer.
  EXPECT_THAT(AddDataSource(admin, "slow", "prometheus", upstream.URL(), R"({"timeout":1})"), Answered(200));
  EXPECT_THAT(admin.Get("/api/prometheus/slow/api/v1/rules"), Answered(502));

  // All of these must be refused before the external system is asked. In the long silence ID,
  // "..%2F" four times would lead from /base/alertmanager/api/v2/silence up to /base, and the rest
  // on to /base/api/v1/alerts, which is where the configuration is deleted. "%2E%2E" is ".." in
  // escaped form.
  const std::tuple<std::string_view, std::string_view, int, std::string_view> cases[] = {
      {"GET /api/alertmanager/none/api/v2/alerts", "", 404, "data source not found"},
      {"GET /api/alertmanager/prom/api/v2/alerts", "", 400,
       "unexpected datasource type 'prometheus', expected alertmanager"},
      {"GET /api/alertmanager/odd/api/v2/alerts", "", 400, R"(unsupported Alert Manager implementation "x")"},
      {"GET /api/alertmanager/plain/config/api/v1/alerts", "", 400,
       R"(unsupported endpoint "config" for Alert Manager implementation "prometheus")"},
      {"DELETE /api/alertmanager/plain/api/v2/silence/%2E%2E", "", 400, "SilenceId is invalid"},
      {"DELETE /api/alertmanager/am/api/v2/silence/..%2F..%2F..%2F..%2Fapi%2Fv1%2Falerts", "", 403,
       "plugin proxy route access denied"},
      {"POST /api/alertmanager/am/config/api/v1/alerts",
       R"({"alertmanager_config":{"route":{"receiver":"r"},"receivers":[{"name":"r",
           "zephrin_managed_receiver_configs":[{"type":"email"}]}]}})",
       500, "unexpected backend type (alertmanager) for payload type (zephrin)"},
      {"POST /api/alertmanager/zephrin/api/v2/alerts", "{}", 404, "data source not found"},
      {"GET /api/ruler/am/api/v1/rules", "", 400,
       "unexpected datasource type 'alertmanager', expected zephrinLog, prometheus"},
      {"POST /api/ruler/prom/api/v1/rules/n", R"({"name":"g"})", 500,
       "unexpected backend type (vindra) for payload type (zephrin)"},
      {"POST /api/v1/rule/test/prom", "{", 400, "bad request data"},
  };
  // Serve overwrites this with each request it gets, so a single comparison after the loop covers
  // all cases.
  asked = "nothing";
  for (const auto& [request, posted, refusal, message] : cases) {
    const text::Halves parts = text::Cut(request, " ");
    EXPECT_THAT(admin.Do(parts.Before, parts.After, std::string(posted)), Says(refusal, message)) << request;
  }
  EXPECT_EQ(asked, "nothing");
}

/// The data source's own routes want an Editor, for requests that come through the data source proxy.
TEST_F(ExternalAlertingTest, PermissionsDecideAndNotTheRole) {
  const lumeris::testkit::Account account = console.NewUser("vera");
  Caller vera = console.As(account);
  constexpr std::string_view Silence = "/api/alertmanager/plain/api/v2/silence/1";
  EXPECT_THAT(vera.Delete(Silence), Answered(403));
  // Writes the permission straight to the database, for one data source only. The refused request
  // before may have left the user's permissions in the cache, so that is cleared before the next
  // attempt.
  accesscontrol::testkit::Grant(*console.Services().SQLStore, {.UserID = account.ID},
                                {{.Action = "alert.instances.external:write", .Scope = "datasources:uid:plain"}});
  console.Services().AccessService->ClearUserPermissionCache(console.Identity(account));
  EXPECT_THAT(vera.Delete(Silence), Answered(200));
  // The grant names "plain", so "am" stays out of reach.
  EXPECT_THAT(vera.Delete("/api/alertmanager/am/api/v2/silence/1"), Answered(403));
}

TEST(ExternalAlertManagers, AreNotOfferedAsShipped) {
  Console console;
  Caller admin = console.As(console.Admin());
  // This console uses the public folder as shipped, without the fixture's renamed copy. Nothing
  // has to listen at the URL, because the request already fails when the plug-in is looked up.
  ASSERT_THAT(AddDataSource(admin, "am", "alertmanager", "http://127.0.0.1:1"), Answered(200));
  EXPECT_THAT(admin.Get("/api/alertmanager/am/api/v2/alerts"), Says(404, "Unable to find datasource plugin"));
}

TEST(ExternalRulers, ShowTheRulesOfARealPrometheus) {
  // The alert's expression yields 2 each time and it has no "for", so it fires at its first
  // evaluation. The template in its summary then becomes "2".
  const prometheus::testkit::PrometheusServer server({.Rules = R"rules(
groups:
  - name: g
    rules:
      - {record: "one", expr: "vector(1)"}
      - {alert: Always, expr: "vector(2) > 1", labels: {team: ops}, annotations: {summary: "{{ $value }}"}}
)rules"});
  Console console;
  Caller admin = console.As(console.Admin());
  ASSERT_THAT(AddDataSource(admin, "prom", "prometheus", server.URL()), Answered(200));
  // Repeated until it holds, because Prometheus shows no alert before it has evaluated the group
  // for the first time.
  EXPECT_SOON(admin.Get("/api/prometheus/prom/api/v1/alerts"), Answered(200, R"({"status":"success","data":{"alerts":[
      {"labels":{"alertname":"Always","team":"ops"},"annotations":{"summary":"2"},"state":"firing","value":"2e+00"}]}})"));
  // Needs no repetition: rules of a group are evaluated in order, so once the alert fires, the
  // recording rule before it has been evaluated too.
  EXPECT_THAT(admin.Get("/api/prometheus/prom/api/v1/rules"), Answered(200, R"({"data":{"groups":[{"name":"g","rules":[
      {"name":"one","type":"recording","health":"ok"},
      {"name":"Always","type":"alerting","state":"firing","query":"vector(2) > 1"}]}]}})"));
  // A bare vector(2) has no labels, so label_replace adds a="b" to show that labels become columns
  // of the result. As 2 > 1 holds, the one instance is alerting with the value 2.
  EXPECT_THAT(
      admin.Post("/api/v1/rule/test/prom", R"({"expr":"label_replace(vector(2), \"a\", \"b\", \"\", \"\") > 1"})"),
      Answered(200, R"({"instances":[{"schema":{"fields":[{"name":"a"},{"name":"State"},{"name":"Info"}]},
                  "data":{"values":[["b"],["Alerting"],["[ labels={{a=\"b\"}} value=2 ]"]]}}]})"));
  // An expression that Prometheus can't parse is reported as the caller's mistake and not as a
  // failure of the server.
  EXPECT_THAT(admin.Post("/api/v1/rule/test/prom", R"({"expr":"("})"), Answered(400));
}

}  // namespace
}  // namespace lumeris::ngalert::api
