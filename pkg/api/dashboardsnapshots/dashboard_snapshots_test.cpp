/*
 * Drives the snapshot endpoints over HTTP on test consoles, and checks statuses, bodies, listings
 * and log lines. The fixture holds callers of different roles and organisations; its helpers
 * publish a snapshot, take its key from the answer or list names, and the tests combine them into
 * runs of publishing, reading and deleting. The tests of external snapshots set another server
 * beside the console: a second console, one whose answers are set before a request, or one that
 * stays silent. Steps within a test build on each other, as records, the moved clock and noted
 * requests carry over.
 */
#include "base/http/testkit/raw_server.h"
#include "base/http/testkit/test_server.h"
#include "base/text/strings.h"
#include "base/url/url.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/server/testkit/secrecy.h"
#include "pkg/services/cleanup/cleanup.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboardsnapshots/service.h"
#include "pkg/services/rendering/rendering.h"
#include "pkg/web/binding.h"

namespace lumeris::api {
namespace {

using testing::IsEmpty;
using testing::UnorderedElementsAre;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;

// The answer to a delete key that is used for reading, and to one whose snapshot is already
// deleted.
constexpr std::string_view Unknown =
    R"({"statusCode":404,"messageId":"dashboardsnapshots.not-found","message":"Snapshot not found"})";

// A member that is missing or no string becomes "?", which matches no expected key or path, so the
// comparison that follows fails and the test runs on.
std::string Member(const Answer& answer, std::string_view name) {
  return std::string(answer.Json()[name].AsString().value_or("?"));
}

/// The path of an address on any server.
std::string PathOf(const std::string& address) {
  // Drops scheme and host, so that expectations don't depend on the port at which a console
  // happens to listen.
  return MUST(url::Parse(address)).Path;
}

// Each test gets its own callers. The outsider is an administrator, but of another organisation,
// which shows where the role alone must not be enough; the stranger has not signed in at all.
class DashboardSnapshotAPITest : public testkit::BothAccessesTest {
 protected:
  // `rest` is pasted behind the dashboard and so has to begin with a comma: `,"expires":60` gives
  // `{"dashboard":{"title":"CPU"},"expires":60}`.
  static Answer Publish(Caller& caller, std::string_view rest = "", std::string_view dashboard = R"({"title":"CPU"})") {
    return caller.Post("/api/snapshots/", text::Format(R"({"dashboard":%s%s})", dashboard, rest));
  }

  // For snapshots that have to succeed. A failure is reported but doesn't end the test; the key is
  // then "?".
  static std::string NewKey(Caller& caller, std::string_view rest = "",
                            std::string_view dashboard = R"({"title":"CPU"})") {
    const Answer made = Publish(caller, rest, dashboard);
    EXPECT_THAT(made, Answered(200));
    return Member(made, "key");
  }

  // Checks on the way that no entry of a listing gives away a delete key. `query` brings its own
  // question mark.
  static std::vector<std::string> Names(Caller& caller, std::string_view query = "") {
    const Answer answer = caller.Get(text::Concat("/api/dashboard/snapshots/", query));
    EXPECT_THAT(answer, Answered(200));
    std::vector<std::string> names;
    const json::Value list = answer.Json();
    for (const json::Value& entry : list.Items()) {
      EXPECT_EQ(entry.Find("deleteKey"), nullptr);
      names.emplace_back(*entry["name"].AsString());
    }
    return names;
  }

  const testkit::Account editorAccount = console.NewUser("edna", "Editor");
  Caller editor = console.As(editorAccount);
  Caller viewer = console.As(console.NewUser("vera"));
  Caller admin = console.As(console.Admin());
  Caller outsider = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  Caller stranger = console.Stranger();
};
// Runs the tests in both modes; hasAccessControl tells a test which one it is in, where the
// outcome differs.
WITH_AND_WITHOUT_ACCESS_CONTROL(DashboardSnapshotAPITest);

TEST_P(DashboardSnapshotAPITest, WhoHasTheKeyReadsWhatTheDatabaseDoesNotShow) {
  const testkit::LogCapture log;
  // "salaries 4711" is the mark that is looked for later. The capture above has to start before
  // this request, or lines written while publishing would escape it.
  const Answer made =
      Publish(viewer, R"(,"expires":60)",
              R"({"uid":"cpu","snapshot":{"by":"vera"},"panels":[{"snapshotData":["salaries 4711"]}]})");
  const std::string key = Member(made, "key");
  const std::string deleteKey = Member(made, "deleteKey");
  EXPECT_THAT(key, testing::MatchesRegex("[0-9A-Za-z]{32}"));
  EXPECT_THAT(deleteKey, testing::MatchesRegex("[0-9A-Za-z]{32}"));
  EXPECT_NE(key, deleteKey);
  EXPECT_EQ(PathOf(Member(made, "url")), "/dashboard/snapshot/" + key);
  EXPECT_EQ(PathOf(Member(made, "deleteUrl")), "/api/snapshots-delete/" + deleteKey);

  // The publisher sent only `by` under "snapshot"; originalUrl was added, made from the uid "cpu".
  const Answer read = stranger.Get("/api/snapshots/" + key);
  EXPECT_THAT(read, Answered(200, R"({"meta":{"isSnapshot":true,"type":"snapshot","canSave":false},"dashboard":{
                        "panels":[{"snapshotData":["salaries 4711"]}],
                        "snapshot":{"by":"vera","originalUrl":"/d/cpu"}}})"));
  // Caches may keep the answer for 3600 seconds, hence the hour that the message after a deletion
  // speaks of.
  EXPECT_EQ(read.Header.Get("Cache-Control"), "public, max-age=3600");
  // The two keys are not interchangeable: the one for deleting reads nothing.
  EXPECT_THAT(stranger.Get("/api/snapshots/" + deleteKey), Answered(404, Unknown));
  testkit::ExpectKeptSecret({"salaries 4711"}, console, log);

  // One second past the lifetime of 60. The test doesn't call the clean-up, so reading has to
  // check the expiry by itself.
  console.Clock.Advance(61s);
  EXPECT_THAT(stranger.Get("/api/snapshots/" + key), Answered(404, R"({"message":"Dashboard snapshot not found"})"));
}

TEST_P(DashboardSnapshotAPITest, BadRequestsStoreNothing) {
  // Body, status and message. A uid with a slash is refused because no address can be made for the
  // dashboard, which counts as a failure of the server, 500, and not as bad data.
  const std::tuple<std::string_view, int, std::string_view> cases[] = {
      {R"({"name":"a"})", 400, "bad request data"},
      {R"({"dashboard":null})", 400, "bad request data"},
      {R"({"dashboard":"a"})", 400, "bad request data"},
      {R"({"dashboard":{},"expires":"1h"})", 400, "bad request data"},
      {R"({"dashboard":{"uid":"a/b"}})", 500, "Invalid app URL"},
      {R"({"dashboard":{},"external":true})", 500, "Failed to create external snapshot"},
  };
  for (const auto& [body, status, message] : cases) {
    EXPECT_THAT(editor.Post("/api/snapshots/", std::string(body)),
                Answered(status, text::Format(R"({"message":"%s"})", message)))
        << body;
  }
  EXPECT_THAT(Publish(stranger), Answered(401));
  // The administrator's listing covers his whole organisation, so an empty one shows that not even
  // the failed external snapshot left a record.
  EXPECT_THAT(Names(admin), IsEmpty());
}

TEST_P(DashboardSnapshotAPITest, AnEmptyKeyOpensNothing) {
  // There has to be a snapshot, or an empty key that matched just anything would go unnoticed. The
  // doubled slashes below leave the key in the path empty, and the count at the end shows that
  // nothing was deleted.
  NewKey(editor);
  EXPECT_THAT(editor.Get("/api/snapshots//"), Answered(400, R"({"message":"Empty snapshot key"})"));
  EXPECT_THAT(editor.Get("/api/snapshots-delete//"), Answered(404, R"({"message":"Snapshot not found"})"));
  EXPECT_THAT(editor.Delete("/api/snapshots//"), Answered(404, R"({"message":"Snapshot not found"})"));
  EXPECT_EQ(Names(editor).size(), 1);
}

TEST_P(DashboardSnapshotAPITest, TheCleanUpRemovesWhatHasExpired) {
  constexpr Duration Day = 24h;
  const Time now = console.Clock.Now();
  // Seconds as sent, and the lifetime expected. Zero, negative and huge numbers all end at 50 *
  // 365 = 18250 days. 9223372036854775807 is the largest signed 64-bit integer, so adding it to
  // the present time unchecked would overflow.
  const std::pair<std::string_view, Duration> lifetimes[] = {
      {"60", 60s},
      {"0", 50 * 365 * Day},
      {"-5", 50 * 365 * Day},
      {"9223372036854775807", 50 * 365 * Day},
      {"251600000000", 50 * 365 * Day},
  };
  for (const auto& [seconds, lifetime] : lifetimes) {
    // The seconds serve as the name too, so the last listing tells which lifetimes have survived.
    const std::string key = NewKey(editor, text::Format(R"(,"name":"%s","expires":%s)", seconds, seconds));
    // Compares exactly, which works because the console's clock moves only when the test advances
    // it.
    EXPECT_EQ(MUST(graph.DashboardSnapshots->GetDashboardSnapshot(ctx, {.Key = key})).Expires, now + lifetime);
  }
  // Nothing has expired yet, so this first run must leave all five. After 61 seconds only "60" is
  // due.
  graph.CleanUp->Clean(ctx);
  EXPECT_EQ(Names(editor).size(), std::size(lifetimes));
  console.Clock.Advance(61s);
  graph.CleanUp->Clean(ctx);
  EXPECT_THAT(Names(editor), UnorderedElementsAre("0", "-5", "9223372036854775807", "251600000000"));
}

TEST_P(DashboardSnapshotAPITest, EverybodyFindsHisOwnAndAnAdminAll) {
  // Sent without a name, so it is listed as "Unnamed snapshot".
  NewKey(viewer);
  NewKey(editor, R"(,"name":"a daily view")");
  NewKey(outsider, R"(,"name":"foreign")");
  EXPECT_THAT(Names(viewer), UnorderedElementsAre("Unnamed snapshot"));
  EXPECT_THAT(Names(editor), UnorderedElementsAre("a daily view"));
  // A negative limit doesn't shorten the list. The outsider's "foreign" is absent, since "all"
  // ends at the organisation.
  EXPECT_THAT(Names(admin, "?limit=-1"), UnorderedElementsAre("Unnamed snapshot", "a daily view"));
  EXPECT_EQ(Names(admin, "?limit=1").size(), 1);
  // The query is a pattern for the whole name: "daily" alone doesn't match "a daily view", but
  // %daily% does, with %25 as the escaped percent sign.
  EXPECT_THAT(Names(admin, "?query=daily"), IsEmpty());
  EXPECT_THAT(Names(admin, "?query=%25daily%25"), UnorderedElementsAre("a daily view"));
  // %5C is a lone backslash. Some databases take it for the start of an escape and reject a
  // pattern that ends with it; here it has to give 200 and no names.
  EXPECT_THAT(Names(admin, "?query=%5C"), IsEmpty());
  EXPECT_THAT(Names(outsider), UnorderedElementsAre("foreign"));
  EXPECT_THAT(stranger.Get("/api/dashboard/snapshots/"), Answered(401));
  EXPECT_THAT(viewer.Get("/api/snapshot/shared-options/"), Answered(200, R"({"externalEnabled":true})"));
}

TEST_P(DashboardSnapshotAPITest, TheKeyAloneDeletesOnlyForThoseWhoMayEditTheDashboard) {
  // The administrator saves the dashboard, so that in the cases below neither the editor nor the
  // viewer has rights merely from having made it.
  const user::SignedInUser author = console.Identity(console.Admin());
  dashboards::SaveDashboardDTO save{
      .OrgId = testkit::MainOrgID,
      .User = &author,
      .Dashboard = models::NewDashboardFromJson(MUST(simplejson::NewJson(R"({"title":"a"})")))};
  const models::Dashboard dashboard = MUST(graph.Dashboards->SaveDashboard(ctx, save, true));
  const std::string ofDashboard = text::Format(R"({"id":%d})", dashboard.Id);
  Caller second = console.As(console.NewUser("vic"));
  // Author publishes a snapshot of Dashboard, then Deleter tries to delete it by its key. The
  // first two cases differ only in the publisher: the same viewer is refused the editor's snapshot
  // and may delete his own. For a dashboard that no longer exists the outcome depends on the mode
  // of access control.
  const struct {
    std::string_view What;
    Caller& Author;
    std::string Dashboard;
    Caller& Deleter;
    int Status;
  } cases[] = {
      {"a viewer of the dashboard", editor, ofDashboard, viewer, 403},
      {"its author", viewer, ofDashboard, viewer, 200},
      {"an editor of the dashboard", viewer, ofDashboard, editor, 200},
      {"a snapshot without a dashboard", editor, "{}", second, 200},
      {"the dashboard is gone", editor, R"({"id":99999})", second, hasAccessControl ? 200 : 403},
      {"another organisation's administrator", editor, "{}", outsider, 404},
      {"a stranger", editor, "{}", stranger, 401},
  };
  for (const auto& [what, publisher, model, deleter, status] : cases) {
    SCOPED_TRACE(what);
    const std::string path = "/api/snapshots/" + NewKey(publisher, "", model);
    EXPECT_THAT(deleter.Delete(path), Answered(status));
    // A refusal must leave the snapshot readable, and a deletion must take effect at once.
    EXPECT_THAT(stranger.Get(path), Answered(status == 200 ? 404 : 200));
  }

  const Answer made = Publish(editor, R"(,"key":"k1","deleteKey":"d1")", ofDashboard);
  EXPECT_THAT(made, Answered(200, R"({"key":"k1","deleteKey":"d1"})"));
  // The key "k1" is taken by the snapshot above, and a second one must not replace it.
  EXPECT_THAT(Publish(editor, R"(,"key":"k1")"), Answered(500, R"({"message":"Failed to create snapshot"})"));
  EXPECT_THAT(stranger.Get("/api/snapshots-delete/d1"), Answered(401));
  // With the delete key even a member of another organisation succeeds, where the plain key gave
  // him 404 above. Being signed in is still required, as the 401 before shows.
  EXPECT_THAT(
      outsider.Get("/api/snapshots-delete/d1"),
      Answered(200,
               R"({"message":"Snapshot deleted. It might take an hour before it's cleared from any CDN caches."})"));
  EXPECT_THAT(outsider.Get("/api/snapshots-delete/d1"), Answered(404, Unknown));
}

// Neither an anonymous visitor nor an API key is a user's account, so having no user in common
// must not pass for being the author. The snapshot belongs to a dashboard because one without
// would be open to deletion by others too, as the test before shows.
TEST(DashboardSnapshotAPI, AVisitorIsNotTheAuthorOfWhatAProgramPublished) {
  testkit::Console console("[auth.anonymous]\nenabled = true");
  Caller admin = console.As(console.Admin());
  const Answer dashboard = admin.Post("/api/dashboards/db", R"({"dashboard":{"title":"CPU"}})");
  const Answer apiKey = admin.Post("/api/auth/keys", R"({"name":"reports","role":"Viewer"})");
  Caller program = console.Stranger().WithBearer(Member(apiKey, "key"));
  const std::string body = text::Format(R"({"dashboard":{"id":%d},"key":"k"})", *dashboard.Json()["id"].AsInt64());
  ASSERT_THAT(program.Post("/api/snapshots/", body), Answered(200));
  EXPECT_THAT(console.Stranger().Delete("/api/snapshots/k"),
              Answered(403, R"({"message":"Access denied to this snapshot"})"));

  // The browser that makes pictures for a visitor doesn't count as anonymous.
  MUST(console.Services().RemoteCache->Set({}, "render-r", rendering::RenderUser{.OrgID = 1, .OrgRole = "Viewer"}, 1h));
  Caller renderer = console.Stranger();
  // The cookie's value "r" leads to the cache entry "render-r" that was stored above.
  renderer.Cookies["renderKey"] = "r";
  // The renderer gets a list, though an empty one: like the visitor, it isn't taken for the author
  // of "k", which the program itself does see.
  EXPECT_THAT(renderer.Get("/api/dashboard/snapshots"), Answered(200, "[]"));
  EXPECT_THAT(program.Get("/api/dashboard/snapshots"), Answered(200, R"([{"key":"k"}])"));
  EXPECT_THAT(program.Delete("/api/snapshots/k"), Answered(200));
}

// The parameter is the database driver, and both consoles of a test use the same one.
class ExternalSnapshotTest : public ::testing::TestWithParam<std::string_view> {};
ON_ALL_DATABASES(ExternalSnapshotTest);

TEST_P(ExternalSnapshotTest, AnotherConsoleKeepsThemForStrangers) {
  // This console has to run first, because its address goes into the settings of the other.
  // public_mode lets it accept snapshots from a console that isn't signed in there.
  testkit::Console server({.Driver = GetParam(), .Settings = "[snapshots]\npublic_mode = true"});
  testkit::Console console({.Driver = GetParam(),
                            .Settings = "[snapshots]\nexternal_snapshot_url = http://" + server.Address(),
                            .Beside = &server,
                            .IsForeign = true});
  Caller admin = console.As(console.Admin());
  Caller reader = server.Stranger();
  // The data alone has the length of web::MaxStrangersBodySize, so the whole request is longer
  // than that number and must still arrive complete.
  const std::string data(web::MaxStrangersBodySize, 'x');
  const auto publish = [&] {
    const Answer made =
        admin.Post("/api/snapshots/",
                   text::Format(R"({"external":true,"name":"far","dashboard":{"uid":"cpu","data":"%s"}})", data));
    EXPECT_THAT(made, Answered(200));
    return made;
  };

  const Answer made = publish();
  const std::string path = "/api/snapshots/" + Member(made, "key");
  // The far server has the whole dashboard under this key; the console answers the same path with
  // an empty one, as it keeps only the pointer.
  EXPECT_EQ(*reader.Get(path).Json()["dashboard"]["data"].AsString(), data);
  EXPECT_EQ(console.Stranger().Get(path).Json()["dashboard"].Size(), 0);
  EXPECT_THAT(
      admin.Get("/api/dashboard/snapshots/"),
      Answered(200, text::Format(R"([{"name":"far","external":true,"externalUrl":"%s"}])", Member(made, "url"))));
  // Only the path of deleteUrl is used, so the request goes to the console itself, which must
  // delete its pointer and the far copy.
  EXPECT_THAT(admin.Get(PathOf(Member(made, "deleteUrl"))), Answered(200));
  EXPECT_THAT(reader.Get(path), Answered(404));

  // What the other server has lost meanwhile can still be deleted here.
  const Answer second = publish();
  // Deletes the snapshot on the far server only, leaving a pointer to nothing in the console.
  EXPECT_THAT(reader.Get("/api/snapshots-delete/" + Member(second, "deleteKey")), Answered(200));
  EXPECT_THAT(admin.Delete("/api/snapshots/" + Member(second, "key")), Answered(200));
  EXPECT_THAT(admin.Get("/api/dashboard/snapshots/"), Answered(200, "[]"));
}

/// A snapshot server that answers as it is told.
struct ScriptedServer {
  int Status = 200;
  std::string Body;
  // Method, path and body, parted by spaces and noted before the answer goes out. A request
  // without a body leaves a space at the end, as in "GET /gone ".
  std::vector<std::string> Asked;
  // Declared last, so it is destroyed before the members that its handler uses. The handler holds
  // `this`, so the object must stay where it was made.
  http::testkit::TestServer Peer{[this](http::ResponseWriter& writer, http::Request& request) {
    Asked.push_back(
        text::Concat(request.Method, " ", request.URL.Path, " ", request.Body ? MUST(io::ReadAll(*request.Body)) : ""));
    writer.WriteHeader(Status);
    writer.Write(Body).Ignore();
  }};
};

TEST(ExternalSnapshots, ServersThatFailLeaveEverythingAsItWas) {
  ScriptedServer server;
  testkit::Console console("[snapshots]\nexternal_snapshot_url = " + server.Peer.URL());
  Caller admin = console.As(console.Admin());
  const auto publish = [&] {
    return admin.Post("/api/snapshots/", R"({"external":true,"name":"far","dashboard":{"title":"<a>"},"key":"k"})");
  };
  // Four ways to fail: a good body with a status other than 200, a body that isn't JSON, JSON
  // without the keys, and an error status.
  const std::pair<int, std::string_view> failures[] = {
      {201, R"({"key":"far","deleteKey":"d"})"}, {200, "<html>"}, {200, R"({"status":"ok"})"}, {503, ""}};
  for (const auto& [status, body] : failures) {
    server.Status = status;
    server.Body = body;
    EXPECT_THAT(publish(), Answered(500, R"({"message":"Failed to create external snapshot"})")) << body;
  }
  // Compares the exact text sent. Members are sorted, angle brackets are escaped, and deleteKey
  // and expires are there though the caller gave neither; "external" is left out.
  EXPECT_EQ(
      server.Asked.at(0),
      R"(POST /api/snapshots {"dashboard":{"title":"\u003ca\u003e"},"deleteKey":"","expires":0,"key":"k","name":"far"})");
  EXPECT_THAT(admin.Get("/api/dashboard/snapshots/"), Answered(200, "[]"));

  server.Status = 200;
  server.Body = text::Format(R"({"key":"far","deleteKey":"d","url":"u","deleteUrl":"%s/gone"})", server.Peer.URL());
  // The far server's key counts: the caller asked for "k", but the snapshot is now known here as
  // "far".
  ASSERT_THAT(publish(), Answered(200, R"({"key":"far","url":"u"})"));
  // None of these proves that the far copy is gone, so the pointer has to stay. The 403 carries
  // the very message that counts as proof further down, but only together with status 500.
  const std::pair<int, std::string_view> refusals[] = {
      {500, R"({"message":"no disk"})"}, {404, ""}, {403, R"({"message":"Failed to get dashboard snapshot"})"}};
  for (const auto& [status, body] : refusals) {
    server.Status = status;
    server.Body = body;
    EXPECT_THAT(admin.Delete("/api/snapshots/far"),
                Answered(500, R"({"message":"Failed to delete external dashboard"})"));
    EXPECT_THAT(admin.Get("/api/snapshots/far"), Answered(200));
  }
  // Nobody but those who may delete it makes the other server lose it.
  Caller outsider = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  // Forgets the earlier requests, so that the list shows only what the outsider, and later the
  // administrator, set off.
  server.Asked.clear();
  EXPECT_THAT(outsider.Delete("/api/snapshots/far"), Answered(404));
  EXPECT_THAT(server.Asked, IsEmpty());

  // This status with this message means that the far server no longer has the snapshot, so
  // deleting goes on and removes the pointer.
  server.Status = 500;
  server.Body = R"({"message":"Failed to get dashboard snapshot"})";
  EXPECT_THAT(admin.Delete("/api/snapshots/far"), Answered(200));
  EXPECT_THAT(server.Asked, testing::ElementsAre("GET /gone "));
  EXPECT_THAT(admin.Get("/api/snapshots/far"), Answered(404));
}

TEST(ExternalSnapshots, TheLogDoesNotSayHowToDeleteThem) {
  ScriptedServer server;
  // Nothing listens on the port of deleteUrl, so dialling fails with an error that contains the
  // address.
  server.Body = text::Format(
      R"({"key":"far","deleteKey":"d","deleteUrl":"http://127.0.0.1:%d/api/snapshots-delete/0123456789abcdefghij"})",
      testkit::FreePort());
  testkit::Console console("[snapshots]\nexternal_snapshot_url = " + server.Peer.URL());
  Caller admin = console.As(console.Admin());
  ASSERT_THAT(admin.Post("/api/snapshots/", R"({"external":true,"dashboard":{}})"), Answered(200));
  const testkit::LogCapture log;
  EXPECT_THAT(admin.Delete("/api/snapshots/far"), Answered(500));
  // Of the key 0123456789abcdefghij only the first four characters may reach the log.
  EXPECT_THAT(log.Find("Failed to delete external dashboard").at(0).at("error"),
              testing::HasSubstr("/api/snapshots-delete/0123...\": dial"));
}

TEST(ExternalSnapshots, ASilentServerLeavesNoRecord) {
  http::testkit::RawServer silent;
  testkit::Console console("[snapshots]\nexternal_snapshot_url = " + silent.URL());
  Caller admin = console.As(console.Admin());
  // The server accepts no request and sends no answer, so it is the client's timeout of five
  // seconds that ends this call.
  EXPECT_THAT(admin.Post("/api/snapshots/", R"({"external":true,"dashboard":{}})"),
              Answered(500, R"({"message":"Failed to create external snapshot"})"));
  EXPECT_THAT(admin.Get("/api/dashboard/snapshots/"), Answered(200, "[]"));
}

TEST(ExternalSnapshots, MayBeForbidden) {
  testkit::Console console("[snapshots]\nexternal_enabled = false");
  // The setting binds administrators as well, and the refusal differs from the 500 of a failed
  // attempt.
  EXPECT_THAT(console.As(console.Admin()).Post("/api/snapshots/", R"({"external":true,"dashboard":{}})"),
              Answered(403, R"({"message":"External dashboard creation is disabled"})"));
}

}  // namespace
}  // namespace lumeris::api
