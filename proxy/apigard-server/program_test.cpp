#include <csignal>

#include "base/http/client.h"
#include "base/http/cookie.h"
#include "base/http/testkit/raw_server.h"
#include "base/http/testkit/test_server.h"
#include "base/http/transport.h"
#include "base/tasks/signal.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "base/websocket/dial.h"
#include "base/websocket/testkit/accept.h"
#include "suite/testkit/openid_provider.h"
#include "suite/testkit/service.h"

namespace lumeris {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;
using Environment = std::map<std::string, std::string>;

constexpr std::string_view Site = "https://192.0.2.1/api-proxy";

/// Of a proxy whose sign-on server is at `provider`, and whose local gateway listens at `gatewayPort`.
Environment EnvironmentFor(const std::string& provider, const std::string& gatewayPort) {
  return {{"QZT_QJ_INVENTORY_ACCESS_PROTOCOL", "https"},
          {"QZT_QJ_INVENTORY_ACCESS_HOST", "localhost"},
          {"QZT_QJ_INVENTORY_ACCESS_PORT", gatewayPort},
          {"LUMERIS_INTERNAL_IP", "192.0.2.1"},
          {"LUMERIS_APIGW_PORT", "443"},
          {"VTR_CLIENT_ID", "proxy"},
          {"VTR_CLIENT_SECRET", std::string(suite::testkit::OpenIDProvider::ClientSecret)},
          {"VTR_ISSUER_URI", provider},
          {"VTR_AUTHORIZATION_URI", provider + "/auth"},
          {"VTR_TOKEN_URI", provider + "/token"},
          {"VTR_USER_INFO_URI", provider + "/me"},
          {"VTR_LOGOUT_URI", provider + "/session/end"},
          {"VTR_SCOPES", "openid"},
          {"QZT_QJ_SKIP_CA_CERT_VERIFICATION", "true"}};
}

class Proxy {
 public:
  explicit Proxy(const Environment& environment, int port = testkit::FreePort())
      : Service("apigard-server", environment, port, {"--host=127.0.0.1", "-p", std::to_string(port)}) {}

  /// The answer to a browser with the cookie of the last one.
  http::Response Open(std::string_view target, std::string_view method = "GET") {
    http::Request request = MUST(http::NewRequest({}, method, text::Concat(Service.URL(), target)));
    request.Header.Set("Cookie", Cookies);
    request.Header.Set("X-Access-Token", "forged");
    http::Response response = MUST(http::Client{.FollowRedirects = false}.Do(std::move(request)));
    for (const http::Cookie& cookie : http::ReadSetCookies(response.Header)) {
      Cookies = text::Concat("mine=1; ", cookie.Name, "=", cookie.Value);
    }
    return response;
  }

  /// "STATUS BODY"
  std::string Read(std::string_view target, std::string_view method = "GET") {
    const http::Response response = Open(target, method);
    return text::Format("%d %s", response.StatusCode, MUST(io::ReadAll(*response.Body)));
  }

  suite::testkit::Service Service;
  std::string Cookies;
};

/// The suite behind its gateway on this machine: the inventory's internal API, and servers that tell what reached them.
class Suite {
 public:
  std::string Port() const { return std::string(text::Cut(server.Address(), ":").After); }

  tasks::Signal FirstPieceWasRead;

  /// A request that is answered only when nobody waits any more.
  struct SilentCall {
    tasks::Signal Began;
    tasks::Signal Ended;
  };
  std::map<std::string, SilentCall, std::less<>> SilentCalls;

 private:
  void Serve(http::ResponseWriter& writer, http::Request& request) {
    if (const auto silent = SilentCalls.find(request.URL.Path); silent != SilentCalls.end()) {
      silent->second.Began.Set();
      const Error whenTheProxyLeaves = tasks::WaitForEnd(request.Context);
      return silent->second.Ended.Set();
    }
    constexpr std::string_view Inventory = "/internal/inventory/v1/ardentixs/";
    if (request.URL.Path.starts_with(Inventory)) {
      return ServeInventory(writer, request.URL.Path.substr(Inventory.size()));
    }
    if (request.URL.Path.ends_with("/socket")) {
      const auto connection = websocket::testkit::Accept(writer, request);
      const websocket::Message message = MUST(connection->Read({}));
      return MUST(connection->Write({}, message.Opcode, "echo of " + message.Data));
    }
    if (request.URL.Path.ends_with("/pieces")) {
      MUST(writer.Write("first"));
      writer.Flush();
      MUST(FirstPieceWasRead.Wait(request.Context));
      return MUST(writer.Write("second"));
    }
    const std::string_view bearer = request.Header.Get("Authorization");
    const std::string_view token = request.Header.Get("X-Access-Token");
    writer.WriteHeader(request.URL.Path.ends_with("/teapot") ? 418 : 200);
    MUST(writer.Write(text::Format("%s host=%s bearer=%v token=%s cookie=%s", request.RequestURI, request.Host,
                                   bearer.starts_with("Bearer ") && bearer.size() > 20,
                                   token.size() > 20 ? "the user's" : token, request.Header.Get("Cookie"))));
  }

  void ServeInventory(http::ResponseWriter& writer, std::string_view id) {
    const std::map<std::string_view, std::pair<int, std::string>> answers = {
        {"7", {200, text::Format(R"({"url":"https://localhost:%s/base"})", Port())}},
        {"gone", {200, R"({"url":"http://127.0.0.1:1/base"})"}},
        {"odd", {200, R"({"url":"http://a:b"})"}},
        {"none", {200, "{}"}},
        {"expired", {401, ""}},
        {"broken", {500, R"({"errorMessage":"secret"})"}},
        {"junk", {200, "junk"}},
    };
    const auto found = answers.find(id);
    const auto& [status, body] = found != answers.end() ? found->second : std::pair(404, std::string());
    writer.Header().Set("Content-Type", "application/json");
    writer.WriteHeader(status);
    MUST(writer.Write(body));
  }

  const http::testkit::TestServer server = http::testkit::TestServer::WithTLS(std::bind_front(&Suite::Serve, this));
};

class SignedInTest : public testing::Test {
 protected:
  SignedInTest() {
    provider.Start({.ClientID = "proxy",
                    .RedirectURI = text::Concat(Site, "/v1/oidc-callback?lumeris_redirect_url=*"),
                    .AuthMethod = "client_secret_post"});
    provider.SetAccount("id-ann", "{}");
    const http::Response sentAway = proxy.Open("/v1/ujrw-launcher/x/");
    const std::string back = provider.SignIn(sentAway.Header.Get("Location"), "id-ann");
    EXPECT_EQ(proxy.Open(back.substr(Site.size())).Header.Get("Location"), text::Concat(Site, "/v1/ujrw-launcher/x/"));
  }

  suite::testkit::OpenIDProvider provider;
  Suite suite;
  Proxy proxy{EnvironmentFor(provider.BrowserURL(), suite.Port())};
};

TEST_F(SignedInTest, CallsReachTheirServersAndFailuresAreTold) {
  const std::string host(text::TrimPrefix(proxy.Service.URL(), "http://"));
  const std::pair<std::string, std::string> cases[] = {
      {"/v1/ardentix/7/a%20b%3Fc/100%25%2F?b=2&a=%31",
       "200 /base/a%20b%3Fc/100%25/?b=2&a=%31 host=" + host + " bearer=true token=forged cookie="},
      {"/v1/ujrw-launcher/x/", "200 /ujrw-launcher/v1/ host=" + host + " bearer=false token=the user's cookie="},
      {"/v1/inventory/x/teapot", "418 /inventory/v1/teapot host=" + host + " bearer=false token=the user's cookie="},
      {"/v1/Ardentix/7/", "404 Unknown API type: Ardentix."},
      {"/v1/ardentix/8%0A/", "404 API instance (API Type: ardentix, API ID: 8\n) not found"},
      {"/v1/ardentix/expired/", "401 Failed to authenticate with specified access token."},
      {"/v1/ardentix/broken/", "500 Failed to access to Ardentix inventory (detail: 500 Internal Server Error)."},
      {"/v1/ardentix/7", "404 404 page not found\n"},
  };
  for (const auto& [target, want] : cases) {
    EXPECT_EQ(proxy.Read(target), want) << target;
  }
  EXPECT_THAT(proxy.Read("/v1/ardentix/junk/"), StartsWith("500 Failed to access to Ardentix inventory (detail: "));
  EXPECT_THAT(proxy.Read("/v1/ardentix/gone/a?b"), AllOf(StartsWith("500 "), HasSubstr("refused")));
  EXPECT_THAT(proxy.Read("/v1/ardentix/odd/"), StartsWith("500 parse "));
  EXPECT_THAT(proxy.Read("/v1/ardentix/none/"), StartsWith("500 "));
  EXPECT_EQ(proxy.Read("/v1/logout", "POST"), "405 405 method not allowed");
  EXPECT_EQ(proxy.Read("/v1/oidc-callback?code=hidden&%73tate=hidden&a=1"),
            "401 Invalid operation: it may have been called by an incorrect procedure");

  const std::string output = proxy.Service.Process.AwaitOutput("GET /v1/oidc-callback");
  for (const std::string line : {
           "[INFO]  200 OK: GET /v1/ardentix/7/a b?c/100%/?b=2&a=%31\n",
           "[ERROR] 418 : GET /v1/inventory/x/teapot\n",
           "[ERROR] API instance (API Type: ardentix, API ID: 8%0A) not found\n",
           "[ERROR] 404 Not Found: GET /v1/ardentix/8%0A/\n",
           "[ERROR] GET \"http://127.0.0.1:1/base/a?b\": dial tcp 127.0.0.1:1: connect: connection refused\n",
           "[ERROR] 500 Internal Server Error: GET /base/a?b\n",
           "[ERROR] 405 Method Not Allowed: POST /v1/logout\n",
       }) {
    EXPECT_THAT(output, HasSubstr(line));
  }
  EXPECT_THAT(
      proxy.Service.Process.AwaitOutput("&a=1\n"),
      AllOf(HasSubstr("/v1/oidc-callback?code=*********&%73tate=*********&a=1\n"), testing::Not(HasSubstr("hidden"))));
}

TEST_F(SignedInTest, BodiesStreamAndWebSocketsPass) {
  const http::Response answer = proxy.Open("/v1/ardentix/7/pieces");
  std::string piece(5, ' ');
  MUST(io::ReadFull(*answer.Body, piece));
  EXPECT_EQ(piece, "first");
  suite.FirstPieceWasRead.Set();
  EXPECT_EQ(MUST(io::ReadAll(*answer.Body)), "second");

  const http::Sender withCookies = http::RoundTripperFunc([this](http::Request request) {
    request.Header.Set("Cookie", proxy.Cookies);
    return http::DefaultTransport()->RoundTrip(std::move(request));
  });
  const url::URL socket =
      MUST(url::Parse(text::ReplaceAll(proxy.Service.URL(), "http", "ws") + "/v1/ardentix/7/socket"));
  const auto connection = MUST(websocket::Dial({}, *withCookies, socket, 100));
  MUST(connection->Write({}, websocket::Opcode::Text, "hello"));
  EXPECT_EQ(MUST(connection->Read({})).Data, "echo of hello");
}

TEST_F(SignedInTest, ABrowserThatLeavesIsNoFailure) {
  const std::pair<std::string, std::string> cases[] = {
      {"/v1/ardentix/silent/", "/internal/inventory/v1/ardentixs/silent"},
      {"/v1/inventory/x/silent", "/inventory/v1/silent"},
  };
  for (const auto& [target, asked] : cases) {
    suite.SilentCalls[asked];
  }
  for (const auto& [target, asked] : cases) {
    http::testkit::RawClient browser(text::TrimPrefix(proxy.Service.URL(), "http://"));
    browser.Send(text::Format("GET %s HTTP/1.1\r\nHost: a\r\nCookie: %s\r\n\r\n", target, proxy.Cookies));
    MUST(suite.SilentCalls[asked].Began.Wait({}));
    browser.Conn().Close();
    MUST(suite.SilentCalls[asked].Ended.Wait({}));
    proxy.Service.Process.AwaitOutput("[INFO]  The client left: ");
    proxy.Service.Process.AwaitOutput(
        text::Format(R"(GET "https://localhost:%s%s": context canceled)", suite.Port(), asked));
  }
  proxy.Open("/none");
  EXPECT_THAT(text::Split(proxy.Service.Process.AwaitOutput("GET /none\n"), "\n"),
              testing::Not(testing::Contains(
                  AllOf(HasSubstr("[ERROR]"), testing::AnyOf(HasSubstr("cancel"), HasSubstr("silent"))))));
}

TEST(ProxyProgram, LetsGoOfASilentSignOnServerWhenTheBrowserLeaves) {
  http::testkit::RawServer signOn;
  Proxy proxy(EnvironmentFor(signOn.URL(), "1"));
  const std::string sentAway(proxy.Open("/v1/inventory/x/").Header.Get("Location"));
  const url::Values query = MUST(url::Parse(sentAway)).Query();

  http::testkit::RawClient browser(text::TrimPrefix(proxy.Service.URL(), "http://"));
  browser.Send(text::Format("GET /v1/oidc-callback?code=c&state=%s HTTP/1.1\r\nHost: a\r\nCookie: %s\r\n\r\n",
                            query.Get("state"), proxy.Cookies));
  const std::unique_ptr<http::testkit::RawClient> asked = signOn.Accept();
  EXPECT_THAT(asked->ReadThrough("grant_type=authorization_code"), StartsWith("POST /token HTTP/1.1\r\n"));
  EXPECT_EQ(proxy.Open("/v1/logout").StatusCode, 307);
  browser.Conn().Close();
  asked->ReadToEnd().Ignore();
}

TEST(ProxyProgram, SaysWhyItDoesNotServe) {
  const Environment complete = EnvironmentFor("http://127.0.0.1:1", "1");
  const auto with = [&](const std::string& name, const std::string& value) {
    Environment changed = complete;
    changed[name] = value;
    return changed;
  };
  Environment withoutScopes = complete;
  withoutScopes.erase("VTR_SCOPES");
  const struct {
    Environment Variables;
    std::vector<std::string> Options;
    int Status;
    std::string Output;
  } cases[] = {
      {{}, {"--help"}, 1, "[FATAL] Environment variable: QZT_QJ_INVENTORY_ACCESS_PROTOCOL not set.\n"},
      {withoutScopes, {}, 1, "[FATAL] Environment variable: VTR_SCOPES not set.\n"},
      {with("LUMERIS_INTERNAL_IP", ""), {}, 1, "[FATAL] Environment variable: LUMERIS_INTERNAL_IP not set.\n"},
      {with("QZT_QJ_SKIP_CA_CERT_VERIFICATION", ""),
       {},
       1,
       "[FATAL] certificate verification is enable but no certificate is loaded\n"},
      {complete, {"--port", "none"}, 1, R"(invalid value "none" for flag -port)"},
      {complete, {"serve"}, 1, "unexpected argument: serve"},
      {complete, {"--host", "192.0.2.1"}, 1, "[INFO]  apigard-server starting listening on 192.0.2.1:25082...\n"},
      {complete, {"--host", "2001:db8::1"}, 1, "[INFO]  apigard-server starting listening on [2001:db8::1]:25082...\n"},
      {complete, {"--help"}, 0, "Port Number (default 25082)"},
      {complete, {"-version"}, 0, "apigard-server version 1.0.0\n"},
  };
  for (const auto& [variables, options, status, want] : cases) {
    std::vector<std::string> arguments = {testkit::BuiltProgram("apigard-server")};
    arguments.insert(arguments.end(), options.begin(), options.end());
    const testkit::Outcome outcome = testkit::Run({.Arguments = arguments, .Environment = variables});
    EXPECT_EQ(outcome.Status, status) << outcome.Output;
    EXPECT_THAT(outcome.Output, HasSubstr(want));
  }
}

TEST(ProxyProgram, EndsOnSignals) {
  for (const int number : {SIGHUP, SIGINT, SIGQUIT, SIGTERM}) {
    Proxy proxy(EnvironmentFor("http://127.0.0.1:1", "1"));
    proxy.Service.Process.Signal(number);
    const testkit::Outcome outcome = proxy.Service.Process.Wait();
    EXPECT_EQ(outcome.Status, 128 + number);
    EXPECT_THAT(outcome.Output,
                HasSubstr(text::Format("[INFO]  apigard-server is being terminated with signal %d...\n", number)));
  }
}

TEST(ProxyProgram, NamesItsCommitWhenItCrashes) {
  Proxy proxy(EnvironmentFor("http://127.0.0.1:1", "1"));
  proxy.Service.Process.Signal(SIGABRT);
  EXPECT_THAT(proxy.Service.Process.Wait().Output,
              testing::ContainsRegex("\napigard-server \\(\\w+\\) has crashed: Aborted\n"));
}

}  // namespace
}  // namespace lumeris
