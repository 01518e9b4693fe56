#pragma once

#include "base/errors/error.h"

/// Why a login fails. The login page shows these texts.
namespace lumeris::login {

/// `loginservice` and `ldap` each have a different error of the same text.
inline constexpr errors::Named ErrInvalidCredentials{"invalid username or password"};
inline constexpr errors::Named ErrTooManyLoginAttempts{
    "too many consecutive incorrect login attempts for user - login for user temporarily blocked"};
inline constexpr errors::Named ErrPasswordEmpty{"no password provided"};
inline constexpr errors::Named ErrUserDisabled{"user is disabled"};

inline constexpr errors::Named ErrEmailNotAllowed{"required email domain not fulfilled"};
inline constexpr errors::Named ErrNoEmail{"login provider didn't return an email address"};
inline constexpr errors::Named ErrProviderDeniedRequest{"login provider denied login request"};

inline constexpr errors::Named ErrAbsoluteRedirectTo{"absolute URLs are not allowed for redirect_to cookie value"};
inline constexpr errors::Named ErrInvalidRedirectTo{"invalid redirect_to cookie value"};
inline constexpr errors::Named ErrForbiddenRedirectTo{"forbidden redirect_to cookie value"};

}  // namespace lumeris::login
