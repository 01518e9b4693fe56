#pragma once

#include <mutex>

#include "base/time/time.h"
#include "pkg/models/stats.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::sqlstore {

/// How recently a user was seen, or a session used, to count as active.
inline constexpr Duration ActiveWindow = 30 * 24h;
inline constexpr Duration DailyActiveWindow = 24h;

/// The members of organisations, each once, by the highest role held anywhere.
struct RoleCounts {
  models::UserStats Total;
  models::UserStats Active;
  models::UserStats DailyActive;
};

/// Keeps the role counts for five minutes, because they take a pass over all memberships. Safe to use from any thread.
class RoleCountMemo {
 public:
  RoleCountMemo(db::DB& database, const tasks::Clock& clock) : database(database), clock(clock) {}

  /// Counts again when it is time. If that fails, it returns the counts that it has, and the next call tries again.
  RoleCounts Get(const Context& ctx);

 private:
  db::DB& database;
  const tasks::Clock& clock;

  std::mutex mutex;
  RoleCounts counts;
  Time memoized;
};

}  // namespace lumeris::sqlstore
