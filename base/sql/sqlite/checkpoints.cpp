#include "base/sql/sqlite/checkpoints.h"

#include <algorithm>

#include "base/tasks/wait.h"

namespace lumeris::sql::sqlite {
namespace {

constexpr int PagesBetweenAttempts = 1000;
constexpr Duration TimeoutStep = 100ms;
/// Less than other writers wait for one holder.
constexpr Duration MaxTimeout = 3s;
constexpr Duration FirstPause = 100us;
constexpr Duration LongestPause = 5ms;

// Once the whole log is copied into the database, new readers do without it, so only the present ones have to end.
// Each attempt looks at them afresh. SQLite's own waiting holds on to one reader's slot, which others keep taking over.
bool RestartLog(const Context& ctx, sqlite3* handle) {
  for (Duration pause = FirstPause;; pause = std::min(2 * pause, LongestPause)) {
    const int code = sqlite3_wal_checkpoint_v2(handle, nullptr, SQLITE_CHECKPOINT_RESTART, nullptr, nullptr) & 0xFF;
    if ((code != SQLITE_BUSY && code != SQLITE_LOCKED) || !tasks::Sleep(ctx, pause)) {
      return code == SQLITE_OK;
    }
  }
}

}  // namespace

// A reader that stays, such as a backup, must not hold up every commit; the longer the log, the longer it is waited
// for.
void Checkpoints::AfterCommit(const Context& ctx, sqlite3* handle, int logPages) {
  if (logPages < pagesAtLastFailure) {
    pagesAtLastFailure = 0;
  }
  if (logPages - pagesAtLastFailure < PagesBetweenAttempts) {
    return;
  }
  const Duration timeout = std::min(TimeoutStep * (logPages / PagesBetweenAttempts), MaxTimeout);
  pagesAtLastFailure = RestartLog(ctx.WithTimeout(timeout), handle) ? 0 : logPages;
}

}  // namespace lumeris::sql::sqlite
