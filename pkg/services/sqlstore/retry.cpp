#include "pkg/services/sqlstore/retry.h"

#include "base/sql/sqlite/sqlite.h"
#include "base/tasks/wait.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/sqlstore/migrator/dialect.h"

namespace lumeris::sqlstore {
namespace {

constexpr int MaxRetries = 5;
constexpr Duration RetryPause = 10ms;

}  // namespace

Result<bool> PauseForRetry(const Context& ctx, const migrator::Dialect& dialect, const Error& failure, int retry) {
  if (retry == MaxRetries || !(sql::sqlite::IsBusyOrLocked(failure) || dialect.IsDeadlock(failure))) {
    return false;
  }
  TRY(tasks::Sleep(ctx, RetryPause));
  static const log::Logger logger = log::New("sqlstore.transactions");
  logger.FromContext(ctx).Info("Database locked, sleeping then retrying", "error", failure, "retry", retry);
  return true;
}

}  // namespace lumeris::sqlstore
