/*
 * Runs a query and puts its rows into the caller's list or map. FindRows maps the table, builds
 * the SQL and picks one of three paths: plain values, beans from the cacher, or beans scanned from
 * the result. The SQL comes before the cacher, which looks it up by that query, and the cacher
 * comes before the scan, which stands in when it cannot answer. FindAndCount uses one operation
 * for both of its queries, so the count sees the conditions that the find has merged into the
 * statement.
 */
#include "base/sql/assign.h"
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

constexpr errors::Named ErrMapKey{"don't support multiple primary key's map has non-slice key type"};

/// The type that a row becomes in a list or map, which may hold it by an optional or a smart pointer.
Result<const records::Type*> RowType(const records::Type& container) {
  if (container.kind != Kind::List && container.kind != Kind::Map) {
    return errors::New("needs a pointer to a slice or a map");
  }
  // One level is taken off, so a list of shared_ptr<Seat> has rows of type Seat; a second level is
  // refused.
  const records::Type& row = WithoutOptional(container.element());
  if (row.kind == Kind::Optional) {
    return errors::New("pointer to pointer is not supported");
  }
  if (container.kind == Kind::Map && !IsBeanType(row)) {
    return errors::New("only beans have a primary key to enter them into a map");
  }
  return &row;
}

// Merges the bean's conditions, or else the soft-delete filter, and then the key into the
// statement itself. It must therefore run once per operation; a later count relies on what it
// leaves there.
Result<builder::Fragment> GenFindSQL(Statement& statement, const Bean& conditions) {
  if (statement.IsRaw()) {
    return statement.RawSQL;
  }
  TRY(statement.RequireTableName());
  if (conditions && !statement.NoAutoCondition) {
    statement.Cond.AndWith(TRY(statement.BuildConds(Pointee(conditions.View()), statement.HasJoins())));
  } else {
    statement.Cond.AndWith(statement.NotDeleted());
  }
  TRY(statement.ProcessIDParam());
  return GenSelectSQL(statement);
}

/// The usual case, and the quick one: the beans are made where they will stay.
Result<> ScanIntoEmptyList(const Scanner& scanner, ResultSet& result, Ref list) {
  const auto scanAll = [&]() -> Result<> {
    while (TRY(result.Next())) {
      TRY(scanner.Scan(result.Row(), MakePointee(AppendElement(list))));
    }
    return {};
  };
  if (const Result<> scanned = scanAll(); !scanned) {
    // The list was empty on entry, so clearing it restores it.
    list.type->reset(list.value);
    return scanned;
  }
  // The hooks wait until the last row is in, so a failed scan runs none of them. Elements are
  // looked up afresh because a growing list may have moved them.
  for (size_t i = 0; i < list.type->length(list.value); ++i) {
    scanner.AfterLoad(Pointee(ElementAt(list, i)));
  }
  return {};
}

/// Keeps the beans aside until all rows are read, so that a failure leaves the destination as it was.
Result<> ScanAside(const Scanner& scanner, ResultSet& result, Ref rows) {
  const std::optional<size_t> keyPosition = scanner.KeyPosition();
  if (rows.type->kind == Kind::Map && !keyPosition) {
    return errors::New("a map of beans needs the primary key among the selected columns");
  }
  std::vector<std::pair<sql::Value, records::Box>> beans;
  while (TRY(result.Next())) {
    beans.emplace_back(keyPosition ? result.Row()[*keyPosition] : sql::Value(), records::Box(rows.type->element()));
    TRY(scanner.Scan(result.Row(), MakePointee(beans.back().second.Get())));
  }
  for (const auto& [key, bean] : beans) {
    scanner.AfterLoad(Pointee(bean.Get()));
    // A list ignores the key, which is why an empty value will do there. In a map, a later row
    // with the same key replaces the earlier one.
    const Ref place = TRY(NewRow(rows, {&key, 1}));
    place.type->copy(place.value, bean.Get().value);
  }
  return {};
}

Result<> FindBeans(Operation& operation, builder::Fragment query, TablePtr table, Ref rows) {
  ResultSet result(TRY(operation.Query(std::move(query))));
  const Scanner scanner(operation, std::move(table), result.Columns());
  // The scanner may send queries of its own while it fills a bean, so the rows are all fetched
  // first and the open result is not in their way.
  if (scanner.MayQuery()) {
    TRY(result.Buffer());
  }
  if (rows.type->kind == Kind::List && rows.type->length(rows.value) == 0) {
    return ScanIntoEmptyList(scanner, result, rows);
  }
  return ScanAside(scanner, result, rows);
}

Result<> FindValues(Operation& operation, builder::Fragment query, Ref list) {
  sql::Rows result = TRY(operation.Query(std::move(query)));
  const records::Box element(list.type->element());
  const records::Type& type = *element.Get().type;
  const Kind rowKind = WithoutOptional(type).kind;
  while (TRY(result.Next())) {
    // The same element serves for each row and must not carry over anything from the one before.
    type.reset(element.Get().value);
    // An optional single value takes NULL as its absence.
    const Ref row = rowKind == Kind::List || rowKind == Kind::Map ? MakePointee(element.Get()) : element.Get();
    TRY(ScanValues(operation.GetEngine(), result.Columns(), result.Row(), row));
    type.copy(AppendElement(list).value, element.Get().value);
  }
  return {};
}

}  // namespace

// Makes room for one row and returns the empty place. For a map the key is converted to the map's
// key type; with several parts that type must be a list, so "a" and 2 become {"a", "2"} in a
// vector of strings. An entry already under that key is reset, not kept.
Result<Ref> NewRow(Ref rows, std::span<const sql::Value> key) {
  if (rows.type->kind == Kind::List) {
    return AppendElement(rows);
  }
  const records::Box typedKey(rows.type->key());
  const bool isComposite = key.size() > 1;
  if (isComposite && rows.type->key().kind != Kind::List) {
    return ErrMapKey;
  }
  for (const sql::Value& part : key) {
    TRY(sql::ConvertAssign(isComposite ? AppendElement(typedKey.Get()) : typedKey.Get(), part));
  }
  const Ref entry(rows.type->element(), rows.type->insert(rows.value, typedKey.Get().value));
  entry.type->reset(entry.value);
  return entry;
}

Result<> FindRows(Operation& operation, Ref rows, const Bean& conditions) {
  Statement& statement = operation.Statement;
  TRY(statement.Check());
  const records::Type& rowType = *TRY(RowType(*rows.type));
  if (!IsBeanType(rowType)) {
    // Value rows say nothing about a table, so the conditions bean supplies it unless the chain
    // has named one.
    if (!statement.RefTable && conditions) {
      TRY(statement.SetRefBean(Pointee(conditions.View())));
    }
    return FindValues(operation, TRY(GenFindSQL(statement, conditions)), rows);
  }

  if (!statement.RefTable) {
    TRY(statement.SetRefType(rowType));
  }
  // The row type is mapped separately, since Table() may have tied the statement to another bean.
  TablePtr table = TRY(operation.GetEngine().AutoMapType(rowType));
  builder::Fragment query = TRY(GenFindSQL(statement, conditions));
  if (const auto cacher = CacherForRead(operation, rowType); cacher && !statement.IsDistinct) {
    const Result<> cached = CacheFind(operation, *cacher, query, rows);
    // Other errors are final. After ErrCacheFailed the destination is still untouched and the
    // query still whole, so the plain path can start from the beginning.
    if (!cached.Is(ErrCacheFailed)) {
      return cached;
    }
    operation.GetEngine().Logger().Warn("Cache Find Failed");
  }
  // Tested after the cacher, which can fill a map under several keys; the scan below takes the key
  // from a single column.
  if (rows.type->kind == Kind::Map && table->PrimaryKeys.size() != 1) {
    return ErrMapKey;
  }
  return FindBeans(operation, std::move(query), std::move(table), rows);
}

Result<> Session::Find(Destination rows, const Bean& conditions) {
  Operation operation(*this);
  return FindRows(operation, rows, conditions);
}

Result<int64_t> Session::FindAndCount(Destination rows, const Bean& conditions) {
  Operation operation(*this);
  Statement& statement = operation.Statement;
  TRY(statement.Check());
  if (!IsBeanType(*TRY(RowType(*rows.type)))) {
    return ErrParamsType;
  }
  TRY(FindRows(operation, rows, conditions));
  if (statement.IsRaw()) {
    // The raw text becomes a sub-query with its arguments unchanged. MySQL demands a name for it,
    // hence "found".
    return QueryCount(operation, {"SELECT count(*) FROM (" + statement.RawSQL.Text + ") found", statement.RawSQL.Args});
  }
  // A select list meant for the rows must not end up in the count.
  statement.SelectStr.clear();
  return QueryCount(operation, TRY(GenCountSQL(statement)));
}

}  // namespace lumeris::brelko
