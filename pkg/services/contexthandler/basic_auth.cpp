#include "pkg/services/contexthandler/basic_auth.h"

#include "pkg/infra/tracing/tracing.h"
#include "pkg/login/authenticator.h"
#include "pkg/login/stored_password.h"
#include "pkg/models/req_context.h"
#include "pkg/services/contexthandler/auth_headers.h"
#include "pkg/services/login/login.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/encoding.h"

namespace lumeris::contexthandler {
namespace {

constexpr std::string_view InvalidUsernamePassword = "invalid username or password";

bool Refuse(const models::ReqContext& c, std::string_view message, const Error& error) {
  c.JsonApiErr(http::StatusUnauthorized, message, error);
  return true;
}

}  // namespace

bool BasicAuthMethod::Identify(models::ReqContext& c, int64_t orgID) {
  const std::string_view header = c.Req().Header.Get("Authorization");
  if (!services.Cfg.BasicAuthEnabled || header.empty()) {
    return false;
  }
  const tracing::ScopedSpan span = services.Tracer.Start(c.Ctx(), "initContextWithBasicAuth");
  const util::BasicAuth given =
      TRY_OR(util::DecodeBasicAuthHeader(header), Refuse(c, "Invalid Basic Auth Header", error));
  c.Req().Context = WithAuthHTTPHeader(c.Ctx(), "Authorization");

  const Result<user::User> user =
      services.Authenticator.AuthenticateUser(c.Ctx(), {.Username = given.User, .Password = given.Password}).User;
  if (!user) {
    c.Logger.Debug("Failed to authorize the user", "username", given.User, "err", user.Err());
    return Refuse(c, InvalidUsernamePassword,
                  user.Is(user::ErrUserNotFound) ? Error(loginservice::ErrInvalidCredentials) : user.Err());
  }
  Result<user::SignedInUser> caller =
      services.Users.GetSignedInUserWithCacheCtx(c.Ctx(), {.UserId = user->ID, .OrgId = orgID});
  if (!caller) {
    if (c.AnswerIfClientLeft(caller.Err())) {
      return true;
    }
    c.Logger.Error("Failed at user signed in", "id", user->ID, "org", orgID);
    return Refuse(c, InvalidUsernamePassword, caller.Err());
  }
  if (!caller->ExternalAuthModule.empty()) {
    // An external identity may have taken over the account since the password was read. It ended the password before it
    // brought these rights.
    TRY_OR(login::CheckPasswordStands(c.Ctx(), services.Users, *user), Refuse(c, InvalidUsernamePassword, error));
  }
  c.PasswordHash = user->Password;
  c.User() = std::move(*caller);
  c.IsSignedIn = true;
  return true;
}

}  // namespace lumeris::contexthandler
