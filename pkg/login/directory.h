#pragma once

#include "base/context/context.h"
#include "pkg/models/user_auth.h"

namespace lumeris::login {

/// The LDAP servers, as the authenticator sees them. It asks only while LDAP is enabled, from any thread.
class Directory {
 public:
  virtual ~Directory() = default;

  /// The identity that the name and password belong to. Every refusal is `ldap::ErrInvalidUsernameOrPassword`; a
  /// configuration that can't be read is "Failed to get LDAP config" around its cause. Any other error is that of a
  /// server that might know the user.
  virtual Result<models::ExternalUserInfo> Login(const Context& ctx, const models::LoginUserQuery& query) = 0;
};

}  // namespace lumeris::login
