/*
 * Runs plain SQL and moves records in and out of it with the scanner and binder of binding.h. A
 * query keeps its "?" until the last step: ExecFrom turns names into "?", and GetInto, SelectInto
 * and Exec call Rebind just before the executor. WithTransaction wraps Beginx and hands its work a
 * session with the same methods as the pool's.
 */
#include "pkg/services/sqlstore/session/session.h"

#include "pkg/services/sqlstore/session/binding.h"
#include "pkg/services/sqlstore/text_too_long.h"

namespace lumeris::sqlstore::session {

Result<> Session::GetInto(const Context& ctx, records::Ref destination, std::string_view query, sql::Args args) const {
  sql::Rows rows = TRY(executor.Query(ctx, Rebind(query), args));
  // The scanner refers to the columns it is given, so it must not outlive the rows. A failure here
  // comes before ErrNoRows.
  const RowScanner scanner = TRY(RowScanner::For(*destination.type, rows.Columns(), executor.TimeZone()));
  if (!TRY(rows.Next())) {
    return sql::ErrNoRows;
  }
  TRY(scanner.Scan(rows.Row(), destination));
  return rows.Close();
}

Result<> Session::SelectInto(const Context& ctx, records::Ref list, std::string_view query, sql::Args args) const {
  sql::Rows rows = TRY(executor.Query(ctx, Rebind(query), args));
  const records::Type& element = list.type->element();
  const RowScanner scanner = TRY(RowScanner::For(element, rows.Columns(), executor.TimeZone()));
  while (TRY(rows.Next())) {
    // The element is appended before it is filled, so a failing row leaves an unfinished element
    // after the earlier ones.
    TRY(scanner.Scan(rows.Row(), records::Ref(element, list.type->append(list.value))));
  }
  return {};
}

Result<sql::ExecResult> Session::Exec(const Context& ctx, std::string_view query, sql::Args args) const {
  return TRY_OR(executor.Exec(ctx, Rebind(query), args), ExplainLongText(error));
}

Result<sql::ExecResult> Session::ExecFrom(const Context& ctx, std::string_view query, records::ConstRef source) const {
  const BoundQuery bound = TRY(BindNames(query, source));
  return Exec(ctx, bound.Text, bound.Args);
}

Result<int64_t> Session::ExecWithReturningId(const Context& ctx, std::string_view query, sql::Args args) const {
  if (isPostgres) {
    int64_t id = 0;
    // Get rebinds the query itself. This path bypasses Exec, so it has to explain long texts on
    // its own.
    TRY_OR(Get(ctx, id, text::Format("%s RETURNING id", query), args), ExplainLongText(error));
    return id;
  }
  return TRY(Exec(ctx, query, args)).LastInsertId.value();
}

std::string Session::Rebind(std::string_view query) const {
  std::string rebound;
  int placeholders = 0;
  for (const char letter : query) {
    if (isPostgres && letter == '?') {
      // "a = ? AND b = ?" becomes "a = $1 AND b = $2".
      rebound += text::Format("$%d", ++placeholders);
    } else {
      rebound += letter;
    }
  }
  return rebound;
}

Result<SessionTx> SessionDB::Beginx(const Context& ctx) const {
  return SessionTx(TRY(db.Begin(ctx)), isPostgres);
}

Result<> SessionDB::WithTransaction(const Context& ctx, const std::function<Result<>(const SessionTx&)>& work) const {
  SessionTx tx = TRY(Beginx(ctx));
  if (const Result<> done = work(tx); !done) {
    TRY_OR(tx.Rollback(), errors::Format("tx err: %v, rb err: %v", done.Err(), error));
    return done;
  }
  return tx.Commit();
}

}  // namespace lumeris::sqlstore::session
