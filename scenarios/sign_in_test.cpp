#include "base/http/client.h"
#include "base/http/cookie.h"
#include "base/http/testkit/nginx.h"
#include "base/http/transport.h"
#include "base/net/testkit/certificates.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "suite/testkit/openid_provider.h"
#include "suite/testkit/service.h"
#include "suite/testkit/sign_on_server.h"

namespace lumeris {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

/// The suite's gateway with the launcher behind it, and an Ardentix server. Both tell what reaches them.
constexpr std::string_view Servers = R"(
ssl_certificate server.crt;
ssl_certificate_key server.key;
server {
  listen 127.0.0.1:%d ssl;
  location /api-proxy/ { proxy_pass http://127.0.0.1:%d/; }
  location /inventory/ { proxy_pass http://127.0.0.1:%d; }
  location /internal/ { proxy_pass http://127.0.0.1:%d; }
  location /ujrw-launcher/v1/ { return 200 "launcher $request_uri [$http_cookie] $http_x_access_token"; }
}
server {
  listen 127.0.0.1:%d ssl;
  location / { return 200 "ardentix $request_uri [$http_cookie] $http_authorization"; }
}
)";

TEST(SignInScenario, OneSignInOpensEveryServerOfTheSuite) {
  const int gatewayPort = testkit::FreePort();
  const int proxyPort = testkit::FreePort();
  const int inventoryPort = testkit::FreePort();
  const int ardentixPort = testkit::FreePort();
  const std::string site = text::Format("https://localhost:%d/api-proxy", gatewayPort);

  const testkit::TempFolder folder;
  const net::testkit::Authority authority;
  const net::testkit::Credentials credentials = authority.Issue();
  folder.Write("server.crt", credentials.Certificate);
  folder.Write("server.key", credentials.Key);
  const http::testkit::Nginx nginx(
      folder, text::Format(Servers, gatewayPort, proxyPort, inventoryPort, inventoryPort, ardentixPort));

  suite::testkit::OpenIDProvider provider;
  provider.Start({.ClientID = "lumeris",
                  .RedirectURI = site + "/v1/oidc-callback?lumeris_redirect_url=*",
                  .AuthMethod = "client_secret_post"});
  provider.SetAccount("id-ann", "{}");
  suite::testkit::SignOnServer registry;
  registry.AcceptTokens([&](std::string_view token) {
    http::Request request = MUST(http::NewRequest({}, "GET", provider.BrowserURL() + "/me"));
    request.Header.Set("Authorization", text::Concat("Bearer ", token));
    return MUST(http::Client{}.Do(std::move(request))).StatusCode == 200;
  });
  registry.Put("/app/v1/application-services/a1",
               text::Format(R"({"type":"Ardentix","name":"one","baseUri":"https://127.0.0.1:%d/base"})", ardentixPort));

  const testkit::TempFolder certificates;
  certificates.Write("servers.pem", authority.Root() + registry.Root());
  const std::map<std::string, std::string> environment = {
      {"QZT_QJ_CA_CERT_DIR", certificates.Path()},
      {"LUMERIS_INVENTORY_PORT", std::to_string(inventoryPort)},
      {"VTR_URI", registry.URL()},
      {"QZT_QJ_INVENTORY_ACCESS_PROTOCOL", "https"},
      {"QZT_QJ_INVENTORY_ACCESS_HOST", "localhost"},
      {"QZT_QJ_INVENTORY_ACCESS_PORT", std::to_string(gatewayPort)},
      {"QZT_QJ_INVENTORY_ACCESS_URL_CONTEXT_PATH", "/"},  // The inventory redirects from the doubled slash.
      {"LUMERIS_HOSTNAME", "localhost"},
      {"LUMERIS_INTERNAL_IP", ""},
      {"LUMERIS_APIGW_PORT", std::to_string(gatewayPort)},
      {"VTR_CLIENT_ID", "lumeris"},
      {"VTR_CLIENT_SECRET", std::string(suite::testkit::OpenIDProvider::ClientSecret)},
      {"VTR_ISSUER_URI", provider.BrowserURL()},
      {"VTR_AUTHORIZATION_URI", provider.BrowserURL() + "/auth"},
      {"VTR_TOKEN_URI", provider.BrowserURL() + "/token"},
      {"VTR_USER_INFO_URI", provider.BrowserURL() + "/me"},
      {"VTR_LOGOUT_URI", provider.BrowserURL() + "/session/end"},
      {"VTR_SCOPES", "openid"}};
  const suite::testkit::Service inventory("inventory", environment, inventoryPort);
  const suite::testkit::Service proxy("apigard-server", environment, proxyPort, {"--port", std::to_string(proxyPort)});

  const http::Client client{.Transport = http::NewTransport({.TLS = {.InsecureSkipVerify = true}}),
                            .FollowRedirects = false};
  std::string session;
  const auto open = [&](const std::string& url) {
    http::Request request = MUST(http::NewRequest({}, "GET", url));
    request.Header.Set("Cookie", "lumeris_api_session=" + session);
    const http::Response response = MUST(client.Do(std::move(request)));
    for (const http::Cookie& cookie : http::ReadSetCookies(response.Header)) {
      session = cookie.Value;
    }
    return response.Header.Has("Location") ? std::string(response.Header.Get("Location"))
                                           : MUST(io::ReadAll(*response.Body));
  };
  const std::string page = site + "/v1/ardentix/a1/v1/volumes?limit=1";
  const std::string sentBack = open(provider.SignIn(open(page), "id-ann"));
  EXPECT_EQ(sentBack, page);
  EXPECT_THAT(open(page), StartsWith("ardentix /base/v1/volumes?limit=1 [] Bearer "));
  EXPECT_THAT(open(site + "/v1/ujrw-launcher/x/status"),
              testing::MatchesRegex(R"(launcher /ujrw-launcher/v1/status \[\] .+)"));
  EXPECT_THAT(open(site + "/v1/inventory/x/ardentixs"), HasSubstr(R"("id":"a1","display_name":"one")"));
  EXPECT_EQ(open(site + "/v1/logout"), provider.BrowserURL() + "/session/end");
  EXPECT_THAT(open(page), StartsWith(provider.BrowserURL() + "/auth?"));
}

}  // namespace
}  // namespace lumeris
