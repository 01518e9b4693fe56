#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "pkg/server/testkit/caller.h"

namespace lumeris::social::testkit {

/// A real OpenID provider, npm's oidc-provider, as the console's "generic_oauth". It insists on PKCE, and gives access
/// tokens for an hour and refresh tokens for one use. Browsers reach it over HTTP, the console over TLS with a client
/// certificate.
///
///   OpenIDProvider provider;
///   Console console(provider.Settings());
///   provider.Start(console.Services().Cfg->AppURL);
///   provider.SetAccount("id-1", R"({"email":"ann@example.org"})");
///   browser.Get(provider.Authorize(browser, "id-1"));
class OpenIDProvider {
 public:
  static constexpr std::string_view ClientSecret = "the client's s3cret: 100% +&=";

  OpenIDProvider();

  /// The section [auth.generic_oauth] in ini form. More keys of the section may follow it.
  std::string Settings() const;

  /// `authMethod` is the one way in which the client may authenticate.
  void Start(std::string_view rootURL, std::string_view authMethod = "client_secret_basic");

  /// A JSON object with "email", "name", "preferred_username" and "groups". The groups are not in the ID token.
  void SetAccount(std::string_view subject, std::string_view claims) const;

  /// Starts a login at the console, signs in at the provider and consents. Answers the path with the query at which the
  /// browser is to come back.
  std::string Authorize(lumeris::testkit::Caller& browser, std::string_view subject) const;

  /// Where the console reaches it.
  std::string URL() const { return "https://127.0.0.1:" + serverPort; }

 private:
  const lumeris::testkit::TempFolder folder;
  const std::string browserPort = std::to_string(lumeris::testkit::FreePort());
  const std::string serverPort = std::to_string(lumeris::testkit::FreePort());
  std::optional<lumeris::testkit::Process> process;
};

}  // namespace lumeris::social::testkit
