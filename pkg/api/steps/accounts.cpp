/*
 * Holds small checks and steps on accounts that several handlers share: addresses, hidden users,
 * roles and passwords. Those that can refuse return a finished answer, which the handler passes
 * on.
 */
#include "pkg/api/steps/accounts.h"

#include "base/mail/address.h"
#include "pkg/models/req_context.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/encoding.h"

namespace lumeris::api {

Result<std::string> ValidateAndNormalizeEmail(std::string_view email) {
  if (email.empty()) {
    return std::string();
  }
  return TRY(mail::ParseAddress(email)).Address;
}

bool IsHiddenFrom(const user::SignedInUser& viewer, std::string_view login, const setting::Cfg& cfg) {
  // Server administrators see everybody, and hidden users still see themselves. An empty login is
  // never hidden.
  return !login.empty() && !viewer.IsZephrinAdmin && login != viewer.Login && cfg.HiddenUsers.contains(login);
}

response::OrAnswer<> RequireAssignableRole(const models::ReqContext& c, const roletype::RoleType& role) {
  if (!c.HasRole(role)) {
    return response::Error(http::StatusForbidden, "Cannot assign a role higher than user's role");
  }
  return {};
}

bool HasPasswordElsewhere(const Context& ctx, loginservice::AuthInfoService& authInfo, int64_t userID) {
  const Result<models::UserAuth> link = authInfo.GetAuthInfo(ctx, {.UserId = userID});
  return link && (link->AuthModule == models::AuthModuleLDAP || link->AuthModule == models::AuthModuleProxy);
}

response::Response ChangePassword(const Context& ctx, user::Service& users, const user::User& user,
                                  std::string_view newPassword) {
  constexpr size_t shortestPassword = 5;
  // The length is counted in bytes: "1234" is refused, "12345" passes, and a letter such as "é"
  // counts as two in UTF-8.
  if (newPassword.size() < shortestPassword) {
    return response::Error(http::StatusBadRequest, "New password is too short");
  }
  // `ReplacedHash` is the hash that `user` was read with. If the service reports that the password
  // has been replaced meanwhile, the answer is 409 instead of a general failure.
  TRY_OR(users.ChangePassword(ctx, {.NewPassword = util::EncodePassword(newPassword, user.Salt),
                                    .UserId = user.ID,
                                    .ReplacedHash = user.Password}),
         response::For(error, "Failed to change user password", {{user::ErrPasswordReplaced, 409, ""}}));
  return response::Success("User password changed");
}

}  // namespace lumeris::api
