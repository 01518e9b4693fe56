/*
 * Writes the SQL that servers have in common and chooses the dialect for a driver's name.
 * Statements are put together from small virtual pieces such as Quote, SQLType and Default, so
 * overriding one piece changes the statements built on it. A column passes through
 * WithImpliedFlags into Definition, while CreateTableSQL decides where the primary key is written.
 * The existence checks, locks and follow-up steps do nothing here unless a server's dialect
 * replaces them.
 */
#include "pkg/services/sqlstore/migrator/dialect.h"

#include <utility>

#include "base/crypto/hash.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "brelko/engine.h"
#include "brelko/session.h"
#include "pkg/services/sqlstore/migrator/server_dialects.h"

namespace lumeris::migrator {
namespace {

std::string RepeatJoined(const std::string& piece, size_t count) {
  return text::Join(std::vector<std::string>(count, piece), ", ");
}

}  // namespace

// MySQL and SQLite both accept backticks; PostgreSQL's dialect writes double quotes instead.
std::string Dialect::Quote(std::string_view name) const {
  return text::Format("`%s`", name);
}

std::string Dialect::BooleanStr(bool value) const {
  return value ? "1" : "0";
}

std::string Dialect::LikeStr() const {
  return "LIKE";
}

// Not the backslash: how that is written in a clause depends on the server and on its settings.
LikeLiteral Dialect::EscapeLike(std::string_view literal) const {
  LikeLiteral escaped{.EscapeClause = " ESCAPE '!'"};
  for (const char character : literal) {
    // The escape character has to be escaped too, or a literal "!" would swallow the character
    // after it: "5%_a!" becomes "5!%!_a!!".
    if (character == '%' || character == '_' || character == '!') {
      escaped.Pattern += '!';
    }
    escaped.Pattern += character;
  }
  return escaped;
}

std::string Dialect::SearchPattern(std::string_view pattern) const {
  // MySQL and PostgreSQL treat a backslash in a LIKE pattern as the default escape character, so
  // it is doubled to match itself. SQLite has no default escape character and would look for two
  // backslashes.
  return DriverName() == SQLite ? std::string(pattern) : text::ReplaceAll(pattern, "\\", "\\\\");
}

std::string Dialect::DateTimeFunc(std::string_view value) const {
  return std::string(value);
}

std::string Dialect::OrderBy(std::string_view order) const {
  return std::string(order);
}

std::string Dialect::Limit(int64_t limit) const {
  return text::Format(" LIMIT %d", limit);
}

std::string Dialect::LimitOffset(int64_t limit, int64_t offset) const {
  return text::Format(" LIMIT %d OFFSET %d", limit, offset);
}

std::string Dialect::UpsertSQL(std::string_view tableName, const Names& keyColumns, const Names& columns) const {
  // A count of 1 passes the only check in UpsertMultipleSQL, so MUST has no error to meet.
  return MUST(UpsertMultipleSQL(tableName, keyColumns, columns, 1));
}

Result<std::string> Dialect::UpsertMultipleSQL(std::string_view tableName, const Names& keyColumns,
                                               const Names& columns, int count) const {
  if (count < 1) {
    return errors::Format("upsert statement must have count >= 1. Got %v", count);
  }
  // Two columns and a count of 2 give "(?, ?), (?, ?)", for which the caller binds four values.
  const std::string row = "(" + RepeatJoined("?", columns.size()) + ")";
  return text::Format("INSERT INTO %s (%s) VALUES %s %s", tableName, QuoteAll(columns, ", "), RepeatJoined(row, count),
                      OnConflictSQL(keyColumns, columns));
}

// "excluded" names the row that could not be inserted. Key columns in `columns` are assigned as
// well, which leaves them unchanged because they are what matched. The server demands a unique
// index or primary key on exactly `keyColumns`.
std::string Dialect::OnConflictSQL(const Names& keyColumns, const Names& columns) const {
  Names updates;
  for (const std::string& column : columns) {
    updates.push_back(Quote(column) + "=excluded." + Quote(column));
  }
  return text::Format("ON CONFLICT(%s) DO UPDATE SET %s", QuoteAll(keyColumns, ", "), text::Join(updates, ", "));
}

// The text goes into the statement as it stands, so a string default must bring its own quotes.
std::string Dialect::Default(const Column& column) const {
  return column.Default;
}

std::string Dialect::ColString(const Column& column) const {
  return Definition(WithImpliedFlags(column), true);
}

std::string Dialect::ColStringNoPk(const Column& column) const {
  return Definition(WithImpliedFlags(column), false);
}

// Works on a copy, so the caller's column keeps its flags. Nullable is overwritten even if it was
// set, because a primary key must not hold NULL.
Column Dialect::WithImpliedFlags(Column column) const {
  if (IsOneOf(column.Type, {Serial, BigSerial})) {
    column.IsPrimaryKey = true;
    column.IsAutoIncrement = true;
    column.Nullable = false;
  }
  return column;
}

// Each part ends with a space, so the result does too; CreateTableSQL trims it. The auto-increment
// word appears only together with the key, so ColStringNoPk drops both.
std::string Dialect::Definition(const Column& column, bool withKey) const {
  std::string definition = Quote(column.Name) + " " + SQLType(column) + " ";
  if (withKey && column.IsPrimaryKey) {
    definition += "PRIMARY KEY ";
    if (column.IsAutoIncrement) {
      definition += AutoIncrStr() + " ";
    }
  }
  definition += column.Nullable ? "NULL " : "NOT NULL ";
  if (!column.Default.empty()) {
    definition += "DEFAULT " + Default(column) + " ";
  }
  return definition;
}

std::string Dialect::CreateTableSQL(const Table& table) const {
  Names lines;
  for (const Column& column : table.Columns) {
    // A single key is written inline because SQLite accepts AUTOINCREMENT only directly after
    // INTEGER PRIMARY KEY. The decision rests on table.PrimaryKeys and not on the flags alone:
    // with that list empty, a flagged column gets no key at all. AddTableMigration fills the list
    // beforehand.
    const bool isOnlyKey = column.IsPrimaryKey && table.PrimaryKeys.size() == 1;
    const std::string definition = isOnlyKey ? ColString(column) : ColStringNoPk(column);
    lines.push_back(std::string(text::TrimSpace(definition)) + "\n");
  }
  if (table.PrimaryKeys.size() > 1) {
    lines.push_back("PRIMARY KEY ( " + QuoteAll(table.PrimaryKeys, ",") + " )");
  }
  const char* engine = SupportEngine() ? " ENGINE=InnoDB DEFAULT CHARSET utf8mb4 COLLATE utf8mb4_unicode_ci" : "";
  return text::Format("CREATE TABLE IF NOT EXISTS %s (\n%s)%s;", Quote(table.Name), text::Join(lines, ", "), engine);
}

std::string Dialect::DropTable(std::string_view tableName) const {
  return "DROP TABLE IF EXISTS " + Quote(tableName);
}

std::string Dialect::RenameTable(std::string_view oldName, std::string_view newName) const {
  return text::Format("ALTER TABLE %s RENAME TO %s", Quote(oldName), Quote(newName));
}

std::string Dialect::AddColumnSQL(std::string_view tableName, const Column& column) const {
  return text::Format("alter table %s ADD COLUMN %s", Quote(tableName), ColStringNoPk(column));
}

std::string Dialect::RenameColumn(const Table& table, const Column& column, std::string_view newName) const {
  return text::Format("ALTER TABLE %s RENAME COLUMN %s TO %s", Quote(table.Name), Quote(column.Name), Quote(newName));
}

// There is no IF NOT EXISTS here, so repeating the statement fails; AddIndexMigration guards it
// with a condition.
std::string Dialect::CreateIndexSQL(std::string_view tableName, const Index& index) const {
  return text::Format("CREATE%s INDEX %s ON %s (%s);", index.Type == IndexType::Unique ? " UNIQUE" : "",
                      Quote(index.XName(tableName)), Quote(tableName), QuoteAll(index.Cols, ","));
}

// Columns are paired by position, so both lists need the same length and order.
std::string Dialect::CopyTableData(std::string_view sourceTable, std::string_view targetTable, const Names& sourceCols,
                                   const Names& targetCols) const {
  return text::Format("INSERT INTO %s (%s) SELECT %s FROM %s", Quote(targetTable), QuoteAll(targetCols, "\n, "),
                      QuoteAll(sourceCols, "\n, "), Quote(sourceTable));
}

CheckQuery Dialect::TableCheckSQL(std::string_view) const {
  return {};
}

CheckQuery Dialect::ColumnCheckSQL(std::string_view, std::string_view) const {
  return {};
}

Result<> Dialect::PostInsertId(std::string_view, brelko::Session&) const {
  return {};
}

Result<> Dialect::PostCopyTableData(std::string_view, const Names&, brelko::Session&) const {
  return {};
}

Result<> Dialect::Lock(const LockCfg&) const {
  return {};
}

Result<> Dialect::Unlock(const LockCfg&) const {
  return {};
}

std::string Dialect::QuoteAll(const Names& names, std::string_view separator) const {
  Names quoted;
  for (const std::string& name : names) {
    quoted.push_back(Quote(name));
  }
  return text::Join(quoted, separator);
}

// The word and the lengths may come from different types, so a dialect can replace the word and
// keep the column's lengths. A length of zero counts as absent: (10, 2) gives "(10,2)", (190, 0)
// gives "(190)" and (0, 0) gives the bare word.
std::string WithLengths(const ColumnType& word, const ColumnType& lengths) {
  if (lengths.Length2 > 0) {
    return text::Format("%s(%d,%d)", word.Word, lengths.Length, lengths.Length2);
  }
  if (lengths.Length > 0) {
    return text::Format("%s(%d)", word.Word, lengths.Length);
  }
  return std::string(word.Word);
}

std::string LockID(std::string_view databaseName) {
  constexpr uint32_t Salt = 1486364155;
  // The product wraps at 32 bits. For "123456789" the checksum is 3421780262, and the low 32 bits
  // of the product are 2709345858. Instances exclude each other only if they compute the same
  // number, so neither the salt nor the width may change.
  return std::to_string(crypto::Crc32(databaseName) * Salt);
}

Result<> RequireTrue(brelko::Session& session, std::string_view query, const sql::Values& args, const Error& refusal) {
  // Starting from false means that an answer left unset is refused as well. A failing query
  // returns its own error instead of `refusal`.
  bool answer = false;
  TRY(session.SQL(query, args).Get(answer));
  if (!answer) {
    return refusal;
  }
  return {};
}

std::unique_ptr<Dialect> NewDialect(std::string_view driverName, std::string dataSource) {
  // "postgresWithHooks" becomes "postgres", so instrumented drivers get the same dialect. The
  // error below still shows the full name.
  const std::string_view plainName = text::TrimSuffix(driverName, HookedDriverSuffix);
  if (plainName == MySQL) {
    return NewMysqlDialect(std::move(dataSource));
  }
  if (plainName == Postgres) {
    return NewPostgresDialect(std::move(dataSource));
  }
  if (plainName == SQLite) {
    return NewSQLite3Dialect();
  }
  errors::Fail(text::Format("Unsupported database type: %s", driverName));
}

std::unique_ptr<Dialect> NewDialect(const brelko::Engine& engine) {
  return NewDialect(engine.DriverName(), engine.DataSourceName());
}

}  // namespace lumeris::migrator
