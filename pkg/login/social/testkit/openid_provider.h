#pragma once

#include <string>
#include <string_view>

#include "pkg/server/testkit/caller.h"
#include "suite/testkit/openid_provider.h"

namespace lumeris::social::testkit {

/// A real OpenID provider as the console's "generic_oauth". It insists on PKCE, and the console reaches it with a
/// client certificate.
///
///   OpenIDProvider provider;
///   Console console(provider.Settings());
///   provider.Start(console.Services().Cfg->AppURL);
///   provider.SetAccount("id-1", R"({"email":"ann@example.org"})");
///   browser.Get(provider.Authorize(browser, "id-1"));
class OpenIDProvider : public suite::testkit::OpenIDProvider {
 public:
  /// The section [auth.generic_oauth] in ini form. More keys of the section may follow it.
  std::string Settings() const;

  /// `authMethod` is the one way in which the client may authenticate.
  void Start(std::string_view rootURL, std::string_view authMethod = "client_secret_basic");

  /// Starts a login at the console, signs in at the provider and consents. Returns the path with the query at which the
  /// browser is to come back.
  std::string Authorize(lumeris::testkit::Caller& browser, std::string_view subject) const;
};

}  // namespace lumeris::social::testkit
