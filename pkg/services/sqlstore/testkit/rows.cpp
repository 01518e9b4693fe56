/*
 * Fills and counts table rows without the store's typed calls, taking from the schema which
 * columns a new row still needs.
 */
#include "pkg/services/sqlstore/testkit/rows.h"

#include <algorithm>
#include <atomic>

#include "brelko/engine.h"

namespace lumeris::sqlstore::testkit {
namespace {

sql::Value MakeUp(const brelko::Column& column) {
  static std::atomic<int64_t> next = 1'000'000;
  if (column.SQLType.IsTime()) {
    return "2020-01-01 00:00:00";
  }
  if (column.SQLType.IsText() || column.SQLType.IsBlob()) {
    const std::string digits = std::to_string(next++);
    const size_t room = column.Length > 0 ? column.Length : digits.size();
    // Keeps the last digits, which are the ones that change from one value to the next: 1000001
    // becomes "0001" in a column of length 4.
    return digits.substr(digits.size() - std::min(room, digits.size()));
  }
  return column.Name.ends_with("_id") ? next++ : 0;
}

}  // namespace

void InsertRow(SQLStore& store, std::string_view table, brelko::ValueMap values) {
  for (const brelko::Column& column : MUST(store.Engine().Dialect().GetColumns({}, table))) {
    if (!column.Nullable && column.DefaultIsEmpty && !column.IsAutoIncrement) {
      // Leaves a value that the test has given. Nullable, defaulted and auto-increment columns are
      // left to the database.
      values.try_emplace(column.Name, MakeUp(column));
    }
  }
  MUST(store.NewSession({}).Table(table).Insert(values));
}

int64_t CountRows(SQLStore& store, std::string_view table, std::string_view condition, const sql::Values& args) {
  return MUST(store.NewSession({}).Table(table).Where(condition, args).Count());
}

}  // namespace lumeris::sqlstore::testkit
