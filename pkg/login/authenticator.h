#pragma once

#include <atomic>
#include <set>
#include <string>

#include "base/context/context.h"
#include "pkg/infra/log/log.h"
#include "pkg/models/user_auth.h"

// clang-format off
namespace lumeris {
namespace loginattempt { class Service; }
namespace loginservice { class Service; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::login {

class Directory;

struct Authentication {
  /// "zephrin" when the stored password decided, "ldap" when the directory did. Empty when the name was blocked or the
  /// password empty, and for a refusal while LDAP is off.
  std::string AuthModule;
  Result<user::User> User;
};

/// Decides whether a name and a password sign somebody in: by the stored password, else by the directory. Five wrong
/// passwords within five minutes block a name on all servers. Without LDAP, that ends when its account is made or
/// enabled, or gets a new password. Safe to use from any thread.
class Authenticator {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    const tasks::Clock& Clock;
    loginservice::Service& LoginService;
    loginattempt::Service& LoginAttempts;
    user::Service& Users;
    login::Directory& Directory;
  };

  explicit Authenticator(const Services& services) : services(services) {}

  /// Refuses with `ErrTooManyLoginAttempts`, `ErrPasswordEmpty`, `ErrInvalidCredentials`, `ErrUserDisabled` or
  /// `user::ErrUserNotFound`. Clients must not be told these apart.
  Authentication AuthenticateUser(const Context& ctx, const models::LoginUserQuery& query) const;

 private:
  struct Verdict {
    Authentication Outcome;
    /// The store refuses the password, and the directory, if there is one, refuses it too or fails.
    bool IsFailedTry = false;
  };

  /// `names` in the spelling under which failures are counted.
  Result<> CheckBruteForceLimit(const Context& ctx, const std::set<std::string>& names) const;
  void RecordFailedLogin(const Context& ctx, const std::set<std::string>& names, const std::string& address) const;
  Verdict CheckPassword(const Context& ctx, const models::LoginUserQuery& query) const;
  Result<user::User> LoginWithStoredPassword(const Context& ctx, const models::LoginUserQuery& query) const;

  const Services services;
  mutable std::atomic<uint64_t> recordedFailures = 0;
  const log::Logger logger = log::New("login");
};

}  // namespace lumeris::login
