#include "pkg/api/live/live.h"

#include "base/http/testkit/raw_client.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "base/websocket/frame.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/server/wiring/live.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/testkit/permissions.h"
#include "pkg/services/live/hub/testkit/live_server.h"
#include "pkg/services/live/managedstream/managedstream.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/org/org.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/team/team.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/allowance.h"
#include "plugin-sdk/data/field.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::api {
namespace {

using hub::testkit::LiveClient;
using testing::HasSubstr;
using testkit::Answered;
using testkit::Caller;

constexpr std::string_view Forbidden = R"({"id":1,"error":{"code":403,"message":"Forbidden"}})";
constexpr std::string_view Sum =
    R"({"id":1,"do":"call","method":"zephrin.query","data":{"from":"now-1h","to":"now","queries":[)"
    R"({"refId":"A","datasource":{"uid":"__expr__"},"type":"math","expression":"1 + 1"}]}})";

std::string CookiesOf(const Caller& caller) {
  std::string cookies;
  for (const auto& [name, value] : caller.Cookies) {
    cookies += text::Concat(cookies.empty() ? "" : "; ", name, "=", value);
  }
  return cookies;
}

class LiveAPITest : public testkit::BothAccessesTest {
 protected:
  explicit LiveAPITest(std::string_view settings = "")
      : BothAccessesTest(text::Concat("[feature_toggles]\nenable = dashboardComments\n"
                                      "[auth.anonymous]\nenabled = true\norg_name = Main Org.\norg_role = Viewer\n",
                                      settings)) {}

  LiveClient Connect(const Caller& caller, const http::Header& more = {}) {
    http::Header header = more;
    header.Set("Cookie", CookiesOf(caller));
    return LiveClient(url, header);
  }

  models::Dashboard Save(const std::string& title) {
    const user::SignedInUser user = console.Identity(console.Admin());
    dashboards::SaveDashboardDTO dto{
        .OrgId = 1,
        .User = &user,
        .Dashboard = models::NewDashboardFromJson(MUST(simplejson::NewJson(text::Format(R"({"title":"%s"})", title))))};
    return MUST(graph.Dashboards->SaveDashboard(ctx, dto, true));
  }

  /// From then on no cache knows a user as he was before.
  void OutliveCaches() { console.Clock.Advance(6s); }

  static std::string Subscribe(std::string_view channel) {
    return text::Format(R"({"id":1,"do":"subscribe","channel":"%s"})", channel);
  }

  const std::string url = text::Concat("ws://", console.Address(), "/api/live/ws");
  Caller admin = console.As(console.Admin());
  Caller editor = console.As(console.NewUser("edna", "Editor"));
  Caller viewer = console.As(console.NewUser("vera"));
};
INSTANTIATE_TEST_SUITE_P(, LiveAPITest, testing::Combine(testing::Values("sqlite3"), testing::Bool()),
                         testkit::BothAccessesTest::NameOf);

TEST_P(LiveAPITest, AnIndependentClientHearsWhatIsPublished) {
  const auto start = [&](const std::string& request) {
    return testkit::Process(
        {.Arguments = {"/usr/bin/python3", "pkg/services/live/testdata/client.py", url, CookiesOf(viewer), request}});
  };
  testkit::Process first = start(R"({"do":"subscribe","channel":"1/zephrin/broadcast/news"})");
  first.AwaitOutput("{\"id\":1}\n");
  EXPECT_THAT(editor.Post("/api/live/publish", R"({"channel":"zephrin/broadcast/news","data":{"a":[1]}})"),
              Answered(200, "{}"));
  first.AwaitOutput(R"({"event":"message","channel":"1/zephrin/broadcast/news","data":{"a":[1]}})");
  testkit::Process second = start(R"({"do":"subscribe","channel":"1/zephrin/broadcast/news"})");
  second.AwaitOutput(R"({"id":1,"data":{"a":[1]}})");
  first.AwaitOutput(R"({"event":"join","channel":"1/zephrin/broadcast/news","client":)");
  start(R"({"do":"publish","channel":"1/zephrin/broadcast/news","data":"bye"})").AwaitOutput("{\"id\":1}");
  second.AwaitOutput(R"({"event":"message","channel":"1/zephrin/broadcast/news","data":"bye"})");
}

TEST_P(LiveAPITest, RefusesInTheWordsOfItsProtocol) {
  Caller stranger = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  LiveClient outsider = Connect(stranger);
  EXPECT_EQ(outsider.Ask(Subscribe("1/zephrin/broadcast/news")),
            R"({"id":1,"error":{"code":103,"message":"permission denied"}})");
  EXPECT_EQ(outsider.Ask(Subscribe("2/zephrin/broadcast/news")), R"({"id":1})");

  LiveClient client = Connect(viewer);
  const auto refused = [](int code, std::string_view message) {
    return text::Format(R"({"id":1,"error":{"code":%d,"message":"%s"%s}})", code, message,
                        code == 100 ? R"(,"temporary":true)" : "");
  };
  const std::tuple<std::string, int, std::string_view> cases[] = {
      {Subscribe("1/zephrin/broadcast"), 400, "invalid channel ID"},
      {Subscribe("1/" + std::string(161, 'a')), 400, "invalid channel ID"},
      {Subscribe("1/"), 400, "invalid channel ID"},
      {Subscribe("news"), 100, "internal server error"},
      {Subscribe("x/zephrin/broadcast/a"), 100, "internal server error"},
      {Subscribe("1/zephrin/unknown/a"), 100, "internal server error"},
      {Subscribe("1/unknown/a/b"), 100, "internal server error"},
      {Subscribe("1/plugin/gone/b"), 100, "internal server error"},
      {Subscribe("1/zephrin/dashboard/uid/gone"), 404, "Not Found"},
      {Subscribe("1/zephrin/dashboard/other"), 404, "Not Found"},
      {Subscribe("1/zephrin/dashboard/gitops"), 403, "Forbidden"},
      {Subscribe("1/zephrin/comment/dashboard"), 404, "Not Found"},
      {Subscribe("1/zephrin/comment/org/1"), 403, "Forbidden"},
      {R"({"id":1,"do":"publish","channel":"1/zephrin/comment/dashboard/a"})", 403, "Forbidden"},
      {R"({"id":1,"do":"publish","channel":"1/stream/a/b","data":1})", 403, "Forbidden"},
      {R"({"id":1,"do":"publish","channel":"2/zephrin/broadcast/news"})", 103, "permission denied"},
      {R"({"id":1,"do":"call","method":"dance"})", 104, "method not found"},
      {R"({"id":1,"do":"call","method":"zephrin.query","data":"x"})", 107, "bad request"},
      {R"({"id":1,"do":"call","method":"zephrin.query","data":{"queries":[]}})", 400, "Bad Request"},
  };
  for (const auto& [request, code, message] : cases) {
    EXPECT_EQ(client.Ask(request), refused(code, message)) << request;
  }

  const std::tuple<std::string_view, int, std::string_view> posts[] = {
      {"junk", 400, "bad request data"},
      {R"({"channel":"zephrin/broadcast","data":1})", 400, "invalid channel ID"},
      {R"({"channel":"stream/a/b","data":1})", 403, "Forbidden"},
      {R"({"channel":"zephrin/dashboard/uid/gone","data":{"uid":"gone","action":"editing-started"}})", 404,
       "Not Found"},
      {R"({"channel":"unknown/a/b","data":1})", 500, "Internal Server Error"},
  };
  for (const auto& [body, status, message] : posts) {
    EXPECT_THAT(editor.Post("/api/live/publish", std::string(body)), testkit::Says(status, message)) << body;
  }
  EXPECT_THAT(viewer.Get("/api/live/info/a"), testkit::Says(404, "Info is not supported for this channel"));
}

TEST_P(LiveAPITest, TellsOfDashboards) {
  const models::Dashboard open = Save("Open");
  const models::Dashboard closed = Save("Closed");
  dashboards::testkit::SetPermissions(graph, closed,
                                      {{.Role = roletype::RoleEditor, .Permission = models::PermissionType::Edit}});
  const std::string channel = text::Concat("1/zephrin/dashboard/uid/", open.Uid);
  LiveClient looking = Connect(viewer);
  EXPECT_EQ(looking.Ask(Subscribe("1/zephrin/dashboard/uid/" + closed.Uid)),
            R"({"id":1,"error":{"code":403,"message":"Forbidden"}})");
  EXPECT_EQ(looking.Ask(Subscribe(channel)), R"({"id":1})");
  EXPECT_THAT(admin.Get("/api/live/info/zephrin/dashboards/gitops"), Answered(200, R"({"active":false})"));
  LiveClient observing = Connect(admin);
  EXPECT_EQ(observing.Ask(Subscribe("1/zephrin/dashboard/gitops")), R"({"id":1})");
  EXPECT_THAT(admin.Get("/api/live/info/zephrin/dashboards/gitops"), Answered(200, R"({"active":true})"));

  // A client says that it edits, but not who it is.
  const auto editing = [&](std::string_view uid, std::string_view action) {
    return text::Format(
        R"({"id":2,"do":"publish","channel":"%s","data":{"uid":"%s","action":"%s","user":{"login":"boss"}}})", channel,
        uid, action);
  };
  LiveClient changing = Connect(editor);
  EXPECT_EQ(changing.Ask(editing(open.Uid, "editing-started")), R"({"id":2})");
  EXPECT_THAT(looking.Read(),
              testing::MatchesRegex(text::Format(
                  R"re(\{"event":"message","channel":"%s","data":\{"uid":"%s","action":"editing-started",)re"
                  R"re("user":\{"id":[0-9]+,("name":"edna",)?"login":"edna","avatarUrl":""\}\}\})re",
                  channel, open.Uid)));
  EXPECT_THAT(changing.Ask(editing("b", "editing-started")), HasSubstr("internal server error"));
  EXPECT_THAT(changing.Ask(editing(open.Uid, "saved")), HasSubstr("internal server error"));
  EXPECT_THAT(looking.Ask(editing(open.Uid, "editing-started")), HasSubstr("Not Found"));

  EXPECT_THAT(editor.Post("/api/dashboards/db",
                          text::Format(R"({"dashboard":{"uid":"%s","title":"New"},"message":"why","overwrite":true})",
                                       open.Uid)),
              Answered(200));
  for (LiveClient* client : {&looking, &observing}) {
    const json::Value event = MUST(json::Parse(client->Read())).Get("data");
    EXPECT_EQ(event.Get("action").String(), "saved");
    EXPECT_EQ(event.Get("message").String(), "why");
    EXPECT_EQ(event.Get("user").Get("login").String(), "edna");
    EXPECT_EQ(event.Get("dashboard").Get("Data").Get("title").String(), "New");
  }
  EXPECT_THAT(admin.Delete("/api/dashboards/uid/" + open.Uid), Answered(200));
  EXPECT_THAT(looking.Read(), HasSubstr(R"("action":"deleted")"));
}

TEST_P(LiveAPITest, AConnectionKnowsDashboardsThatAreNewerThanIt) {
  LiveClient client = Connect(editor);
  EXPECT_THAT(editor.Post("/api/dashboards/db", R"({"dashboard":{"uid":"new","title":"New"}})"), Answered(200));
  EXPECT_EQ(client.Ask(Subscribe("1/zephrin/dashboard/uid/new")), R"({"id":1})");
}

TEST_P(LiveAPITest, WhoIsDisabledOrGoneCanDoNothingOverAConnectionThatHeHasOpen) {
  const std::pair<const char*, std::function<Result<>(int64_t)>> cases[] = {
      {"disabled", [&](int64_t id) { return graph.Users->Disable(ctx, {.UserId = id, .IsDisabled = true}); }},
      {"deleted", [&](int64_t id) { return graph.Users->Delete(ctx, {.UserId = id}); }},
      {"left", [&](int64_t id) { return graph.Orgs->RemoveOrgUser(ctx, {.UserId = id, .OrgId = 1}); }},
  };
  for (const auto& [name, leave] : cases) {
    SCOPED_TRACE(name);
    const testkit::Account user = console.NewUser(name);
    LiveClient client = Connect(console.As(user));
    EXPECT_THAT(client.Ask(Sum), HasSubstr("[2]"));
    MUST(leave(user.ID));
    OutliveCaches();
    for (const std::string_view request :
         {Sum, std::string_view(R"({"id":1,"do":"subscribe","channel":"1/zephrin/broadcast/news"})"),
          std::string_view(R"({"id":1,"do":"publish","channel":"1/zephrin/broadcast/news","data":1})")}) {
      EXPECT_EQ(client.Ask(request), Forbidden) << request;
    }
    if (name == std::string_view("disabled")) {
      MUST(graph.Users->Disable(ctx, {.UserId = user.ID, .IsDisabled = false}));
      EXPECT_THAT(client.Ask(Sum), HasSubstr("[2]"));  // Although the caches still say disabled.
    }
  }
}

TEST_P(LiveAPITest, AConnectionHasTheRoleThatItsUserHasNow) {
  const auto make = [&](const testkit::Account& user, const roletype::RoleType& role) {
    MUST(graph.Orgs->UpdateOrgUser(ctx, {.Role = role, .OrgId = 1, .UserId = user.ID}));
    OutliveCaches();
  };
  const std::string observe = Subscribe("1/zephrin/dashboard/gitops");
  const testkit::Account ada = console.NewUser("ada", "Admin");
  LiveClient client = Connect(console.As(ada));
  make(ada, roletype::RoleEditor);
  EXPECT_EQ(client.Ask(observe), Forbidden);
  make(ada, roletype::RoleAdmin);
  EXPECT_EQ(client.Ask(observe), R"({"id":1})");
}

TEST_P(LiveAPITest, AnExternalIdentityBringsNoRightsToConnectionsOfBefore) {
  const int64_t crew = MUST(graph.Teams->CreateTeam(ctx, "crew", "", 1)).Id;
  const auto link = [&](const testkit::Account& user) {
    MUST(graph.AuthInfo->SetAuthInfo(ctx, {.AuthModule = "ldap", .AuthId = user.Login, .UserId = user.ID}));
  };
  const auto change = [&](const testkit::Account& user, const roletype::RoleType& role) {
    MUST(graph.Orgs->UpdateOrgUser(ctx, {.Role = role, .OrgId = 1, .UserId = user.ID}));
    OutliveCaches();
  };
  const auto join = [&](const testkit::Account& user) {
    MUST(graph.Teams->AddTeamMember(user.ID, 1, crew, /*isExternal=*/true, models::PermissionType::None));
    OutliveCaches();
  };
  const std::string observe = Subscribe("1/zephrin/dashboard/gitops");

  // Mallory has given his account the names of Jane, whose external identity takes it over.
  const testkit::Account account = console.NewUser("jane");
  LiveClient his = Connect(console.As(account));
  link(account);
  join(account);
  if (hasAccessControl) {
    const models::Dashboard plans = Save("Plans");
    dashboards::testkit::SetPermissions(graph, plans, {{.TeamID = crew, .Permission = models::PermissionType::View}});
    const std::string look = Subscribe("1/zephrin/dashboard/uid/" + plans.Uid);
    EXPECT_EQ(Connect(console.As(account)).Ask(look), R"({"id":1})");
    EXPECT_EQ(his.Ask(look), Forbidden);
    EXPECT_EQ(Connect(console.As(account)).Ask(look), R"({"id":1})");
  }
  change(account, roletype::RoleAdmin);
  EXPECT_EQ(his.Ask(observe), Forbidden);
  EXPECT_EQ(Connect(console.As(account)).Ask(observe), R"({"id":1})");

  // Who loses some rights and gains others at once has really lost them.
  const testkit::Account ada = console.NewUser("ada", "Admin");
  link(ada);
  LiveClient hers = Connect(console.As(ada));
  join(ada);
  change(ada, roletype::RoleEditor);
  EXPECT_EQ(hers.Ask(observe), Forbidden);

  // Tokens that sign nobody up take an account over without a link, but only by an address.
  graph.Cfg->JWTAuthEnabled = true;
  const testkit::Account joan = console.NewUser("joan");
  LiveClient former = Connect(console.As(joan));
  change(joan, roletype::RoleAdmin);
  graph.Cfg->JWTAuthEmailClaim = "email";
  EXPECT_EQ(former.Ask(observe), Forbidden);
  EXPECT_EQ(Connect(console.As(joan)).Ask(observe), R"({"id":1})");
  graph.Cfg->JWTAuthEmailClaim = "";
  EXPECT_EQ(former.Ask(observe), R"({"id":1})");
}

TEST_P(LiveAPITest, KeysAndAnonymousPeopleKeepTheirConnections) {
  const auto bearer = [&](std::string_view path, std::string_view name) {
    const json::Value made = admin.Post(path, text::Format(R"({"name":"%s","role":"Viewer"})", name)).Json();
    return text::Concat("Bearer ", made["key"].String());
  };
  const json::Value robot = admin.Post("/api/serviceaccounts", R"({"name":"robot","role":"Viewer"})").Json();
  const std::string tokens = text::Format("/api/serviceaccounts/%d/tokens", *robot["id"].AsInt64());
  const Caller stranger = console.Stranger();
  EXPECT_THAT(Connect(stranger).Ask(Sum), HasSubstr("[2]"));
  EXPECT_THAT(Connect(stranger, {{"Authorization", bearer("/api/auth/keys", "plain")}}).Ask(Sum), HasSubstr("[2]"));
  EXPECT_THAT(Connect(stranger, {{"Authorization", bearer(tokens, "of the robot")}}).Ask(Sum), HasSubstr("[2]"));
  // Vera is in no organisation 99.
  EXPECT_EQ(Connect(viewer, {{"X-Zephrin-Org-Id", "99"}}).Ask(Subscribe("-1/zephrin/broadcast/news")), R"({"id":1})");
}

TEST_P(LiveAPITest, WhileTheDatabaseFailsClientsAreToldToTryAgain) {
  const auto exec = [&](const char* statement) {
    MUST(graph.SQLStore->FromSession(ctx, [&](db::DBSession& session) { return session.Exec(statement); }));
  };
  LiveClient client = Connect(viewer);
  EXPECT_THAT(client.Ask(Sum), HasSubstr("[2]"));
  exec("ALTER TABLE team_member RENAME TO away");
  OutliveCaches();
  EXPECT_EQ(client.Ask(Sum), R"({"id":1,"error":{"code":100,"message":"internal server error","temporary":true}})");
  exec("ALTER TABLE away RENAME TO team_member");
  EXPECT_THAT(client.Ask(Sum), HasSubstr("[2]"));
}

TEST(LiveAPIOnItsDatabase, WhoAsksForMuchAtOnceIsReadOnce) {
  testkit::Console console(
      testkit::Console::Options{.Driver = "postgres", .Settings = "[database]\nlog_queries = true"});
  wiring::Graph& graph = console.Services();
  LiveClient client("ws://" + console.Address() + "/api/live/ws", {{"Cookie", CookiesOf(console.As(console.Admin()))}});
  console.Clock.Advance(6s);
  const testkit::LogCapture log;
  const auto lock = [](const Context& inside) {
    return db::CarriedTransaction(inside)->Exec("LOCK TABLE org_user").Status();
  };
  const auto ask = [&]() -> Result<> {
    constexpr int Requests = 12;
    for (int i = 0; i < Requests; ++i) {
      client.Send(Sum);
    }
    for (int i = 0; i < Requests; ++i) {
      EXPECT_THAT(client.Read(), HasSubstr("[2]"));
    }
    return {};
  };
  EXPECT_OK(sqlstore::testkit::Race(*graph.SQLStore, lock, ask));
  EXPECT_EQ(log.CountLinesWith("AS org_count"), 1);
}

TEST_P(LiveAPITest, TellsOfComments) {
  const std::string uid = Save("Open").Uid;
  LiveClient reading = Connect(viewer);
  EXPECT_EQ(reading.Ask(Subscribe("1/zephrin/comment/dashboard/" + uid)), R"({"id":1})");
  EXPECT_THAT(editor.Post("/api/comments/create",
                          text::Format(R"({"objectType":"dashboard","objectId":"%s","content":"hi"})", uid)),
              Answered(200));
  EXPECT_THAT(reading.Read(), HasSubstr(R"("content":"hi")"));
}

TEST_P(LiveAPITest, FramesOfAStreamComeSchemaFirst) {
  const auto push = [&](std::vector<data::FieldPtr> fields) {
    const auto stream = graph.Live->ManagedStreams->GetOrCreateStream(1, "stream", "s");
    MUST(stream->Push(ctx, "cpu", *data::NewFrame("cpu", std::move(fields))));
  };
  const auto load = [](double value) { return data::NewField<double>("load", {}, {value}); };
  LiveClient early = Connect(viewer);
  EXPECT_EQ(early.Ask(Subscribe("1/stream/s/cpu")), R"({"id":1})");
  push({load(1)});
  EXPECT_THAT(early.Read(), testing::EndsWith(R"("data":{"values":[[1]]}}})"));
  push({load(2)});
  EXPECT_EQ(early.Read(), R"({"event":"message","channel":"1/stream/s/cpu","data":{"data":{"values":[[2]]}}})");
  push({load(3), load(4)});
  EXPECT_THAT(early.Read(), HasSubstr(R"("schema")"));
  EXPECT_THAT(Connect(viewer).Ask(Subscribe("1/stream/s/cpu")),
              testing::AllOf(HasSubstr(R"("schema")"), HasSubstr(R"({"values":[[3],[4]]})")));

  const json::Value listed = viewer.Get("/api/live/list").Json().Get("channels");
  std::vector<std::string> names;
  for (const json::Value& channel : listed.Items()) {
    names.push_back(
        text::Format("%s %s", channel.Get("channel").String(), MUST(json::Marshal(channel.Get("minute_rate")))));
  }
  EXPECT_THAT(names,
              testing::ElementsAre("plugin/testdata/random-20Hz-stream 1200", "plugin/testdata/random-2s-stream 30",
                                   "plugin/testdata/random-flakey-stream 150",
                                   "plugin/testdata/random-labeled-stream 250", "stream/s/cpu 3"));
}

TEST_P(LiveAPITest, QueriesAndStreamsComeFromTheSameDataSources) {
  EXPECT_THAT(admin.Post("/api/datasources", R"({"name":"t","uid":"t","type":"testdata","access":"proxy"})"),
              Answered(200));
  LiveClient client = Connect(viewer);
  const std::string query =
      R"({"id":2,"do":"call","method":"zephrin.query","data":{"from":"now-1h","to":"now","queries":[)"
      R"({"refId":"A","datasource":{"uid":"t"},"scenarioId":"csv_metric_values","stringInput":"1,2"}]}})";
  EXPECT_THAT(client.Ask(query), testing::AllOf(HasSubstr(R"({"id":2,"data":{"results":{"A":{)"), HasSubstr("[1,2]")));
  EXPECT_THAT(client.Ask(Subscribe("1/ds/t/random-2s-stream")), HasSubstr(R"({"id":1,"data":{"schema":)"));
}

TEST_P(LiveAPITest, ALargeAnswerOfTestDataTakesAPlaceUntilTheClientHasIt) {
  EXPECT_THAT(admin.Post("/api/datasources", R"({"name":"t","uid":"t","type":"testdata","access":"proxy"})"),
              Answered(200));
  auto client = std::make_unique<http::testkit::RawClient>(console.Address());
  client->Send(text::Concat("GET /api/live/ws HTTP/1.1\r\nHost: ", console.Address(), "\r\nCookie: ", CookiesOf(viewer),
                            "\r\nConnection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\n"
                            "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n"));
  std::string query;
  websocket::AppendFrame(
      query, websocket::Side::Client, websocket::Opcode::Text,
      text::Concat(R"({"id":1,"do":"call","method":"zephrin.query","data":{"from":"now-1h","to":"now","queries":[)",
                   R"({"refId":"A","datasource":{"uid":"t"},"seriesCount":100,"alias":")", std::string(200'000, 'x'),
                   R"("}]}})"));
  client->Send(query);
  client->ReadThrough(R"({"id":1,"data")");

  std::array<tsdb::Allowance, 4> others;
  const int64_t much = 2 << 20;
  for (int i = 0; i < 3; ++i) {
    EXPECT_OK(others[i].Take(ctx, much));
  }
  EXPECT_FAILS(others[3].Take(ctx.WithTimeout(20ms), much), ErrDeadlineExceeded);
  client.reset();
  EXPECT_OK(others[3].Take(ctx.WithTimeout(1min), much));
}

}  // namespace
}  // namespace lumeris::api
