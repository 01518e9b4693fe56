// The evening of docs/evening.md, on the installation that it describes.

#include <thread>

#include "base/http/testkit/test_server.h"
#include "base/json/json.h"
#include "base/mail/testkit/server.h"
#include "base/os/file.h"
#include "base/tasks/queue.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/browser.h"
#include "pkg/server/testkit/caller.h"
#include "pkg/server/testkit/installation.h"
#include "pkg/services/rendering/testkit/renderer.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/tsdb/prometheus/testkit/prometheus_server.h"
#include "scenarios/testkit/installed_suite.h"

namespace lumeris {
namespace {

using scenarios::testkit::Browser;
using scenarios::testkit::InstalledSuite;
using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;
using testing::UnorderedElementsAre;
using testkit::Answered;
using testkit::Caller;

/// What the page doesn't need: the webhook gets pictures too.
constexpr std::string_view MoreSettings = R"(
[unified_alerting.screenshots]
upload_external_image_storage = true
[external_image_storage]
provider = local
)";

/// Opens a live connection in a page. Its first message is the answer, and `nextMessage` will be the second.
constexpr std::string_view Subscribe = R"(new Promise(answer => {
  const socket = new WebSocket(`ws://${location.host}/api/live/ws`);
  socket.onclose = end => answer(`closed ${end.code}`);
  socket.onmessage = () => {
    socket.onmessage = message => {
      nextMessage = new Promise(next => socket.onmessage = message => next(message.data));
      answer(message.data);
    };
    socket.send('{"id":1,"do":"subscribe","channel":"1/stream/arrays/load"}');
  };
}))";

/// What a Prometheus reads: the temperatures of the disk arrays.
class Thermometers {
 public:
  // All three readings change under the lock, so a request never sees a mixture of old and new
  // ones.
  void Show(int north, int south, int west) {
    const std::lock_guard lock(mutex);
    page = text::Format("celsius{array=\"north\"} %d\ncelsius{array=\"south\"} %d\ncelsius{array=\"west\"} %d\n", north,
                        south, west);
  }

  std::string Address() const { return server.Address(); }

  /// Waits until Prometheus has stored a reading, which takes seconds. By its second request it has stored the first.
  void AwaitReader() {
    MUST(readings.Receive({}));
    MUST(readings.Receive({}));
  }

 private:
  std::mutex mutex;
  std::string page;
  tasks::Queue<std::monostate> readings{2};
  // Declared after the lock, the page and the queue, because its tasks use them as soon as it
  // runs.
  const http::testkit::TestServer server{[this](http::ResponseWriter& writer, http::Request&) {
    const std::lock_guard lock(mutex);
    std::ignore = writer.Write(page);
    readings.Offer({});
  }};
};

/// Puts a file of docs/evening into the server's home, with other addresses.
void Copy(const std::string& file, const testkit::Installation& server,
          const std::vector<std::pair<std::string_view, std::string>>& places, std::string_view more = "") {
  std::string text = MUST(os::ReadFile("docs/evening/" + file));
  for (const auto& [onThePage, here] : places) {
    // If the page no longer contains a place, the test fails here instead of leaving a server with
    // an address that isn't the test's.
    EXPECT_THAT(text, HasSubstr(std::string(onThePage)));
    text = text::ReplaceAll(text, onThePage, here);
  }
  // `more` lands behind the last section of the file, so it has to open with a section of its own,
  // as `MoreSettings` does.
  server.home.Write(file, text + std::string(more));
}

// The dashboards are read from the server's own home, so the relative folder of the page is
// replaced by the full path there.
void CopyDashboards(const testkit::Installation& server) {
  Copy("conf/provisioning/dashboards/evening.yaml", server,
       {{"path: dashboards", "path: " + server.home / "dashboards"}});
  Copy("dashboards/arrays.json", server, {});
}

/// Two servers that are described by the same files and share a database and the alerting, and all that they talk to.
class EveningTest : public testing::Test {
 protected:
  EveningTest() {
    arrays.Show(20, 20, 20);
    // A rule without data would notify people, too.
    arrays.AwaitReader();
    const auto address = [](int port) { return "127.0.0.1:" + std::to_string(port); };
    // Both ports are picked before the first file is written, because each server's settings name
    // the two of them.
    const std::pair<const testkit::Installation&, int> servers[] = {{first, testkit::FreePort()},
                                                                    {second, testkit::FreePort()}};
    for (const auto& [server, port] : servers) {
      Copy("conf/custom.ini", server,
           {{"[database]\nurl = postgres://postgres@localhost:5433/postgres\n",
             sqlstore::testkit::DatabaseSettings(*database)},
            {"localhost:2525", mails.Address()},
            {"http://localhost:8081/render", renderer.URL()},
            {"127.0.0.1:9094", address(servers[0].second)},
            {"127.0.0.1:9095", address(servers[1].second)}},
           MoreSettings);
      Copy("conf/provisioning/datasources/evening.yaml", server, {{"http://localhost:9091", prometheus.URL()}});
      Copy("conf/provisioning/alerting/evening.yaml", server, {{"http://localhost:8000", webhook.URL()}});
      CopyDashboards(server);
      // The listening address is the one setting in which the servers differ, so it is given at
      // the start and not in the shared file. The order counts: `processes[0]` belongs to `first`.
      processes.push_back(
          testkit::Installation::Start(server.Server({"cfg:unified_alerting.ha_listen_address=" + address(port)})));
    }
  }

  static Caller Admin(const testkit::Installation& server) {
    Caller admin("http://" + server.address);
    EXPECT_THAT(admin.LogIn("admin", "admin"), Answered(200));
    return admin;
  }

  /// The next message to the webhook.
  json::Value NextCall() {
    return MUST(json::Unmarshal<json::Value>(MUST(calls.Receive(Context().WithTimeout(2min)))));
  }

  // The order of the members is that of their needs: Prometheus reads from `arrays`, and the
  // webhook fills `calls`. `processes` comes last and is therefore destroyed first, before the
  // database and the homes that the servers work with.
  Thermometers arrays;
  const prometheus::testkit::PrometheusServer prometheus{{.Target = arrays.Address()}};
  const rendering::testkit::RenderingServer renderer;
  mail::testkit::Server mails;
  tasks::Queue<std::string> calls{100};
  const http::testkit::TestServer webhook{
      [this](http::ResponseWriter&, http::Request& request) { calls.Offer(MUST(io::ReadAll(*request.Body))); }};

  const std::unique_ptr<sql::testkit::TestDatabase> database = sqlstore::testkit::MigratedDatabase("postgres");
  const testkit::Installation first;
  const testkit::Installation second;
  std::vector<std::unique_ptr<testkit::Process>> processes;
};

/// Waits until `condition` holds.
template <class Condition>
void Await(const Condition& condition) {
  // There is no time limit, so the condition must be one that surely comes true. The callers here
  // ask a server anew in each round.
  while (!condition()) {
    std::this_thread::yield();
  }
}

// The count of 1 shows that each array gets a message of its own. For "north" the title begins
// with "[FIRING:1] north (Too hot ".
auto Firing(std::string_view array) {
  return StartsWith(text::Format("[FIRING:1] %s (Too hot ", array));
}

std::string Git(const std::string& folder, std::vector<std::string> arguments) {
  // Git refuses a repository that belongs to another user unless its folder is listed as safe, and
  // the server may run as someone else.
  arguments.insert(arguments.begin(), {"git", "-c", "safe.directory=*", "-C", folder});
  return testkit::Run({.Arguments = std::move(arguments)}).Output;
}

TEST_F(EveningTest, GoesWellAlthoughAServerDies) {
  Caller one = Admin(first);
  Caller two = Admin(second);
  // The renderer's browser starts with its first page, and a picture for an alert may not take that long.
  ASSERT_EQ(one.Get("/render/d-solo/arrays?panelId=1").Header.Get("Content-Type"), "image/png");

  // Two of the three arrays are too hot now; the southern one stays at 20 and must not be
  // reported.
  arrays.Show(71, 20, 65);
  std::vector<std::string> called;
  std::vector<std::string> mailed;
  // The two alerts may arrive in either order, so the titles are collected and compared without
  // regard to it.
  for (int i = 0; i < 2; ++i) {
    const json::Value call = NextCall();
    called.push_back(call["title"].String());
    // The picture is fetched by a caller that has never logged in, as the receiver of a webhook
    // would do it. The bytes are the beginning of a PNG file.
    EXPECT_THAT(Caller("").Get(call["alerts"].Items()[0]["imageURL"].String()).Body, StartsWith("\x89PNG"));
    const mail::testkit::ReceivedMail mail = mails.Next();
    mailed.push_back(mail.Header.at("Subject"));
    EXPECT_THAT(mail.Parts.at(0).Content, HasSubstr("/public/img/attachments/"));
  }
  EXPECT_THAT(called, UnorderedElementsAre(Firing("north"), Firing("west")));
  EXPECT_THAT(mailed, UnorderedElementsAre(Firing("north"), Firing("west")));

  const std::string silences = "/api/alertmanager/zephrin/api/v2/silences";
  // It begins in the past and ends far in the future, so it holds at once and for the whole test.
  ASSERT_THAT(one.Post(silences, R"({"matchers": [{"name": "array", "value": "north", "isRegex": false}],
                                     "startsAt": "2020-01-01T00:00:00Z", "endsAt": "2099-01-01T00:00:00Z",
                                     "createdBy": "Ann", "comment": "The fan is being changed"})"),
              Answered(202));
  // The silence was given to the first server. It must have reached the second before the first is
  // killed, or it would be lost with it.
  Await([&] { return two.Get(silences).Body.contains("The fan is being changed"); });
  // This signal can't be caught, so the server has no chance to hand anything over.
  processes[0]->Signal(SIGKILL);
  // Only the south has news now: the north is silenced and the west was reported before. A second
  // message about either would show that the remaining server doesn't know what the first one did.
  arrays.Show(20, 68, 65);

  // The other server goes on with everything else.
  testkit::Browser browser;
  browser.Open("http://" + second.address, two.Cookies);
  // The script prepares `nextMessage` before it gives this answer, so a message that follows at
  // once isn't missed.
  EXPECT_EQ(browser.Evaluate(Subscribe).String(), R"({"id":1})");
  // The channel is made up of the end of this path, "arrays", and the first word of the line,
  // "load".
  EXPECT_THAT(two.Post("/api/live/push/arrays", "load,array=north busy=0.5"), Answered(200));
  EXPECT_THAT(browser.Evaluate("nextMessage").String(), AllOf(HasSubstr("array=north"), HasSubstr("0.5")));

  EXPECT_THAT(two.Post("/api/admin/export", R"({"format": "git", "history": true})"), Answered(200));
  json::Value exported;
  // The answer to the request above only says that the export has begun. The last state read here
  // also holds the folder of the finished repository.
  Await([&] {
    exported = two.Get("/api/admin/export").Json();
    return exported["running"] == json::Value(false);
  });
  const std::string repository = exported["target"].String();
  // Both commands print nothing if all is well: the objects are sound, and the files are exactly
  // those of the last commit.
  EXPECT_EQ(Git(repository, {"fsck", "--strict", "--no-progress"}), "");
  EXPECT_EQ(Git(repository, {"status", "--porcelain"}), "");
  EXPECT_THAT(Git(repository, {"ls-files"}),
              AllOf(HasSubstr("alerts/hot.json\n"), HasSubstr("datasources/metrics-ds.json\n"),
                    HasSubstr("root/Storage/arrays-dash.json\n")));

  // The other server knows of the silence, and that people were notified of the western array.
  EXPECT_THAT(NextCall()["title"].String(), Firing("south"));
  EXPECT_THAT(mails.Next().Header.at("Subject"), Firing("south"));
  // With both servers gone nobody can send any more, so an empty queue proves that the message
  // about the south was the last.
  testkit::Installation::Stop(*processes[1]);
  EXPECT_EQ(calls.Poll(), std::nullopt);
}

// The places are filled in this order: the suite's address, the client's secret, and three times
// the provider's address. With the automatic login there is no login page on which the browser
// would have to press a button.
constexpr std::string_view BehindTheGateway = R"(
[server]
root_url = %s/lumeris/
[auth]
oauth_auto_login = true
[auth.generic_oauth]
enabled = true
client_id = lumeris
client_secret = """%s"""
auth_url = %s/auth
token_url = %s/token
api_url = %s/me
)";

TEST(EveningAtTheGateway, OneSignInLeadsThroughTheLauncherToThePanel) {
  // Each side needs the other's address: the gateway that of the console, the console's settings
  // those of the gateway and the provider. So the installation comes first, then the suite, then
  // the settings, and the server starts last.
  const testkit::Installation console;
  // The slash at the end of the target makes the gateway drop "/lumeris/": a request for
  // "/lumeris/d/arrays" reaches the console as "/d/arrays". Its `root_url` puts the prefix back
  // into the addresses that it gives out.
  const InstalledSuite suite(
      {.Locations = text::Format("location /lumeris/ { proxy_pass http://%s/; }", console.address)});
  const std::string provider = suite.Provider.BrowserURL();
  console.home.Write("conf/custom.ini",
                     text::Format(BehindTheGateway, suite.URL(), suite::testkit::OpenIDProvider::ClientSecret, provider,
                                  provider, provider));
  CopyDashboards(console);
  const auto server = testkit::Installation::Start(console.Server());

  Browser ann(suite, "id-ann");
  suite.Provider.SetAccount("id-ann", R"({"email": "ann@example.org", "name": "Ann"})");
  // One call follows the whole chain of redirects, through the proxy's sign-in and the launcher to
  // the console, which signs Ann in at the same provider. The parameters come out as "/d/arrays"
  // and "viewPanel=1".
  const Browser::Page page = ann.Open(
      suite.ProxyURL() +
      "/ujrw-launcher/x/search-panel/callback?dashboardPath=arrays&panelId=1&searchWord=north&resourceType=Volumes");
  EXPECT_THAT(page.URL, StartsWith(suite.URL() + "/lumeris/d/arrays"));
  EXPECT_THAT(page.URL, HasSubstr("viewPanel=1"));
  // The address comes from the provider's account, so the console knows who has arrived and
  // doesn't show the page to a stranger.
  EXPECT_THAT(page.Body, HasSubstr("ann@example.org"));
}

}  // namespace
}  // namespace lumeris
