#pragma once

#include <atomic>
#include <string>
#include <string_view>
#include <vector>

#include "base/oauth2/endpoint.h"
#include "base/tasks/mutex.h"

/// The client's side of OAuth 2.0 (RFC 6749).
namespace lumeris::oauth2 {

inline constexpr errors::Named ErrNoRefreshToken{"oauth2: token expired and refresh token is not set"};

/// Where a client shows its id and secret to the token endpoint.
enum class AuthStyle {
  /// In the header and, when that is refused, in the form; from the first success on, only where it has worked.
  AutoDetect,
  InParams,
  InHeader,
};

struct Config {
  /// Without an id and a secret no credentials are sent, as the JWT bearer grant wants it.
  std::string ClientID{};
  std::string ClientSecret{};
  std::string AuthURL{};
  std::string TokenURL{};
  AuthStyle Style = AuthStyle::AutoDetect;
  std::string RedirectURL{};
  /// For `AuthCodeURL`.
  std::vector<std::string> Scopes{};
};

/// One registration at an authorisation server. Safe to use from any thread. Requests travel through `via`, and fail as
/// `FetchToken` does.
class Client {
 public:
  Client(Config config, const tasks::Clock& clock)
      : config(std::move(config)), clock(clock), style(this->config.Style) {}

  /// Where to send the user's browser. `options` are further parameters.
  std::string AuthCodeURL(std::string_view state, url::Values options = {}) const;

  /// Trades the code that the browser brought back for a token.
  Result<Token> Exchange(const Context& ctx, const http::Client& via, std::string_view code,
                         url::Values options = {}) const;

  /// `token` while it is valid, otherwise its successor, which keeps the refresh token unless a new one was issued.
  Result<Token> Renew(const Context& ctx, const http::Client& via, const Token& token) const;

  /// Any other grant: `{{"grant_type", "client_credentials"}, {"scope", "read"}}`.
  Result<Token> Grant(const Context& ctx, const http::Client& via, const url::Values& form) const;

  /// `via` with the token on each request, renewed as needed. The token does not follow a redirect to another host.
  /// This client must outlive the one that it returns.
  http::Client Authorized(http::Client via, Token token) const;

 private:
  Result<Token> Post(const Context& ctx, const http::Client& via, url::Values form, AuthStyle where) const;

  const Config config;
  const tasks::Clock& clock;
  mutable std::atomic<AuthStyle> style;
};

/// Holds a token and renews it when it runs out, once for all who ask at that time. Safe to use from any thread.
class TokenSource {
 public:
  TokenSource(const Client& client, http::Client via, oauth2::Token first)
      : client(client), via(std::move(via)), current(std::move(first)) {}

  Result<oauth2::Token> Token(const Context& ctx);

 private:
  const Client& client;
  const http::Client via;
  tasks::Mutex mutex;
  oauth2::Token current;
};

}  // namespace lumeris::oauth2
