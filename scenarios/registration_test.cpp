#include "admin-tools/testkit/installation.h"
#include "base/http/client.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/installation.h"
#include "suite/testkit/service.h"

namespace lumeris {
namespace {

using testing::HasSubstr;

/// The variables of a property file as a service manager hands them to a service.
void Load(std::string_view file, std::map<std::string, std::string>& environment) {
  for (const std::string_view line : text::SplitViews(file, "\n")) {
    if (const auto [key, value, isSetting] = text::Cut(line, "="); isSetting) {
      environment[std::string(key)] = text::Trim(value, "\"");
    }
  }
}

std::string Get(const std::string& url, std::string_view token = "") {
  http::Request request = MUST(http::NewRequest({}, "GET", url));
  request.Header.Set("X-Access-Token", token);
  const http::Response response = MUST(http::Client{.FollowRedirects = false}.Do(std::move(request)));
  return response.Header.Has("Location") ? std::string(response.Header.Get("Location"))
                                         : MUST(io::ReadAll(*response.Body));
}

TEST(RegistrationScenario, TheSuiteRunsOnWhatTheSetUpWrote) {
  command::testkit::Installation product;
  product.Register();

  std::map<std::string, std::string> environment;
  for (const std::string_view file :
       {".system_environment", ".lumeris_host_info", ".vtr_client", ".vtr_configuration", ".vtr_customize"}) {
    Load(product.Read(text::Concat("~/system/", file)), environment);
  }
  const int inventoryPort = testkit::FreePort();
  environment["LUMERIS_INVENTORY_PORT"] = std::to_string(inventoryPort);
  const suite::testkit::Service inventory("inventory", environment, inventoryPort);
  EXPECT_THAT(Get(inventory.URL() + "/inventory/v1/ardentixs", product.Server.IssueToken()), HasSubstr("[]"));

  environment["QZT_QJ_INVENTORY_ACCESS_PROTOCOL"] = "http";
  environment["QZT_QJ_INVENTORY_ACCESS_HOST"] = "127.0.0.1";
  environment["QZT_QJ_INVENTORY_ACCESS_PORT"] = std::to_string(inventoryPort);
  environment["QZT_QJ_INVENTORY_ACCESS_URL_CONTEXT_PATH"] = "/";
  const int proxyPort = testkit::FreePort();
  const suite::testkit::Service proxy("apigard-server", environment, proxyPort, {"--port", std::to_string(proxyPort)});
  EXPECT_THAT(Get(proxy.URL() + "/v1/inventory/x/ardentixs"),
              testing::StartsWith(text::Concat(product.Server.URL(), "auth/authorize?")));

  std::map<std::string, std::string> settings;
  Load(product.Read("~/tessaly/user.conf"), settings);
  const testkit::Installation console;
  testkit::Command command = console.Server();
  command.Environment = settings;
  command.Environment["ZQ_AUTH_GENERIC_OAUTH_ENABLED"] = "true";
  command.Environment["ZQ_AUTH_GENERIC_OAUTH_CLIENT_ID"] = environment["VTR_CLIENT_ID"];
  const auto server = testkit::Installation::Start(command);
  const std::string site = text::Concat("http://", console.address);
  EXPECT_THAT(Get(site + "/login/generic_oauth"),
              testing::StartsWith(text::Concat(product.Server.URL(), "auth/authorize?")));
  const std::string page = Get(site + "/login");
  EXPECT_THAT(page, HasSubstr(R"("externalUserMngLinkName":"Go To Nexmoor User Management")"));
  EXPECT_THAT(page, HasSubstr(text::Format(R"("externalUserMngLinkUrl":"%sportal/#/users")", product.Server.URL())));
}

}  // namespace
}  // namespace lumeris
