#pragma once

#include "base/errors/error.h"

namespace lumeris::ldap {

/// The directory refuses a login. Another error than `login::ErrInvalidCredentials`.
inline constexpr errors::Named ErrInvalidUsernameOrPassword{"invalid username or password"};
inline constexpr errors::Named ErrUserNotInLDAP{"can't find user in LDAP"};

}  // namespace lumeris::ldap
