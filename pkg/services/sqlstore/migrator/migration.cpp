/*
 * Implements the kinds of migration and the conditions that tell whether one is still needed. A
 * migration keeps names and descriptors, SQL turns them into text for a given dialect, and Exec
 * runs that text in a session. Steps that rename, add a column, or add or drop an index also set
 * Condition in their constructor: its query looks in the catalogue and IsFulfilled judges the
 * number of rows. Creating and dropping tables rely on IF NOT EXISTS and IF EXISTS instead.
 */
#include "pkg/services/sqlstore/migrator/migration.h"

#include "brelko/session.h"
#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::migrator {
namespace {

// The state of the index or column in which the migration has to run.
enum class RunsWhen { Present, Absent };

/// Asks the catalogue for an index or a column of a table.
class ExistenceCondition final : public MigrationCondition {
 public:
  using Check = CheckQuery (Dialect::*)(std::string_view, std::string_view) const;

  ExistenceCondition(Check check, RunsWhen runsWhen, std::string tableName, std::string name)
      : check(check), runsWhen(runsWhen), tableName(std::move(tableName)), name(std::move(name)) {}

  // The pointer refers to a virtual method, so the call reaches the override of the dialect at
  // hand.
  CheckQuery SQL(const Dialect& dialect) const override { return (dialect.*check)(tableName, name); }

  // With Absent, no rows give false == false, so the step runs; one row gives true == false, so it
  // does not.
  bool IsFulfilled(size_t rowCount) const override { return (rowCount > 0) == (runsWhen == RunsWhen::Present); }

 private:
  Check check;
  RunsWhen runsWhen;
  std::string tableName;
  std::string name;
};

// Holds back a rename that has already happened, which means that the new name exists and the old
// one is gone. The query returns a row only in that state. If both names exist, or neither, it
// returns none, so the rename runs and the server reports the problem.
class RenameCondition final : public MigrationCondition {
 public:
  using Check = std::function<CheckQuery(const Dialect&, std::string_view name)>;

  RenameCondition(Check exists, std::string oldName, std::string newName)
      : exists(std::move(exists)), oldName(std::move(oldName)), newName(std::move(newName)) {}

  CheckQuery SQL(const Dialect& dialect) const override {
    CheckQuery done = exists(dialect, newName);
    // An empty text has to stay empty to say that the server cannot be asked; wrapping it would
    // produce a broken query.
    if (!done.SQL.empty()) {
      const CheckQuery old = exists(dialect, oldName);
      // MySQL requires a name for a subquery in FROM, hence the alias.
      done.SQL = text::Format("SELECT 1 FROM (%s) AS renamed WHERE NOT EXISTS (%s)", done.SQL, old.SQL);
      // Placeholders are bound by position. The new name's query comes first in the text, so the
      // old name's arguments go behind its own.
      done.Args.insert(done.Args.end(), old.Args.begin(), old.Args.end());
    }
    return done;
  }

  bool IsFulfilled(size_t rowCount) const override { return rowCount == 0; }

 private:
  Check exists;
  std::string oldName;
  std::string newName;
};

}  // namespace

std::shared_ptr<const MigrationCondition> IfIndexExistsCondition(std::string tableName, std::string indexName) {
  return std::make_shared<ExistenceCondition>(&Dialect::IndexCheckSQL, RunsWhen::Present, std::move(tableName),
                                              std::move(indexName));
}

std::shared_ptr<const MigrationCondition> IfIndexNotExistsCondition(std::string tableName, std::string indexName) {
  return std::make_shared<ExistenceCondition>(&Dialect::IndexCheckSQL, RunsWhen::Absent, std::move(tableName),
                                              std::move(indexName));
}

std::shared_ptr<const MigrationCondition> IfColumnNotExistsCondition(std::string tableName, std::string columnName) {
  return std::make_shared<ExistenceCondition>(&Dialect::ColumnCheckSQL, RunsWhen::Absent, std::move(tableName),
                                              std::move(columnName));
}

std::shared_ptr<const MigrationCondition> IfTableNotRenamedCondition(std::string oldName, std::string newName) {
  return std::make_shared<RenameCondition>(&Dialect::TableCheckSQL, std::move(oldName), std::move(newName));
}

std::shared_ptr<const MigrationCondition> IfColumnNotRenamedCondition(std::string tableName, std::string oldName,
                                                                      std::string newName) {
  // The lambda owns its copy of the table name, because the condition outlives this call.
  auto exists = [tableName = std::move(tableName)](const Dialect& dialect, std::string_view name) {
    return dialect.ColumnCheckSQL(tableName, name);
  };
  return std::make_shared<RenameCondition>(std::move(exists), std::move(oldName), std::move(newName));
}

// The text is rendered only now, for the dialect of the migrator that runs it.
// CopyTableDataMigration extends this with a second step.
Result<> Migration::Exec(brelko::Session& session, Migrator& migrator) {
  TRY(session.Exec(SQL(migrator.GetDialect())));
  return {};
}

RawSQLMigration::RawSQLMigration(std::string defaultSQL) : defaultSQL(std::move(defaultSQL)) {}

RawSQLMigration& RawSQLMigration::Default(std::string sql) {
  defaultSQL = std::move(sql);
  return *this;
}

RawSQLMigration& RawSQLMigration::SQLite(std::string sql) {
  // The namespace is needed because inside the class the plain name SQLite means this method.
  return Set(migrator::SQLite, std::move(sql));
}

RawSQLMigration& RawSQLMigration::Mysql(std::string sql) {
  return Set(migrator::MySQL, std::move(sql));
}

RawSQLMigration& RawSQLMigration::Postgres(std::string sql) {
  return Set(migrator::Postgres, std::move(sql));
}

RawSQLMigration& RawSQLMigration::Set(std::string_view driverName, std::string sql) {
  // A second call for the same server replaces the first text.
  sqlByDriver[std::string(driverName)] = std::move(sql);
  return *this;
}

std::string RawSQLMigration::SQL(const Dialect& dialect) const {
  const auto own = sqlByDriver.find(dialect.DriverName());
  // A server's own text wins unless it is empty; then comes the default, and last a harmless
  // SELECT, so there is always a statement to run.
  if (own != sqlByDriver.end() && !own->second.empty()) {
    return own->second;
  }
  return defaultSQL.empty() ? dialect.NoOpSQL() : defaultSQL;
}

AddTableMigration::AddTableMigration(Table descriptor) : table(std::move(descriptor)) {
  for (const Column& column : table.Columns) {
    if (column.IsPrimaryKey) {
      // CreateTableSQL reads this list to place the key. The descriptor should arrive with the
      // list empty: a key already in it would be counted twice, and a single key would then be
      // written as a constraint.
      table.PrimaryKeys.push_back(column.Name);
    }
  }
}

std::string AddTableMigration::SQL(const Dialect& dialect) const {
  return dialect.CreateTableSQL(table);
}

DropTableMigration::DropTableMigration(std::string tableName) : tableName(std::move(tableName)) {}

std::string DropTableMigration::SQL(const Dialect& dialect) const {
  return dialect.DropTable(tableName);
}

RenameTableMigration::RenameTableMigration(std::string oldName, std::string newName)
    : oldName(std::move(oldName)), newName(std::move(newName)) {
  // The parameters hide the members and have been moved from, so `this->` is needed to reach the
  // stored names.
  Condition = IfTableNotRenamedCondition(this->oldName, this->newName);
}

std::string RenameTableMigration::SQL(const Dialect& dialect) const {
  return dialect.RenameTable(oldName, newName);
}

AddColumnMigration::AddColumnMigration(const Table& table, Column descriptor)
    : tableName(table.Name), column(std::move(descriptor)) {
  // Rows already in the table would have no value for such a column. The mistake surfaces when the
  // migration is constructed, before any SQL runs.
  if (!column.Nullable && column.Default.empty()) {
    errors::Fail("the new column %s.%s neither takes NULL nor has a default", tableName, column.Name);
  }
  Condition = IfColumnNotExistsCondition(tableName, column.Name);
}

std::string AddColumnMigration::SQL(const Dialect& dialect) const {
  return dialect.AddColumnSQL(tableName, column);
}

RenameColumnMigration::RenameColumnMigration(Table table, Column column, std::string newName)
    : table(std::move(table)), column(std::move(column)), newName(std::move(newName)) {
  // As in RenameTableMigration, `this->` avoids the moved-from parameters. The whole column is
  // kept because MySQL repeats its type when renaming.
  Condition = IfColumnNotRenamedCondition(this->table.Name, this->column.Name, this->newName);
}

std::string RenameColumnMigration::SQL(const Dialect& dialect) const {
  return dialect.RenameColumn(table, column, newName);
}

AddIndexMigration::AddIndexMigration(const Table& table, Index descriptor)
    : tableName(table.Name), index(std::move(descriptor)) {
  // XName also supplies the name in CreateIndexSQL, so the check looks for the very index that the
  // statement creates.
  Condition = IfIndexNotExistsCondition(tableName, index.XName(tableName));
}

std::string AddIndexMigration::SQL(const Dialect& dialect) const {
  return dialect.CreateIndexSQL(tableName, index);
}

DropIndexMigration::DropIndexMigration(const Table& table, Index descriptor)
    : tableName(table.Name), index(std::move(descriptor)) {
  // The reverse of AddIndexMigration: the step runs only while the index is there, since the DROP
  // INDEX statements have no IF EXISTS.
  Condition = IfIndexExistsCondition(tableName, index.XName(tableName));
}

std::string DropIndexMigration::SQL(const Dialect& dialect) const {
  return dialect.DropIndexSQL(tableName, index);
}

CopyTableDataMigration::CopyTableDataMigration(std::string targetTable, std::string sourceTable,
                                               std::initializer_list<CopiedColumn> columns)
    : CopyTableDataMigration(std::move(targetTable), std::move(sourceTable), std::vector<CopiedColumn>(columns)) {}

CopyTableDataMigration::CopyTableDataMigration(std::string targetTable, std::string sourceTable,
                                               const std::vector<CopiedColumn>& columns)
    : targetTable(std::move(targetTable)), sourceTable(std::move(sourceTable)) {
  // Splits the pairs into two lists in which the same position means the same column, as
  // CopyTableData expects.
  for (const CopiedColumn& column : columns) {
    targetCols.push_back(column.Target);
    sourceCols.push_back(column.Source);
  }
}

std::string CopyTableDataMigration::SQL(const Dialect& dialect) const {
  return dialect.CopyTableData(sourceTable, targetTable, sourceCols, targetCols);
}

Result<> CopyTableDataMigration::Exec(brelko::Session& session, Migrator& migrator) {
  // The follow-up must see the copied rows, so it runs second and in the same session; if the copy
  // fails, TRY returns before it. It lets PostgreSQL's sequences catch up with copied ids, and the
  // default dialect does nothing.
  TRY(Migration::Exec(session, migrator));
  return migrator.GetDialect().PostCopyTableData(targetTable, targetCols, session);
}

TableCharsetMigration::TableCharsetMigration(std::string tableName, std::vector<Column> columns)
    : tableName(std::move(tableName)), columns(std::move(columns)) {}

std::string TableCharsetMigration::SQL(const Dialect& dialect) const {
  // SQLite's dialect answers with a bare SQL comment, so nothing changes there.
  return dialect.UpdateTableSQL(tableName, columns);
}

}  // namespace lumeris::migrator
