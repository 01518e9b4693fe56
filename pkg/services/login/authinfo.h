#pragma once

#include "base/context/context.h"
#include "pkg/models/user_auth.h"

namespace lumeris::loginservice {

/// The links between users and their external identities, with the OAuth tokens that came with them. Whatever is not
/// found, user or link, is `user::ErrUserNotFound`. Safe to use from any thread. A transaction that the context carries
/// is joined; inside one that it does not carry, write no tokens, for sealing them may be a write of its own.
class AuthInfoService {
 public:
  virtual ~AuthInfoService() = default;

  /// The link that was made or used last among those that match.
  virtual Result<models::UserAuth> GetAuthInfo(const Context& ctx, const models::GetAuthInfoQuery& query) = 0;

  /// The user's id, login, address, name and `IsDisabled`, with the module and id of the user's newest link.
  virtual Result<models::ExternalUserInfo> GetExternalUserInfoByLogin(
      const Context& ctx, const models::GetExternalUserInfoByLoginQuery& query) = 0;

  /// The user whom the identity is linked to, else the one who has both its address and its login. Makes the link, or
  /// marks it as used now. An account whose names the user has chosen himself loses its password and sessions when an
  /// identity is linked to it.
  virtual Result<user::User> LookupAndUpdate(const Context& ctx, const models::GetUserByAuthInfoQuery& query) = 0;

  /// For an identity that signs in without a link: an account whose names the user has chosen himself loses its
  /// password and sessions here, too, if it has the identity's address, and otherwise is `user::ErrUserNotFound`. Other
  /// accounts stay as they are.
  virtual Result<> TakeOverSelfNamed(const Context& ctx, int64_t userID, std::string_view email) = 0;

  /// Adds a link.
  virtual Result<> SetAuthInfo(const Context& ctx, const models::SetAuthInfoCommand& command) = 0;

  /// Marks the link as used now and replaces its token; one without an ID token leaves the stored ID token. It is no
  /// error when there is no such link.
  virtual Result<> UpdateAuthInfo(const Context& ctx, const models::UpdateAuthInfoCommand& command) = 0;

  /// Stores the token that has been issued in place of the link's own, as `UpdateAuthInfo` does, but marks no use.
  /// False when the link has got another token since it was read, or is gone: then nothing changes.
  virtual Result<bool> ReplaceToken(const Context& ctx, const models::UserAuth& link,
                                    const oauth2::Token& successor) = 0;
};

}  // namespace lumeris::loginservice
