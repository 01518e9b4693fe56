#include "base/http/testkit/recorder.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "launch-service/restapi/configure_api.h"
#include "scenarios/testkit/installed_suite.h"

namespace lumeris {
namespace {

using launch_service::testkit::ArdentixServer;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

/// The launcher's API over the real inventory.
class LaunchScenario : public testing::Test {
 protected:
  LaunchScenario() {
    restapi::UjrwLauncherAPI api;
    restapi::ConfigureAPI(api, settings, log);
    handler = restapi::Serve(std::move(api));
  }

  http::testkit::Recorder Ask(std::string_view target) {
    return http::testkit::Record(
        handler, http::testkit::IncomingRequest("GET", text::Concat("/v1", target), {{"X-Access-Token", token}}));
  }

  /// "one TYPE ID" for the analytics view around an object on that server, or "STATUS BODY".
  std::string Launch(std::string_view target) {
    const http::testkit::Recorder answer = Ask(target);
    if (answer.Status != http::StatusTemporaryRedirect) {
      return text::Format("%d %s", answer.Status, text::TrimSuffix(answer.Body, "\n"));
    }
    EXPECT_EQ(answer.Body + std::string(answer.Sent.Get("Content-Type")), "");
    std::string link(answer.Sent.Get("Location"));
    const std::pair<std::string, std::string> names[] = {
        {one.URL(), "one"},
        {two.URL(), "two"},
        {three.URL(), "three"},
        {"/main.htm?module=analytics&param%5BbasePointNodeType%5D=", " "},
        {"&param%5BbasePointNodeID%5D%5B%5D=", " "},
    };
    for (const auto& [text, name] : names) {
      link = text::ReplaceAll(link, text, name);
    }
    return link;
  }

  suite::testkit::SignOnServer signOn;
  std::string token = signOn.IssueToken();
  scenarios::testkit::ArdentixServers servers{
      signOn, {.AcceptsToken = [token = token](std::string_view sent) { return sent == token; }}};
  ArdentixServer& one = servers.One;
  ArdentixServer& two = servers.Two;
  ArdentixServer& three = servers.Three;
  const int port = testkit::FreePort();
  const suite::testkit::Service inventory{"inventory",
                                          {{"LUMERIS_INVENTORY_PORT", std::to_string(port)},
                                           {"VTR_URI", signOn.URL()},
                                           {"VTR_CLIENT_ID", "id"},
                                           {"VTR_CLIENT_SECRET", "secret"},
                                           {"VTR_TOKEN_URI", signOn.TokenURL()},
                                           {"QZT_QJ_SKIP_CA_CERT_VERIFICATION", "true"}},
                                          port};
  const restapi::Settings settings{.Inventory = {.InventoryManagerProtocol = "http",
                                                 .InventoryManagerHost = "127.0.0.1",
                                                 .InventoryManagerPort = std::to_string(port),
                                                 .InventoryManagerContextPath = "/"},
                                   .LauncherClient = {.FollowRedirects = false}};
  io::StringWriter output;
  const linelog::LineWriter log{output};
  http::Handler handler;
};

TEST_F(LaunchScenario, LeadsToTheServerThatManagesAnObject) {
  one.AddStorage("S1", "");
  one.AddStorage("S2", "22");
  two.AddStorage("S1", "11");
  two.AddStorage("S2", "other");
  two.AddStorage("S3", "");
  one.AddObject({.Signature = "host#twice"});
  one.AddObject({.Signature = "host#twice"});
  two.AddObject({.Signature = "host#twice"});
  two.AddObject({.Signature = "raidMPB#11-MPB-3", .StorageSerial = "11", .Attributes = {{"mpbId", "3"}}});
  three.AddObject({.Signature = "x#a b"});

  const std::string storage1 = "?var-data_centers=Oslo&var-instances=S1";
  const std::pair<std::string, std::string> cases[] = {
      {"/raid-storage" + storage1, "two STORAGE raidStorage%2311"},
      {"/raid-storage?var-data_centers=Oslo&var-instances=S2", "one STORAGE raidStorage%2322"},
      {"/raid-cache?var-caches=CLPR3&" + storage1.substr(1), "two STORAGE_CACHE raidClpr%2311-3"},
      {"/raid-paritygroup" + storage1 + "&var-paritygroups=1-1", "two STORAGE_PG raidPG%2311-01-01"},
      {"/raid-pool" + storage1 + "&var-pool_display_name=P(7)", "two STORAGE_POOL raidPool%2311-7"},
      {"/raid-port" + storage1 + "&var-port_names=CL1-A", "two STORAGE_PORT raidPort%2311-CL1-A"},
      {"/raid-processor" + storage1 + "&var-processors=MPB-3", "two STORAGE_MP raidMPB%2311-MPB-3"},
      {"/raid-processor" + storage1 + "&var-processors=MPB-4", R"(400 {"message":"no signature is matched."})"},
      {"/raid-pool" + storage1 + "&var-pool_display_name=<P>", R"(400 {"message":"pool name <P> is invalid"})"},
      {"/raid-storage?var-data_centers=Oslo&var-instances=s1", R"(404 {"message":"there is no storage instance s1"})"},
      {"/raid-storage?var-data_centers=Oslo&var-instances=S3",
       R"(500 {"message":"serial number of storage storage S3 is empty. "})"},
      {"/raid-storage?var-data_centers=oslo&var-instances=S1",
       R"(404 {"message":"there is no Ardentix in data center oslo"})"},
      {"/host?var-signatures=host%23twice", "two HOST host%23twice"},
      {"/datastore?var-signatures=x%23a+b", "three DATASTORE x%23a%20b"},
      {"/hypervisor?var-signatures=x%23a+b", "three HYPERVISOR x%23a%20b"},
      {"/switch?var-signatures=x%23a+b", "three FC_SWITCH x%23a%20b"},
      {"/vm?var-signatures=x%23a+b&var-data_centers=Accra", "three VIRTUAL_MACHINE x%23a%20b"},
      {"/detail-view?var-signatures=x%23a+b", "three/detailviewlaunch.htm?signature=x%23a%20b"},
      {"/vm?var-signatures=x%23a+b&var-data_centers=Oslo", R"(404 {"message":"there is no signature: x#a b"})"},
      {"/vm?var-signatures=x", R"(400 {"message":"signature x is invalid"})"},
      {"/vm?var-signatures=", R"(422 {"code":602,"message":"var-signatures in query is required"})"},
      {"/search-panel/callback?dashboardPath=d&panelId=1&resourceType=x",
       R"(400 {"message":"invalid resource type is requested. please retry again"})"},
      {"/status", "200 "},
  };
  for (const auto& [target, want] : cases) {
    EXPECT_EQ(Launch(target), want) << target;
  }
  EXPECT_THAT(Launch("/search-panel/callback?dashboardPath=d&panelId=1&resourceType=Servers"),
              HasSubstr("/lumeris/d/d?viewPanel=1&"));
}

TEST_F(LaunchScenario, AsksNobodyInVain) {
  one.AddStorage("S", "1");
  EXPECT_EQ(Launch("/raid-storage?var-data_centers=Oslo&var-instances=S"), "one STORAGE raidStorage%231");
  EXPECT_EQ(one.TakeCount(), 1U);
  Launch("/vm?var-signatures=x");
  EXPECT_EQ(one.TakeCount() + two.TakeCount() + three.TakeCount(), 0U);
}

TEST_F(LaunchScenario, PassesOverServersThatFail) {
  one.Override(503, "");
  two.AddObject({.Signature = "vm#a"});
  EXPECT_EQ(Launch("/vm?var-signatures=vm%23a"), "two VIRTUAL_MACHINE vm%23a");
  two.Override(200, "<html>");
  EXPECT_THAT(Launch("/vm?var-signatures=vm%23a"),
              AllOf(StartsWith(R"(500 {"message":"internal server error occurred while accessing http://)"),
                    testing::EndsWith(R"(processSync=true. ostrel query returns invalid data.. "})")));
  token = "unknown";
  EXPECT_EQ(Launch("/vm?var-signatures=vm%23a"), R"(500 {"message":"401 Unauthorized"})");
}

TEST_F(LaunchScenario, LeadsToTheOnlyElementManagerOrShowsWhyNot) {
  one.AddStorage("S1", "1");
  one.AddStorage("S2<b>", "2");
  one.AddStorage("S3", "3");
  for (const auto& [name, serial] : {std::pair("em1", "1"), {"em2", "2"}, {"em3", "2"}}) {
    scenarios::testkit::AddElementManager(signOn, name, serial, text::Format("https://%s/login/", name));
  }
  const std::string start = "/elementmanagers?var-data_centers=Oslo&var-instances=";
  EXPECT_EQ(Launch(start + "S1"), "https://em1/login");

  const http::testkit::Recorder conflict = Ask(start + "S2%3Cb%3E");
  EXPECT_EQ(conflict.Status, 409);
  EXPECT_EQ(conflict.Sent.Get("Content-Type"), "text/html; charset=utf-8");
  EXPECT_THAT(conflict.Body,
              AllOf(HasSubstr("<title>409 Conflict</title>"),
                    HasSubstr(R"(Instance Name</td><td class="wide">S2&lt;b&gt;</td>)"),
                    HasSubstr(R"(Storage Serial</td><td class="wide">2</td>)"),
                    HasSubstr("Multiple Element managers of S2&lt;b&gt; are registered.<br>Please make sure only one "
                              "Element manager registered for the storage device.</div>"),
                    HasSubstr("<tr><td>em2</td><td>https://em2/login/</td></tr>\n<tr><td>em3</td>")));
  EXPECT_THAT(Launch(start + "S3"), AllOf(StartsWith("404 "), HasSubstr(">3</td>"),
                                          HasSubstr(">Element manager of S3 is not registered.</div>")));
  EXPECT_THAT(Launch(start + "S4"), AllOf(StartsWith("404 "), HasSubstr(R"(<td class="wide"></td>)"),
                                          HasSubstr(">there is no storage instance S4</div>")));
  one.Override(500, "");
  EXPECT_THAT(Launch(start + "S1"), AllOf(HasSubstr("<title>500 Internal Server Error</title>"),
                                          HasSubstr("<p>internal server error occurred while accessing ")));
}

TEST_F(LaunchScenario, ShowsNoPasswordOfAnAddress) {
  const auto withPassword = [](const std::string& url) { return text::ReplaceAll(url, "://", "://ann:s3cret@"); };
  signOn.Put("/app/v1/application-services/one",
             text::Format(R"({"type":"Ardentix","name":"one","baseUri":"%s"})", withPassword(one.URL())));
  for (const std::string name : {"em1", "em2"}) {
    scenarios::testkit::AddElementManager(signOn, name, "1", withPassword("https://" + name));
  }
  one.AddStorage("S", "1");
  one.AddObject({.Signature = "vm#a"});
  const std::string vm = "/vm?var-signatures=vm%23a";
  // Browsers need it to get there.
  EXPECT_THAT(std::string(Ask(vm).Sent.Get("Location")), StartsWith(withPassword(one.URL()) + "/main.htm?"));
  EXPECT_THAT(Ask("/elementmanagers?var-data_centers=Oslo&var-instances=S").Body,
              HasSubstr("<td>https://ann:xxxxx@em1</td>"));
  for (const int status : {302, 503}) {
    one.Override(status, "");
    EXPECT_THAT(Ask(vm).Body, HasSubstr("http://ann:xxxxx@"));
  }
  EXPECT_THAT(output.Text, AllOf(HasSubstr("redirect url is http://ann:xxxxx@"), Not(HasSubstr("s3cret"))));
}

TEST_F(LaunchScenario, LogsItsWay) {
  three.AddObject({.Signature = "vm#a"});
  Launch("/vm?var-signatures=vm%23a&var-data_centers=Accra");
  std::string steps;
  for (const std::string& line : text::Split(output.Text, "\n")) {
    if (!line.contains("http://")) {
      steps += line.substr(std::min<size_t>(line.size(), std::string_view("2024/05/21 09:41:35 ").size())) + "\n";
    }
  }
  EXPECT_EQ(steps,
            "[INFO]  request params: {data center name: Accra, signature id: vm#a}\n"
            "[INFO]  Request started\n"
            "[WARN]  The destination hostname (127.0.0.1) is not localhost. Use DefaultTransport.\n"
            "[INFO]  started to resolve data center: Accra, signature: vm#a\n"
            "[INFO]  succeeded to resolve data center: Accra, signature: vm#a\n"
            "[INFO]  Request finished\n\n");
}

}  // namespace
}  // namespace lumeris
