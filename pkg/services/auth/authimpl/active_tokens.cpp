/*
 * Counts the login sessions that are still live, and works out the two moments by which a
 * session's age is judged. The same moments also serve the look-up, listing and cleanup of user
 * tokens.
 */
#include "pkg/services/auth/authimpl/active_tokens.h"

#include "base/tasks/clock.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/setting/cfg.h"

namespace lumeris::auth {
namespace {

class ActiveAuthTokenService final : public models::ActiveTokenService {
 public:
  ActiveAuthTokenService(const setting::Cfg& cfg, db::DB& db, const tasks::Clock& clock)
      : cfg(cfg), db(db), clock(clock) {}

  Result<int64_t> ActiveTokenCount(const Context& ctx) override {
    const LiveAfter live = LiveAfter::At(clock.Now(), cfg);
    return db.FromSession(ctx, [&](db::DBSession& session) {
      // The arguments follow the question marks of `IsLive`: creation first, then rotation.
      return session.Table("user_auth_token").Where(IsLive, live.Created, live.Rotated).Count();
    });
  }

 private:
  const setting::Cfg& cfg;
  db::DB& db;
  const tasks::Clock& clock;
};

}  // namespace

// At second 1'000'000, lifetimes of 3600 and 600 seconds give 996'400 and 999'400. A session
// created exactly at 996'400 is no longer live.
LiveAfter LiveAfter::At(const Time& now, const setting::Cfg& cfg) {
  return {(now - cfg.LoginMaxLifetime).Unix(), (now - cfg.LoginMaxInactiveLifetime).Unix()};
}

std::unique_ptr<models::ActiveTokenService> ProvideActiveAuthTokenService(const setting::Cfg& cfg, db::DB& db,
                                                                          const tasks::Clock& clock) {
  return std::make_unique<ActiveAuthTokenService>(cfg, db, clock);
}

}  // namespace lumeris::auth
