/*
 * Connects the suite's OpenID provider to the console: `Settings` tells the console where the
 * provider is, `Start` tells the provider about the console, and `Authorize` walks a browser
 * through the login between them.
 */
#include "pkg/login/social/testkit/openid_provider.h"

#include "base/text/strings.h"

namespace lumeris::social::testkit {

std::string OpenIDProvider::Settings() const {
  return text::Format(R"([auth.generic_oauth]
enabled = true
client_id = console
client_secret = %s
use_pkce = true
auth_url = %s/auth
token_url = %s/token
api_url = %s/me
tls_client_ca = %s
tls_client_cert = %s
tls_client_key = %s
)",
                      ClientSecret, BrowserURL(), URL(), URL(), Folder / "root.crt", Folder / "client.crt",
                      Folder / "client.key");
}

void OpenIDProvider::Start(std::string_view rootURL, std::string_view authMethod) {
  suite::testkit::OpenIDProvider::Start({.ClientID = "console",
                                         .RedirectURI = text::Concat(rootURL, "login/generic_oauth"),
                                         .AuthMethod = authMethod,
                                         .InsistsOnPKCE = true});
}

std::string OpenIDProvider::Authorize(lumeris::testkit::Caller& browser, std::string_view subject) const {
  // The header is copied because the response is a temporary that ends with this statement.
  const std::string login(browser.Get("/login/generic_oauth").Header.Get("Location"));
  return MUST(url::Parse(SignIn(login, subject))).RequestURI();
}

}  // namespace lumeris::social::testkit
