/*
 * Runs a session's SQL, on its open transaction or on a connection pool, and tracks how many
 * operations are in progress. Queries and writes meet in QueryOn and ExecFiltered, which record
 * the statement in the session's LastSQL, set up its logging, and then choose transaction,
 * prepared statement or plain call in that order. Operations of one session share its state, so a
 * nested one sees the same transaction and prepared statements.
 */
#include "brelko/session/operation.h"

#include "base/tasks/clock.h"
#include "brelko/engine.h"

namespace lumeris::brelko {
namespace {

/// Logs the session's last statement: at once, or with the time it took when this goes out of scope.
class StatementLog {
 public:
  StatementLog(const SessionState& state, bool wanted) : state(state) {
    if (wanted && state.Engine.IsShowExecTime()) {
      // With timing on, logging waits for the destructor, which also runs when a TRY returns
      // early, so failed statements are logged too.
      sent = state.Engine.GetClock().Monotonic();
    } else if (wanted) {
      LogStatement(state.Engine.Logger(), state.LastSQL.Text, state.LastSQL.Args);
    }
  }

  StatementLog(const StatementLog&) = delete;
  StatementLog& operator=(const StatementLog&) = delete;

  ~StatementLog() {
    if (sent) {
      const Duration took = state.Engine.GetClock().Monotonic() - *sent;
      LogStatement(state.Engine.Logger(), state.LastSQL.Text, state.LastSQL.Args, took);
    }
  }

 private:
  const SessionState& state;
  std::optional<Instant> sent;
};

// The returned reference points into the session, so it shows whatever statement is noted next.
const builder::Fragment& Note(SessionState& state, std::string_view text, sql::Values args) {
  state.IsBound = true;
  state.LastSQL.Text.assign(text);
  state.LastSQL.Args = std::move(args);
  return state.LastSQL;
}

Result<sql::Stmt> Prepared(SessionState& state, sql::DB& pool, const std::string& text) {
  // The pool is part of the key because a statement prepared on one pool cannot serve another with
  // the same text.
  std::pair<const sql::DB*, std::string> key(&pool, text);
  if (const auto found = state.StmtCache.find(key); found != state.StmtCache.end()) {
    return found->second;
  }
  sql::Stmt prepared = TRY(pool.Prepare(state.Ctx, text));
  state.StmtCache.emplace(std::move(key), prepared);
  return prepared;
}

Result<std::optional<Operation::Row>> FirstRow(sql::Rows rows) {
  if (!TRY(rows.Next())) {
    return std::nullopt;
  }
  // Closing comes before the row is handed out, so a failure to close is returned in place of the
  // row.
  TRY(rows.Close());
  // Braces evaluate left to right, so the columns and values are taken before rows is moved from.
  return Operation::Row{rows.Columns(), rows.Row(), std::move(rows)};
}

}  // namespace

Operation::Operation(Session& session) : Statement(session.TakeStatement()), session(session.state) {
  ++State().RunningOperations;
}

Operation::Operation(Session& session, brelko::Statement statement)
    : Statement(std::move(statement)), session(session.state) {
  ++State().RunningOperations;
}

Operation::~Operation() {
  // A nested operation only lowers the count: with two running, the first to end leaves 1 and the
  // session stays open.
  if (--State().RunningOperations == 0 && State().IsAutoClose) {
    State().Close();
  }
}

std::string Operation::Filter(std::string text) const {
  return GetEngine().Dialect().ApplyFilters(std::move(text), Statement.RefTable.get());
}

Result<sql::Rows> Operation::Query(builder::Fragment query) {
  const bool mayUseReplica = State().Kind == SessionKind::Group && !State().InTransaction();
  sql::DB& pool = mayUseReplica ? GetEngine().ReadDB() : GetEngine().DB();
  return QueryOn(pool, Filter(std::move(query.Text)), std::move(query.Args));
}

Result<std::optional<Operation::Row>> Operation::QueryRow(builder::Fragment query) {
  return FirstRow(TRY(Query(std::move(query))));
}

Result<std::optional<Operation::Row>> Operation::WriteReturningRow(std::string_view text, sql::Values args) {
  return FirstRow(TRY(QueryOn(GetEngine().DB(), text, std::move(args))));
}

Result<sql::Rows> Operation::QueryOn(sql::DB& pool, std::string_view text, sql::Values args) {
  SessionState& state = State();
  const builder::Fragment& query = Note(state, text, std::move(args));
  const StatementLog log(state, state.ShowSQL);
  // Inside a transaction the given pool is ignored, since only the transaction's own connection
  // sees its uncommitted writes.
  if (state.InTransaction()) {
    return state.Transaction->Tx->Query(state.Ctx, query.Text, query.Args);
  }
  if (state.PrepareStmt) {
    return TRY(Prepared(state, pool, query.Text)).Query(state.Ctx, query.Args);
  }
  return pool.Query(state.Ctx, query.Text, query.Args);
}

Result<sql::ExecResult> Operation::Exec(builder::Fragment statement) {
  return ExecFiltered(Filter(std::move(statement.Text)), std::move(statement.Args));
}

Result<sql::ExecResult> Operation::ExecFiltered(std::string_view text, sql::Values args) {
  SessionState& state = State();
  const builder::Fragment& statement = Note(state, text, std::move(args));
  const StatementLog log(state, state.Engine.IsShowSQL());
  if (state.InTransaction()) {
    return state.Transaction->Tx->Exec(state.Ctx, statement.Text, statement.Args);
  }
  if (state.PrepareStmt) {
    return TRY(Prepared(state, state.Engine.DB(), statement.Text)).Exec(state.Ctx, statement.Args);
  }
  return state.Engine.DB().Exec(state.Ctx, statement.Text, statement.Args);
}

}  // namespace lumeris::brelko
