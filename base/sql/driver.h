#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/sql/errors.h"
#include "base/sql/types.h"
#include "base/sql/value.h"

/// What a database driver implements. The pool calls a connection, with its statements and its cursor, from one
/// thread at a time, and starts nothing on it while a cursor is open. Cursors and statements are destroyed before
/// their connection. Every call that waits ends when its context does, and returns the context's error.
namespace lumeris::sql::driver {

/// The rows of one query. It keeps the context of that query.
class Cursor {
 public:
  virtual ~Cursor() = default;

  /// Asked once for each result, before its first row. Results of one statement may share their description.
  virtual std::shared_ptr<const std::vector<Column>> Describe() = 0;
  /// Fills one value for each column; false at the end. Not called again after a failure, or the end of a result.
  virtual Result<bool> Next(std::span<Value> row) = 0;
  /// At the end of a result: whether the statement has given another one.
  virtual bool HasNextResultSet() const { return false; }
  /// Moves on to the statement's next result.
  virtual void NextResultSet() {}
  /// Drops the rows and results that are left and frees the connection. Called exactly once.
  virtual Result<> Close() = 0;
};

class Statement {
 public:
  virtual ~Statement() = default;

  virtual Result<ExecResult> Exec(const Context& ctx, Args args) = 0;
  virtual Result<std::unique_ptr<Cursor>> Query(const Context& ctx, Args args) = 0;
};

class Connection {
 public:
  virtual ~Connection() = default;

  /// Without arguments the text may hold several statements, or none. Rows are dropped.
  virtual Result<ExecResult> Exec(const Context& ctx, std::string_view text, Args args) = 0;
  /// Returns once the statement has produced its first row or has ended, and `Cursor::Close` lets it run to its end.
  /// On SQL Server this returns once the columns are known, and closing early stops what is still running.
  virtual Result<std::unique_ptr<Cursor>> Query(const Context& ctx, std::string_view text, Args args) = 0;
  virtual Result<std::unique_ptr<Statement>> Prepare(const Context& ctx, std::string_view text) = 0;

  virtual Result<> Begin(const Context& ctx, const TxOptions& options) = 0;
  virtual Result<> Commit(const Context& ctx) = 0;
  /// Also follows a failed commit, so it succeeds when there is nothing left to roll back.
  virtual Result<> Rollback(const Context& ctx) = 0;

  /// Whether the database answers.
  virtual Result<> Ping(const Context& ctx) { return Exec(ctx, "SELECT 1", {}).Status(); }

  /// Whether a call has lost the connection or given it up. The pool then destroys it.
  virtual bool IsBroken() const = 0;
  /// Asked before an idle connection is used again: false when the server has hung up meanwhile. Never waits.
  virtual bool IsStillConnected() = 0;
  /// Called before an idle connection is used again, for what costs no way to the server. The pool destroys the
  /// connection when that fails.
  virtual Result<> ResetSession(const Context& /*ctx*/) { return {}; }
  /// Called for a new connection where the pool clears sessions, so that each cleared one can be compared with it.
  virtual Result<> RememberSession(const Context& /*ctx*/) { return {}; }
  /// Called in the background after each use, but only where the pool clears sessions (`DB::SetClearsSessions`): the
  /// session becomes that of a new connection, and the next user finds nothing of the last one's. A pool whose only
  /// user is the program itself, such as that of its own database, does without. The pool destroys the connection's
  /// statements before the call, and the connection if it fails.
  virtual Result<> ClearSession(const Context& /*ctx*/) { return {}; }
  /// Whether its user has left a transaction open, with its locks. The pool then destroys the connection.
  virtual bool HasOpenTransaction() const { return false; }
};

/// A data-source text that has been read. It is used from any thread, and outlives its connections.
class Connector {
 public:
  virtual ~Connector() = default;

  virtual Result<std::unique_ptr<Connection>> Connect(const Context& ctx) const = 0;
  /// The zone whose wall clock the columns without a zone hold.
  virtual const Zone& TimeZone() const = 0;
};

/// Reads a data-source text without connecting. Its errors never repeat the text, which holds a password.
using Driver = Result<std::unique_ptr<Connector>> (*)(std::string_view dataSource);

/// The text under which drivers bind a time: "YYYY-MM-DD HH:MM:SS" in `zone`.
std::string FormatTimeArgument(const Time& time, const Zone& zone);

Result<> CheckArgumentCount(size_t placeholders, Args args);

/// For drivers that take only plain values.
Result<> RefuseSpecialArguments(Args args);
/// For drivers that know no isolation levels.
Result<> RefuseIsolationLevels(const TxOptions& options);

}  // namespace lumeris::sql::driver
