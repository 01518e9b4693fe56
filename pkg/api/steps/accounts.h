#pragma once

#include <string>
#include <string_view>

#include "pkg/api/response/or_answer.h"
#include "pkg/models/roletype/roletype.h"

// clang-format off
namespace lumeris {
namespace loginservice { class AuthInfoService; }
namespace models { class ReqContext; }
namespace setting { struct Cfg; }
namespace user { class Service; struct SignedInUser; struct User; }
}  // namespace lumeris
// clang-format on

/// What the handlers of users, organisations, teams and sign-up do alike. What users are shown for the way in which
/// they sign in is `models::AuthModuleLabel`.
namespace lumeris::api {

/// The bare address of one mailbox, which may come with a display name. An empty text stays empty.
Result<std::string> ValidateAndNormalizeEmail(std::string_view email);

/// Whether [users] hidden_users keeps the user of that login out of the lists that `viewer` sees.
bool IsHiddenFrom(const user::SignedInUser& viewer, std::string_view login, const setting::Cfg& cfg);

/// Nobody but a server administrator gives a role above the own one in the current organisation.
response::OrAnswer<> RequireAssignableRole(const models::ReqContext& c, const roletype::RoleType& role);

/// Whether the user's password is kept by an LDAP server or behind the auth proxy, where it can't be changed from here.
bool HasPasswordElsewhere(const Context& ctx, loginservice::AuthInfoService& authInfo, int64_t userID);

/// Gives users the password that they have chosen themselves, if it is long enough, and returns how that went.
response::Response ChangePassword(const Context& ctx, user::Service& users, const user::User& user,
                                  std::string_view newPassword);

}  // namespace lumeris::api
