/*
 * Uses rows of the `server_lock` table to let one of several instances run a job. `LockAndExecute`
 * keeps its row for good and goes by the time of the last start, while `LockExecuteAndRelease`
 * deletes its row after the job, so there the row itself is the lock. Both read the row first and
 * then write on condition that it hasn't changed, and the number of affected rows tells who won.
 * No transaction stays open while a job runs.
 */
#include "pkg/infra/serverlock/serverlock.h"

#include "base/tasks/clock.h"
#include "base/time/time.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::serverlock {

struct ServerLock {
  int64_t Id = 0;
  std::string OperationUID;
  int64_t LastExecution = 0;  ///< When the last run started, in Unix seconds; 0 for never.
  // Goes up by one with each run won through `AcquireLock`; `AcquireForRelease` leaves it alone.
  int64_t Version = 0;
};
DESCRIBE(ServerLock, FIELD(Id), FIELD(OperationUID, .orm = "operation_uid"), FIELD(LastExecution), FIELD(Version));

namespace {

/// The release goes on when its caller's context has ended, but must not hold up a shutdown for ever.
constexpr Duration ReleaseTimeout = 30s;

// Hands the error back, so that a failing `TRY_OR` can record and return it in one expression.
Error Recorded(const tracing::ScopedSpan& span, const Error& error) {
  span->RecordError(error);
  return error;
}

Error LockExists(std::string_view actionName) {
  return errors::Of(ServerLockExistsError{std::string(actionName)});
}

Result<std::optional<ServerLock>> Find(db::DBSession& session, std::string_view actionName) {
  return session.Get<ServerLock>("operation_uid = ?", actionName);
}

}  // namespace

std::unique_ptr<ServerLockService> ProvideService(db::DB& db, tracing::Tracer& tracer, const tasks::Clock& clock) {
  return std::make_unique<ServerLockService>(db, tracer, clock);
}

// Goes through three stages: fetch or create the row, stop if the last start is too recent, then
// compete for the run. The start time is written before the job begins, so a job that fails or
// throws still uses up its interval.
Result<> ServerLockService::LockAndExecute(const Context& ctx, std::string_view actionName, Duration maxInterval,
                                           const Job& job) {
  // Measures durations by the monotonic clock, which changes to the wall clock don't disturb.
  // Times stored in the row need `Now`, as other instances compare them.
  const Instant start = clock.Monotonic();
  const auto span = tracer.Start(ctx, "ServerLockService.LockAndExecute");
  span->SetAttributes("serverlock.actionName", std::string(actionName));
  const log::Logger traced = logger.FromContext(span.Context());
  traced.Debug("Start LockAndExecute", "actionName", actionName);

  const ServerLock lock = TRY_OR(GetOrCreate(span.Context(), actionName), Recorded(span, error));
  if (IsLockWithinInterval(lock, maxInterval)) {
    return {};
  }
  const bool acquired = TRY_OR(AcquireLock(span.Context(), lock), Recorded(span, error));
  // Losing the race is no error: another instance has just started the job.
  if (acquired) {
    ExecuteFunc(span.Context(), actionName, job);
  }
  traced.Debug("LockAndExecute finished", "actionName", actionName, "acquiredLock", acquired, "duration",
               clock.Since(start));
  return {};
}

Result<ServerLock> ServerLockService::GetOrCreate(const Context& ctx, std::string_view actionName) {
  const auto span = tracer.Start(ctx, "ServerLockService.getOrCreate");
  return db.FromTransaction(span.Context(), [&](db::DBSession& session) -> Result<ServerLock> {
    if (std::optional<ServerLock> found = TRY(Find(session, actionName))) {
      return std::move(*found);
    }
    // Starts with `LastExecution` 0, so a new row counts as due at once. The insert must fill in
    // `Id`, since `AcquireLock` finds the row by it.
    ServerLock lock{.OperationUID = std::string(actionName)};
    TRY(session.Insert(lock));
    return lock;
  });
}

// Wins only if nobody has changed the row since it was read. If two instances both read version 3,
// the first update sets it to 4 and affects one row; the second finds no version 3, affects none
// and gets false.
Result<bool> ServerLockService::AcquireLock(const Context& ctx, const ServerLock& lock) {
  const auto span = tracer.Start(ctx, "ServerLockService.acquireLock");
  const sql::ExecResult updated = TRY(db.FromSession(span.Context(), [&](db::DBSession& session) {
    return session.Exec("UPDATE server_lock SET version = ?, last_execution = ? WHERE id = ? AND version = ?",
                        lock.Version + 1, clock.Now().Unix(), lock.Id, lock.Version);
  }));
  return updated.RowsAffected == 1;
}

bool ServerLockService::IsLockWithinInterval(const ServerLock& lock, Duration maxInterval) const {
  // The limit itself is outside: with an interval of 1h, a start 3599 seconds ago is within it and
  // one 3600 seconds ago is not.
  return lock.LastExecution != 0 && clock.Now() - Time::FromUnix(lock.LastExecution) < maxInterval;
}

Result<> ServerLockService::LockExecuteAndRelease(const Context& ctx, std::string_view actionName, Duration maxInterval,
                                                  const Job& job) {
  const Instant start = clock.Monotonic();
  const auto span = tracer.Start(ctx, "ServerLockService.LockExecuteAndRelease");
  span->SetAttributes("serverlock.actionName", std::string(actionName));
  const log::Logger traced = logger.FromContext(span.Context());
  traced.Debug("Start LockExecuteAndRelease", "actionName", actionName);

  const ServerLock lock = TRY_OR(AcquireForRelease(span.Context(), actionName, maxInterval), Recorded(span, error));
  // Shared by the normal and the throwing path. A failure is only logged and recorded, because the
  // job has already run; the row then blocks others until `maxInterval` has passed.
  const auto release = [&] {
    // Cancelling the caller's context may be what ended the job, and the row must be deleted even
    // then. Hence the detached context with a time limit of its own.
    if (const Result<> released = ReleaseLock(span.Context().Detached().WithTimeout(ReleaseTimeout), lock); !released) {
      traced.Error("Failed to release the lock", "error", Recorded(span, released.Err()));
    }
  };
  try {
    ExecuteFunc(span.Context(), actionName, job);
  } catch (...) {
    release();
    // The caller still gets the job's exception, but only after the lock is gone.
    throw;
  }
  release();
  traced.Debug("LockExecuteAndRelease finished", "actionName", actionName, "duration", clock.Since(start));
  return {};
}

// Takes the lock by inserting a row, or by taking over one whose start is at least `maxInterval`
// old. The returned copy must match the stored row, because `ReleaseLock` finds it by these
// values.
Result<ServerLock> ServerLockService::AcquireForRelease(const Context& ctx, std::string_view actionName,
                                                        Duration maxInterval) {
  const auto span = tracer.Start(ctx, "ServerLockService.acquireForRelease");
  return db.FromTransaction(span.Context(), [&](db::DBSession& session) -> Result<ServerLock> {
    const std::optional<ServerLock> found = TRY(Find(session, actionName));
    if (found && IsLockWithinInterval(*found, maxInterval)) {
      return LockExists(actionName);
    }
    // A takeover keeps the row's `Id`; only the start time below is new.
    ServerLock lock = found.value_or(ServerLock{.OperationUID = std::string(actionName)});
    lock.LastExecution = clock.Now().Unix();
    int64_t rowsAffected = 0;
    // If two instances read a start of 1000 and the first sets 5000, the second one's condition on
    // 1000 matches nothing, and it reports the lock as taken.
    if (found) {
      // Of all who have read the abandoned row, only the first still finds it as it was.
      rowsAffected = TRY(session.Where("id = ? AND last_execution = ?", found->Id, found->LastExecution)
                             .Cols("last_execution")
                             .Update(lock));
      if (rowsAffected == 0) {
        return LockExists(actionName);
      }
    } else {
      rowsAffected = TRY(session.Insert(lock));
    }
    // Only logs; the lock still counts as acquired.
    if (rowsAffected != 1) {
      logger.FromContext(span.Context())
          .Error("Expected rows affected to be 1 if there was no error", "actionName", actionName, "rowsAffected",
                 rowsAffected);
    }
    return lock;
  });
}

Result<> ServerLockService::ReleaseLock(const Context& ctx, const ServerLock& lock) {
  const auto span = tracer.Start(ctx, "ServerLockService.releaseLock");
  // After a run that took too long, the row may be a successor's.
  const sql::ExecResult deleted = TRY(db.FromSession(span.Context(), [&](db::DBSession& session) {
    // The start time tells this run from a successor, which reuses the same `id` and
    // `operation_uid`.
    return session.Exec("DELETE FROM server_lock WHERE operation_uid=? AND id=? AND last_execution=?",
                        lock.OperationUID, lock.Id, lock.LastExecution);
  }));
  // Finding nothing to delete is an expected outcome after a takeover, so it is logged for
  // debugging and not returned.
  if (deleted.RowsAffected != 1) {
    logger.FromContext(span.Context())
        .Debug("Error releasing lock", "actionName", lock.OperationUID, "rowsAffected", deleted.RowsAffected);
  }
  return {};
}

void ServerLockService::ExecuteFunc(const Context& ctx, std::string_view actionName, const Job& job) {
  const Instant start = clock.Monotonic();
  const auto span = tracer.Start(ctx, "ServerLockService.executeFunc");
  const log::Logger traced = logger.FromContext(span.Context());
  traced.Debug("Start execution", "actionName", actionName);
  // The job gets the span's context, so spans it starts belong to this trace. An exception passes
  // straight through and skips the message below.
  job(span.Context());
  traced.Debug("Execution finished", "actionName", actionName, "duration", clock.Since(start));
}

}  // namespace lumeris::serverlock
