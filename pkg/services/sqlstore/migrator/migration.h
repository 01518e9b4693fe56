#pragma once

#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/errors/result.h"
#include "pkg/services/sqlstore/migrator/dialect.h"
#include "pkg/services/sqlstore/migrator/schema.h"

/// The kinds of migration. Each is a value, handed to the migrator under its permanent id:
///
///     mg.AddMigration("create star table", AddTableMigration(star));
///     mg.AddMigration("add note to star", AddColumnMigration(star, Column("note", Text).Null()));
///     mg.AddMigration("fill uid", RawSQLMigration().SQLite("...").Postgres("...").Mysql("..."));
namespace lumeris::migrator {

class Migrator;

/// A test by which a migration finds that its work is done although the log does not say so.
class MigrationCondition {
 public:
  virtual ~MigrationCondition() = default;

  /// When its text is empty nothing is tested, and the migration runs.
  virtual CheckQuery SQL(const Dialect& dialect) const = 0;
  /// Whether the migration has to run, given how many rows the query returned.
  virtual bool IsFulfilled(size_t rowCount) const = 0;
};

std::shared_ptr<const MigrationCondition> IfIndexExistsCondition(std::string tableName, std::string indexName);
std::shared_ptr<const MigrationCondition> IfIndexNotExistsCondition(std::string tableName, std::string indexName);
std::shared_ptr<const MigrationCondition> IfColumnNotExistsCondition(std::string tableName, std::string columnName);

// A rename counts as done when the old name is gone and the new one is there. Only MySQL is asked: it commits a change
// of the schema by itself, so a start that ends right then leaves the rename without its row in the log.
std::shared_ptr<const MigrationCondition> IfTableNotRenamedCondition(std::string oldName, std::string newName);
std::shared_ptr<const MigrationCondition> IfColumnNotRenamedCondition(std::string tableName, std::string oldName,
                                                                      std::string newName);

/// One change of the schema or of data.
class Migration {
 public:
  virtual ~Migration() = default;

  /// The statement, which is also what the log records.
  virtual std::string SQL(const Dialect& dialect) const = 0;
  /// Does the work on the session of the transaction that the migrator opened for it; by default runs `SQL`.
  virtual Result<> Exec(brelko::Session& session, Migrator& migrator);
  /// A migration that stays out of the log runs at every start at which it is registered.
  virtual bool SkipMigrationLog() const { return false; }

  std::shared_ptr<const MigrationCondition> Condition;
};

/// A migration whose work is code; its `SQL` is only a description for the log.
class CodeMigration : public Migration {
 public:
  std::string SQL(const Dialect&) const override { return "code migration"; }
  Result<> Exec(brelko::Session& session, Migrator& migrator) override = 0;
};

/// Hand-written SQL: the text for the server in use, else the default text, else a statement that does nothing.
class RawSQLMigration final : public Migration {
 public:
  explicit RawSQLMigration(std::string defaultSQL = "");

  RawSQLMigration& Default(std::string sql);
  RawSQLMigration& SQLite(std::string sql);
  RawSQLMigration& Mysql(std::string sql);
  RawSQLMigration& Postgres(std::string sql);
  RawSQLMigration& Set(std::string_view driverName, std::string sql);

  std::string SQL(const Dialect& dialect) const override;

 private:
  std::string defaultSQL;
  std::map<std::string, std::string, std::less<>> sqlByDriver;
};

/// Creates the table without its indexes.
class AddTableMigration final : public Migration {
 public:
  explicit AddTableMigration(Table descriptor);
  std::string SQL(const Dialect& dialect) const override;

 private:
  Table table;
};

class DropTableMigration final : public Migration {
 public:
  explicit DropTableMigration(std::string tableName);
  std::string SQL(const Dialect& dialect) const override;

 private:
  std::string tableName;
};

/// Skipped when it is found done.
class RenameTableMigration final : public Migration {
 public:
  RenameTableMigration(std::string oldName, std::string newName);
  std::string SQL(const Dialect& dialect) const override;

 private:
  std::string oldName;
  std::string newName;
};

/// Skipped when the column exists, which only MySQL is asked. The column must take NULL or have a default, because a
/// table that has rows refuses any other.
class AddColumnMigration final : public Migration {
 public:
  AddColumnMigration(const Table& table, Column descriptor);
  std::string SQL(const Dialect& dialect) const override;

 private:
  std::string tableName;
  Column column;
};

/// Skipped when it is found done.
class RenameColumnMigration final : public Migration {
 public:
  RenameColumnMigration(Table table, Column column, std::string newName);
  std::string SQL(const Dialect& dialect) const override;

 private:
  Table table;
  Column column;
  std::string newName;
};

/// Skipped when the index exists.
class AddIndexMigration final : public Migration {
 public:
  AddIndexMigration(const Table& table, Index descriptor);
  std::string SQL(const Dialect& dialect) const override;

 private:
  std::string tableName;
  Index index;
};

/// Skipped when the index does not exist.
class DropIndexMigration final : public Migration {
 public:
  DropIndexMigration(const Table& table, Index descriptor);
  std::string SQL(const Dialect& dialect) const override;

 private:
  std::string tableName;
  Index index;
};

/// A column to copy: `"name"` when it keeps its name, `{"target", "source"}` when it does not.
struct CopiedColumn {
  CopiedColumn(const char* name) : Target(name), Source(name) {}
  CopiedColumn(std::string target, std::string source) : Target(std::move(target)), Source(std::move(source)) {}

  std::string Target;
  std::string Source;
};

/// Copies all rows. Ids that the target hands out afterwards continue after the copied ones.
class CopyTableDataMigration final : public Migration {
 public:
  CopyTableDataMigration(std::string targetTable, std::string sourceTable, std::initializer_list<CopiedColumn> columns);
  CopyTableDataMigration(std::string targetTable, std::string sourceTable, const std::vector<CopiedColumn>& columns);
  std::string SQL(const Dialect& dialect) const override;
  Result<> Exec(brelko::Session& session, Migrator& migrator) override;

 private:
  std::string targetTable;
  std::string sourceTable;
  std::vector<std::string> targetCols;
  std::vector<std::string> sourceCols;
};

/// MySQL converts the table to utf8mb4 and restates the columns, PostgreSQL changes their types, SQLite does nothing.
class TableCharsetMigration final : public Migration {
 public:
  TableCharsetMigration(std::string tableName, std::vector<Column> columns);
  std::string SQL(const Dialect& dialect) const override;

 private:
  std::string tableName;
  std::vector<Column> columns;
};

}  // namespace lumeris::migrator
