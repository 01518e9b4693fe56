/*
 * Compares the password that a user signed in with to the one stored now, reading the account
 * afresh.
 */
#include "pkg/login/stored_password.h"

#include "pkg/login/errors.h"
#include "pkg/services/user/user.h"

namespace lumeris::login {

Result<> CheckPasswordStands(const Context& ctx, user::Service& users, const user::User& user) {
  if (user.Password.empty()) {
    return {};
  }
  const Result<user::User> stored = users.GetByID(ctx, {.Id = user.ID});
  // A deleted account counts as a changed password. Other lookup failures are passed on below as
  // they are.
  if (stored.Is(user::ErrUserNotFound) || (stored && stored->Password != user.Password)) {
    return ErrInvalidCredentials;
  }
  return stored.Status();
}

}  // namespace lumeris::login
