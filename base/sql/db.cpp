/*
 * Runs statements on connections borrowed from a pool, either one for each call (`DB`) or the same
 * one until the end (`Tx`). `Executor` holds the shared path: each statement goes through the
 * virtual `Borrow`, then between the hooks, then to the driver or to the connection's prepared
 * statement. A `Tx` gives up its connection when it ends, so an empty pointer means that it is
 * done. Its `loss`, once set, blocks further statements and turns a commit into a rollback.
 */
#include "base/sql/db.h"

#include <utility>

#include "base/sql/pool.h"
#include "base/tasks/clock.h"

namespace lumeris::sql {
namespace {

/// A server that takes longer loses the connection, which rolls back just as well.
constexpr Duration RollbackTimeout = 5s;

// `Before` may hand back another context, under which the statement and the later hooks run. What
// `OnError` returns replaces the outcome, and `After` is called only on success. For a query that
// is when the rows are ready, not when they have been read.
template <class Run>
auto RunBetweenHooks(Hooks* hooks, const Context& ctx, std::string_view text, Args args, const Run& run)
    -> decltype(run(ctx)) {
  if (hooks == nullptr) {
    return run(ctx);
  }
  const Context hooked = hooks->Before(ctx, text, args);
  auto outcome = run(hooked);
  if (!outcome.Ok()) {
    return hooks->OnError(hooked, outcome.Err(), text, args);
  }
  hooks->After(hooked, text, args);
  return outcome;
}

Result<> RollBack(PooledConnection& connection) {
  connection.CloseCursor().Ignore();
  if (connection.Driver->IsBroken()) {
    return {};  // The server rolls back for a client that has left.
  }
  // Uses a context of its own, so the rollback still runs when the caller's has ended. If it
  // fails, the session's state is unknown, and the connection is marked.
  Result<> outcome = connection.Driver->Rollback(Context().WithTimeout(RollbackTimeout));
  connection.Spoilt = !outcome.Ok();
  return outcome;
}

Result<> TryCommit(const Context& ctx, PooledConnection& connection) {
  // Rows still open are closed first. A failure there, or an ended context, prevents the commit,
  // and `Tx::Commit` then rolls back.
  TRY(connection.CloseCursor());
  TRY(ctx.Check());
  TRY(connection.CheckReady());
  return connection.Driver->Commit(ctx);
}

}  // namespace

Result<ExecResult> Executor::Exec(const Context& ctx, std::string_view text, Args args) {
  return RunExec(ctx, text, args, nullptr);
}

Result<Rows> Executor::Query(const Context& ctx, std::string_view text, Args args) {
  return RunQuery(ctx, text, args, nullptr);
}

Result<Value> Executor::QueryValue(const Context& ctx, std::string_view text, Args args) {
  Rows rows = TRY(Query(ctx, text, args));
  if (!TRY(rows.Next()) || rows.Row().empty()) {
    return ErrNoRows;
  }
  // Taken before the rows are closed. An error on closing is returned in place of the value.
  Value first = rows[0];
  TRY(rows.Close());
  return first;
}

Result<Stmt> Executor::Prepare(const Context& ctx, std::string_view text) {
  auto prepared = std::make_shared<const std::string>(text);
  const auto connection = TRY(Borrow(ctx));
  // Prepares on one borrowed connection, so that a faulty text fails here. Others prepare it when
  // they first run it, under the same shared text.
  TRY(connection->StatementFor(ctx, prepared));
  return Stmt(*this, std::move(prepared));
}

const Zone& Executor::TimeZone() const {
  return pool->TimeZone();
}

Result<ExecResult> Executor::RunExec(const Context& ctx, std::string_view text, Args args,
                                     const PreparedText& prepared) {
  // Borrowed before the hooks start, so they neither see the wait for a connection nor hear of a
  // failure to get one.
  const auto connection = TRY(Borrow(ctx));
  return RunBetweenHooks(pool->GetHooks(), ctx, text, args, [&](const Context& hooked) -> Result<ExecResult> {
    if (prepared) {
      return TRY(connection->StatementFor(hooked, prepared))->Exec(hooked, args);
    }
    return connection->Driver->Exec(hooked, text, args);
  });
}

Result<Rows> Executor::RunQuery(const Context& ctx, std::string_view text, Args args, const PreparedText& prepared) {
  const auto connection = TRY(Borrow(ctx));
  return RunBetweenHooks(pool->GetHooks(), ctx, text, args, [&](const Context& hooked) -> Result<Rows> {
    if (prepared) {
      // The cursor is kept in the connection, which lets a transaction close it on ending while
      // rows are still being read.
      connection->Cursor = TRY(TRY(connection->StatementFor(hooked, prepared))->Query(hooked, args));
    } else {
      connection->Cursor = TRY(connection->Driver->Query(hooked, text, args));
    }
    return Rows(connection);
  });
}

Result<ExecResult> Stmt::Exec(const Context& ctx, Args args) const {
  return executor->RunExec(ctx, *text, args, text);
}

Result<Rows> Stmt::Query(const Context& ctx, Args args) const {
  return executor->RunQuery(ctx, *text, args, text);
}

Tx::Tx(std::shared_ptr<Pool> pool, std::shared_ptr<PooledConnection> begun)
    : Executor(std::move(pool)), connection(std::move(begun)) {}

Tx::~Tx() {
  if (connection) {
    Rollback().Ignore();
  }
}

Result<> Tx::Commit(const Context& ctx) {
  // Moved out first, so that the transaction counts as ended whatever follows, and a second call
  // gets `ErrTxDone`.
  const auto ending = std::move(connection);
  if (!ending) {
    return ErrTxDone;
  }
  Result<> outcome = loss ? Result<>(*loss) : TryCommit(ctx, *ending);
  if (!outcome) {
    RollBack(*ending).Ignore();
  }
  return outcome;
}

Result<> Tx::Rollback() {
  const auto ending = std::move(connection);
  if (!ending) {
    return ErrTxDone;
  }
  return RollBack(*ending);
}

Result<> Tx::InSavepoint(const Context& ctx, const std::function<Result<>()>& step) {
  // MySQL forgets an outer savepoint of the same name.
  const std::string savepoint = text::Format("SAVEPOINT step%d", openSavepoints + 1);
  TRY(Exec(ctx, savepoint));
  // Counts only while the step runs: a nested step gets "step2", while one that follows gets
  // "step1" again.
  openSavepoints++;
  Result<> done = step();
  openSavepoints--;

  // Detached, so that a step whose context was cancelled can still be undone. The one time limit
  // covers all the statements below.
  const CancelScope ending = ctx.Detached().WithTimeout(RollbackTimeout);
  const auto release = [&] { return Exec(ending, "RELEASE " + savepoint).Status(); };
  if (done) {
    // PostgreSQL refuses when the step has passed over a failure.
    done = release();
  }
  // Reached with a failed step or a failed release. The savepoint outlives ROLLBACK TO, so it is
  // released afterwards. If either statement fails, the transaction is lost. In nested steps the
  // innermost loss is kept, since the outer ones fail because of it.
  if (!done && !(Exec(ending, "ROLLBACK TO " + savepoint).Ok() && release().Ok()) && !loss) {
    loss = errors::Format("%w: %w", Error(ErrTxAborted), done.Err());
  }
  return done;
}

Result<std::shared_ptr<PooledConnection>> Tx::Borrow(const Context& ctx) {
  if (!connection) {
    return ErrTxDone;
  }
  if (loss) {
    return *loss;
  }
  TRY(ctx.Check());
  TRY(connection->CheckReady());
  return connection;
}

// Open transactions share ownership of the pool, so the pool object itself may outlive this.
DB::~DB() {
  Close();
}

Result<std::unique_ptr<Tx>> DB::Begin(const Context& ctx, const TxOptions& options) {
  auto connection = TRY(Borrow(ctx));
  TRY(connection->Driver->Begin(ctx, options));
  // From here on the transaction holds the connection; `ctx` has served for borrowing and
  // beginning only.
  return std::unique_ptr<Tx>(new Tx(pool, std::move(connection)));
}

Result<> DB::Ping(const Context& ctx) {
  return TRY(Borrow(ctx))->Driver->Ping(ctx);
}

void DB::SetMaxOpenConns(int count) {
  pool->SetLimit(&Pool::Limits::MaxOpen, count);
}

void DB::SetMaxOpening(int count) {
  pool->SetLimit(&Pool::Limits::MaxOpening, count);
}

void DB::SetMaxIdleConns(int count) {
  pool->SetLimit(&Pool::Limits::MaxIdle, count);
}

void DB::SetSurplusIdleTime(Duration idleTime) {
  pool->SetLimit(&Pool::Limits::SurplusIdleTime, idleTime);
}

void DB::SetConnMaxLifetime(Duration lifetime) {
  pool->SetLimit(&Pool::Limits::MaxLifetime, lifetime);
}

void DB::SetConnMaxIdleTime(Duration idleTime) {
  pool->SetLimit(&Pool::Limits::MaxIdleTime, idleTime);
}

void DB::SetClearsSessions(bool clears) {
  pool->SetClearsSessions(clears);
}

PoolStats DB::Stats() const {
  return pool->Stats();
}

void DB::Close() {
  pool->Close();
}

Result<std::shared_ptr<PooledConnection>> DB::Borrow(const Context& ctx) {
  return pool->Acquire(ctx);
}

Result<std::unique_ptr<DB>> Open(std::string_view driverName, std::string_view dataSource) {
  return Open(driverName, dataSource, tasks::Clock::System());
}

Result<std::unique_ptr<DB>> Open(std::string_view driverName, std::string_view dataSource, tasks::Clock& clock) {
  // An unknown driver or a data source that the driver refuses fails here, before there is a pool.
  RegisteredDriver entry = TRY(FindDriver(driverName));
  auto connector = TRY(entry.Driver(dataSource));
  return std::make_unique<DB>(std::make_shared<Pool>(std::move(connector), std::move(entry.Hooks), clock));
}

std::unique_ptr<DB> OpenDB(std::unique_ptr<driver::Connector> connector) {
  return std::make_unique<DB>(std::make_shared<Pool>(std::move(connector), nullptr, tasks::Clock::System()));
}

}  // namespace lumeris::sql
