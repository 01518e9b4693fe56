#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/sql/value.h"

namespace lumeris::brelko {
class Engine;
class Session;
}  // namespace lumeris::brelko

namespace lumeris::migrator {

struct Column;
struct Index;
struct Table;

/// What `Dialect::DriverName` returns.
inline constexpr std::string_view MySQL = "mysql";
inline constexpr std::string_view Postgres = "postgres";
inline constexpr std::string_view SQLite = "sqlite3";

/// Follows a driver's name when its statements are instrumented.
inline constexpr std::string_view HookedDriverSuffix = "WithHooks";

inline constexpr errors::Named ErrLockNotObtained{"failed to obtain lock"};
inline constexpr errors::Named ErrLockNotReleased{"failed to release lock"};

/// A query with "?" placeholders that returns a row when something exists. An empty text means that the server cannot
/// be asked.
struct CheckQuery {
  std::string SQL;
  sql::Values Args;
};

/// A text made fit for a LIKE pattern, in which it matches only itself:
///
///   const LikeLiteral folder = dialect.EscapeLike(path);
///   session.Where("path LIKE ?" + folder.EscapeClause, folder.Pattern + "%");
struct LikeLiteral {
  std::string Pattern;
  std::string EscapeClause;  ///< Must follow the pattern's placeholder. It begins with a space.
};

struct LockCfg {
  /// The lock belongs to this session's connection, so the session must be inside a transaction.
  brelko::Session& Session;
  /// Seconds to wait for the lock; only MySQL waits.
  int Timeout = 0;
};

/// The SQL of one kind of server, for hand-written statements and for all schema changes. The operations that
/// are the same everywhere are implemented here. Immutable, and safe to use from any thread.
class Dialect {
 public:
  using Names = std::vector<std::string>;

  virtual ~Dialect() = default;

  /// `MySQL`, `Postgres` or `SQLite`, also when the driver is instrumented.
  virtual std::string_view DriverName() const = 0;

  // Words and clauses.

  /// Adds the server's identifier quotes and escapes nothing: never pass a name that came from outside.
  virtual std::string Quote(std::string_view name) const;
  virtual std::string BooleanStr(bool value) const;
  /// The pattern match that ignores letter case.
  virtual std::string LikeStr() const;
  LikeLiteral EscapeLike(std::string_view literal) const;
  /// The LIKE pattern that finds what somebody searches for: "%" and "_" keep their meaning, while a backslash stands
  /// for itself on every server.
  std::string SearchPattern(std::string_view pattern) const;
  virtual std::string DateTimeFunc(std::string_view value) const;
  /// An ORDER BY term that puts NULL first when ascending and last when descending.
  virtual std::string OrderBy(std::string_view order) const;
  std::string AndStr() const { return "AND"; }
  std::string OrStr() const { return "OR"; }
  std::string EqStr() const { return "="; }
  std::string NoOpSQL() const { return "SELECT 0;"; }
  /// The clauses begin with a space.
  std::string Limit(int64_t limit) const;
  std::string LimitOffset(int64_t limit, int64_t offset) const;

  /// Insert-or-update. `columns` are all columns of a row, keys included; the caller binds row after row.
  std::string UpsertSQL(std::string_view tableName, const Names& keyColumns, const Names& columns) const;
  Result<std::string> UpsertMultipleSQL(std::string_view tableName, const Names& keyColumns, const Names& columns,
                                        int count) const;

  // Errors, found through their causes.

  virtual bool IsUniqueConstraintViolation(const Error& error) const = 0;
  virtual bool IsDeadlock(const Error& error) const = 0;
  /// The server's own message; empty when the error is not the server's.
  virtual std::string ErrorMessage(const Error& error) const = 0;

  // Column definitions.

  virtual std::string SQLType(const Column& column) const = 0;
  virtual std::string AutoIncrStr() const = 0;
  virtual std::string Default(const Column& column) const;
  virtual bool SupportEngine() const { return false; }
  std::string ColString(const Column& column) const;
  std::string ColStringNoPk(const Column& column) const;

  // Schema changes.

  std::string CreateTableSQL(const Table& table) const;
  std::string DropTable(std::string_view tableName) const;
  std::string RenameTable(std::string_view oldName, std::string_view newName) const;
  std::string AddColumnSQL(std::string_view tableName, const Column& column) const;
  virtual std::string RenameColumn(const Table& table, const Column& column, std::string_view newName) const;
  std::string CreateIndexSQL(std::string_view tableName, const Index& index) const;
  virtual std::string DropIndexSQL(std::string_view tableName, const Index& index) const = 0;
  std::string CopyTableData(std::string_view sourceTable, std::string_view targetTable, const Names& sourceCols,
                            const Names& targetCols) const;
  /// Converts the table's character set or the types of its columns.
  virtual std::string UpdateTableSQL(std::string_view tableName, const std::vector<Column>& columns) const = 0;

  virtual CheckQuery IndexCheckSQL(std::string_view tableName, std::string_view indexName) const = 0;
  virtual CheckQuery TableCheckSQL(std::string_view tableName) const;
  virtual CheckQuery ColumnCheckSQL(std::string_view tableName, std::string_view columnName) const;

  // Rows that bring their own ids leave PostgreSQL's sequences behind; these steps let them catch up.

  virtual Result<> PostInsertId(std::string_view tableName, brelko::Session& session) const;
  virtual Result<> PostCopyTableData(std::string_view tableName, const Names& columns, brelko::Session& session) const;

  // The database-wide lock under which one instance at a time migrates. SQLite has none and always succeeds.

  virtual Result<> Lock(const LockCfg& cfg) const;
  virtual Result<> Unlock(const LockCfg& cfg) const;

 protected:
  /// The column with the flags that the words SERIAL and BIGSERIAL imply.
  virtual Column WithImpliedFlags(Column column) const;
  /// What follows the rows of an insert-or-update.
  virtual std::string OnConflictSQL(const Names& keyColumns, const Names& columns) const;

  std::string QuoteAll(const Names& names, std::string_view separator) const;

 private:
  std::string Definition(const Column& column, bool withKey) const;
};

/// The dialect for a driver's name; throws for an unknown one. The data source names the database to lock.
std::unique_ptr<Dialect> NewDialect(std::string_view driverName, std::string dataSource = "");
std::unique_ptr<Dialect> NewDialect(const brelko::Engine& engine);

}  // namespace lumeris::migrator
