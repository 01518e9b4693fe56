#pragma once

#include "base/errors/error.h"

namespace lumeris::ldap {

/// The directory refuses a login. Another error than `login::ErrInvalidCredentials`.
inline constexpr errors::Named ErrInvalidCredentials{"invalid username or password"};

}  // namespace lumeris::ldap
