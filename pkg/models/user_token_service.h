#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/net/address.h"
#include "pkg/models/user_token.h"

namespace lumeris::user {
struct User;
}

namespace lumeris::models {

/// The sessions of browsers. The browser holds a random token, the database only a keyed hash of it. A session is live
/// until it is revoked, older than the maximum lifetime, or not rotated for the maximum inactive lifetime.
/// Safe to use from any thread, and from several servers on one database.
class UserTokenService {
 public:
  virtual ~UserTokenService() = default;

  /// Opens a session. Its `UnhashedToken` is the value for the cookie.
  virtual Result<UserToken> CreateToken(const Context& ctx, const user::User& user,
                                        const std::optional<net::IP>& clientIP, std::string_view userAgent) = 0;

  /// The sessions that were revoked softly and are not yet cleaned up.
  virtual Result<std::vector<UserToken>> GetUserRevokedTokens(const Context& ctx, int64_t userID) = 0;

  /// Live or not. `ErrUserTokenNotFound` also for a session of another user.
  virtual Result<UserToken> GetUserToken(const Context& ctx, int64_t userID, int64_t tokenID) = 0;

  /// The live sessions, in no order.
  virtual Result<std::vector<UserToken>> GetUserTokens(const Context& ctx, int64_t userID) = 0;

  /// The live session of a cookie's value, which may be the current token or the one before it. Fails with
  /// `ErrUserTokenNotFound`, `TokenRevokedError` or `TokenExpiredError`. With the toggle "sessionRemoteCache" the
  /// result may be 15 seconds old.
  virtual Result<UserToken> LookupToken(const Context& ctx, std::string_view unhashedToken) = 0;

  virtual Result<> RevokeAllUserTokens(const Context& ctx, int64_t userID) = 0;
  virtual Result<> BatchRevokeAllUserTokens(const Context& ctx, std::span<const int64_t> userIDs) = 0;

  /// Ends the session of the token's id and user. With `soft` its row stays, so that the browser is told that it was
  /// revoked. `ErrUserTokenNotFound` when there is no such session.
  virtual Result<> RevokeToken(const Context& ctx, const UserToken& token, bool soft) = 0;

  /// Gives the session a new token when that is due. On true `token.UnhashedToken` is the cookie's new value; the
  /// other fields stay as they were. Of parallel calls for one session only one gets true.
  virtual Result<bool> TryRotateToken(const Context& ctx, UserToken& token, const std::optional<net::IP>& clientIP,
                                      std::string_view userAgent) = 0;
};

/// Stands apart from the rest because the quota service needs it long before sessions can be opened.
class ActiveTokenService {
 public:
  virtual ~ActiveTokenService() = default;

  /// The live sessions of all users.
  virtual Result<int64_t> ActiveTokenCount(const Context& ctx) = 0;
};

}  // namespace lumeris::models
