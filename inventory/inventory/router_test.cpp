#include "inventory/inventory/router.h"

#include "base/http/testkit/recorder.h"
#include "base/http/transport.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "suite/testkit/sign_on_server.h"

namespace lumeris::inventory {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;

http::Client TrustingClient(const std::string& root) {
  net::CertPool roots;
  roots.AppendCertsFromPEM(root);
  return {.Transport = http::NewTransport({.TLS = {.RootCAs = roots}})};
}

class InventoryTest : public testing::Test {
 protected:
  http::testkit::Recorder Ask(std::string_view method, std::string_view target, http::Header header = {}) {
    if (header.empty()) {
      header.Set("Authorization", "Bearer " + signOn.IssueToken());
      header.Set("X-Access-Token", signOn.IssueToken());
    }
    return http::testkit::Record(router, http::testkit::IncomingRequest(method, target, std::move(header)));
  }

  /// "200 [...]"
  std::string Get(std::string_view target, http::Header header = {}) {
    const http::testkit::Recorder answer = Ask("GET", target, std::move(header));
    return std::to_string(answer.Status) + " " + answer.Body;
  }

  /// What was logged since the last call, without date and time.
  std::vector<std::string> TakeLog() {
    std::vector<std::string> lines = text::Split(std::exchange(output.Text, ""), "\n");
    lines.pop_back();
    for (std::string& line : lines) {
      line.erase(0, std::string_view("2024/05/21 09:41:35 ").size());
    }
    return lines;
  }

  suite::testkit::SignOnServer signOn;
  io::StringWriter output;
  const linelog::LineWriter log{output};
  const Registry registry{signOn.URL(), TrustingClient(signOn.Root()), log};
  const restserver::Router router = NewRouter(registry, log);
};

TEST_F(InventoryTest, ListsWhatTheRegistryHolds) {
  signOn.Put("/app/v1/application-services/a1", R"({"type":"Ardentix","name":"<one>","baseUri":"https://a1"})");
  signOn.Put("/app/v1/application-services/em", R"({"type":"BRANDEL","name":"em","loginScreenUri":"https://em/login",
                                                    "attributes":{"serial":"4711","a":"b"}})");
  signOn.Put("/app/v1/application-services/a2", R"({"type":"LUMERIS_DATA_CENTER_PROXY"})");
  signOn.Put("/app/v1/application-services/no", R"({"type":"ardentix"})");
  signOn.Put("/app/v1/datacenters/d1", R"({"name":"Oslo","attributes":{"latitude":"59.91","longitude":"0x1p3"}})");
  signOn.Put("/app/v1/datacenters/d2", R"({"name":"Accra","attributes":{"latitude":"0","longitude":"-1e-7"}})");
  signOn.Put("/app/v1/datacenters/d1/application-services/a1");
  signOn.Put("/app/v1/datacenters/d1/application-services/no");
  signOn.Put("/app/v1/datacenters/d2/application-services/a1");

  const std::string oslo = R"({"id":"d1","display_name":"Oslo","latitude":59.91,"longitude":8})";
  const std::string accra = R"({"id":"d2","display_name":"Accra","longitude":-1e-7})";
  const std::string first =
      R"({"datacenter":)" + accra + R"(,"id":"a1","display_name":"\u003cone\u003e","url":"https://a1"})";
  const std::pair<std::string, std::string> cases[] = {
      {"/ardentixs", "200 [" + first + R"(,{"datacenter":{},"id":"a2"}])"},
      {"/ardentixs/a1", "200 " + first},
      {"/ardentixs/no", R"(200 {"datacenter":)" + oslo + R"(,"id":"no"})"},
      {"/datacenters", "200 [" + oslo + "," + accra + "]"},
      {"/datacenters/d1", "200 " + oslo},
  };
  for (const auto& [path, want] : cases) {
    EXPECT_EQ(Get("/internal/inventory/v1" + path), want);
    EXPECT_EQ(Get("/inventory/v1" + path), want);
  }
  EXPECT_EQ(Get("/internal/inventory/v1/elementmanagers"),
            R"(200 [{"id":"em","name":"em","attributes":{"a":"b","serial":"4711"},)"
            R"("loginScreenUri":"https://em/login"}])");
  EXPECT_EQ(Ask("GET", "/inventory/v1/datacenters").Sent.Get("Content-Type"), "application/json; charset=UTF-8");

  signOn.TakeRequests();
  Get("/inventory/v1/ardentixs/a1");
  EXPECT_THAT(signOn.TakeRequests(), ElementsAre("GET /app/v1/application-services/a1", "GET /app/v1/datacenters",
                                                 "GET /app/v1/datacenters/d1/application-services",
                                                 "GET /app/v1/datacenters/d2/application-services"));
}

TEST_F(InventoryTest, ShowsThatThereIsNothing) {
  EXPECT_EQ(Get("/inventory/v1/ardentixs"), "200 []");
  EXPECT_EQ(Get("/inventory/v1/datacenters"), "200 []");
  EXPECT_EQ(Get("/internal/inventory/v1/elementmanagers"), "200 null");
}

TEST_F(InventoryTest, TakesTheTokenFromWhereTheCallerPutsIt) {
  const std::string token = signOn.IssueToken();
  const std::string refused = "401 Authentication error occurred.";
  const struct {
    std::string_view Target;
    http::Header Header;
    std::string Want;
    std::string_view Log;
  } cases[] = {
      {"/internal/inventory/v1/datacenters", {{"Authorization", "Bearer " + token}}, "200 []", ""},
      {"/internal/inventory/v1/datacenters", {{"X-Access-Token", token}}, refused, "Access Token does not set."},
      {"/internal/inventory/v1/datacenters",
       {{"Authorization", "bearer " + token}},
       refused,
       "Bearer Token does not set."},
      {"/internal/inventory/v1/datacenters", {{"Authorization", "Bearer "}}, refused, "Access to Vestrane failed."},
      {"/inventory/v1/datacenters", {{"X-Access-Token", token}}, "200 []", ""},
      {"/inventory/v1/datacenters", {{"X-Access-Token", "Bearer " + token}}, refused, "Access to Vestrane failed."},
      {"/inventory/v1/datacenters", {{"Authorization", "Bearer " + token}}, refused, "Access Token does not set."},
  };
  for (const auto& [target, header, want, logged] : cases) {
    EXPECT_EQ(Get(target, header), want);
    EXPECT_THAT(TakeLog().front(), HasSubstr(logged));
  }
}

TEST_F(InventoryTest, TellsWhatWentWrong) {
  signOn.Put("/app/v1/application-services/a1", R"({"type":"Ardentix"})");
  signOn.Put("/app/v1/application-services/a2", R"({"type":"Ardentix"})");
  signOn.Put("/app/v1/datacenters/d1", "{}");
  signOn.Put("/app/v1/datacenters/d2", R"({"attributes":{"latitude":""}})");
  signOn.Put("/app/v1/datacenters/d3", R"({"attributes":{"longitude":"NaN"}})");
  signOn.Put("/app/v1/datacenters/d2/application-services/a2");
  const std::string unexpected = R"(500 {"errorMessage":"Unexpected error occurred."})";
  const std::string unreadable = R"(500 {"errorMessage":"Marshal json was failed."})";
  EXPECT_EQ(Get("/inventory/v1/datacenters"), unreadable);
  EXPECT_EQ(Get("/inventory/v1/datacenters/d3"), unreadable);
  EXPECT_EQ(Get("/inventory/v1/ardentixs"), unreadable);
  EXPECT_EQ(Get("/inventory/v1/ardentixs/a1"), R"(200 {"datacenter":{},"id":"a1"})");
  EXPECT_EQ(Get("/inventory/v1/datacenters/d4"), "404 Access to inventory was failed.");

  const std::pair<int, std::string> answers[] = {{403, "403 Forbidden."}, {500, unexpected}, {200, unexpected}};
  for (const auto& [status, want] : answers) {
    signOn.Override("GET", "/app/v1/datacenters/d2/application-services", status, R"([{"port":"443"}])");
    EXPECT_EQ(Get("/inventory/v1/ardentixs"), want);
  }
  const Registry nowhere("https:///", {}, log);
  const restserver::Router lost = NewRouter(nowhere, log);
  const auto answer = http::testkit::Record(
      lost, http::testkit::IncomingRequest("GET", "/inventory/v1/datacenters", {{"X-Access-Token", "t"}}));
  EXPECT_EQ(std::to_string(answer.Status) + " " + answer.Body, unexpected);
}

TEST_F(InventoryTest, LogsTheRequestsThatHaveARoute) {
  EXPECT_EQ(Get("/"), "200 Hello World!");
  Get("/inventory/v1/datacenters?x=%0A1");
  EXPECT_THAT(TakeLog(), ElementsAre(MatchesRegex("GET / Index [0-9.]+(ns|µs|ms|s)"),
                                     MatchesRegex("GET /inventory/v1/datacenters\\?x=%0A1 InventoryV1DatacentersGet "
                                                  "[0-9.]+(ns|µs|ms|s)")));
  EXPECT_EQ(Get("/inventory/v1/elementmanagers"), "404 404 page not found\n");
  EXPECT_EQ(Ask("GET", "/inventory/v1/ardentixs/?a=1").Sent.Get("Location"), "/inventory/v1/ardentixs?a=1");
  EXPECT_EQ(Ask("GET", "//internal/inventory/v1/ardentixs/a").Sent.Get("Location"),
            "/internal/inventory/v1/ardentixs/a");
  EXPECT_EQ(Ask("POST", "/inventory/v1/ardentixs").Status, 405);
  EXPECT_THAT(TakeLog(), IsEmpty());
}

}  // namespace
}  // namespace lumeris::inventory
