#include "pkg/services/contexthandler/session.h"

#include "pkg/infra/network/address.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/middleware/cookies/cookies.h"
#include "pkg/models/errors.h"
#include "pkg/models/req_context.h"
#include "pkg/models/user.h"
#include "pkg/models/user_token_service.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::contexthandler {

// The request's context owns `c`, so it is still there when the answer is written.
bool SessionMethod::Identify(models::ReqContext& c, int64_t orgID) {
  const std::string& cookieName = services.Cfg.LoginCookieName;
  const std::string cookie = cookieName.empty() ? "" : c.GetCookie(cookieName);
  if (cookie.empty()) {
    return false;
  }
  const tracing::ScopedSpan span = services.Tracer.Start(c.Ctx(), "initContextWithToken");
  Result<models::UserToken> token = services.AuthTokens.LookupToken(span.Context(), cookie);
  if (!token) {
    if (c.AnswerIfClientLeft(token.Err())) {
      return true;
    }
    c.Logger.Warn("failed to look up session from cookie", "error", token.Err());
    // A database that fails says nothing about the session, which keeps its cookie.
    if (token.Is(models::ErrInvalidSessionToken) || token.Is(models::ErrUserTokenNotFound)) {
      ExpireCookieWithAnswer(c);
    } else {
      c.IdentityFailure = token.Err();
    }
    c.LookupTokenErr = token.Err();
    return false;
  }

  Result<user::SignedInUser> caller =
      user::GetCaller(services.Users, span.Context(), {.UserId = token->UserId, .OrgId = orgID});
  if (!caller) {
    if (c.AnswerIfClientLeft(caller.Err())) {
      return true;
    }
    c.Logger.Error("Failed to get user with id", "userId", token->UserId, "error", caller.Err());
    if (!caller.Is(user::ErrUserNotFound)) {
      c.IdentityFailure = caller.Err();
    }
    return false;
  }
  if (caller->IsDisabled) {
    // A login that was under way when the user was disabled may open its session after all others were revoked.
    c.Logger.Warn("User is disabled", "user", caller->Login);
    c.LookupTokenErr = models::ErrUserTokenNotFound;
    ExpireCookieWithAnswer(c);
    return false;
  }
  if (!caller->ExternalAuthModule.empty() && caller->HasRole(roletype::RoleEditor)) {
    // An external identity may have taken over the account since the session was looked up, or cached. It ended the
    // session before it brought these rights.
    const Result<> stillOpen = services.AuthTokens.GetUserToken(span.Context(), token->UserId, token->Id).Status();
    if (!stillOpen) {
      if (c.AnswerIfClientLeft(stillOpen.Err())) {
        return true;
      }
      if (!stillOpen.Is(models::ErrUserTokenNotFound)) {
        c.IdentityFailure = stillOpen.Err();
      }
      c.LookupTokenErr = stillOpen.Err();
      return false;
    }
  }
  c.User() = std::move(*caller);
  c.IsSignedIn = true;
  c.UserToken = std::make_shared<models::UserToken>(std::move(*token));
  c.Resp().Before([this, &c](web::ResponseWriter& writer) { RotateToken(c, writer); });
  return true;
}

void SessionMethod::ExpireCookieWithAnswer(models::ReqContext& c) const {
  c.Resp().Before([this, &c](web::ResponseWriter& writer) { ExpireInvalidCookie(c, writer); });
}

void SessionMethod::ExpireInvalidCookie(const models::ReqContext& c, web::ResponseWriter& writer) const {
  if (writer.Written()) {
    c.Logger.Debug("Response written, skipping invalid cookie delete");
    return;
  }
  // This request was a login, whose new cookie replaces the invalid one.
  if (c.UserToken) {
    return;
  }
  c.Logger.Debug("Expiring invalid cookie");
  cookies::DeleteCookie(writer, services.Cfg.LoginCookieName);
}

/// Rotates the session that the request has by now: after a login, a new token of the old session would replace the new
/// session's cookie, and after a logout there is no session.
void SessionMethod::RotateToken(const models::ReqContext& c, const web::ResponseWriter& writer) const {
  // A client that has left would never learn the new token.
  if (writer.Written() || !c.UserToken || !c.Ctx().Check()) {
    return;
  }
  const tracing::ScopedSpan span = services.Tracer.Start(c.Ctx(), "rotateEndOfRequestFunc");
  const std::string address = c.RemoteAddr();
  const Result<net::IP> clientIP = network::GetIPFromAddress(address);
  if (!clientIP) {
    c.Logger.Debug("Failed to get client IP address", "addr", address, "err", clientIP.Err());
  }
  const Result<bool> rotated = services.AuthTokens.TryRotateToken(span.Context(), *c.UserToken, clientIP.OrNothing(),
                                                                  c.Req().Header.Get("User-Agent"));
  if (!rotated.Ok() && !c.HasClientLeft(rotated.Err())) {
    c.Logger.Error("Failed to rotate token", "error", rotated.Err());
  }
  if (rotated.Or(false)) {
    cookies::WriteSessionCookie(c, services.Cfg, c.UserToken->UnhashedToken, services.Cfg.LoginMaxLifetime);
  }
}

}  // namespace lumeris::contexthandler
