#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::suite::testkit {

/// A real OpenID provider, npm's oidc-provider. It gives access tokens for an hour and refresh tokens for one use, and
/// takes any password. Browsers reach it over HTTP; there is also a port for TLS with a client certificate.
///
///   OpenIDProvider provider;
///   provider.Start({.ClientID = "proxy", .RedirectURI = "https://proxy/callback?*"});
///   provider.SetAccount("id-1", R"({"email":"ann@example.org"})");
///   browser.Get(provider.SignIn(addressOfTheLogin, "id-1"));
class OpenIDProvider {
 public:
  static constexpr std::string_view ClientSecret = "the client's s3cret: 100% +&=";

  /// Its one client.
  struct Client {
    std::string_view ClientID;
    std::string RedirectURI;  ///< A "*" at the end stands for any text.
    /// The one way in which it may authenticate.
    std::string_view AuthMethod = "client_secret_basic";
    bool InsistsOnPKCE = false;
  };

  OpenIDProvider();

  void Start(const Client& client);

  /// A JSON object with "email", "name", "preferred_username" and "groups". The groups are not in the ID token.
  void SetAccount(std::string_view subject, std::string_view claims) const;

  /// Follows a redirect to the provider, signs in there and consents. Returns where the browser is sent back to.
  std::string SignIn(std::string_view authorizationURL, std::string_view subject) const;

  /// Where browsers reach it. This is also its name as an issuer.
  std::string BrowserURL() const { return "http://127.0.0.1:" + browserPort; }
  /// The port for TLS. In `Folder` are its root.crt, and client.crt with client.key to show there.
  std::string URL() const { return "https://127.0.0.1:" + serverPort; }

  const lumeris::testkit::TempFolder Folder;

 private:
  const std::string browserPort = std::to_string(lumeris::testkit::FreePort());
  const std::string serverPort = std::to_string(lumeris::testkit::FreePort());
  std::optional<lumeris::testkit::Process> process;
};

}  // namespace lumeris::suite::testkit
