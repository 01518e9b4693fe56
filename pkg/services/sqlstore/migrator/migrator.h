#pragma once

#include <atomic>
#include <concepts>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/sqlstore/migrator/migration.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::migrator {

inline constexpr errors::Named ErrMigratorLocked{"migrator is locked"};
inline constexpr errors::Named ErrMigratorUnlocked{"migrator is unlocked"};

/// A row of migration_log: one attempt at one migration.
struct MigrationLog {
  int64_t Id = 0;
  std::string MigrationID;
  std::string SQL;
  bool Success = false;
  std::string Error;
  Time Timestamp;
};
RECORD(MigrationLog);

/// Rows by the id of their migration.
using MigrationLogs = std::map<std::string, MigrationLog>;

/// Brings a database up to date: runs, in the order of registration, every migration whose id has no successful row
/// in migration_log, each in a transaction of its own, and stops at the first failure. The first migration has to
/// create that table. Used by one thread; the engine and the settings must outlive it.
///
/// On a new SQLite database savepoints stand in for those transactions, and the run commits once. A failure leaves the
/// same behind as elsewhere; a crash leaves the database as new as it was; a second process waits for that commit.
class Migrator {
 public:
  using Work = std::function<Result<>(brelko::Session&)>;

  Migrator(brelko::Engine& engine, const setting::Cfg& cfg);

  /// The id is the migration's key in every database that has run it, and so never changes. One that is registered
  /// twice throws.
  template <std::derived_from<Migration> Kind>
  void AddMigration(std::string id, Kind migration) {
    Add(std::move(id), std::make_unique<Kind>(std::move(migration)));
  }

  size_t MigrationsCount() const { return migrations.size(); }
  std::vector<std::string> GetMigrationIDs(bool excludeNotLogged) const;

  /// The successful rows; empty on a new database.
  Result<MigrationLogs> GetMigrationLog() const;

  /// With `locking`, the whole run holds the database-wide lock, on a second connection.
  Result<> Start(bool locking, int lockAttemptTimeoutSeconds);

  /// Runs `work` in a new transaction, once. On SQLite that waits for any other one that is open, so a migration
  /// works on the session that it is given.
  Result<> InTransaction(const Work& work) const;

  // For migrations.
  brelko::Engine& DBEngine() const { return engine; }
  const Dialect& GetDialect() const { return *dialect; }
  const setting::Cfg& Cfg() const { return cfg; }
  const log::Logger& Logger() const { return logger; }
  Time Now() const;

 private:
  struct Step {
    std::string id;
    std::unique_ptr<Migration> migration;
  };

  /// Runs a piece of work so that all of it is done or none.
  using Atomically = std::function<Result<>(const Work&)>;

  void Add(std::string id, std::unique_ptr<Migration> migration);

  Result<> RunUnderLock(brelko::Session& session, int timeoutSeconds);
  Result<> Lock(const LockCfg& lock);
  Result<> Unlock(const LockCfg& lock);

  Result<> Run();
  // These two return how many migrations they performed.
  Result<size_t> RunWithOneCommit();
  Result<size_t> RunMissing(const MigrationLogs& logged, const Atomically& atomically);
  Result<> RunAndRecord(const Step& step, const Atomically& atomically);
  Result<> Exec(const Step& step, brelko::Session& session);
  Result<bool> IsNeeded(const Step& step, brelko::Session& session) const;

  brelko::Engine& engine;
  const setting::Cfg& cfg;
  const std::unique_ptr<const Dialect> dialect;
  const log::Logger logger = log::New("migrator");
  std::vector<Step> migrations;
  std::set<std::string> migrationIds;
  std::atomic<bool> isLocked = false;
};

}  // namespace lumeris::migrator
