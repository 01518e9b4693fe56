#include <csignal>

#include "base/http/client.h"
#include "base/http/testkit/raw_server.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "suite/inventoryapi/client.h"
#include "suite/testkit/service.h"
#include "suite/testkit/sign_on_server.h"

namespace lumeris::inventory {
namespace {

using testing::HasSubstr;
using Environment = std::map<std::string, std::string>;

class InventoryProgram : public testing::Test {
 protected:
  /// The outcome of a program that should not serve.
  testkit::Outcome RunWith(const Environment& changes) const {
    Environment all = environment;
    for (const auto& [name, value] : changes) {
      all[name] = value;
    }
    return testkit::Run({.Arguments = {testkit::BuiltProgram("inventory")}, .Environment = all});
  }

  const testkit::TempFolder certificates;
  const int port = testkit::FreePort();
  const Environment environment = {{"LUMERIS_INVENTORY_PORT", std::to_string(port)},
                                   {"VTR_CLIENT_ID", "id"},
                                   {"VTR_CLIENT_SECRET", "secret"},
                                   {"VTR_TOKEN_URI", "https://sign-on/token"},
                                   {"QZT_QJ_CA_CERT_DIR", certificates.Path()}};
};

TEST_F(InventoryProgram, AnswersFromTheRegistry) {
  suite::testkit::SignOnServer signOn;
  certificates.Write("sign-on.pem", signOn.Root());
  Environment complete = environment;
  complete["VTR_URI"] = signOn.URL();
  suite::testkit::Service service("inventory", complete, port);

  http::Request request = MUST(http::NewRequest({}, "GET", service.URL() + "/inventory/v1/datacenters"));
  request.Header.Set("X-Access-Token", signOn.IssueToken());
  EXPECT_EQ(MUST(io::ReadAll(*MUST(http::Client{}.Do(request)).Body)), "[]");

  // A context path of "/" doubles the slash, and the client follows to the clean path.
  signOn.Put("/app/v1/application-services/a1", R"({"name":"one"})");
  const inventoryapi::DefaultApiService client(inventoryapi::NewConfiguration(
      {.Protocol = "http", .Host = "127.0.0.1", .Port = std::to_string(port), .ContextPath = "/"}, {}));
  const Context caller = Context().With(restclient::ContextAccessToken, signOn.IssueToken());
  EXPECT_EQ(MUST(client.InternalInventoryV1ArdentixsIdGet(caller, "a1")).Value.DisplayName, "one");

  const http::Response lost = MUST(http::Client{}.Get({}, service.URL() + "/inventory/v1/datacenters"));
  EXPECT_EQ(lost.StatusCode, 401);
  EXPECT_EQ(lost.Header.Get("Content-Type"), "text/plain; charset=utf-8");

  request.Header.Set("X-Filler", std::string(64 << 10, 'x'));
  EXPECT_EQ(MUST(http::Client{}.Do(request)).StatusCode, 431);

  const std::string output = service.Process.AwaitOutput("Access Token does not set.");
  EXPECT_THAT(output, HasSubstr(" Environment variable: QZT_QJ_SKIP_CA_CERT_VERIFICATION is not set.\n"));
  EXPECT_THAT(output, HasSubstr(" Added sign-on.pem to Root CAs.\n"));
  EXPECT_THAT(output,
              testing::ContainsRegex("\n[0-9]{4}/[0-9]{2}/[0-9]{2} [0-9]{2}:[0-9]{2}:[0-9]{2} Server started\n"));
  EXPECT_THAT(output, HasSubstr(" GET /inventory/v1/datacenters InventoryV1DatacentersGet "));
}

TEST_F(InventoryProgram, SaysWhyItDoesNotServe) {
  const std::pair<Environment, std::string> cases[] = {
      {{{"LUMERIS_INVENTORY_PORT", ""}, {"VTR_CLIENT_ID", ""}},
       "Environment variable: LUMERIS_INVENTORY_PORT does not set."},
      {{{"VTR_CLIENT_SECRET", ""}}, "Environment variable: VTR_CLIENT_SECRET does not set."},
      {{}, "certificate verification is enable but no certificate is loaded"},
      {{{"QZT_QJ_SKIP_CA_CERT_VERIFICATION", "true"}, {"LUMERIS_INVENTORY_PORT", "no port"}}, "no port"},
  };
  for (const auto& [changes, want] : cases) {
    const testkit::Outcome outcome = RunWith(changes);
    EXPECT_EQ(outcome.Status, 1);
    EXPECT_THAT(outcome.Output, HasSubstr(want));
  }
}

TEST_F(InventoryProgram, LetsGoOfARegistryThatIsSilentWhenTheCallerLeaves) {
  http::testkit::RawServer registry;
  Environment complete = environment;
  complete["VTR_URI"] = registry.URL();
  complete["QZT_QJ_SKIP_CA_CERT_VERIFICATION"] = "true";
  suite::testkit::Service service("inventory", complete, port);

  http::testkit::RawClient caller(service.URL().substr(std::string_view("http://").size()));
  caller.Send("GET /inventory/v1/datacenters HTTP/1.1\r\nHost: a\r\nX-Access-Token: t\r\n\r\n");
  const std::unique_ptr<http::testkit::RawClient> asked = registry.Accept();
  EXPECT_THAT(asked->ReadThrough("\r\n\r\n"), HasSubstr("GET /portal/app/v1/datacenters HTTP/1.1\r\n"));
  EXPECT_EQ(MUST(io::ReadAll(*MUST(http::Client{}.Get({}, service.URL())).Body)), "Hello World!");
  caller.Conn().Close();
  EXPECT_EQ(MUST(asked->ReadToEnd()), "");
}

TEST_F(InventoryProgram, NamesItsCommitWhenItCrashes) {
  Environment complete = environment;
  complete["QZT_QJ_SKIP_CA_CERT_VERIFICATION"] = "true";
  suite::testkit::Service service("inventory", complete, port);
  service.Process.Signal(SIGABRT);
  EXPECT_THAT(service.Process.Wait().Output, testing::ContainsRegex("\ninventory \\(\\w+\\) has crashed: Aborted\n"));
}

}  // namespace
}  // namespace lumeris::inventory
