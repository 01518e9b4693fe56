#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

#include "pkg/api/response/response.h"
#include "pkg/middleware/cookies/cookies.h"

// clang-format off
namespace lumeris {
namespace models { class UserTokenService; }
namespace secrets { class Service; }
namespace user { class Service; struct User; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// Where to go after the login, as the guards have left it. `GetCookie` unescapes it, and once is enough.
inline constexpr std::string_view RedirectToCookieName = "redirect_to";
/// Why the last login failed, encrypted, for the login page to show.
inline constexpr std::string_view LoginErrorCookieName = "login_error";

/// Whether a return address stays inside the console, which is served below `appSubURL`. Refuses with
/// `login::ErrInvalidRedirectTo`, `ErrAbsoluteRedirectTo` or `ErrForbiddenRedirectTo`.
Result<> ValidateRedirectTo(std::string_view address, std::string_view appSubURL);

/// The steps that all interactive ways of signing in share. Safe to use from any thread.
class SignIn {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    models::UserTokenService& AuthTokens;
    secrets::Service& Secrets;
    user::Service& Users;
  };

  explicit SignIn(const Services& services) : services(services) {}

  /// Opens a session for the request's browser and writes its cookie. A service account is refused. So is, with
  /// `login::ErrInvalidCredentials`, who has signed in by the password of `user` when that is no longer the account's.
  Result<> LoginUserWithUser(const user::User& user, models::ReqContext& c) const;

  Result<> ValidateRedirectTo(std::string_view address) const;

  cookies::CookieOptions CookieOptionsFromCfg() const;

  /// `maxAge` is in seconds.
  Result<> TrySetEncryptedCookie(models::ReqContext& c, std::string_view name, std::string_view text,
                                 int64_t maxAge) const;

  /// Nothing when the cookie is missing or not of our making.
  std::optional<std::string> TryGetEncryptedCookie(const models::ReqContext& c, std::string_view name) const;

  /// Logs the error with the pairs, and sends the browser to the login page, which shows its text once.
  response::RedirectResponse RedirectResponseWithError(models::ReqContext& c, const Error& error,
                                                       std::initializer_list<text::Arg> pairs = {}) const;

  /// Writes the answer of `RedirectResponseWithError` at once.
  void RedirectWithError(models::ReqContext& c, const Error& error, std::initializer_list<text::Arg> pairs = {}) const {
    RedirectResponseWithError(c, error, pairs).WriteTo(c);
  }

 private:
  const Services services;
};

}  // namespace lumeris::api
