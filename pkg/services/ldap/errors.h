#pragma once

#include <string>

#include "base/errors/result.h"

namespace lumeris::ldap {

/// The directory refuses a login. Another error than `login::ErrInvalidCredentials`.
inline constexpr errors::Named ErrInvalidUsernameOrPassword{"invalid username or password"};
inline constexpr errors::Named ErrUserNotInLDAP{"can't find user in LDAP"};

/// The payload when no host of a server answers.
struct Unreachable {
  Error Reason;  ///< The last host's.

  std::string Text() const { return std::string(Reason.Text()); }
  const Error& Cause() const { return Reason; }
};

inline bool IsUnreachable(const Result<>& outcome) {
  return !outcome && outcome.Err().As<Unreachable>() != nullptr;
}

}  // namespace lumeris::ldap
