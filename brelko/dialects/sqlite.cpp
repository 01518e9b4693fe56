/*
 * Spells statements for SQLite and learns about existing tables by parsing the CREATE statements
 * that sqlite_master keeps. GetColumns fetches a table's statement and hands it to ParseColumns,
 * which sorts its entries into columns and table constraints; GetIndexes does the same through
 * ParseIndex. The parsing functions hold no state and never touch the database. In the other
 * direction AdjustedType folds the many general types into the few that SQLite tells apart.
 */
#include <algorithm>

#include "base/text/format.h"
#include "base/text/strings.h"
#include "brelko/dialects/common.h"
#include "brelko/dialects/dialects.h"
#include "brelko/dialects/reserved_words.h"
#include "brelko/statement/filter.h"

namespace lumeris::brelko::dialects {
namespace {

constexpr std::string_view WhiteSpace = " \t\r\n";

// Looks at the first word only, ended by white space or a parenthesis, so UNIQUE(a, b) counts as a
// constraint. A quoted column name keeps its quote and does not match. The entry must start with
// its first word: a leading space would give an empty word and make it a column.
bool IsTableConstraint(std::string_view entry) {
  const std::string word = text::AsciiUpper(entry.substr(0, entry.find_first_of(" \t\r\n(")));
  return word == "PRIMARY" || word == "UNIQUE" || word == "CHECK" || word == "FOREIGN" || word == "CONSTRAINT";
}

// The definition must hold at least one word. For `id` INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL
// the name is id, the type INTEGER, and the loop sets the key, auto-increment and not-null flags.
Column ParseColumn(std::string_view definition) {
  const std::vector<std::string_view> words = SplitDDL(definition, WhiteSpace);
  Column column;
  column.Name = Unquoted(words.front());
  if (words.size() > 1) {
    column.SQLType.Name = words[1];
  }
  for (size_t i = 2; i < words.size(); ++i) {
    if (words[i] == "PRIMARY") {
      column.IsPrimaryKey = true;
    } else if (words[i] == "AUTOINCREMENT") {
      column.IsAutoIncrement = true;
    } else if (words[i] == "NULL") {
      // The word before decides between NULL and NOT NULL; it exists because the loop starts at 2.
      column.Nullable = words[i - 1] != "NOT";
    } else if (words[i] == "DEFAULT" && i + 1 < words.size()) {
      // Steps over the value too, or the NULL of DEFAULT NULL would be taken for a nullability
      // clause and undo an earlier NOT NULL.
      column.Default = words[++i];
      column.DefaultIsEmpty = false;
    }
  }
  return column;
}

/// SQLite's catalogue keeps the CREATE statements as they were written.
std::vector<Column> ParseColumns(std::string_view createTable) {
  std::vector<Column> columns;
  for (const std::string_view entry : SplitDDL(Parenthesised(createTable), ",")) {
    if (!IsTableConstraint(entry)) {
      columns.push_back(ParseColumn(entry));
    } else if (entry.contains("PRIMARY KEY")) {
      for (const std::string& name : ListedColumns(entry)) {
        // SQLite's grammar puts table constraints after the columns, so the columns of PRIMARY KEY
        // (a, b) are already in the list. A name that is not found is passed over.
        if (const auto key = std::ranges::find(columns, name, &Column::Name); key != columns.end()) {
          key->IsPrimaryKey = true;
        }
      }
    }
  }
  return columns;
}

std::optional<Index> ParseIndex(std::string_view createIndex, std::string_view tableName) {
  // SQLite normalises what stands before the name.
  const bool unique = createIndex.starts_with("CREATE UNIQUE INDEX");
  // Counts the words before the name: CREATE INDEX is two, CREATE UNIQUE INDEX three.
  const size_t nameAt = unique ? 3 : 2;
  const std::vector<std::string_view> words = SplitDDL(createIndex, WhiteSpace);
  // Also catches the empty text of an index without a statement, which GetIndexes relies on to
  // skip it.
  if (words.size() <= nameAt) {
    return std::nullopt;
  }
  Index index = IndexFromCatalog(Unquoted(words[nameAt]), tableName, unique ? IndexType::Unique : IndexType::Index);
  index.Cols = ListedColumns(createIndex);
  return index;
}

class SQLite final : public Dialect {
 public:
  bool IndexOnTable() const override { return false; }
  std::string_view AutoIncrStr() const override { return "AUTOINCREMENT"; }
  bool IsReserved(std::string_view name) const override { return IsSQLiteReserved(name); }
  // Quotes the name as one piece; a dot in it does not separate parts.
  std::string Quote(std::string_view name) const override { return "`" + std::string(name) + "`"; }
  std::string FormatBytes(std::string_view bytes) const override { return text::Format("X'%x'", bytes); }
  // SQLite has no FOR UPDATE clause, so the query stays as it is.
  std::string ForUpdateSql(std::string query) const override { return query; }

  std::string FormatText(std::string_view value) const override {
    // A zero byte would end the statement, and the command-line shell drops a carriage return before a line feed.
    if (value.contains('\0') || value.contains("\r\n")) {
      // The cast matters because a bare hex literal is a BLOB, which SQLite never finds equal to a
      // TEXT. The text a, carriage return, line feed, b becomes CAST(X'610d0a62' AS TEXT).
      return text::Format("CAST(%s AS TEXT)", FormatBytes(value));
    }
    return Dialect::FormatText(value);
  }

  std::span<const Filter* const> Filters() const override {
    static const IdFilter id;
    static const Filter* const filters[] = {&id};
    return filters;
  }

  std::string AdjustedType(Column& column) const override {
    const SQLType& type = column.SQLType;
    if (type.Is("BOOL")) {
      // The column will hold integers, so the words become 1 and 0; other defaults are left alone.
      if (column.Default == "true" || column.Default == "false") {
        column.Default = column.Default == "true" ? "1" : "0";
      }
      return "INTEGER";
    }
    if (type.Is("SERIAL", "BIGSERIAL")) {
      MakeSerialKey(column);
      return "INTEGER";
    }
    // One spelling for all widths, since SQLite allows AUTOINCREMENT only on a column declared
    // INTEGER PRIMARY KEY.
    if (type.Is("BIT", "TINYINT", "SMALLINT", "MEDIUMINT", "INT", "INTEGER", "BIGINT")) {
      return "INTEGER";
    }
    if (type.Is("DATE", "DATETIME", "TIMESTAMP", "TIME")) {
      return "DATETIME";
    }
    if (type.Is("TIMESTAMPZ", "CHAR", "VARCHAR", "NVARCHAR", "TINYTEXT", "TEXT", "MEDIUMTEXT", "LONGTEXT", "JSON")) {
      return "TEXT";
    }
    if (type.Is("FLOAT", "DOUBLE", "REAL")) {
      return "REAL";
    }
    if (type.Is("DECIMAL", "NUMERIC")) {
      return "NUMERIC";
    }
    if (type.Is("TINYBLOB", "BLOB", "MEDIUMBLOB", "LONGBLOB", "BYTEA", "BINARY", "VARBINARY")) {
      return "BLOB";
    }
    return type.Name;
  }

  std::string DropIndexSql(std::string_view tableName, const Index& index) const override {
    return "DROP INDEX " + Quote(index.NameInDatabase(tableName));
  }

  CatalogQuery TableCheckSql(std::string_view tableName) const override {
    return {"SELECT name FROM sqlite_master WHERE type='table' and name = ?", {tableName}};
  }

  // Index names are unique within an SQLite database, so the table is not needed here or in
  // DropIndexSql.
  CatalogQuery IndexCheckSql(std::string_view /*tableName*/, std::string_view indexName) const override {
    return {"SELECT name FROM sqlite_master WHERE type='index' and name = ?", {indexName}};
  }

  Result<bool> IsColumnExist(const Context& ctx, std::string_view tableName,
                             std::string_view columnName) const override {
    // NOCASE because SQLite itself ignores the case of column names: Title finds title.
    return HasRecords(ctx,
                      {"SELECT name FROM pragma_table_info(?) WHERE name = ? COLLATE NOCASE", {tableName, columnName}});
  }

  Result<std::vector<Table>> GetTables(const Context& ctx) const override {
    auto tables = TRY(ReadTableNames(ctx, {"SELECT name FROM sqlite_master WHERE type='table'", {}}));
    // SQLite creates this table itself to keep its AUTOINCREMENT counters.
    std::erase_if(tables, [](const Table& table) { return table.Name == "sqlite_sequence"; });
    return tables;
  }

  Result<std::vector<Column>> GetColumns(const Context& ctx, std::string_view tableName) const override {
    const CatalogQuery query{"SELECT sql FROM sqlite_master WHERE type='table' and name = ?", {tableName}};
    const auto rows = TRY(ReadCatalog(ctx, query));
    if (rows.empty() || rows.front()[0].empty()) {
      return errors::Format("no table named %s", tableName);
    }
    return ParseColumns(rows.front()[0]);
  }

  Result<IndexMap> GetIndexes(const Context& ctx, std::string_view tableName) const override {
    const CatalogQuery query{"SELECT sql FROM sqlite_master WHERE type='index' and tbl_name = ?", {tableName}};
    const auto rows = TRY(ReadCatalog(ctx, query));
    IndexMap indexes;
    for (const CatalogRow& row : rows) {
      // The indexes that SQLite makes for constraints have no statement.
      if (const std::optional<Index> index = ParseIndex(row[0], tableName)) {
        indexes[index->Name] = *index;
      }
    }
    return indexes;
  }
};

}  // namespace

std::unique_ptr<Dialect> NewSQLite() {
  return std::make_unique<SQLite>();
}

}  // namespace lumeris::brelko::dialects
