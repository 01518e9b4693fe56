#include "scenarios/testkit/installed_suite.h"

#include "base/http/client.h"
#include "base/http/cookie.h"
#include "base/http/testkit/nginx.h"
#include "base/http/transport.h"
#include "base/text/strings.h"

namespace lumeris::scenarios::testkit {

using lumeris::testkit::FreePort;
using suite::testkit::OpenIDProvider;
using suite::testkit::SignOnServer;

namespace {

constexpr std::string_view Gateway = R"(
ssl_certificate gateway.crt;
ssl_certificate_key gateway.key;
server {
  listen 127.0.0.1:%s ssl;
  default_type text/plain;
  location / { return 200 "$request_uri"; }
  location /api-proxy/ { proxy_pass http://127.0.0.1:%d/; }
  location /inventory/ { proxy_pass http://127.0.0.1:%d; }
  location /internal/ { proxy_pass http://127.0.0.1:%d; }
  location /ujrw-launcher/ { proxy_pass http://127.0.0.1:%d/; }
  location /sign-on/ { proxy_pass %s/; }
  %s
}
)";

/// Whether the provider has given the token, and it is still good.
std::function<bool(std::string_view)> TokensOf(const OpenIDProvider& provider) {
  return [&provider](std::string_view token) {
    http::Request request = MUST(http::NewRequest({}, "GET", provider.BrowserURL() + "/me"));
    request.Header.Set("Authorization", text::Concat("Bearer ", token));
    return MUST(http::Client{}.Do(std::move(request))).StatusCode == http::StatusOK;
  };
}

}  // namespace

ArdentixServers::ArdentixServers(SignOnServer& registry, const Server::Options& options)
    : One(options), Two(options), Three(options) {
  registry.Put("/app/v1/datacenters/oslo", R"({"name":"Oslo"})");
  registry.Put("/app/v1/datacenters/accra", R"({"name":"Accra"})");
  // People write the addresses with any number of slashes at the end.
  const std::tuple<std::string_view, std::string_view, std::string> places[] = {
      {"one", "oslo", One.URL()}, {"two", "oslo", Two.URL() + "/"}, {"three", "accra", Three.URL() + "//"}};
  for (const auto& [id, dataCenter, url] : places) {
    registry.Put(text::Concat("/app/v1/application-services/", id),
                 text::Format(R"({"type":"Ardentix","name":"%s","baseUri":"%s"})", id, url));
    registry.Put(text::Format("/app/v1/datacenters/%s/application-services/%s", dataCenter, id));
  }
}

void AddElementManager(SignOnServer& registry, std::string_view name, std::string_view serial,
                       std::string_view loginURL) {
  registry.Put(text::Concat("/app/v1/application-services/", name),
               text::Format(R"({"type":"BRANDEL","name":"%s","loginScreenUri":"%s","attributes":{"serial":"%s"}})",
                            name, loginURL, serial));
}

InstalledSuite::InstalledSuite(const Options& options)
    : Ardentix(Registry, {.AcceptsToken = TokensOf(Provider), .TLS = options.TLS}),
      launcher(lumeris::testkit::BuiltProgram("ujrw-launcher-server")) {
  Provider.Start({.ClientID = "lumeris", .RedirectURI = URL() + "/*", .AuthMethod = "client_secret_post"});
  Registry.AcceptTokens(TokensOf(Provider));

  const int proxyPort = FreePort();
  const int inventoryPort = FreePort();
  const int launcherPort = FreePort();
  const net::testkit::Credentials credentials = Authority.Issue();
  gatewayFolder.Write("gateway.crt", credentials.Certificate);
  gatewayFolder.Write("gateway.key", credentials.Key);
  gateway = std::make_unique<http::testkit::Nginx>(
      gatewayFolder, text::Format(Gateway, gatewayPort, proxyPort, inventoryPort, inventoryPort, launcherPort,
                                  Provider.BrowserURL(), options.Locations));

  certificates.Write("servers.pem", text::Concat(Authority.Root(), Registry.Root(), Ardentix.One.Root(),
                                                 Ardentix.Two.Root(), Ardentix.Three.Root()));
  // Of "localhost" no program checks the certificate.
  const std::string host = options.TLS ? "127.0.0.1" : "localhost";
  const std::string signOn = options.TLS ? URL() + "/sign-on" : Provider.BrowserURL();
  std::map<std::string, std::string> settings = {
      {"QZT_QJ_CA_CERT_DIR", certificates.Path()},
      {"QZT_QJ_INVENTORY_ACCESS_PROTOCOL", options.TLS ? "https" : "http"},
      {"QZT_QJ_INVENTORY_ACCESS_HOST", host},
      {"QZT_QJ_INVENTORY_ACCESS_PORT", options.TLS ? gatewayPort : std::to_string(inventoryPort)},
      {"QZT_QJ_INVENTORY_ACCESS_URL_CONTEXT_PATH", "/"},  // The inventory redirects from the doubled slash.
      {"LUMERIS_HOSTNAME", "localhost"},
      {"LUMERIS_INTERNAL_IP", ""},
      {"LUMERIS_APIGW_PORT", gatewayPort},
      {"LUMERIS_INVENTORY_PORT", std::to_string(inventoryPort)},
      {"LUMERIS_LAUNCHER_PORT", std::to_string(launcherPort)}};
  launcher.WriteProperties(".system_environment", text::Join(settings, "", [](const auto& setting) {
                             return setting.first + "=" + setting.second + "\n";
                           }));
  launching = std::make_unique<lumeris::testkit::Process>(lumeris::testkit::Command{.Arguments = {launcher.Program}});

  settings["QZT_QJ_INVENTORY_ACCESS_PROTOCOL"] = "https";
  settings["QZT_QJ_INVENTORY_ACCESS_PORT"] = gatewayPort;
  settings.insert({{"VTR_URI", Registry.URL()},
                   {"VTR_CLIENT_ID", "lumeris"},
                   {"VTR_CLIENT_SECRET", std::string(OpenIDProvider::ClientSecret)},
                   {"VTR_ISSUER_URI", Provider.BrowserURL()},
                   {"VTR_AUTHORIZATION_URI", Provider.BrowserURL() + "/auth"},
                   {"VTR_TOKEN_URI", signOn + "/token"},
                   {"VTR_USER_INFO_URI", signOn + "/me"},
                   {"VTR_LOGOUT_URI", Provider.BrowserURL() + "/session/end"},
                   {"VTR_SCOPES", "openid"}});
  inventory = std::make_unique<suite::testkit::Service>("inventory", settings, inventoryPort);
  proxy = std::make_unique<suite::testkit::Service>("apigard-server", settings, proxyPort,
                                                    std::vector<std::string>{"--port", std::to_string(proxyPort)});
  launcher.AwaitServer();
}

InstalledSuite::~InstalledSuite() = default;

Browser::Browser(const InstalledSuite& suite, std::string subject) : suite(suite), subject(std::move(subject)) {
  suite.Provider.SetAccount(this->subject, "{}");
}

Browser::Page Browser::Open(std::string url) {
  static const http::Client client{.Transport = http::NewTransport({.TLS = {.InsecureSkipVerify = true}}),
                                   .FollowRedirects = false};
  while (true) {
    const bool isAtGateway = url.starts_with(suite.URL() + "/");
    if (url.starts_with(suite.Provider.BrowserURL() + "/auth?")) {
      ++SignIns;
      url = suite.Provider.SignIn(url, subject);
      continue;
    }
    if (!isAtGateway && !url.starts_with(suite.Provider.BrowserURL() + "/")) {
      return {.URL = url};
    }
    http::Request request = MUST(http::NewRequest({}, "GET", url));
    if (isAtGateway) {
      for (const auto& [name, value] : cookies) {
        http::AddCookie(request.Header, name, value);
      }
    }
    const url::URL requested = request.URL;
    const http::Response response = MUST(client.Do(std::move(request)));
    if (isAtGateway) {
      for (const http::Cookie& cookie : http::ReadSetCookies(response.Header)) {
        cookies[cookie.Name] = cookie.Value;
      }
    }
    const std::optional<url::URL> next = MUST(http::Location(response, requested));
    if (!next) {
      return {.URL = url, .Status = response.StatusCode, .Body = MUST(io::ReadAll(*response.Body))};
    }
    url = next->String();
  }
}

}  // namespace lumeris::scenarios::testkit
