#include "pkg/login/social/testkit/openid_provider.h"

#include "base/json/json.h"
#include "base/net/testkit/certificates.h"
#include "base/text/strings.h"

namespace lumeris::social::testkit {
namespace {

using lumeris::testkit::Answer;
using lumeris::testkit::Caller;

std::string LocationOf(const Answer& answer) {
  if (!answer.Header.Has("Location")) {
    errors::Fail("expected a redirect, got %d: %s", answer.Status, answer.Body);
  }
  return std::string(answer.Header.Get("Location"));
}

}  // namespace

OpenIDProvider::OpenIDProvider() {
  const net::testkit::Authority authority;
  folder.Write("root.crt", authority.Root());
  for (const std::string owner : {"server", "client"}) {
    const net::testkit::Credentials credentials = authority.Issue();
    folder.Write(owner + ".crt", credentials.Certificate);
    folder.Write(owner + ".key", credentials.Key);
  }
}

std::string OpenIDProvider::Settings() const {
  return text::Format(R"([auth.generic_oauth]
enabled = true
client_id = console
client_secret = %s
use_pkce = true
auth_url = http://127.0.0.1:%s/auth
token_url = %s/token
api_url = %s/me
tls_client_ca = %s
tls_client_cert = %s
tls_client_key = %s
)",
                      ClientSecret, browserPort, URL(), URL(), folder / "root.crt", folder / "client.crt",
                      folder / "client.key");
}

void OpenIDProvider::Start(std::string_view rootURL, std::string_view authMethod) {
  const json::Value client =
      json::Value::Object({{"client_id", "console"},
                           {"client_secret", ClientSecret},
                           {"redirect_uris", json::Value::Array({text::Concat(rootURL, "login/generic_oauth")})},
                           {"token_endpoint_auth_method", authMethod}});
  process.emplace(
      lumeris::testkit::Command{.Arguments = {"node", "pkg/login/social/testkit/openid_provider.mjs", folder.Path(),
                                              browserPort, serverPort, MUST(json::Marshal(client))}});
  process->AwaitOutput("ready for requests");
}

void OpenIDProvider::SetAccount(std::string_view subject, std::string_view claims) const {
  folder.Write(text::Concat("account-", subject), claims);
}

std::string OpenIDProvider::Authorize(Caller& browser, std::string_view subject) const {
  // Cookies of its own, so that each login starts without a session at the provider.
  Caller visitor = Caller("http://127.0.0.1:" + browserPort).With("Content-Type", "application/x-www-form-urlencoded");
  std::string next = LocationOf(visitor.Get(LocationOf(browser.Get("/login/generic_oauth"))));
  for (const std::string& form :
       {text::Concat("prompt=login&password=any&login=", subject), std::string("prompt=consent")}) {
    next = LocationOf(visitor.Get(LocationOf(visitor.Post(next, form))));
  }
  return MUST(url::Parse(next)).RequestURI();
}

}  // namespace lumeris::social::testkit
