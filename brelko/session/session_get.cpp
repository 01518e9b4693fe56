/*
 * Reads one row into a destination and reports whether there was one. GetRow prepares the
 * statement and its SELECT, then asks the cache from CacherForRead, the statement's context cache
 * and the database, in that order. A bean must be unwrapped and registered through SetRefBean
 * before the SQL is generated, because its fields can supply conditions. Beans are filled by a
 * Scanner and then get AfterLoad; other destinations take the row's values through ScanValues.
 */
#include "brelko/beans/bean_access.h"
#include "brelko/beans/row_values.h"
#include "brelko/beans/scanner.h"
#include "brelko/engine.h"
#include "brelko/error.h"
#include "brelko/session/reads.h"
#include "brelko/session/session_cache.h"
#include "brelko/statement/statement_sql.h"

namespace lumeris::brelko {
namespace {

using records::Kind;
using records::Ref;

Result<builder::Fragment> GenGetSQL(Statement& statement, records::ConstRef row) {
  // Raw SQL goes out as written: neither the conditions nor the limit of one row below is added to
  // it.
  if (statement.IsRaw()) {
    return statement.RawSQL;
  }
  TRY(statement.RequireTableName());
  TRY(IsBeanType(*row.type) ? statement.MergeConds(row) : statement.ProcessIDParam());
  statement.LimitN = 1;
  return GenSelectSQL(statement);
}

bool IgnoresNull(const records::Type& type) {
  return IsInteger(type) || type.kind == Kind::Bool || type.kind == Kind::Text;
}

// A NULL in the first column leaves an integer, boolean or text destination as it was, yet the
// result is true because a row came back.
Result<bool> GetValues(Operation& operation, builder::Fragment query, Ref destination) {
  const auto row = TRY(operation.QueryRow(std::move(query)));
  if (!row) {
    return false;
  }
  if (row->Values.empty() || !row->Values.front().IsNull() || !IgnoresNull(*destination.type)) {
    TRY(ScanValues(operation.GetEngine(), row->Columns, row->Values, destination));
  }
  return true;
}

Result<bool> GetUncached(Operation& operation, builder::Fragment query, Ref row) {
  return IsBeanType(*row.type) ? GetBeanUncached(operation, std::move(query), row)
                               : GetValues(operation, std::move(query), row);
}

Result<bool> GetThroughContextCache(Operation& operation, builder::Fragment query, Ref row) {
  ContextCache& cache = *operation.Statement.ContextCache;
  const std::string key = QueryKey(query);
  if (const auto stored = cache.Get(key); stored && stored->Get().type == row.type) {
    operation.GetEngine().Logger().Debug("hit context cache", query.Text);
    DeepCopy(row, stored->Get());
    operation.State().LastSQL = {};
    return true;
  }
  const bool found = TRY(GetUncached(operation, std::move(query), row));
  // Only a found row is stored, and as a copy, so later changes to the caller's object do not
  // reach the cache and a miss asks the database again.
  if (found) {
    cache.Put(key, DeepCopy(row));
  }
  return found;
}

}  // namespace

Result<bool> GetBeanUncached(Operation& operation, builder::Fragment query, Ref bean) {
  const auto row = TRY(operation.QueryRow(std::move(query)));
  if (!row) {
    return false;
  }
  const Scanner scanner(operation, operation.Statement.RefTable, row->Columns);
  TRY(scanner.Scan(row->Values, bean));
  scanner.AfterLoad(bean);
  return true;
}

Result<bool> GetRow(Operation& operation, Ref row) {
  Statement& statement = operation.Statement;
  TRY(statement.Check());
  if (IsBeanType(WithoutOptional(*row.type))) {
    if (IsAbsent(row)) {
      return errors::New("needs a pointer to a value");
    }
    row = Pointee(row);
    TRY(statement.SetRefBean(row));
  }
  builder::Fragment query = TRY(GenGetSQL(statement, row));
  if (const auto cacher = CacherForRead(operation, *row.type)) {
    Result<bool> cached = CacheGet(operation, *cacher, query, row);
    // Only ErrCacheFailed falls through to the sources below; the query is not moved into CacheGet
    // because they still need it.
    if (!cached.Is(ErrCacheFailed)) {
      return cached;
    }
  }
  if (statement.ContextCache != nullptr) {
    return GetThroughContextCache(operation, std::move(query), row);
  }
  return GetUncached(operation, std::move(query), row);
}

Result<bool> Session::Get(Destination row) {
  Operation operation(*this);
  return GetRow(operation, row);
}

}  // namespace lumeris::brelko
