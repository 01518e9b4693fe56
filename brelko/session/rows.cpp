/*
 * Reads query results bean by bean, pushed to a visitor by IterateRecords or pulled by the caller
 * through Rows. Both prepare the statement from the condition bean, run it, and fill beans with a
 * Scanner. The visitor path can split the query into pages, while Rows keeps its operation and
 * result on the heap until it is closed or destroyed.
 */
#include "brelko/session/rows.h"

#include <algorithm>
#include <limits>

#include "brelko/beans/bean_access.h"
#include "brelko/beans/scanner.h"
#include "brelko/error.h"
#include "brelko/session/reads.h"
#include "brelko/statement/statement_sql.h"

namespace lumeris::brelko {
namespace {

using Visitor = std::function<Result<>(int64_t index, records::Ref bean)>;

/// Makes the bean's type that of the statement's rows and, unless the SQL is raw, its set fields conditions.
Result<> PrepareIteration(Statement& statement, const Bean& conditions) {
  TRY(statement.Check());
  if (!conditions) {
    return ErrParamsType;
  }
  return statement.IsRaw() ? statement.SetRefBean(Pointee(conditions.View()))
                           : ApplyConditionBean(statement, conditions);
}

Result<ResultSet> RunQuery(Operation& operation) {
  const Statement& statement = operation.Statement;
  return ResultSet(TRY(operation.Query(TRY(statement.IsRaw() ? statement.RawSQL : GenSelectSQL(statement)))));
}

/// Runs the statement's query and visits its rows, counting on from `index`.
Result<> VisitRows(Operation& operation, const Visitor& visit, int64_t& index) {
  const Statement& statement = operation.Statement;
  ResultSet result = TRY(RunQuery(operation));
  const Scanner scanner(operation, statement.RefTable, result.Columns());
  // Rows are buffered ahead when the scanner may send queries itself, so that those do not run
  // while this result is still being read.
  if (statement.BufferSize > 0 || scanner.MayQuery()) {
    TRY(result.Buffer());
  }
  while (TRY(result.Next())) {
    // A fresh bean for each row keeps out values from the previous one; it lives only until visit
    // returns.
    const records::Box bean(*statement.RefTable->Type);
    TRY(scanner.Scan(result.Row(), bean.Get()));
    scanner.AfterLoad(bean.Get());
    TRY(visit(index++, bean.Get()));
  }
  return {};
}

Result<> VisitPages(Operation& operation, const Visitor& visit) {
  Statement& statement = operation.Statement;
  const int64_t start = statement.Start;
  const int64_t limit = statement.LimitN.value_or(std::numeric_limits<int64_t>::max());
  int64_t visited = 0;
  while (visited < limit) {
    // With a limit of 250 and a buffer of 100 the pages end at 100, 200 and 250. Taking the
    // smaller of buffer and remainder also keeps the sum from overflowing when there is no limit.
    // BufferSize must be above zero, or visited would not advance.
    const int64_t pageEnd = visited + std::min(statement.BufferSize, limit - visited);
    statement.Start = start + visited;
    statement.LimitN = pageEnd - visited;
    TRY(VisitRows(operation, visit, visited));
    // VisitRows has moved visited on by the rows it saw, so falling short of the page's end means
    // that the result is exhausted.
    if (visited < pageEnd) {
      break;
    }
  }
  return {};
}

}  // namespace

struct Rows::Reading {
  explicit Reading(Session& session) : Running(session) {}

  // Declared first so that it is destroyed last: the scanner and result go before the operation
  // ends, which may close the session.
  Operation Running;
  std::optional<ResultSet> Result;
  std::optional<Scanner> Beans;
};

Rows::Rows(std::unique_ptr<Reading> reading) : reading(std::move(reading)) {}
Rows::Rows(Rows&&) noexcept = default;
Rows& Rows::operator=(Rows&&) noexcept = default;
Rows::~Rows() = default;

bool Rows::Next() {
  // Once status holds an error it stays, and reading, which is null after Close, is not touched
  // again.
  if (status) {
    const Result<bool> moved = reading->Result->Next();
    onRow = moved.Or(false);
    if (!onRow) {
      status = moved.Ok() ? Error(sql::ErrNoRows) : moved.Err();
    }
  }
  return status.Ok();
}

Result<> Rows::Scan(Destination bean) {
  TRY(status);
  if (!onRow) {
    return errors::New("Scan called without calling Next");
  }
  const records::Type& expected = *reading->Running.Statement.RefTable->Type;
  const records::Ref record = Pointee(bean);
  if (record.type != &expected) {
    return errors::Format("scan arg is incompatible type to [%v]", expected.name);
  }
  TRY(reading->Beans->Scan(reading->Result->Row(), record));
  reading->Beans->AfterLoad(record);
  return {};
}

Result<> Rows::Close() {
  // Taking reading out makes a second Close succeed without effect, and ends the operation when
  // this returns. An earlier failure stays in status.
  const std::unique_ptr<Reading> closing = std::move(reading);
  if (status) {
    status = sql::ErrNoRows;
  }
  return closing ? closing->Result->Close() : Result<>();
}

Result<Rows> Session::Rows(const Bean& conditions) {
  // Qualified because Rows alone names this method inside Session.
  auto reading = std::make_unique<brelko::Rows::Reading>(*this);
  Operation& operation = reading->Running;
  TRY(PrepareIteration(operation.Statement, conditions));
  reading->Result = TRY(RunQuery(operation));
  reading->Beans.emplace(operation, operation.Statement.RefTable, reading->Result->Columns());
  if (reading->Beans->MayQuery()) {
    TRY(reading->Result->Buffer());
  }
  return brelko::Rows(std::move(reading));
}

Result<> Session::IterateRecords(const Bean& conditions, const Visitor& visit) {
  Operation operation(*this);
  Statement& statement = operation.Statement;
  if (conditions.View().type->kind != records::Kind::Record) {
    return ErrParamsType;
  }
  TRY(PrepareIteration(statement, conditions));
  // A raw text cannot be paged: each page would be the whole result again.
  if (statement.BufferSize > 0 && !statement.IsRaw()) {
    if (statement.NoAutoCondition) {
      statement.Cond.AndWith(statement.NotDeleted());
    }
    return VisitPages(operation, visit);
  }
  int64_t index = 0;
  return VisitRows(operation, visit, index);
}

}  // namespace lumeris::brelko
