/*
 * Runs statements given as text or by a builder, and returns whole results as text or value
 * containers without beans. The Query functions share Collect, which generates the SQL from the
 * session's statement, walks the rows and leaves it to a callback how a column enters a row. The
 * Given functions settle the error left by the chain before they install a query with its own
 * text.
 */
#include "brelko/beans/row_values.h"
#include "brelko/builder/builder.h"
#include "brelko/error.h"
#include "brelko/session/operation.h"
#include "brelko/statement/statement_sql.h"

namespace lumeris::brelko {
namespace {

Result<builder::Fragment> GenQuerySQL(Statement& statement) {
  TRY(statement.Check());
  // Raw SQL needs neither a table name nor the id condition, so it returns before either can raise
  // an error.
  if (statement.IsRaw()) {
    return statement.RawSQL;
  }
  TRY(statement.RequireTableName());
  TRY(statement.ProcessIDParam());
  return GenSelectSQL(statement);
}

/// Runs the session's query, and lets `put` enter each column of a row into a new `Row`.
template <class Row, class Put>
Result<std::vector<Row>> Collect(Session& session, Put put) {
  Operation operation(session);
  sql::Rows rows = TRY(operation.Query(TRY(GenQuerySQL(operation.Statement))));
  std::vector<Row> all;
  // A failure in the middle of the result returns an error through TRY and drops the rows gathered
  // so far, so a partial list is not taken for a full one.
  while (TRY(rows.Next())) {
    Row& row = all.emplace_back();
    for (size_t i = 0; i < rows.Columns().size(); ++i) {
      put(row, rows.Columns()[i].Name, rows[i]);
    }
  }
  return all;
}

}  // namespace

Result<sql::ExecResult> Session::Exec(builder::Fragment statement) {
  return Operation(*this).Exec(std::move(statement));
}

Result<sql::ExecResult> Session::Exec(const builder::Builder& statement) {
  Operation operation(*this);
  return operation.Exec(TRY(statement.ToSQL()));
}

Session& Session::Given(const builder::Builder& query) {
  // A query with a text of its own ignores the chain, and so the chain's error too.
  state->Statement.LastError.reset();
  return SQL(query);
}

Session& Session::GivenSQL(std::string_view text, sql::Values args) {
  state->Statement.LastError = text.empty() ? std::optional<Error>(ErrUnSupportedType) : std::nullopt;
  return RawSQL(text, std::move(args));
}

Result<std::vector<std::map<std::string, std::string>>> Session::QueryTextMaps() {
  // Of two columns with the same name the later one wins in a map; QueryTextLists keeps both.
  return Collect<std::map<std::string, std::string>>(
      *this, [](auto& row, const std::string& column, const sql::Value& value) { row[column] = Value2String(value); });
}

Result<std::vector<std::vector<std::string>>> Session::QueryTextLists() {
  return Collect<std::vector<std::string>>(
      *this, [](auto& row, const std::string&, const sql::Value& value) { row.push_back(Value2String(value)); });
}

Result<std::vector<ValueMap>> Session::QueryValueMaps() {
  return Collect<ValueMap>(*this,
                           [](auto& row, const std::string& column, const sql::Value& value) { row[column] = value; });
}

}  // namespace lumeris::brelko
