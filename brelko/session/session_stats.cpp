/*
 * Answers existence, count and sum queries for a session. A query runs inside an Operation on the
 * session: ChooseSQL takes the statement's raw SQL or generates it from the conditions, and the
 * operation runs it and hands back rows. The single sums go through the list forms, and these
 * share QuerySums, which is told by a member pointer how to convert each value.
 */
#include "brelko/beans/bean_access.h"
#include "brelko/session/reads.h"
#include "brelko/statement/statement_sql.h"

namespace lumeris::brelko {
namespace {

/// The raw SQL of the statement, or else what `generate` makes of it once the condition bean has been applied.
template <class Generate>
Result<builder::Fragment> ChooseSQL(Statement& statement, const Bean& conditions, Generate generate) {
  TRY(statement.Check());
  // Raw SQL returns before the condition bean is applied, so a bean passed along with it has no
  // effect.
  if (statement.IsRaw()) {
    return statement.RawSQL;
  }
  TRY(ApplyConditionBean(statement, conditions));
  return generate(statement);
}

template <class Number>
Result<std::vector<Number>> QuerySums(Session& session, const Bean& conditions, const std::vector<std::string>& columns,
                                      Result<Number> (sql::Value::*convert)() const) {
  Operation operation(session);
  const auto generate = [&](const Statement& statement) { return GenSumSQL(statement, columns); };
  const auto row = TRY(operation.QueryRow(TRY(ChooseSQL(operation.Statement, conditions, generate))));
  std::vector<Number> sums(columns.size());
  // A result without a row, or with fewer values than columns, leaves the remaining sums at zero.
  for (size_t i = 0; row && i < sums.size() && i < row->Values.size(); ++i) {
    sums[i] = TRY((row->Values[i].*convert)());
  }
  return sums;
}

}  // namespace

Result<> ApplyConditionBean(Statement& statement, const Bean& conditions) {
  // No bean means nothing here can name the table, so the statement must know it already.
  if (!conditions) {
    TRY(statement.RequireTableName());
    return statement.ProcessIDParam();
  }
  const records::ConstRef bean = Pointee(conditions.View());
  TRY(statement.SetRefBean(bean));
  return statement.MergeConds(bean);
}

Result<int64_t> QueryCount(Operation& operation, builder::Fragment query) {
  const auto row = TRY(operation.QueryRow(std::move(query)));
  if (!row || row->Values.empty()) {
    return 0;
  }
  return row->Values.front().ToInt();
}

Result<bool> Session::Exist(const Bean& conditions) {
  Operation operation(*this);
  operation.Statement.LimitN = 1;
  // A row with any content means yes, so neither generator's columns are ever read.
  builder::Fragment query = TRY(ChooseSQL(operation.Statement, conditions, conditions ? GenSelectSQL : GenExistSQL));
  return TRY(operation.Query(std::move(query))).Next();
}

Result<int64_t> Session::Count(const Bean& conditions) {
  Operation operation(*this);
  return QueryCount(operation, TRY(ChooseSQL(operation.Statement, conditions, GenCountSQL)));
}

Result<double> Session::Sum(const Bean& conditions, std::string_view column) {
  // The list has an entry for each column asked for, so front() exists even when no row came back.
  return TRY(Sums(conditions, {std::string(column)})).front();
}

Result<int64_t> Session::SumInt(const Bean& conditions, std::string_view column) {
  return TRY(SumsInt(conditions, {std::string(column)})).front();
}

Result<std::vector<double>> Session::Sums(const Bean& conditions, const std::vector<std::string>& columns) {
  return QuerySums(*this, conditions, columns, &sql::Value::ToFloat);
}

Result<std::vector<int64_t>> Session::SumsInt(const Bean& conditions, const std::vector<std::string>& columns) {
  return QuerySums(*this, conditions, columns, &sql::Value::ToInt);
}

}  // namespace lumeris::brelko
