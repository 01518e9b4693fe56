#pragma once

#include <memory>
#include <span>
#include <vector>

#include "base/errors/result.h"
#include "base/sql/types.h"
#include "base/sql/value.h"

namespace lumeris::sql {

struct PooledConnection;

/// The result of a query, read row by row under the query's context:
///
///     auto rows = TRY(db.Query(ctx, "SELECT id, name FROM team WHERE org_id = ?", {orgID}));
///     while (TRY(rows.Next())) {
///       names[rows[0].Int()] = rows[1].Text();
///     }
///
/// It occupies a connection until the last row of the last result is read, reading fails, or it is closed or destroyed.
class Rows {
 public:
  Rows(Rows&& other) noexcept = default;
  Rows& operator=(Rows&& other) noexcept;
  ~Rows();

  const std::vector<Column>& Columns() const { return *columns; }

  /// Moves to the next row; false when there is none.
  Result<bool> Next();

  /// Moves to the next result, where a text has given several, and skips the rows that are left of this one. False
  /// when there is none, which is always so on SQLite, PostgreSQL and MySQL.
  Result<bool> NextResultSet();

  /// The current row, overwritten by `Next`.
  std::span<const Value> Row() const { return row; }
  const Value& operator[](size_t column) const { return row[column]; }

  /// Copies of all rows that are left.
  Result<std::vector<Values>> All();

  /// Drops the rows that are left. A statement that also writes has only succeeded when this, or `Next` at the
  /// end, says so. Harmless when repeated.
  Result<> Close();

 private:
  friend class Executor;

  explicit Rows(std::shared_ptr<PooledConnection> reading);

  std::shared_ptr<PooledConnection> connection;
  std::shared_ptr<const std::vector<Column>> columns;
  Values row;
  bool betweenResults = false;
};

}  // namespace lumeris::sql
