/*
 * Builds MySQL's schema statements and reads tables, columns and indexes back from
 * INFORMATION_SCHEMA, for MariaDB as well. One pair of helpers turns a column into a type text and
 * a listed type text into a column. The catalogue queries compare TABLE_SCHEMA with the database
 * name of the data source, so they depend on that name being set. The only state is the row
 * format, which has to be set before a table is created to have an effect.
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

/// ('a','b'), in the order of the options' positions.
std::string OptionList(const Column::Options& options) {
  // The options are keyed by their text, so each pair is turned round to sort by position. With z
  // at 0 and a at 1 the result is ('z','a'), although a comes first in the alphabet.
  std::vector<std::pair<int, std::string>> ordered;
  for (const auto& [option, position] : options) {
    ordered.emplace_back(position, option);
  }
  std::ranges::sort(ordered);
  std::vector<std::string> literals;
  for (const auto& [position, option] : ordered) {
    literals.push_back("'" + option + "'");
  }
  return "(" + text::Join(literals, ",") + ")";
}

// Also sets the lengths that `AdjustedType` reads next: BOOL becomes TINYINT with length 1 and
// ends up as TINYINT(1).
std::string BaseType(Column& column) {
  const SQLType& type = column.SQLType;
  if (type.Is("BOOL")) {
    column.Length = 1;
    return "TINYINT";
  }
  if (type.Is("SERIAL", "BIGSERIAL")) {
    MakeSerialKey(column);
    return type.Is("SERIAL") ? "INT" : "BIGINT";
  }
  if (type.Is("TIMESTAMPZ")) {
    // A time with a zone is kept as text, so the column needs a fixed room of 64 characters.
    column.Length = 64;
    return "CHAR";
  }
  if (type.Is("UUID")) {
    column.Length = 40;
    return "VARCHAR";
  }
  if (type.Is("ENUM", "SET")) {
    // The option list is part of the type name and brings its own parentheses.
    return type.Name + OptionList(type.Is("ENUM") ? column.EnumOptions : column.SetOptions);
  }
  if (type.Is("BYTEA")) {
    return "BLOB";
  }
  if (type.Is("NVARCHAR")) {
    return "VARCHAR";
  }
  return type.Is("JSON") ? "TEXT" : type.Name;
}

/// Reads a type as the catalogue writes it: int(11) unsigned, decimal(10,2), enum('a','b').
Result<> ReadType(std::string_view columnType, Column& column) {
  SQLType& type = column.SQLType;
  // What follows the first parenthesis is dropped from the name, so "int(11) unsigned" is read as
  // INT. Without a parenthesis the whole text is the name.
  type.Name = text::AsciiUpper(columnType.substr(0, columnType.find('(')));
  // "float unsigned" has no parenthesis to cut at and still holds its second word, so it is cut at
  // the space to FLOAT.
  if (type.Is("FLOAT UNSIGNED", "DOUBLE UNSIGNED")) {
    type.Name.resize(type.Name.find(' '));
  }
  if (!type.IsKnown()) {
    return errors::Format("Unknown colType %v", type.Name);
  }

  const std::vector<std::string_view> parameters = SplitDDL(Parenthesised(columnType), ",");
  if (type.Is("ENUM", "SET")) {
    Column::Options& options = type.Is("ENUM") ? column.EnumOptions : column.SetOptions;
    int position = 0;
    for (const std::string_view literal : parameters) {
      // One quote is taken off each end, and positions count from 0, so enum('a','b') stores a as
      // 0 and b as 1. `OptionList` uses these numbers to restore the order.
      options.emplace(text::TrimSuffix(text::TrimPrefix(literal, "'"), "'"), position++);
    }
    return {};
  }
  if (!parameters.empty()) {
    // The length goes into the column and into its type. decimal(10,2) sets 10 here and 2 below,
    // while int(11) sets only the first.
    column.Length = type.DefaultLength = TRY(ParseLength(parameters[0]));
  }
  if (parameters.size() == 2) {
    column.Length2 = type.DefaultLength2 = TRY(ParseLength(parameters[1]));
  }
  return {};
}

class MySQL final : public Dialect {
 public:
  // Takes one of four row formats in any letter case. With another value, or without the key, the
  // format set before stays: "dynamic" followed by "fixed" still gives DYNAMIC.
  void SetParams(const std::map<std::string, std::string>& params) override {
    const auto found = params.find("rowFormat");
    if (found == params.end()) {
      return;
    }
    const std::string format = text::AsciiUpper(found->second);
    if (format == "COMPACT" || format == "DYNAMIC" || format == "COMPRESSED" || format == "REDUNDANT") {
      rowFormat = format;
    }
  }

  bool SupportEngine() const override { return true; }
  bool SupportCharset() const override { return true; }
  bool IndexOnTable() const override { return true; }
  std::string_view AutoIncrStr() const override { return "AUTO_INCREMENT"; }
  bool IsReserved(std::string_view name) const override { return IsMySQLReserved(name); }
  std::string Quote(std::string_view name) const override { return "`" + std::string(name) + "`"; }

  std::string FormatBytes(std::string_view bytes) const override {
    // 0x without digits would be a name.
    return bytes.empty() ? "X''" : Dialect::FormatBytes(bytes);
  }

  std::string FormatText(std::string_view value) const override {
    // The command-line client drops a bare zero byte, and a carriage return before a line feed.
    std::string escaped = text::ReplaceAll(value, "\\", "\\\\");
    // The explicit length of 1 is needed because a view made from the bare literal would end
    // before the zero byte and be empty.
    escaped = text::ReplaceAll(escaped, std::string_view("\0", 1), "\\0");
    return Dialect::FormatText(text::ReplaceAll(escaped, "\r", "\\r"));
  }

  std::span<const Filter* const> Filters() const override {
    static const IdFilter id;
    // Statements already use backquotes and ?, so only the (id) placeholder has to be replaced.
    static const Filter* const filters[] = {&id};
    return filters;
  }

  std::string AdjustedType(Column& column) const override {
    const std::string base = BaseType(column);
    // A BIGINT without a length is written as BIGINT(20). BIGSERIAL arrives here as BIGINT too.
    if (base == "BIGINT" && column.Length <= 0 && column.Length2 <= 0) {
      column.Length = 20;
    }
    return base + LengthSuffix(column);
  }

  std::string CommentSql(const Column& column) const override {
    // The leading space belongs to the clause, so a column without a comment adds nothing at all
    // to its definition.
    return column.Comment.empty() ? "" : " COMMENT " + FormatText(column.Comment);
  }

  std::string CreateTableSql(const Table& table, std::string_view tableName, std::string_view storeEngine,
                             std::string_view charset) const override {
    const std::string sql = Dialect::CreateTableSql(table, tableName, storeEngine, charset);
    // The row format is a table option and has to follow the closing parenthesis and any engine
    // and charset that the base class wrote.
    return rowFormat.empty() ? sql : sql + " ROW_FORMAT=" + rowFormat;
  }

  // INFORMATION_SCHEMA covers all databases the user can see, so the schema condition keeps a
  // table of the same name elsewhere from counting. A data source without a slash parses to an
  // empty name, and then nothing matches.
  CatalogQuery TableCheckSql(std::string_view tableName) const override {
    return {"SELECT `TABLE_NAME` from `INFORMATION_SCHEMA`.`TABLES` WHERE `TABLE_SCHEMA`=? and `TABLE_NAME`=?",
            {URI().DbName, tableName}};
  }

  CatalogQuery IndexCheckSql(std::string_view tableName, std::string_view indexName) const override {
    return {
        "SELECT `INDEX_NAME` FROM `INFORMATION_SCHEMA`.`STATISTICS`"
        " WHERE `TABLE_SCHEMA` = ? AND `TABLE_NAME` = ? AND `INDEX_NAME`=?",
        {URI().DbName, tableName, indexName}};
  }

  // The engine condition also leaves out views, whose ENGINE is NULL.
  Result<std::vector<Table>> GetTables(const Context& ctx) const override {
    const CatalogQuery query{
        "SELECT `TABLE_NAME`, `ENGINE`, `TABLE_ROWS`, `AUTO_INCREMENT`, `TABLE_COMMENT`"
        " from `INFORMATION_SCHEMA`.`TABLES`"
        " WHERE `TABLE_SCHEMA`=? AND (`ENGINE`='MyISAM' OR `ENGINE` = 'InnoDB' OR `ENGINE` = 'TokuDB')",
        {URI().DbName}};
    const auto rows = TRY(ReadCatalog(ctx, query));
    std::vector<Table> tables;
    for (const CatalogRow& row : rows) {
      Table& table = tables.emplace_back();
      table.Name = row[0];
      table.StoreEngine = row[1];
      table.Comment = row[4];
    }
    return tables;
  }

  Result<std::vector<Column>> GetColumns(const Context& ctx, std::string_view tableName) const override {
    // VERSION() is repeated in each row so that `readDefault` can recognise MariaDB without a
    // second query.
    const CatalogQuery query{
        "SELECT `COLUMN_NAME`, `IS_NULLABLE`, `COLUMN_DEFAULT`, `COLUMN_TYPE`, `COLUMN_KEY`, `EXTRA`,`COLUMN_COMMENT`,"
        " VERSION() FROM `INFORMATION_SCHEMA`.`COLUMNS` WHERE `TABLE_SCHEMA` = ? AND `TABLE_NAME` = ?"
        " ORDER BY `ORDINAL_POSITION`",
        {URI().DbName, tableName}};
    const auto rows = TRY(ReadCatalog(ctx, query));
    std::vector<Column> columns;
    for (const CatalogRow& row : rows) {
      Column& column = columns.emplace_back();
      column.Name = text::Trim(row[0], "` ");
      column.Nullable = row[1] == "YES";
      // Has to come before `readDefault`, which decides by the column's type whether to quote.
      TRY(ReadType(row[3], column));
      column.IsPrimaryKey = row[4] == "PRI";
      column.IsAutoIncrement = row[5] == "auto_increment";
      column.Comment = row[6];
      // A NULL here means that the column has no default. A default that is an empty text is not
      // NULL and is still read.
      if (!row.IsNull(2)) {
        readDefault(row[2], row[7].contains("MariaDB"), column);
      }
    }
    return columns;
  }

  Result<IndexMap> GetIndexes(const Context& ctx, std::string_view tableName) const override {
    const CatalogQuery query{
        "SELECT `INDEX_NAME`, `NON_UNIQUE`, `COLUMN_NAME` FROM `INFORMATION_SCHEMA`.`STATISTICS`"
        " WHERE `TABLE_SCHEMA` = ? AND `TABLE_NAME` = ? ORDER BY `SEQ_IN_INDEX`",
        {URI().DbName, tableName}};
    const auto rows = TRY(ReadCatalog(ctx, query));
    IndexMap indexes;
    for (const CatalogRow& row : rows) {
      // The primary key is left out because `GetColumns` already marks its columns.
      if (row[0] != "PRIMARY") {
        const IndexType type = row[1] == "YES" || row[1] == "1" ? IndexType::Index : IndexType::Unique;
        // The rows are sorted by SEQ_IN_INDEX, so each index receives its columns in key order
        // even when rows of several indexes are mixed.
        AddIndexColumn(indexes, IndexFromCatalog(row[0], tableName, type), text::Trim(row[2], "` "));
      }
    }
    return indexes;
  }

 private:
  /// MySQL lists a default as its bare value, MariaDB as an SQL expression.
  void readDefault(const std::string& listed, bool isExpression, Column& column) const {
    // MariaDB lists the word NULL for a nullable column without a default, so it counts as none.
    if (isExpression && listed == "NULL") {
      return;
    }
    column.DefaultIsEmpty = false;
    const SQLType& type = column.SQLType;
    if (isExpression) {
      column.Default = listed == "current_timestamp()" ? "CURRENT_TIMESTAMP" : listed;
    } else if (type.IsText() || (type.IsTime() && listed != "CURRENT_TIMESTAMP")) {
      column.Default = FormatText(listed);
    } else {
      column.Default = listed;
    }
  }

  // Empty until `SetParams` accepts a value, then in capitals. While it is empty, no ROW_FORMAT is
  // written.
  std::string rowFormat;
};

}  // namespace

std::unique_ptr<Dialect> NewMySQL() {
  return std::make_unique<MySQL>();
}

}  // namespace lumeris::brelko::dialects
