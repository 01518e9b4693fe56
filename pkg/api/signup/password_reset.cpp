/*
 * Lets somebody who has lost a password set a new one in two requests: the first mails a code, the
 * second trades that code for the new password. Neither route has a sign-in guard, since the
 * caller can't sign in. The first handler checks the settings before it looks anyone up, and
 * answers for an unknown or disabled account as it does for a sent mail. The second has the
 * notification service check the code, then hands the account to ChangePassword.
 */
#include "pkg/api/signup/password_reset.h"

#include "base/text/strings.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/accounts.h"
#include "pkg/models/errors.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

struct SendResetPasswordEmailForm {
  std::string UserOrEmail;
};
DESCRIBE(SendResetPasswordEmailForm, FIELD(UserOrEmail, .json = "userOrEmail", .binding = "Required"));

struct ResetUserPasswordForm {
  std::string Code;
  std::string NewPassword;
  std::string ConfirmPassword;
};
DESCRIBE(ResetUserPasswordForm, FIELD(Code, .json = "code"), FIELD(NewPassword, .json = "newPassword"),
         FIELD(ConfirmPassword, .json = "confirmPassword"));

}  // namespace

void PasswordResetAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  routes.Post("/api/user/password/send-reset-email", routing::Wrap(this, &PasswordResetAPI::SendResetPasswordEmail));
  routes.Post("/api/user/password/reset", routing::Wrap(this, &PasswordResetAPI::ResetPassword));
}

response::Response PasswordResetAPI::SendResetPasswordEmail(models::ReqContext& c) const {
  auto form = TRY(request::Bound<SendResetPasswordEmailForm>(c));
  form.UserOrEmail = text::TrimSpace(form.UserOrEmail);
  if (services.Cfg.DisableLoginForm) {
    return response::Error(http::StatusUnauthorized, "Not allowed to reset password when login form is disabled");
  }
  // Callers are not told who has an account, so a mail that can't be sent fails for every name.
  if (!services.Cfg.Smtp.Enabled) {
    return response::Error(http::StatusInternalServerError, "Failed to send email", models::ErrSmtpNotConfigured);
  }
  // One answer, built before the lookup, serves a sent mail, an unknown name and a disabled
  // account; only the log tells the last two apart.
  const response::NormalResponse sent = response::Success("Email sent");
  const Result<user::User> user = services.Users.GetByLogin(c.Ctx(), {.LoginOrEmail = form.UserOrEmail});
  if (!user) {
    c.Logger.Info("Requested password reset for user that was not found", "user", form.UserOrEmail, "error",
                  user.Err());
    return sent;
  }
  if (user->IsDisabled) {
    c.Logger.Info("Requested password reset for disabled user", "user", form.UserOrEmail);
    return sent;
  }
  if (HasPasswordElsewhere(c.Ctx(), services.AuthInfo, user->ID)) {
    return response::Error(http::StatusUnauthorized, "Not allowed to reset password for LDAP or Auth Proxy user");
  }
  TRY_OR(services.PasswordResets.SendResetPasswordEmail(c.Ctx(), {.User = *user}),
         response::For(error, "Failed to send email"));
  return sent;
}

response::Response PasswordResetAPI::ResetPassword(models::ReqContext& c) const {
  const auto form = TRY(request::Bound<ResetUserPasswordForm>(c));
  // A forged code names a login, so callers would learn who has an account if the answer told what is wrong with it.
  bool isCodeWrong = true;
  // ValidateResetPasswordCode is given this to look up the login. The flag starts as true, so a
  // code refused without a lookup counts as wrong. A lookup that finds the user or reports
  // ErrUserNotFound keeps it true, and a refusal gives 400. Another failure, such as a database
  // that is down, makes it false and goes to response::For instead.
  const auto userByLogin = [&](const Context& ctx, const std::string& login) {
    Result<user::User> found = services.Users.GetByLogin(ctx, {.LoginOrEmail = login});
    isCodeWrong = found || found.Is(user::ErrUserNotFound);
    return found;
  };
  const user::User user =
      TRY_OR(services.PasswordResets.ValidateResetPasswordCode(c.Ctx(), {.Code = form.Code}, userByLogin),
             isCodeWrong ? response::Error(http::StatusBadRequest, "Invalid or expired reset password code", error)
                         : response::For(error, "Unknown error validating email code"));
  // Compared only once the code is accepted, so a wrong code is reported before a mismatch.
  if (form.NewPassword != form.ConfirmPassword) {
    return response::Error(http::StatusBadRequest, "Passwords do not match");
  }
  return ChangePassword(c.Ctx(), services.Users, user, form.NewPassword);
}

}  // namespace lumeris::api
