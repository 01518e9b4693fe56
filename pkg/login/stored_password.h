#pragma once

#include "base/context/context.h"

namespace lumeris::user {
class Service;
struct User;
}  // namespace lumeris::user

namespace lumeris::login {

/// Refuses with `ErrInvalidCredentials` when the account no longer has the password of `user`, by which somebody has
/// just signed in. Who ends a password ends the sessions next, so ask this once a new session is stored: one that came
/// too late for that is refused. Without a password `user` has signed in by other means, and is let through.
Result<> CheckPasswordStands(const Context& ctx, user::Service& users, const user::User& user);

}  // namespace lumeris::login
