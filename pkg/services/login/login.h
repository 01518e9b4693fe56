#pragma once

#include <functional>
#include <string_view>

#include "base/context/context.h"
#include "pkg/models/user_auth.h"

/// Not `login`, which is the namespace of pkg/login.
namespace lumeris::loginservice {

/// Another error than `login::ErrInvalidCredentials`: what basic authentication says of an unknown user.
inline constexpr errors::Named ErrInvalidCredentials{"invalid username or password"};
inline constexpr errors::Named ErrUsersQuotaReached{"users quota reached"};
inline constexpr errors::Named ErrGettingUserQuota{"error getting user quota"};
inline constexpr errors::Named ErrSignupNotAllowed{"system administrator has disabled signup"};

/// The last step of each `UpsertUser`; its failure is that call's.
using TeamSyncFunc = std::function<Result<>(const user::User&, const models::ExternalUserInfo&)>;

/// Turns identities that another system vouches for into local users. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  virtual Result<user::User> CreateUser(const Context& ctx, const user::CreateUserCommand& command) = 0;

  /// `user::ErrUserNotFound` also for a user without an external identity.
  virtual Result<> DisableExternalUser(const Context& ctx, std::string_view loginOrEmail) = 0;

  /// Only while the services are constructed.
  virtual void SetTeamSyncFunc(TeamSyncFunc hook) = 0;

  /// Finds or creates the identity's user, and has the profile, the link, the memberships and the server
  /// administrator's flag follow what the source says. A failure leaves the earlier steps in place, but no new
  /// account without its link. The user may be disabled, and has the `IsAdmin` and `IsDisabled` of before the call.
  /// `Password` is empty, because nobody has signed in by it.
  virtual Result<user::User> UpsertUser(const Context& ctx, const models::UpsertUserCommand& command) = 0;
};

}  // namespace lumeris::loginservice
