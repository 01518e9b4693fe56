/*
 * Works through the registered migrations in order and writes an attempt at a logged one to
 * migration_log. Start takes the lock if asked. Run then reads the log and chooses how a step is
 * made atomic: a transaction for each, or a savepoint inside one transaction on a new SQLite
 * database. That choice is passed down as a function, so RunMissing and RunAndRecord are the same
 * for both. Registration has to be finished before Start, because the list is iterated while
 * migrations run.
 */
#include "pkg/services/sqlstore/migrator/migrator.h"

#include "base/tasks/clock.h"
#include "brelko/engine.h"
#include "brelko/session.h"

namespace lumeris::migrator {
namespace {

Error RollbackFailure(const Error& failure, const Error& cause) {
  // The rollback's own error goes in as text, while the work's error is wrapped, so that callers
  // can still test for it.
  return errors::Format("failed to roll back transaction due to error: %s: %w", failure, cause);
}

/// What keeps a migration's failure out of the log is mostly a consequence of it, as on a full disk, and says little.
Error RecordingFailure(const Error& failure, const Error& cause) {
  return failure.Is(sql::ErrTxAborted) ? cause : errors::Format("%w, after: %w", failure, cause);
}

Result<MigrationLogs> ReadLog(brelko::Session& session) {
  MigrationLogs succeeded;
  // On a new database the table is not there until the first migration has run, and reading it
  // would fail.
  if (!TRY_OR(session.IsTableExist(MigrationLog{}), errors::Format("failed to check table existence: %w", error))) {
    return succeeded;
  }
  for (MigrationLog& row : TRY(session.Find<MigrationLog>())) {
    // A failed attempt is left out, which is why its migration is tried again at the next start.
    if (row.Success) {
      // The id is copied out first, as the row that holds it is moved into the map.
      std::string id = row.MigrationID;
      succeeded.insert_or_assign(std::move(id), std::move(row));
    }
  }
  return succeeded;
}

}  // namespace

DESCRIBE(MigrationLog, FIELD(Id), FIELD(MigrationID, .orm = "migration_id"), FIELD(SQL, .orm = "sql"), FIELD(Success),
         FIELD(Error), FIELD(Timestamp, .orm = "'timestamp'"));

Migrator::Migrator(brelko::Engine& engine, const setting::Cfg& cfg)
    : engine(engine), cfg(cfg), dialect(NewDialect(engine)) {}

void Migrator::Add(std::string id, std::unique_ptr<Migration> migration) {
  // The set takes a copy of the id, so it is still intact for the message and for the list. A
  // duplicate is refused before it reaches the list.
  if (!migrationIds.insert(id).second) {
    errors::Fail("migration id conflict: %s", id);
  }
  migrations.push_back({std::move(id), std::move(migration)});
}

std::vector<std::string> Migrator::GetMigrationIDs(bool excludeNotLogged) const {
  std::vector<std::string> ids;
  for (const Step& step : migrations) {
    // With the flag set, the result equals the ids that a complete run leaves in the log.
    if (!excludeNotLogged || !step.migration->SkipMigrationLog()) {
      ids.push_back(step.id);
    }
  }
  return ids;
}

Result<MigrationLogs> Migrator::GetMigrationLog() const {
  brelko::Session session = engine.NewSession();
  return ReadLog(session);
}

Time Migrator::Now() const {
  return engine.GetClock().Now();
}

Result<> Migrator::Start(bool locking, int lockAttemptTimeoutSeconds) {
  if (!locking) {
    return Run();
  }
  if (dialect->DriverName() == SQLite) {
    // SQLite has no lock to keep on a connection, and an open transaction would shut the migrations out.
    brelko::Session session = engine.NewSession();
    return RunUnderLock(session, lockAttemptTimeoutSeconds);
  }
  // The lock occupies one connection for the whole run and the migrations need another, for which
  // they would wait for ever.
  if (engine.DB().Stats().MaxOpenConnections == 1) {
    return errors::New("migration locking needs two database connections, but max_open_conn is 1");
  }
  // This transaction carries the lock, not the migrations. They commit on sessions of their own,
  // so rolling it back after a failed run undoes none of them.
  return InTransaction([&](brelko::Session& session) { return RunUnderLock(session, lockAttemptTimeoutSeconds); });
}

Result<> Migrator::InTransaction(const Work& work) const {
  brelko::Session session = engine.NewSession();
  TRY(session.Begin());
  if (const Result<> done = work(session); !done) {
    TRY_OR(session.Rollback(), RollbackFailure(error, done.Err()));
    return done;
  }
  return session.Commit();
}

Result<> Migrator::RunUnderLock(brelko::Session& session, int timeoutSeconds) {
  logger.Info("Locking database");
  if (const Result<> locked = Lock({session, timeoutSeconds}); !locked) {
    logger.Error("Failed to lock database", "error", locked.Err());
    return locked;
  }
  // The outcome is kept rather than returned at once, so that a failed run unlocks too.
  Result<> outcome = Run();
  logger.Info("Unlocking database");
  // A failure to unlock is only logged, because the caller needs to know how the migrations went.
  if (const Result<> unlocked = Unlock({session}); !unlocked) {
    logger.Error("Failed to unlock database", "error", unlocked.Err());
  }
  return outcome;
}

Result<> Migrator::Lock(const LockCfg& lock) {
  // Reading and setting the flag in one step turns away a nested Start on this migrator before the
  // server is asked.
  if (isLocked.exchange(true)) {
    return ErrMigratorLocked;
  }
  Result<> locked = dialect->Lock(lock);
  // If the server refused the lock, the flag is cleared and a later Start may try again.
  isLocked = locked.Ok();
  return locked;
}

Result<> Migrator::Unlock(const LockCfg& lock) {
  if (!isLocked.exchange(false)) {
    return ErrMigratorUnlocked;
  }
  Result<> unlocked = dialect->Unlock(lock);
  isLocked = !unlocked.Ok();
  return unlocked;
}

Result<> Migrator::Run() {
  logger.Info("Starting DB migrations");
  const MigrationLogs logged = TRY(GetMigrationLog());
  const Instant start = engine.GetClock().Monotonic();
  const Atomically inTransaction = [this](const Work& work) { return InTransaction(work); };
  const bool isNewSQLite = logged.empty() && dialect->DriverName() == SQLite;
  const size_t performed = TRY(isNewSQLite ? RunWithOneCommit() : RunMissing(logged, inTransaction));
  logger.Info("migrations completed", "performed", performed, "skipped", migrations.size() - performed, "duration",
              engine.GetClock().Since(start));
  return engine.Sync2({});
}

// Every commit waits for the disk four times, which for the whole list adds up to seconds.
Result<size_t> Migrator::RunWithOneCommit() {
  brelko::Session session = engine.NewSession();
  TRY(session.Begin());
  // Another process may have done the work while this one waited to begin. Doing it twice would wreck the tables.
  const MigrationLogs logged = TRY(ReadLog(session));
  // Work and log row share this session. A failing step is rolled back to its savepoint, and a
  // second savepoint then takes the row about the failure.
  Result<size_t> performed =
      RunMissing(logged, [&](const Work& work) { return session.InSavepoint([&] { return work(session); }); });
  // Also after a failure: its row in the log and the migrations before it stay.
  if (const Result<> committed = session.Commit(); performed && !committed) {
    return committed.Err();
  }
  return performed;
}

Result<size_t> Migrator::RunMissing(const MigrationLogs& logged, const Atomically& atomically) {
  size_t performed = 0;
  for (const Step& step : migrations) {
    if (logged.contains(step.id)) {
      logger.Debug("Skipping migration: Already executed", "id", step.id);
      continue;
    }
    TRY_OR(RunAndRecord(step, atomically), errors::Format("migration failed (id = %s): %w", step.id, error));
    // This includes a step whose condition found the work done, since it gets its row now. What is
    // reported as skipped are the steps that were already in the log.
    performed++;
  }
  return performed;
}

Result<> Migrator::RunAndRecord(const Step& step, const Atomically& atomically) {
  const std::string sql = step.migration->SQL(*dialect);
  const Time began = Now();
  const auto record = [&](brelko::Session& session, const Result<>& outcome) -> Result<> {
    if (step.migration->SkipMigrationLog()) {
      return {};
    }
    MigrationLog row{.MigrationID = step.id, .SQL = sql, .Success = outcome.Ok(), .Timestamp = began};
    row.Error = outcome ? "" : outcome.Err().Text();
    return session.Insert(row).Status();
  };

  // The work and its row of success stand or fall together. If the row cannot be written, the work
  // is undone as well and the step counts as failed.
  Result<> outcome = atomically([&](brelko::Session& session) -> Result<> {
    const Result<> done = Exec(step, session);
    if (!done) {
      logger.Error("Exec failed", "error", done.Err(), "sql", sql);
      return done;
    }
    return record(session, done);
  });
  // The first attempt took everything written in it along when it was undone, so the failure is
  // recorded in a second one.
  if (!outcome) {
    TRY_OR(atomically([&](brelko::Session& session) { return record(session, outcome); }),
           RecordingFailure(error, outcome.Err()));
  }
  return outcome;
}

Result<> Migrator::Exec(const Step& step, brelko::Session& session) {
  logger.Info("Executing migration", "id", step.id);
  // Returning success here makes RunAndRecord write the missing row, and later starts skip the
  // step by its id.
  if (!TRY(IsNeeded(step, session))) {
    logger.Warn("Skipping migration: Already executed, but not recorded in migration log", "id", step.id);
    return {};
  }
  if (dynamic_cast<const CodeMigration*>(step.migration.get()) != nullptr) {
    logger.Debug("Executing code migration", "id", step.id);
  } else {
    logger.Debug("Executing sql migration", "id", step.id, "sql", step.migration->SQL(*dialect));
  }
  Result<> done = step.migration->Exec(session, *this);
  if (!done) {
    logger.Error("Executing migration failed", "id", step.id, "error", done.Err());
  }
  return done;
}

Result<bool> Migrator::IsNeeded(const Step& step, brelko::Session& session) const {
  const MigrationCondition* condition = step.migration->Condition.get();
  const CheckQuery check = condition != nullptr ? condition->SQL(*dialect) : CheckQuery();
  if (check.SQL.empty()) {
    return true;
  }
  logger.Debug("Executing migration condition SQL", "id", step.id, "sql", check.SQL, "args", check.Args);
  // The check runs in the step's own transaction or savepoint. If the query fails, the migration
  // fails; it is not taken as needed or done.
  const auto rows = session.Query(check.SQL, check.Args);
  if (!rows) {
    logger.Error("Executing migration condition failed", "id", step.id, "error", rows.Err());
    return rows.Err();
  }
  return condition->IsFulfilled(rows->size());
}

}  // namespace lumeris::migrator
