#include "pkg/services/sqlstore/retry.h"

#include "base/sql/mysql/mysql.h"
#include "base/sql/postgres/postgres.h"
#include "base/sql/sqlite/sqlite.h"
#include "base/tasks/wait.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/sqlstore/migrator/dialect.h"

namespace lumeris::sqlstore {
namespace {

constexpr int MaxRetries = 5;
constexpr Duration RetryPause = 10ms;

constexpr int SQLiteFull = 13;
constexpr std::string_view PostgresDiskFull = "53100";
constexpr int MySQLDiskFull = 1021;
constexpr int MySQLTableFull = 1114;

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

bool IsDiskFull(const Error& failure) {
  const auto* embedded = failure.As<sql::sqlite::EngineError>();
  const auto* postgres = failure.As<sql::postgres::ServerError>();
  const auto* mysql = failure.As<sql::mysql::ServerError>();
  return (embedded != nullptr && embedded->Code == SQLiteFull) ||
         (postgres != nullptr && postgres->Code == PostgresDiskFull) ||
         (mysql != nullptr && (mysql->Number == MySQLDiskFull || mysql->Number == MySQLTableFull));
}

}  // namespace lumeris::sqlstore
