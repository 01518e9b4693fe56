#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/context/context.h"
#include "base/sql/errors.h"
#include "base/sql/rows.h"
#include "base/sql/types.h"
#include "base/sql/value.h"

namespace lumeris::tasks {
class Clock;
}

/// Access to SQL databases. Texts reach the server as they are, so placeholders are the server's own: "?", or
/// "$1" on PostgreSQL. Every call ends when its context does, and a statement that is running is then interrupted.
namespace lumeris::sql {

namespace driver {
class Connector;
}
class Pool;
class Stmt;

/// What runs statements: a database's pool or a transaction.
class Executor {
 public:
  Executor(const Executor&) = delete;
  Executor& operator=(const Executor&) = delete;
  virtual ~Executor() = default;

  /// Without arguments the text may hold several statements, or only a comment. Rows are dropped.
  Result<ExecResult> Exec(const Context& ctx, std::string_view text, Args args = {});
  Result<Rows> Query(const Context& ctx, std::string_view text, Args args = {});
  /// The first column of the first row, or `ErrNoRows`.
  Result<Value> QueryValue(const Context& ctx, std::string_view text, Args args = {});

  /// Has the database check the text now, and keep it ready. The statement is used while this executor lives.
  Result<Stmt> Prepare(const Context& ctx, std::string_view text);

  /// The zone whose wall clock the columns without a zone hold: UTC on SQLite, else the process's.
  const Zone& TimeZone() const;

 protected:
  explicit Executor(std::shared_ptr<Pool> pool) : pool(std::move(pool)) {}

  /// The connection for the next statement.
  virtual Result<std::shared_ptr<PooledConnection>> Borrow(const Context& ctx) = 0;

  const std::shared_ptr<Pool> pool;

 private:
  friend class Stmt;
  using PreparedText = std::shared_ptr<const std::string>;

  Result<ExecResult> RunExec(const Context& ctx, std::string_view text, Args args, const PreparedText& prepared);
  Result<Rows> RunQuery(const Context& ctx, std::string_view text, Args args, const PreparedText& prepared);
};

/// A prepared statement. It holds no connection: each connection that runs it prepares it once, and forgets it after
/// the last copy is gone.
class Stmt {
 public:
  Result<ExecResult> Exec(const Context& ctx, Args args = {}) const;
  Result<Rows> Query(const Context& ctx, Args args = {}) const;

 private:
  friend class Executor;

  Stmt(Executor& executor, std::shared_ptr<const std::string> text) : executor(&executor), text(std::move(text)) {}

  Executor* executor;
  std::shared_ptr<const std::string> text;
};

/// A transaction, which keeps one connection until it ends. It belongs to one thread at a time, and rolls back
/// when it is destroyed before its end. Ending it closes rows that are still being read.
class Tx final : public Executor {
 public:
  ~Tx() override;

  /// After a failure the transaction has ended too, and is rolled back. An ended context is such a failure.
  Result<> Commit(const Context& ctx = {});
  /// Works whatever has become of the contexts of its statements.
  Result<> Rollback();

  /// Runs a step of the transaction, which goes on if the step fails: then only what the step has written is undone,
  /// whatever has become of its contexts. Steps may nest, and must not end the transaction. Not for SQL Server.
  ///
  /// Where the database undoes everything, as for the loser of a deadlock on MySQL, the transaction is lost: all that
  /// follows fails with `ErrTxAborted` and the step's failure.
  Result<> InSavepoint(const Context& ctx, const std::function<Result<>()>& step);

 private:
  friend class DB;

  Tx(std::shared_ptr<Pool> pool, std::shared_ptr<PooledConnection> begun);
  Result<std::shared_ptr<PooledConnection>> Borrow(const Context& ctx) override;

  std::shared_ptr<PooledConnection> connection;
  int openSavepoints = 0;
  std::optional<Error> loss;  ///< Set once a savepoint could not be restored. Nothing may be committed then.
};

/// A pool of connections to one database, safe to use from any thread. It connects when it has to, and replaces
/// connections that were lost, so it outlives a restart of the server.
class DB final : public Executor {
 public:
  explicit DB(std::shared_ptr<Pool> pool) : Executor(std::move(pool)) {}
  ~DB() override;

  /// The context bounds this call only, not the transaction.
  Result<std::unique_ptr<Tx>> Begin(const Context& ctx, const TxOptions& options = {});

  /// Whether the database answers.
  Result<> Ping(const Context& ctx);

  /// Callers beyond the limit wait their turn. 0 or less, the default, is no limit.
  void SetMaxOpenConns(int count);
  /// While this many connections are being opened and others are in use, callers wait for whichever is free first: a
  /// new connection may cost the server more than what it is wanted for. That fits short statements. The limit doesn't
  /// hold while openings fail, or none has ended for a second, or no connection has come free for half a second. 0 or
  /// less, the default, is no limit.
  void SetMaxOpening(int count);
  /// 2 by default; 0 or less keeps none.
  void SetMaxIdleConns(int count);
  /// How long a connection beyond `SetMaxIdleConns` may stay unused before it is closed, so that a busy pool does not
  /// connect again and again. 0 or less, the default, closes it as it comes back.
  void SetSurplusIdleTime(Duration idleTime);
  /// Older connections are not used again. 0 or less, the default, is no limit.
  void SetConnMaxLifetime(Duration lifetime);
  void SetConnMaxIdleTime(Duration idleTime);

  /// For statements that come from different people: whatever one leaves in its session, such as a setting, a role or
  /// a temporary table, is cleared before the next one runs. That happens in the background. Off by default.
  void SetClearsSessions(bool clears);

  PoolStats Stats() const;

  /// Closes the idle connections, and the others as they come back. Later calls fail with `ErrClosed`.
  void Close();

 private:
  Result<std::shared_ptr<PooledConnection>> Borrow(const Context& ctx) override;
};

/// Makes the pool for a data-source text of the named driver, without connecting.
Result<std::unique_ptr<DB>> Open(std::string_view driverName, std::string_view dataSource);
/// `clock` tells the ages of connections and the lengths of waits.
Result<std::unique_ptr<DB>> Open(std::string_view driverName, std::string_view dataSource, tasks::Clock& clock);
/// For a connector with settings that no data-source text has.
std::unique_ptr<DB> OpenDB(std::unique_ptr<driver::Connector> connector);

}  // namespace lumeris::sql
