#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "pkg/models/login_info.h"

/// What signing in is asked with, and the links between users and their identities elsewhere.
namespace lumeris::models {

class ReqContext;

// The sources of identities. That of an OAuth provider is "oauth_" and its key.
inline constexpr std::string_view AuthModuleLDAP = "ldap";
inline constexpr std::string_view AuthModuleJWT = "jwt";
inline constexpr std::string_view AuthModuleProxy = "authproxy";
inline constexpr std::string_view AuthModuleSAML = "auth.saml";

/// The link between a user and an identity at an external source. Its tokens are in the clear here, and sealed in the
/// database.
struct UserAuth {
  int64_t Id = 0;
  int64_t UserId = 0;
  std::string AuthModule;
  std::string AuthId;
  /// Set again at each use of the link.
  Time Created;
  std::string OAuthAccessToken;
  std::string OAuthRefreshToken;
  std::string OAuthIdToken;
  std::string OAuthTokenType;
  /// Zero when the access token does not expire.
  Time OAuthExpiry;
};
RECORD(UserAuth);

struct LoginUserQuery {
  /// Null: the user quota is not checked.
  const models::ReqContext* ReqContext = nullptr;
  /// A login or an e-mail address, as typed.
  std::string Username;
  std::string Password;
  /// Recorded with a failure; may be empty.
  std::string IpAddress;
  /// Called with a directory's own name for the user, before the directory checks the password. Its error ends the
  /// login. It isn't called where the password is what opens the directory.
  std::function<Result<>(const std::string& login)> OnFound = nullptr;
};

/// What finds the user of an identity that has no link yet: address and login together.
struct UserLookupParams {
  /// Not searched for, but no other user is found. An existing link that leads to another one is deleted.
  std::optional<int64_t> UserID;
  std::optional<std::string> Email;
  std::optional<std::string> Login;
};

struct UpsertUserCommand {
  /// Null: the user quota is not checked.
  const models::ReqContext* ReqContext = nullptr;
  ExternalUserInfo ExternalUser;
  models::UserLookupParams UserLookupParams;
  bool SignupAllowed = false;
};

/// Zero and empty fields don't filter; `UserId` or `AuthId` must be given.
struct GetAuthInfoQuery {
  int64_t UserId = 0;
  std::string AuthModule;
  std::string AuthId;
};

struct SetAuthInfoCommand {
  std::string AuthModule;
  std::string AuthId;
  int64_t UserId = 0;
  std::optional<oauth2::Token> OAuthToken;
};

/// Without an `AuthId` it concerns all of the user's links of that module.
using UpdateAuthInfoCommand = SetAuthInfoCommand;

struct GetUserByAuthInfoQuery {
  std::string AuthModule;
  std::string AuthId;
  models::UserLookupParams UserLookupParams;
};

struct GetExternalUserInfoByLoginQuery {
  std::string LoginOrEmail;
};

}  // namespace lumeris::models
