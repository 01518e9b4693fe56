#include "pkg/services/contexthandler/basic_auth.h"

#include "pkg/infra/tracing/tracing.h"
#include "pkg/login/authenticator.h"
#include "pkg/login/errors.h"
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

/// For programs, a 401 is the end of their password. They get it only for an error that says so, and 500 for any other,
/// such as that of a database that is away.
bool RefuseOrFail(const models::ReqContext& c, const Error& error) {
  if (error.Is(user::ErrUserNotFound) || error.Is(login::ErrInvalidCredentials) ||
      error.Is(login::ErrTooManyLoginAttempts) || error.Is(login::ErrPasswordEmpty) ||
      error.Is(login::ErrUserDisabled)) {
    return Refuse(c, InvalidUsernamePassword, error);
  }
  c.JsonApiErr(http::StatusInternalServerError, "Internal Server Error", error);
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

  const auto& [module, user] =
      services.Authenticator.AuthenticateUser(c.Ctx(), {.Username = given.User, .Password = given.Password});
  if (!user) {
    c.Logger.Debug("Failed to authorize the user", "username", given.User, "err", user.Err());
    if (user.Is(user::ErrUserNotFound)) {
      return Refuse(c, InvalidUsernamePassword, loginservice::ErrInvalidCredentials);
    }
    // Where the directory has decided, most errors are refusals, such as a sign-up that isn't allowed.
    return module == models::AuthModuleLDAP ? Refuse(c, InvalidUsernamePassword, user.Err())
                                            : RefuseOrFail(c, user.Err());
  }
  Result<user::SignedInUser> caller =
      services.Users.GetSignedInUserWithCacheCtx(c.Ctx(), {.UserId = user->ID, .OrgId = orgID});
  if (!caller) {
    if (c.AnswerIfClientLeft(caller.Err())) {
      return true;
    }
    c.Logger.Error("Failed at user signed in", "id", user->ID, "org", orgID);
    return RefuseOrFail(c, caller.Err());
  }
  if (!caller->ExternalAuthModule.empty()) {
    // An external identity may have taken over the account since the password was read. It ended the password before it
    // brought these rights.
    TRY_OR(login::CheckPasswordStands(c.Ctx(), services.Users, *user), RefuseOrFail(c, error));
  }
  c.PasswordHash = user->Password;
  c.User() = std::move(*caller);
  c.IsSignedIn = true;
  return true;
}

}  // namespace lumeris::contexthandler
