/*
 * Drives the public dashboard routes through a test server, with an admin who shares dashboards
 * and a stranger who holds at most a token. The fixture stores one dashboard whose panels cover
 * the query cases; the tests share it, send requests and compare the status and some JSON members
 * of the answers. Where the routes can't set up a case, they go to the services or the store of
 * the same server. The fixture's tests run with and without access control, while the two plain
 * tests at the end build their own consoles for other settings.
 */
#include "pkg/services/publicdashboards/api/api.h"

#include <barrier>
#include <mutex>
#include <set>

#include "base/os/file.h"
#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/plugins/backendplugin/coreplugin/registry.h"
#include "pkg/plugins/manager/registry/in_memory.h"
#include "pkg/plugins/testkit/back_end.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/provisioning/dashboards/dashboards.h"
#include "pkg/services/publicdashboards/service.h"
#include "pkg/services/sqlstore/store.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::publicdashboards::api {
namespace {

using lumeris::testkit::Answer;
using lumeris::testkit::Answered;
using lumeris::testkit::Caller;
using testing::ElementsAre;
using testing::HasSubstr;

// The %s takes the uid of the dashboard, which differs from the uid of its configuration.
constexpr std::string_view ConfigPath = "/api/dashboards/uid/%s/public-config";

/// Answers queries with one frame, which it keeps and which tells what was executed.
class TalkativeSource final : public backend::QueryDataHandler {
 public:
  // A query whose JSON has a member "fails" gets an error, the others get the same shared Frame.
  // One request can so give a result and an error side by side.
  Result<backend::QueryDataResponse> QueryData(const Context&, const backend::QueryDataRequest& request) override {
    Asked.push_back(request);
    backend::QueryDataResponse answer;
    for (const backend::DataQuery& query : request.Queries) {
      backend::DataResponse& response = answer.Responses[query.RefID];
      if (query.JSON.contains("fails")) {
        response.Error = errors::New("no such table");
      } else {
        response.Frames = {Frame};
      }
    }
    return answer;
  }

  // Requests in order of arrival, so back() is the one just made.
  std::vector<backend::QueryDataRequest> Asked;
  // Path is harmless and has to reach the viewer; Custom and ExecutedQueryString hold query text
  // that must not. The frame is handed out by pointer, so a change made to it in place would show
  // here.
  const data::FramePtr Frame = [] {
    data::FramePtr frame = data::NewFrame("", {data::NewField<double>("n", {}, {7})});
    frame->SetMeta({.Path = "kept", .Custom = "SELECT b", .ExecutedQueryString = "SELECT a"});
    return frame;
  }();
};

class PublicDashboardAPITest : public lumeris::testkit::BothAccessesTest {
 protected:
  explicit PublicDashboardAPITest(std::string_view toggles = "publicDashboards")
      : BothAccessesTest(text::Concat("[feature_toggles]\nenable = ", toggles)) {
    // The member source is already built when this body runs, so it can be registered under its
    // plugin ID. Get returns a factory, and calling that makes the client which the plugin then
    // uses.
    coreplugin::Registry backEnds;
    backEnds.Add("talkative", source);
    auto plugin = plugins::testkit::NewPlugin("talkative", plugins::TypeDataSource);
    plugin->RegisterClient(MUST(backEnds.Get("talkative")("talkative", log::New("test"), {})));
    MUST(graph.PluginRegistry->Add(plugin));
    // Name, uid and type are the same word, so the panels below can refer to a source by an object
    // with a uid or by a bare string.
    for (const std::string_view type : {"testdata", "talkative"}) {
      EXPECT_THAT(
          admin.Post("/api/datasources",
                     text::Format(R"({"name":"%s","uid":"%s","type":"%s","access":"proxy"})", type, type, type)),
          Answered(200));
    }
    // The range of 10000 ms spaces the test values evenly: six values lie 10000 / 5 = 2000 ms
    // apart, two lie at 0 and 10000. Panel 3 has only a hidden query, panel 4 names a source that
    // doesn't exist, and panel 7 sits inside the collapsed row 6, where the hidden query A feeds
    // the expression B.
    Save("shared", R"("time":{"from":"0","to":"10000"},"panels":[
        {"id":1,"datasource":{"uid":"testdata"},"targets":[
            {"refId":"A","scenarioId":"csv_metric_values","stringInput":"1,20,90,30,5,0"},
            {"refId":"B","hide":true,"scenarioId":"csv_metric_values","stringInput":"1"}]},
        {"id":2,"datasource":{"uid":"-- Mixed --"},"targets":[
            {"refId":"A","datasource":{"uid":"talkative"}},
            {"refId":"B","datasource":{"uid":"testdata"},"scenarioId":"csv_metric_values","stringInput":"1,2"}]},
        {"id":3,"targets":[{"hide":true}]},
        {"id":4,"datasource":"missing","targets":[{"refId":"A"}]},
        {"id":5,"datasource":"talkative","targets":[{"refId":"A"},{"refId":"B","fails":1}]},
        {"id":6,"type":"row","collapsed":true,"panels":[{"id":7,"datasource":{"uid":"-- Mixed --"},"targets":[
            {"refId":"A","hide":true,"datasource":{"uid":"testdata"},"scenarioId":"csv_metric_values","stringInput":"3"},
            {"refId":"B","datasource":{"uid":"__expr__"},"type":"reduce","reducer":"sum","expression":"A"}]}]}])");
  }

  // Saves through the service in the main organisation, not through a route. The text in rest is
  // pasted behind uid and title, so it must hold at least one JSON member and no outer braces.
  void Save(std::string_view uid, std::string_view rest) {
    const auto author = console.Identity(console.Admin());
    const std::string model = text::Format(R"({"uid":"%s","title":"%s",%s})", uid, uid, rest);
    dashboards::SaveDashboardDTO dto{.OrgId = lumeris::testkit::MainOrgID,
                                     .User = &author,
                                     .Dashboard = models::NewDashboardFromJson(MUST(simplejson::NewJson(model)))};
    MUST(graph.Dashboards->SaveDashboard(ctx, dto, true));
  }

  // The default body names no configuration uid, which leaves it to the service to find the
  // dashboard's configuration or make one.
  static Answer Configure(Caller& caller, std::string_view uid, std::string body = R"({"isEnabled":true})") {
    return caller.Post(text::Format(ConfigPath, uid), std::move(body));
  }

  // Switches the dashboard on and returns its token. The check is an EXPECT because a fatal ASSERT
  // can't be used in a function that returns a value.
  std::string Share(std::string_view uid) {
    const Answer saved = Configure(admin, uid);
    EXPECT_THAT(saved, Answered(200));
    return std::string(*saved.Json()["accessToken"].AsString());
  }

  static std::string PathOf(std::string_view token) { return text::Concat("/api/public/dashboards/", token); }

  // The panel is text, so that a test can also send one that is no number.
  Answer Query(std::string_view token, std::string_view panel, std::string body = "{}") {
    return stranger.Post(text::Format("%s/panels/%s/query", PathOf(token), panel), std::move(body));
  }

  // These members are built in this order before the constructor's body, which needs both source
  // and admin.
  TalkativeSource source;
  Caller admin = console.As(console.Admin());
  Caller stranger = console.Stranger();
};
WITH_AND_WITHOUT_ACCESS_CONTROL(PublicDashboardAPITest);

// Follows one token through its life: shared, switched off and switched on again. The token
// survives the pause, so links handed out earlier work once more.
TEST_P(PublicDashboardAPITest, AStrangerWithTheTokenSeesTheDashboardAndNothingElse) {
  constexpr std::string_view Values = R"({"results":{"A":{"frames":[{"data":{"values":[
      [0,2000,4000,6000,8000,10000],[1,20,90,30,5,0]]}}]}}})";
  const std::string token = Share("shared");
  // 32 hexadecimal digits of 4 bits each make 128 bits.
  EXPECT_THAT(token, testing::MatchesRegex("[0-9a-f]{32}"));
  EXPECT_THAT(stranger.Get(PathOf(token)),
              Answered(200, text::Format(R"({"meta":{"type":"db","slug":"shared","canSave":false,"version":1,
                  "publicDashboardAccessToken":"%s"},"dashboard":{"uid":"shared"}})",
                                         token)));
  const Answer data = Query(token, "1");
  EXPECT_THAT(data, Answered(200, Values));
  // Answered passes over members it isn't told of, so only the count shows that the hidden query B
  // was left out.
  EXPECT_EQ(data.Json()["results"].Size(), 1);

  // The status may differ with the route and the kind of access control; what matters is that each
  // of them refuses the stranger.
  for (const std::string path :
       {"/api/dashboards/uid/shared", "/api/dashboards/uid/shared/public-config", "/api/datasources", "/api/search"}) {
    EXPECT_THAT(stranger.Get(path).Status, testing::AnyOf(401, 403, 404)) << path;
  }
  EXPECT_THAT(stranger.Post("/api/ds/query", R"({"queries":[{"datasource":"testdata"}]})"), Answered(401));

  const std::string uid(*admin.Get(text::Format(ConfigPath, "shared")).Json()["uid"].AsString());
  const auto switchTo = [&](bool on) {
    return Configure(admin, "shared", text::Format(R"({"uid":"%s","isEnabled":%t})", uid, on));
  };
  EXPECT_THAT(switchTo(false), Answered(200, text::Format(R"({"accessToken":"%s","isEnabled":false})", token)));
  EXPECT_THAT(admin.Get("/api/dashboards/uid/shared"), Answered(200, R"({"meta":{"publicDashboardEnabled":false}})"));
  // The path ends in two slashes, which leaves the token empty. That is told apart from an unknown
  // token: 400, not 404.
  EXPECT_THAT(stranger.Get(PathOf("/")), Answered(400, R"({"message":"no Uid for public dashboard specified"})"));
  // The right token of a dashboard that is switched off, a made-up one and the configuration's uid
  // get the same answer, so a stranger can't tell whether something is there.
  for (const std::string& wrong : {token, std::string("x"), uid}) {
    EXPECT_THAT(stranger.Get(PathOf(wrong)), Answered(404, R"({"message":"public dashboard not found"})"));
    EXPECT_THAT(Query(wrong, "1"), Answered(404, R"({"message":"public dashboard not found"})"));
  }
  EXPECT_THAT(switchTo(true), Answered(200));
  EXPECT_THAT(Query(token, "1"), Answered(200, Values));
  EXPECT_THAT(admin.Get("/api/dashboards/uid/shared"), Answered(200, R"({"meta":{"publicDashboardEnabled":true}})"));
  // The uid alone isn't enough: asked for organisation 2, the same uid isn't public.
  EXPECT_FALSE(MUST(graph.PublicDashboards->PublicDashboardEnabled(ctx, 2, "shared")));
}

// The dashboard keeps its id but takes the uid "moved", and a new one takes over "shared". The
// token must lead to the old dashboard, and the newcomer must not become public through the uid it
// inherited.
TEST_P(PublicDashboardAPITest, ALinkFollowsItsDashboardToANewUID) {
  const std::string token = Share("shared");
  const int64_t id = *admin.Get("/api/dashboards/uid/shared").Json()["dashboard"]["id"].AsInt64();
  ASSERT_THAT(admin.Post("/api/dashboards/db",
                         text::Format(R"({"dashboard":{"id":%d,"uid":"moved","title":"Moved","version":1}})", id)),
              Answered(200));
  Save("shared", R"("panels":[])");
  EXPECT_THAT(stranger.Get(PathOf(token)), Answered(200, R"({"dashboard":{"uid":"moved"}})"));
  EXPECT_THAT(admin.Get("/api/dashboards/uid/shared"), Answered(200, R"({"meta":{"publicDashboardEnabled":false}})"));
}

// Deleting a dashboard must take its configuration along. Otherwise the old token would open the
// next dashboard saved under the same uid, and sharing that one would bring the old token back.
TEST_P(PublicDashboardAPITest, ALinkEndsWithItsDashboard) {
  const std::string token = Share("shared");
  ASSERT_THAT(admin.Delete("/api/dashboards/uid/shared"), Answered(200));
  Save("shared", R"("panels":[])");
  EXPECT_THAT(stranger.Get(PathOf(token)), Answered(404));
  EXPECT_NE(Share("shared"), token);
}

TEST_P(PublicDashboardAPITest, ALinkOutlivesTheNamesOfAFileAndItsProvider) {
  // Acts like a restart of the server: the one config file is overwritten, a new provisioner reads
  // it, cleans up and then provisions. With "second" in the file, the clean-up meets a dashboard
  // that was stored under "first", a provider no longer configured.
  const auto start = [&](std::string_view provider) {
    console.Folder.Write("config/a.yaml", text::Format("apiVersion: 1\nproviders:\n  - {name: %s, options: {path: %q}}",
                                                       provider, console.Folder / "files"));
    const auto provisioner = MUST(provisioning::dashboards::Provisioner::New(
        ctx, console.Folder / "config",
        {.Store = *graph.SQLStore, .Provisioned = *graph.DashboardProvisioning, .Clock = console.Clock}));
    provisioner->CleanUpOrphanedDashboards(ctx);
    MUST(provisioner->Provision(ctx));
  };
  console.Folder.Write("files/a.json", R"({"uid":"file","title":"File"})");
  start("first");
  const std::string token = Share("file");
  // The file gets another name but the uid inside it stays, so the dashboard and its token have to
  // stay as well.
  MUST(os::Rename(console.Folder / "files/a.json", console.Folder / "files/b.json"));
  start("first");
  EXPECT_THAT(stranger.Get(PathOf(token)), Answered(200, R"({"dashboard":{"uid":"file"}})"));
  start("second");
  EXPECT_THAT(stranger.Get(PathOf(token)), Answered(200, R"({"dashboard":{"uid":"file"}})"));
}

TEST_P(PublicDashboardAPITest, ADashboardHasOneConfigurationHoweverManyAreSavedAtOnce) {
  // A second server beside the first, with the same access control setting, so that a lock within
  // one process wouldn't be enough to pass.
  lumeris::testkit::Console other(
      {.Settings = text::Format("[rbac]\nenabled = %t", hasAccessControl), .Beside = &console});
  const user::SignedInUser author = console.Identity(console.Admin());
  std::set<std::string> tokens;
  std::mutex mutex;
  // The count must equal the number of tasks, as the barrier opens only after eight arrivals. All
  // eight then save at nearly the same moment, which makes a clash likely.
  std::barrier start(8);
  tasks::Group saves;
  for (int i = 0; i < 8; ++i) {
    // The index is copied because the loop goes on changing it. The rest is captured by reference,
    // which holds because Wait below returns before those variables go. Even indexes save on the
    // first server and odd ones on the second, four each.
    saves.Start([&, i](const Context& taskCtx) -> Result<> {
      start.arrive_and_wait();
      const wiring::Graph& server = i % 2 == 0 ? graph : other.Services();
      const PublicDashboard saved =
          TRY(server.PublicDashboards->SavePublicDashboardConfig(taskCtx, author, "shared", {.IsEnabled = true}));
      const std::lock_guard lock(mutex);
      tokens.insert(saved.AccessToken);
      return {};
    });
  }
  MUST(saves.Wait());
  // Each save returned a token, so a single entry in the set means that all eight got the same
  // configuration.
  EXPECT_THAT(tokens, testing::SizeIs(1));
}

TEST_P(PublicDashboardAPITest, OfSeveralConfigurationsAnOpenOneIsShownAndAllAreSwitchedOffTogether) {
  // Written straight to the store, since saving through the route keeps to one configuration per
  // dashboard. Only "b" and "c" start switched on.
  for (const auto& [token, isEnabled] : {std::pair("a", false), {"b", true}, {"c", true}, {"d", false}}) {
    MUST(graph.SQLStore->NewSession(ctx).Insert(PublicDashboard{.Uid = token,
                                                                .DashboardUid = "shared",
                                                                .OrgId = 1,
                                                                .IsEnabled = isEnabled,
                                                                .AccessToken = token,
                                                                .CreatedAt = console.Clock.Now()}));
  }
  const auto shown = [&] { return admin.Get(text::Format(ConfigPath, "shared")); };
  // Tries each token as a stranger and joins those that open the dashboard, so "bc" means that
  // exactly these two work.
  const auto open = [&] {
    std::string tokens;
    for (const std::string token : {"a", "b", "c", "d"}) {
      tokens += stranger.Get(PathOf(token)).Status == 200 ? token : "";
    }
    return tokens;
  };
  EXPECT_THAT(shown(), Answered(200, R"({"uid":"b","isEnabled":true})"));
  EXPECT_EQ(open(), "bc");
  // Each row builds on the one before. Switching "b" off closes "c" too; switching on without a
  // uid opens only "b", the one shown; naming "d" opens it beside "b" and makes it the one shown;
  // switching off without a uid closes both.
  const struct {
    std::string_view Body;
    std::string_view Shown;
    std::string_view Open;
  } saves[] = {
      {R"({"uid":"b","isEnabled":false})", R"({"uid":"b","isEnabled":false})", ""},
      {R"({"isEnabled":true})", R"({"uid":"b","isEnabled":true})", "b"},
      {R"({"uid":"d","isEnabled":true})", R"({"uid":"d","isEnabled":true})", "bd"},
      {R"({"isEnabled":false})", R"({"uid":"d","isEnabled":false})", ""},
  };
  for (const auto& [body, config, tokens] : saves) {
    // Gives each save a later time than the one before, so that the order of changes is clear.
    console.Clock.Advance(1h);
    EXPECT_THAT(Configure(admin, "shared", std::string(body)), Answered(200, config)) << body;
    EXPECT_THAT(shown(), Answered(200, config)) << body;
    EXPECT_EQ(open(), tokens) << body;
  }
}

TEST_P(PublicDashboardAPITest, TheExecutedQueriesAreHidden) {
  const std::string token = Share("shared");
  const Answer answer = Query(token, "2");
  EXPECT_THAT(answer, Answered(200, R"({"results":{
      "A":{"frames":[{"schema":{"meta":{"path":"kept"}},"data":{"values":[[7]]}}]},
      "B":{"frames":[{"data":{"values":[[0,10000],[1,2]]}}]}}})"));
  // The comparison above ignores extra members, so the raw body is searched for both query texts,
  // which start with SELECT.
  EXPECT_THAT(answer.Body, testing::Not(HasSubstr("SELECT")));
  // The source still holds the frame it returned. Had the service cleared the fields in that frame
  // and not in a copy, this text would be gone.
  EXPECT_EQ(source.Frame->Meta->ExecutedQueryString, "SELECT a");

  Save("long", R"("time":{"from":"now-6h","to":"now"},"panels":[{"id":1,"datasource":"talkative","targets":[
      {"refId":"A","exemplar":true,"intervalMs":1,"maxDataPoints":1}]}])");
  const std::string other = Share("long");
  // Six hours are 21600 s, and 21600 / 11000 is about 1.96 s, which is rounded to 2 s. The panel's
  // own values of 1 are not used, and a viewer who asks for finer data gets the same limits; a
  // coarser request, 60 s and 7 points, is taken as it is.
  const std::tuple<std::string_view, Duration, int64_t> cases[] = {
      {"{}", 2s, 11000},
      {R"({"intervalMs":1,"maxDataPoints":99999999})", 2s, 11000},
      {R"({"intervalMs":60000,"maxDataPoints":7})", 60s, 7},
  };
  for (const auto& [body, interval, points] : cases) {
    EXPECT_THAT(Query(other, "1", std::string(body)), Answered(200));
    const backend::QueryDataRequest& request = source.Asked.back();
    const backend::DataQuery& query = request.Queries.at(0);
    EXPECT_EQ(std::tie(query.Interval, query.MaxDataPoints), std::tie(interval, points));
    EXPECT_EQ(query.TimeRange.From, console.Clock.Now() - 6h);
    EXPECT_THAT(query.JSON, testing::Not(HasSubstr("exemplar")));
  }
}

TEST_P(PublicDashboardAPITest, SaysWhatIsWrongWithAQuery) {
  const std::string token = Share("shared");
  // A negative number and a number sent as text fail with different messages, the first for its
  // value and the second for its type. Panel 7 returns only B, the sum 3 of its hidden query A.
  // Panel 5 answers 400 but still carries the result of A, while the unknown source of panel 4
  // falls back on the handler's own 500.
  const struct {
    std::string_view Panel;
    std::string_view Body;
    int Status;
    std::string_view Answer;
  } cases[] = {
      {"x", "{}", 400, R"({"message":"invalid panel ID"})"},
      {"9", "{}", 404, R"({"message":"panel not found in dashboard"})"},
      {"1", R"({"intervalMs":-1})", 400, R"({"message":"bad Request"})"},
      {"1", R"({"maxDataPoints":-1})", 400, R"({"message":"bad Request"})"},
      {"1", R"({"maxDataPoints":"1"})", 400, R"({"message":"bad request data"})"},
      {"3", "{}", 200, R"({"results":{}})"},
      {"7", "{}", 200, R"({"results":{"B":{"frames":[{"data":{"values":[[3]]}}]}}})"},
      {"4", "{}", 500, R"({"message":"error running public dashboard panel queries"})"},
      {"5", "{}", 400, R"({"results":{"A":{"frames":[{"data":{"values":[[7]]}}]},"B":{"error":"no such table"}}})"},
  };
  for (const auto& [panel, body, status, members] : cases) {
    EXPECT_THAT(Query(token, panel, std::string(body)), Answered(status, members)) << panel << body;
  }
}

TEST_P(PublicDashboardAPITest, AdminsSayWhichDashboardsArePublic) {
  // Has to start before the first save, as the lines it gathers are compared near the end.
  const lumeris::testkit::LogCapture log;
  // A dashboard never configured is no error: the answer is a configuration with empty uid and
  // token and the zero time.
  EXPECT_THAT(admin.Get(text::Format(ConfigPath, "shared")),
              Answered(200, R"({"uid":"","dashboardUid":"shared","isEnabled":false,"accessToken":"",
                               "timeSettings":null,"createdAt":"0001-01-01T00:00:00Z"})"));
  // The client's token and creator are ignored in favour of a generated token and the signed-in
  // user, while the time settings are kept. A first save counts as no update, so updatedBy is 0.
  const Answer made = Configure(admin, "shared", R"({"isEnabled":false,"accessToken":"mine","createdBy":99,
                                                     "timeSettings":{"from":"now-1h"}})");
  EXPECT_THAT(made, Answered(200, text::Format(R"({"dashboardUid":"shared","isEnabled":false,"createdBy":%d,
      "updatedBy":0,"updatedAt":"0001-01-01T00:00:00Z","timeSettings":{"from":"now-1h"}})",
                                               console.Admin().ID)));
  const std::string token(*made.Json()["accessToken"].AsString());
  const std::string uid(*made.Json()["uid"].AsString());
  EXPECT_NE(token, "mine");

  // Without this step createdAt and updatedAt would be equal, and the checks below couldn't tell
  // them apart.
  console.Clock.Advance(1h);
  const std::string change = text::Format(R"({"uid":"%s","isEnabled":true})", uid);
  const Answer changed = Configure(admin, "shared", change);
  // The save replaces the settings and doesn't merge them: the time range left out of the body is
  // now empty. The uid, the token and the time of creation stay.
  EXPECT_THAT(changed, Answered(200, text::Format(R"({"uid":"%s","accessToken":"%s","isEnabled":true,"updatedBy":%d,
                                                     "timeSettings":{}})",
                                                  uid, token, console.Admin().ID)));
  EXPECT_EQ(changed.Json()["createdAt"], made.Json()["createdAt"]);
  EXPECT_EQ(MUST(Time::Parse(layouts::RFC3339, *changed.Json()["updatedAt"].AsString())), console.Clock.Now());
  EXPECT_EQ(admin.Get(text::Format(ConfigPath, "shared")).Json(), changed.Json());

  // One dashboard's configuration can't be changed through another.
  Save("variable", R"("templating":{"list":[]})");
  // The uid sent belongs to the configuration of "shared". The save passes, but makes a separate
  // configuration for "variable".
  EXPECT_THAT(Configure(admin, "variable", text::Format(R"({"uid":"%s","isEnabled":false})", uid)), Answered(200));
  const std::string own(*admin.Get(text::Format(ConfigPath, "variable")).Json()["uid"].AsString());
  EXPECT_NE(own, uid);
  EXPECT_EQ(admin.Get(text::Format(ConfigPath, "shared")).Json(), changed.Json());

  EXPECT_THAT(Configure(admin, "variable"), Answered(200, text::Format(R"({"uid":"%s","isEnabled":true})", own)));
  EXPECT_THAT(Configure(admin, "variable", R"({"isEnabled":false})"), Answered(200));

  Save("variable", R"("version":1,"templating":{"list":[{"name":"host"}]})");
  // With a template variable in the dashboard, switching on without a uid gives 422, while naming
  // the existing configuration goes through, and so does switching off. A dashboard that has no
  // configuration yet, like "never" below, gets 422 even for a save that leaves it off.
  EXPECT_THAT(Configure(admin, "variable"), Answered(422, R"({"message":"public dashboard has template variables"})"));
  EXPECT_THAT(Configure(admin, "variable", text::Format(R"({"uid":"%s","isEnabled":true})", own)), Answered(200));
  EXPECT_THAT(Configure(admin, "variable", R"({"isEnabled":false})"),
              Answered(200, text::Format(R"({"uid":"%s","isEnabled":false})", own)));
  EXPECT_THAT(Configure(admin, "variable", text::Format(R"({"uid":"%s","isEnabled":false})", own)), Answered(200));
  Save("never", R"("templating":{"list":[{"name":"host"}]})");
  EXPECT_THAT(Configure(admin, "never", R"({"isEnabled":false})"), Answered(422));

  // Cuts each message out of its log line, from its first words up to the last quotation mark.
  std::vector<std::string> switched;
  for (const std::string& line : log.Lines()) {
    if (const size_t at = line.find("Public dashboard "); at != std::string::npos) {
      switched.push_back(line.substr(at, line.rfind('"') - at));
    }
  }
  // Only real switches are logged. The first saves with isEnabled false, the refused one with 422
  // and the second switching off in a row leave no line, so these five remain, in order.
  EXPECT_THAT(switched, ElementsAre("Public dashboard enabled: dashboardUid: shared, user:admin",
                                    "Public dashboard enabled: dashboardUid: variable, user:admin",
                                    "Public dashboard disabled: dashboardUid: variable, user:admin",
                                    "Public dashboard enabled: dashboardUid: variable, user:admin",
                                    "Public dashboard disabled: dashboardUid: variable, user:admin"));

  EXPECT_THAT(Configure(admin, "a.b"),
              Answered(400, R"({"message":"Unique identifier needed to be able to get a dashboard"})"));
  // A well-formed uid without a dashboard passes the check that stops "a.b" and gets 404 from the
  // service.
  EXPECT_THAT(Configure(admin, "missing"), Answered(404, R"({"message":"public dashboard not found"})"));
  EXPECT_THAT(Configure(admin, "shared", "[]"), Answered(400, R"({"message":"bad request data"})"));
  Caller editor = console.As(console.NewUser("edna", "Editor"));
  EXPECT_THAT(Configure(editor, "shared", change), Answered(403));
  EXPECT_THAT(editor.Get(text::Format(ConfigPath, "shared")), Answered(200));
  // He is an admin, but of another organisation, so he passes the guard and then finds no
  // dashboard "shared" in his own.
  Caller outsider = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  EXPECT_THAT(Configure(outsider, "shared", change), Answered(404));
  EXPECT_EQ(admin.Get(text::Format(ConfigPath, "shared")).Json(), changed.Json());
}

TEST_P(PublicDashboardAPITest, ThePageShowsTheDataSourcesOnlyOfTheDashboardsOrganisation) {
  // With direct access a browser needs the address and the credentials of the source. The page for
  // viewers must hold neither and must present the source as "proxy".
  ASSERT_THAT(admin.Post("/api/datasources", R"({"name":"direct","type":"testdata","access":"direct","basicAuth":true,
                  "url":"http://inside","basicAuthUser":"u","secureJsonData":{"basicAuthPassword":"p"}})"),
              Answered(200));
  const std::string token = Share("shared");
  // Only a valid token together with its own organisation fills in the data sources. In the other
  // cases the organisation stays 0 and the source is absent, which reads as null.
  const std::tuple<std::string, int, const char*> cases[] = {
      {token + "?orgId=1", 1, "proxy"}, {token, 0, nullptr},
      {token + "?orgId=x", 0, nullptr}, {token + "?orgId=-1", 0, nullptr},
      {token + "?orgId=2", 0, nullptr}, {"x?orgId=1", 0, nullptr},
  };
  for (const auto& [target, orgID, access] : cases) {
    SCOPED_TRACE(target);
    const Answer page = stranger.Get("/public-dashboards/" + target);
    EXPECT_THAT(page.Body, testing::Not(testing::AnyOf(HasSubstr("http://inside"), HasSubstr("Basic "))));
    const json::Value data = page.BootData();
    EXPECT_EQ(data["settings"]["isPublicDashboardView"], json::Value(true));
    EXPECT_EQ(data["user"]["orgId"], json::Value(orgID));
    EXPECT_EQ(data["settings"]["datasources"]["direct"]["access"], access ? json::Value(access) : json::Value());
  }
  // The requests with a wrong token or organisation are counted too, so the total equals the
  // number of cases.
  EXPECT_EQ(graph.Metrics->PublicDashboardRequestCount.Value(), std::size(cases));
}

// An anonymous visitor is a Viewer in the organisation he starts in. The page moves him to the
// dashboard's organisation, and unless the role were cleared on the way he would be a Viewer there
// as well.
TEST(PublicDashboards, AnonymousVisitorsAreOnlyGuestsInAnotherOrganisation) {
  lumeris::testkit::Console console("[feature_toggles]\nenable = publicDashboards\n[auth.anonymous]\nenabled = true");
  wiring::Graph& graph = console.Services();
  const int64_t orgID = console.NewOrg("Other");
  const auto author = console.Identity(console.Admin(), orgID);
  dashboards::SaveDashboardDTO dto{.OrgId = orgID, .User = &author, .Dashboard = models::NewDashboard("Sales")};
  const models::Dashboard dashboard = MUST(graph.Dashboards->SaveDashboard({}, dto, true));
  // The dashboard was made without a uid, so the one it got on saving is used here.
  const PublicDashboard shared =
      MUST(graph.PublicDashboards->SavePublicDashboardConfig({}, author, dashboard.Uid, {.IsEnabled = true}));

  Caller visitor = console.Stranger();
  const auto userOf = [&](const std::string& target) { return visitor.Get(target).BootData()["user"]; };
  EXPECT_EQ(userOf("/")["orgRole"], json::Value("Viewer"));
  const json::Value guest = userOf(text::Format("/public-dashboards/%s?orgId=%d", shared.AccessToken, orgID));
  EXPECT_EQ(guest["orgId"], json::Value(orgID));
  EXPECT_EQ(guest["orgRole"], json::Value(""));
}

TEST(PublicDashboards, ThereAreNoneWithoutTheToggle) {
  lumeris::testkit::Console console;
  // The requests come from an admin, so a 404 can't be put down to missing rights.
  Caller admin = console.As(console.Admin());
  EXPECT_THAT(admin.Get("/api/public/dashboards/x").Body, testing::Not(HasSubstr("public")));
  EXPECT_THAT(admin.Get(text::Format(ConfigPath, "x")), Answered(404));
  EXPECT_EQ(admin.Get("/public-dashboards/x").Status, 404);
}

}  // namespace
}  // namespace lumeris::publicdashboards::api
