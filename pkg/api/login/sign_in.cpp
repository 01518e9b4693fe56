/*
 * Checks return addresses, opens sessions and carries short encrypted texts in cookies for the
 * sign-in handlers. LoginUserWithUser creates the session token first and then checks the password
 * again, so the session cookie goes out only when both have succeeded. RedirectResponseWithError
 * leaves the error text in an encrypted cookie and sends the browser to the login page. SignIn
 * changes no state of its own; what a request produces goes into its ReqContext.
 */
#include "pkg/api/login/sign_in.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/text/strings.h"
#include "base/url/url.h"
#include "pkg/infra/network/address.h"
#include "pkg/login/errors.h"
#include "pkg/login/stored_password.h"
#include "pkg/models/req_context.h"
#include "pkg/models/user_token_service.h"
#include "pkg/services/secrets/secrets.h"
#include "pkg/services/user/model.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

// In seconds, so the text of a failed login expires after a minute.
constexpr int64_t LoginErrorMaxAge = 60;

// The byte is unsigned so that values from 0x80 up, as in UTF-8 text, don't turn negative and
// count as below a space.
bool IsControl(unsigned char byte) {
  return byte < ' ' || byte == 0x7F;
}

/// Browsers read a backslash as a slash, and two of them as the start of a host.
bool IsPathOnThisHost(std::string_view path) {
  return path.starts_with('/') && !path.starts_with("//") && !path.starts_with("/\\");
}

}  // namespace

Result<> ValidateRedirectTo(std::string_view address, std::string_view appSubURL) {
  // Browsers drop tabs and line breaks before they read an address.
  if (std::ranges::any_of(address, IsControl)) {
    return login::ErrInvalidRedirectTo;
  }
  const url::URL target = TRY_OR(url::Parse(address), login::ErrInvalidRedirectTo);
  if (target.IsAbs()) {
    return login::ErrAbsoluteRedirectTo;
  }
  // The raw text and the parsed path can differ, so both are tested: "//host/x" parses to the path
  // "/x", and only the raw text shows the host.
  if (!IsPathOnThisHost(address) || !IsPathOnThisHost(target.Path)) {
    return login::ErrForbiddenRedirectTo;
  }
  // The added slash ends the comparison at a whole segment. Below "/console", "/console/x" passes
  // while "/consolex" and the bare "/console" are refused.
  if (!target.Path.starts_with(text::Concat(appSubURL, "/"))) {
    return login::ErrInvalidRedirectTo;
  }
  return {};
}

Result<> SignIn::ValidateRedirectTo(std::string_view address) const {
  return api::ValidateRedirectTo(address, services.Cfg.AppSubURL);
}

Result<> SignIn::LoginUserWithUser(const user::User& user, models::ReqContext& c) const {
  // Sessions are for people.
  if (user.ID <= 0 || user.IsServiceAccount) {
    return errors::New("could not login user");
  }
  const std::string address = c.RemoteAddr();
  // An address that doesn't parse doesn't stop the login; the token is then created without an IP.
  const std::optional<net::IP> clientIP = network::GetIPFromAddress(address).OrNothing();
  if (!clientIP) {
    c.Logger.Debug("Failed to get IP from client address", "addr", address);
  }
  c.Logger.Debug("Got IP address from client address", "addr", address, "ip", clientIP ? clientIP->String() : "");

  models::UserToken token =
      TRY_OR(services.AuthTokens.CreateToken(c.Ctx(), user, clientIP, c.Req().Header.Get("User-Agent")),
             errors::Format("failed to create auth token: %w", error));
  // Checked once the token exists, so that a password changed while it was being created is still
  // noticed. The result of the revocation is ignored, and the caller gets the refusal itself.
  if (Result<> stands = login::CheckPasswordStands(c.Ctx(), services.Users, user); !stands) {
    // Nobody has the new session's cookie, but it would be listed among the user's sessions.
    services.AuthTokens.RevokeToken(c.Ctx().Detached(), token, /*soft=*/false).Ignore();
    return stands;
  }
  // The token is moved from here, so the cookie below has to read it through c.UserToken.
  c.UserToken = std::make_shared<models::UserToken>(std::move(token));
  c.Logger.Info("Successful Login", "User", user.Email, "remote_addr", address);
  cookies::WriteSessionCookie(c, services.Cfg, c.UserToken->UnhashedToken, services.Cfg.LoginMaxLifetime);
  return {};
}

cookies::CookieOptions SignIn::CookieOptionsFromCfg() const {
  const setting::Cfg& cfg = services.Cfg;
  // AppSubURL is empty when the console is served at the root, and the cookie path then has to be
  // "/".
  return {.Path = cfg.AppSubURL.empty() ? "/" : cfg.AppSubURL,
          .Secure = cfg.CookieSecure,
          .SameSiteDisabled = cfg.CookieSameSiteDisabled,
          .SameSiteMode = cfg.CookieSameSiteMode};
}

Result<> SignIn::TrySetEncryptedCookie(models::ReqContext& c, std::string_view name, std::string_view text,
                                       int64_t maxAge) const {
  // Encrypted bytes can have any value, so they are written as hex, which fits in a cookie at
  // twice the length.
  const std::string encrypted = TRY(services.Secrets.Encrypt(c.Ctx(), text, secrets::RootScope));
  cookies::WriteCookie(c.Resp(), name, crypto::HexEncode(encrypted), maxAge, CookieOptionsFromCfg());
  return {};
}

std::optional<std::string> SignIn::TryGetEncryptedCookie(const models::ReqContext& c, std::string_view name) const {
  // A missing cookie and bad hex both end up as an empty string, and a failed decryption as
  // nothing, so callers can't tell these cases apart.
  const std::string encrypted = crypto::HexDecode(c.GetCookie(name)).Or("");
  return encrypted.empty() ? std::nullopt : services.Secrets.Decrypt(c.Ctx(), encrypted).OrNothing();
}

response::RedirectResponse SignIn::RedirectResponseWithError(models::ReqContext& c, const Error& error,
                                                             std::initializer_list<text::Arg> pairs) const {
  c.Logger.Write(log::Level::Error, error.Text(), pairs);
  // A failure here is only logged: the browser is still redirected, but the login page has no text
  // to show.
  if (const Result<> set = TrySetEncryptedCookie(c, LoginErrorCookieName, error.Text(), LoginErrorMaxAge); !set) {
    c.Logger.Error("Failed to set encrypted cookie", "err", set.Err());
  }
  return response::Redirect(services.Cfg.AppSubURL + "/login");
}

}  // namespace lumeris::api
