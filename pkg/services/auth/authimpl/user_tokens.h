#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/models/user_token_service.h"
#include "pkg/registry/registry.h"

// clang-format off
namespace lumeris {
namespace db { class DB; }
namespace featuremgmt { class FeatureToggles; }
namespace remotecache { class RemoteCache; }
namespace serverlock { class ServerLockService; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::auth {

/// The sessions in the table user_auth_token.
///
/// Requests of one session meet on several servers at once, so there is no lock: each write holds, in its condition,
/// the state that it was decided on, and the number of rows tells who came first.
class UserAuthTokenService final : public models::UserTokenService, public registry::BackgroundService {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    tasks::Clock& Clock;
    db::DB& DB;
    serverlock::ServerLockService& ServerLock;
    remotecache::RemoteCache& RemoteCache;
    const featuremgmt::FeatureToggles& Features;
  };

  explicit UserAuthTokenService(const Services& services);

  Result<models::UserToken> CreateToken(const Context& ctx, const user::User& user,
                                        const std::optional<net::IP>& clientIP, std::string_view userAgent) override;
  Result<std::vector<models::UserToken>> GetUserRevokedTokens(const Context& ctx, int64_t userID) override;
  Result<models::UserToken> GetUserToken(const Context& ctx, int64_t userID, int64_t tokenID) override;
  Result<std::vector<models::UserToken>> GetUserTokens(const Context& ctx, int64_t userID) override;
  Result<models::UserToken> LookupToken(const Context& ctx, std::string_view unhashedToken) override;
  Result<> RevokeAllUserTokens(const Context& ctx, int64_t userID) override;
  Result<> BatchRevokeAllUserTokens(const Context& ctx, std::span<const int64_t> userIDs) override;
  Result<> RevokeToken(const Context& ctx, const models::UserToken& token, bool soft) override;
  Result<bool> TryRotateToken(const Context& ctx, models::UserToken& token, const std::optional<net::IP>& clientIP,
                              std::string_view userAgent) override;

  /// Deletes the expired sessions: one server of the installation does, every twelve hours.
  Result<> Run(const Context& ctx) override;

 private:
  std::string HashToken(std::string_view unhashedToken) const;
  Duration RotationInterval() const;
  /// A browser that still presents the previous token of a session renewed before this has not got the current one.
  Time UrgentBefore(const Time& now) const;

  // These return the session without its `UnhashedToken`.
  Result<models::UserToken> LookupWithCache(const Context& ctx, const std::string& hash);
  Result<models::UserToken> LookupInDatabase(const Context& ctx, const std::string& hash);

  Result<> MarkSeen(const Context& ctx, models::UserToken& token, const Time& now);
  Result<> MarkUnseen(const Context& ctx, const models::UserToken& token, const Time& now);
  Result<> DeleteExpiredTokens(const Context& ctx);

  const Services services;
  const bool usesCache;
  const log::Logger logger = log::New("auth");
};

}  // namespace lumeris::auth
