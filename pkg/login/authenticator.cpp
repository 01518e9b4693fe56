#include "pkg/login/authenticator.h"

#include "base/crypto/hash.h"
#include "base/http/server.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"
#include "base/text/loose_key.h"
#include "base/text/unicode.h"
#include "pkg/login/directory.h"
#include "pkg/login/errors.h"
#include "pkg/services/ldap/errors.h"
#include "pkg/services/login/login.h"
#include "pkg/services/loginattempt/loginattempt.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/encoding.h"

namespace lumeris::login {
namespace {

constexpr int64_t MaxFailedLogins = 5;
constexpr Duration FailedLoginsWindow = 5min;

/// The width of the names' column. A failure whose name is longer could not be recorded, nor would it count.
constexpr size_t MaxCountedName = 190;

constexpr const char* StoredPasswordModule = "zephrin";

/// The name under which failures are counted: all spellings that reach one account share their tries.
std::string CountedName(const setting::Cfg& cfg, const std::string& typed) {
  if (cfg.LDAPEnabled) {
    return text::LooseKey(typed, MaxCountedName);
  }
  return cfg.CaseInsensitiveLogin ? text::ToLower(typed) : typed;
}

Result<> ComparePassword(std::string_view typed, std::string_view storedHash, std::string_view salt) {
  // Hashing takes milliseconds, for which other connections should not wait.
  tasks::AboutToWait();
  if (!crypto::ConstantTimeEqual(util::EncodePassword(typed, salt), storedHash)) {
    return ErrInvalidCredentials;
  }
  return {};
}

}  // namespace

Authentication Authenticator::AuthenticateUser(const Context& ctx, const models::LoginUserQuery& query) const {
  const uint64_t failuresBefore = recordedFailures;
  std::set<std::string> names{CountedName(services.Cfg, query.Username)};
  TRY_OR(CheckBruteForceLimit(ctx, names), {.User = error});
  if (query.Password.empty()) {
    return {.User = ErrPasswordEmpty};
  }
  // A directory may know somebody by several names, and accepts more spellings of a name than can be listed.
  models::LoginUserQuery counted = query;
  counted.OnFound = [&](const std::string& login) -> Result<> {
    const std::string name = CountedName(services.Cfg, login);
    if (!name.empty() && !names.contains(name)) {
      // A blocked name isn't added, or its block would last as long as somebody tries.
      TRY(CheckBruteForceLimit(ctx.Detached(), {name}));
      names.insert(name);
    }
    return {};
  };
  auto [outcome, isFailedTry] = CheckPassword(ctx, counted);
  // A name without an account costs the same work and is blocked alike, or the time would tell which names have one.
  // Tries also count while the directory is down, or anybody could guess at stored passwords without end.
  if (isFailedTry) {
    RecordFailedLogin(ctx, names, query.IpAddress);
    ++recordedFailures;
  } else if (recordedFailures != failuresBefore) {
    // Of hundreds of guesses at once, all have passed the first look before one of them has failed.
    TRY_OR(CheckBruteForceLimit(ctx, names), {.User = error});
  }
  if (outcome.User.Is(ErrInvalidCredentials) || outcome.User.Is(ldap::ErrInvalidUsernameOrPassword)) {
    outcome.User = ErrInvalidCredentials;
  }
  return outcome;
}

Result<> Authenticator::CheckBruteForceLimit(const Context& ctx, const std::set<std::string>& names) const {
  if (services.Cfg.DisableBruteForceLoginProtection) {
    return {};
  }
  const Time since = services.Clock.Now() - FailedLoginsWindow;
  for (const std::string& name : names) {
    if (TRY(services.LoginAttempts.GetUserLoginAttemptCount(ctx, {.Username = name, .Since = since})) >=
        MaxFailedLogins) {
      return ErrTooManyLoginAttempts;
    }
  }
  return {};
}

void Authenticator::RecordFailedLogin(const Context& ctx, const std::set<std::string>& names,
                                      const std::string& address) const {
  if (services.Cfg.DisableBruteForceLoginProtection) {
    return;
  }
  for (const std::string& name : names) {
    // A guess counts also when its client has hung up meanwhile.
    const auto recorded =
        services.LoginAttempts.CreateLoginAttempt(ctx.Detached(), {.Username = name, .IpAddress = address});
    if (!recorded) {
      logger.Error("Failed to save invalid login attempt", "err", recorded.Err());
    }
  }
}

Authenticator::Verdict Authenticator::CheckPassword(const Context& ctx, const models::LoginUserQuery& query) const {
  Result<user::User> stored = LoginWithStoredPassword(ctx, query);
  const bool isRefused =
      stored.Is(user::ErrUserNotFound) || stored.Is(ErrInvalidCredentials) || stored.Is(ErrUserDisabled);
  if (!isRefused) {
    return {{StoredPasswordModule, std::move(stored)}};
  }
  if (!services.Cfg.LDAPEnabled) {
    return {.Outcome = {.User = std::move(stored)}, .IsFailedTry = true};
  }
  const std::string module(models::AuthModuleLDAP);
  // The directory is asked to the end, or whoever hangs up in time could guess at stored passwords without being
  // counted, and five pages that are left early would block a name with the right password.
  const Result<models::ExternalUserInfo> external = services.Directory.Login(http::DetachedScope(ctx), query);
  if (!external) {
    const bool staysDisabled = stored.Is(ErrUserDisabled) && external.Is(ldap::ErrInvalidUsernameOrPassword);
    return {{module, staysDisabled ? stored.Err() : external.Err()}, true};
  }
  const models::UpsertUserCommand command{.ReqContext = query.ReqContext,
                                          .ExternalUser = *external,
                                          .UserLookupParams = {.Email = external->Email, .Login = external->Login},
                                          .SignupAllowed = services.Cfg.LDAPAllowSignup};
  return {{module, services.LoginService.UpsertUser(ctx, command)}};
}

Result<user::User> Authenticator::LoginWithStoredPassword(const Context& ctx,
                                                          const models::LoginUserQuery& query) const {
  Result<user::User> found = services.Users.GetByLogin(ctx, {.LoginOrEmail = query.Username});
  if (!found && !found.Is(user::ErrUserNotFound)) {
    return found;
  }
  // Compared also for missing and disabled accounts, which would else be known by the shorter time.
  const Result<> compared = found ? ComparePassword(query.Password, found->Password, found->Salt)
                                  : ComparePassword(query.Password, "", "nobody's");
  if (found && found->IsDisabled) {
    return ErrUserDisabled;
  }
  if (found) {
    TRY(compared);
  }
  return found;
}

}  // namespace lumeris::login
