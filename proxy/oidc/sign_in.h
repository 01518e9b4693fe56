#pragma once

#include <optional>
#include <string>

#include "base/http/client.h"
#include "base/http/handler.h"
#include "base/oauth2/client.h"
#include "base/tasks/group.h"
#include "proxy/oidc/identity_token.h"
#include "proxy/oidc/session_cache.h"
#include "suite/linelog/line_writer.h"

namespace lumeris::oidc {

struct Settings {
  std::string ProductURL{};  ///< Of the gateway through which browsers reach this proxy, without "/" at the end.

  // The sign-on server, and this product's registration there.
  std::string IssuerURI{};
  std::string AuthorizationURI{};
  std::string TokenURI{};
  std::string UserInfoURI{};
  std::string LogoutURI{};
  std::string ClientID{};
  std::string ClientSecret{};
  std::string Scopes{};  ///< With spaces between them.
};

/// Signs browsers in at the suite's sign-on server, by the authorisation-code flow of OpenID Connect, and remembers
/// them by a cookie. Safe to use from many tasks at once.
///
/// The server's discovery document and keys are fetched anew for each look at an identity token.
class SignIn {
 public:
  /// The arguments must outlive it.
  SignIn(Settings settings, http::Sender transport, const linelog::LineWriter& log, tasks::Clock& clock);

  /// The access token of the browser's session. Nothing when the browser has been answered instead: it is sent to sign
  /// in, or refused. Renews a token whose identity token is no longer accepted.
  std::optional<std::string> Authenticate(http::ResponseWriter& writer, const http::Request& request);

  /// The browser comes back from the sign-on server, and is sent on to the address that it first asked for. A failure
  /// has answered nothing.
  Result<> Callback(http::ResponseWriter& writer, const http::Request& request);

  /// Ends the session here and sends the browser to end it at the sign-on server.
  void Logout(http::ResponseWriter& writer, const http::Request& request);

 private:
  EntryPtr GetSessionCache(const http::Request& request);
  void RedirectLoginUrl(http::ResponseWriter& writer, const http::Request& request);
  std::string CreateBaseUrl() const;
  oauth2::Client ClientFor(std::string redirectURL) const;

  Result<> VerifyAccessToken(const Context& ctx, const LumerisEntry& entry) const;

  /// The entry with a token that the sign-on server has just confirmed. A renewal goes on when its callers leave, since
  /// the old refresh token may be gone by then.
  Result<EntryPtr> Renew(const Context& ctx, const EntryPtr& entry);
  Result<EntryPtr> RefreshToken(const Context& ctx, const LumerisEntry& entry) const;

  const Settings settings;
  const http::Client client;
  const linelog::LineWriter& log;
  tasks::Clock& clock;
  SessionCache sessions;
  mutable KeySet keys;
  tasks::Group renewals{{}, tasks::Group::OnFailure::KeepGoing};
};

}  // namespace lumeris::oidc
