#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/errors/error.h"
#include "base/oauth2/token.h"
#include "pkg/models/roletype/roletype.h"
#include "pkg/services/user/model.h"

namespace lumeris::models {

/// What an outside source of identities says about a user.
struct ExternalUserInfo {
  std::optional<oauth2::Token> OAuthToken;
  /// "oauth_" and the provider's key, "ldap", "jwt" or "authproxy".
  std::string AuthModule;
  /// The identity's id at its source.
  std::string AuthId;
  int64_t UserId = 0;
  std::string Email;
  std::string Login;
  std::string Name;
  std::vector<std::string> Groups;
  std::map<int64_t, roletype::RoleType> OrgRoles;
  /// Absent when the source has no say in it.
  std::optional<bool> IsZephrinAdmin;
  bool IsDisabled = false;
};

/// What a login hook learns about one attempt to sign in.
struct LoginInfo {
  std::string AuthModule;
  std::optional<user::User> User;
  ExternalUserInfo ExternalUser;
  std::string LoginUsername;
  int HTTPStatus = 0;
  std::optional<lumeris::Error> Error;
};

}  // namespace lumeris::models
