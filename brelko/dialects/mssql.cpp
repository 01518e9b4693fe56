/*
 * Builds the SQL Server flavour of the schema statements and reads tables, columns and indexes
 * back from the system catalogue. On the way out, a column's type goes through a mapping that may
 * also change the column's length or default, after which the length suffix is added. On the way
 * in, catalogue rows are read by position, so each SELECT list and the code that reads its rows
 * have to change together. The dialect keeps no state of its own.
 */
#include <algorithm>

#include "base/text/format.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "brelko/dialects/common.h"
#include "brelko/dialects/dialects.h"
#include "brelko/dialects/reserved_words.h"
#include "brelko/statement/filter.h"

namespace lumeris::brelko::dialects {
namespace {

// Besides returning the type name, this adjusts the column for the text that is built from it
// afterwards. `type` refers into the column, so it is not a snapshot of the type on entry.
std::string BaseType(Column& column) {
  const SQLType& type = column.SQLType;
  if (type.Is("BOOL")) {
    // BIT takes 1 and 0, so the words true and false are translated in any letter case. Another
    // default is left as it is.
    if (text::AsciiEqualFold(column.Default, "true")) {
      column.Default = "1";
    } else if (text::AsciiEqualFold(column.Default, "false")) {
      column.Default = "0";
    }
    return "BIT";
  }
  if (type.Is("SERIAL", "BIGSERIAL")) {
    MakeSerialKey(column);
    return type.Is("SERIAL") ? "INT" : "BIGINT";
  }
  if (type.Is("BYTEA", "BLOB", "BINARY", "TINYBLOB", "MEDIUMBLOB", "LONGBLOB")) {
    // A length given by the user is kept. Without one, BLOB becomes VARBINARY(50).
    column.Length = column.Length == 0 ? 50 : column.Length;
    return "VARBINARY";
  }
  if (type.Is("TIMESTAMPZ")) {
    column.Length = 7;
    return "DATETIMEOFFSET";
  }
  if (type.Is("UUID")) {
    column.Length = 40;
    return "VARCHAR";
  }
  if (type.Is("TINYINT", "BIGINT")) {
    // These types take no length here, so a BIGINT declared with length 20 must lose it before the
    // suffix is built.
    column.Length = 0;
    return type.Name;
  }
  if (type.Is("TEXT", "MEDIUMTEXT", "TINYTEXT", "LONGTEXT", "JSON")) {
    return "VARCHAR(MAX)";
  }
  if (type.Is("TIMESTAMP")) {
    return "DATETIME";
  }
  if (type.Is("MEDIUMINT")) {
    return "INT";
  }
  return type.Is("DOUBLE") ? "REAL" : type.Name;
}

// Works against `BaseType` for catalogue names: DATETIMEOFFSET becomes TIMESTAMPZ again, and IMAGE
// is read as VARBINARY. Other names are only put into capitals.
SQLType ReadType(std::string_view listed) {
  const std::string name = text::AsciiUpper(listed);
  if (name == "DATETIMEOFFSET") {
    return {.Name = "TIMESTAMPZ"};
  }
  return {.Name = name == "IMAGE" ? "VARBINARY" : name};
}

class MSSQL final : public Dialect {
 public:
  bool IndexOnTable() const override { return true; }
  std::string_view AutoIncrStr() const override { return "IDENTITY"; }
  bool IsReserved(std::string_view name) const override { return IsMSSQLReserved(name); }
  std::string Quote(std::string_view name) const override { return '"' + std::string(name) + '"'; }
  // The query comes back unchanged, so asking for a locking read adds nothing to the SQL.
  std::string ForUpdateSql(std::string query) const override { return query; }

  std::span<const Filter* const> Filters() const override {
    // The filters are static because the returned span only points at them and must stay valid
    // after the call. No filter numbers the placeholders, so each ? stays.
    static const IdFilter id;
    static const QuoteFilter quote;
    static const Filter* const filters[] = {&id, &quote};
    return filters;
  }

  std::string AdjustedType(Column& column) const override {
    // `BaseType` has to run before `LengthSuffix`, which reads the lengths it may have set. INT
    // drops its length, so int(11) gives INT, and VARCHAR(MAX) already carries its parentheses.
    const std::string base = BaseType(column);
    return base == "INT" || base == "VARCHAR(MAX)" ? base : base + LengthSuffix(column);
  }

  // The existence test is a SELECT in front of the statement, since T-SQL has no CREATE TABLE IF
  // NOT EXISTS. There the name is a string to compare and stays unquoted, while CREATE TABLE gets
  // it quoted. Storage engine and charset have no counterpart and are ignored.
  std::string CreateTableSql(const Table& table, std::string_view tableName, std::string_view /*storeEngine*/,
                             std::string_view /*charset*/) const override {
    const std::string_view name = tableName.empty() ? table.Name : tableName;
    std::string definitions = ColumnDefinitions(table);
    // A single key is already written inside its column definition, as in "id" BIGINT PRIMARY KEY,
    // so a second clause is added only from two keys on.
    if (table.PrimaryKeys.size() > 1) {
      definitions += text::Format(", PRIMARY KEY ( %s )", text::Join(table.PrimaryKeys, ","));
    }
    return text::Format("IF NOT EXISTS (SELECT [name] FROM sys.tables WHERE [name] = '%s' ) CREATE TABLE %s (%s);",
                        name, Quote(name), definitions);
  }

  std::string DropTableSql(std::string_view tableName) const override {
    return text::Format(
        "IF EXISTS (SELECT * FROM sysobjects WHERE id = object_id(N'%s') and OBJECTPROPERTY(id, N'IsUserTable') = 1)"
        " DROP TABLE %s",
        tableName, Quote(tableName));
  }

  // The name is part of the text, so the query has no arguments. The IsUserTable condition keeps a
  // view of the same name from counting as a table.
  CatalogQuery TableCheckSql(std::string_view tableName) const override {
    return {
        text::Format("select * from sysobjects where id = object_id(N'%s') and OBJECTPROPERTY(id, N'IsUserTable') = 1",
                     tableName),
        {}};
  }

  CatalogQuery IndexCheckSql(std::string_view tableName, std::string_view indexName) const override {
    return {text::Format("select name from sysindexes where id=object_id('%s') and name=?", tableName), {indexName}};
  }

  Result<bool> IsColumnExist(const Context& ctx, std::string_view tableName,
                             std::string_view columnName) const override {
    return HasRecords(
        ctx,
        {R"(SELECT "COLUMN_NAME" FROM "INFORMATION_SCHEMA"."COLUMNS" WHERE "TABLE_NAME" = ? AND "COLUMN_NAME" = ?)",
         {tableName, columnName}});
  }

  Result<std::vector<Table>> GetTables(const Context& ctx) const override {
    auto tables = TRY(ReadTableNames(ctx, {"select name from sysobjects where xtype ='U'", {}}));
    for (Table& table : tables) {
      table.Name = std::string(text::Trim(table.Name, "` "));
    }
    return tables;
  }

  Result<std::vector<Column>> GetColumns(const Context& ctx, std::string_view tableName) const override {
    // `readColumn` relies on this column order. The left joins keep columns that have no default
    // or index. Every parenthesis is removed from the default, so ((1)) arrives as 1.
    const std::string select = text::Format(
        "select a.name as name, b.name as ctype,a.max_length,a.precision,a.scale,a.is_nullable as nullable,\n"
        "  \"default_is_null\" = (CASE WHEN c.text is null THEN 1 ELSE 0 END),\n"
        "  replace(replace(isnull(c.text,''),'(',''),')','') as vdefault,\n"
        "  ISNULL(i.is_primary_key, 0), a.is_identity as is_identity\n"
        "  from sys.columns a \n"
        "  left join sys.types b on a.user_type_id=b.user_type_id\n"
        "  left join sys.syscomments c on a.default_object_id=c.id\n"
        "  LEFT OUTER JOIN \n"
        "  sys.index_columns ic ON ic.object_id = a.object_id AND ic.column_id = a.column_id\n"
        "  LEFT OUTER JOIN \n"
        "  sys.indexes i ON ic.object_id = i.object_id AND ic.index_id = i.index_id\n"
        "  where a.object_id=object_id('%s')",
        tableName);
    const auto rows = TRY(ReadCatalog(ctx, {select, {}}));
    std::vector<Column> columns;
    for (const CatalogRow& row : rows) {
      Column column = TRY(readColumn(row, tableName));
      // A column comes once for each index that it belongs to.
      if (const auto seen = std::ranges::find(columns, column.Name, &Column::Name); seen != columns.end()) {
        // The rows of one column can come in either order, so the flag is merged with "or". A
        // column in the primary key and in another index stays a key column whichever row is read
        // first.
        seen->IsPrimaryKey = seen->IsPrimaryKey || column.IsPrimaryKey;
      } else {
        columns.push_back(std::move(column));
      }
    }
    return columns;
  }

  Result<IndexMap> GetIndexes(const Context& ctx, std::string_view tableName) const override {
    // Only nonclustered indexes are listed, so a clustered primary key does not show up as an
    // index. Each row holds one column of one index, and `AddIndexColumn` gathers the rows.
    const CatalogQuery query{
        "SELECT\n"
        "IXS.NAME                    AS  [INDEX_NAME],\n"
        "C.NAME                      AS  [COLUMN_NAME],\n"
        "IXS.is_unique AS [IS_UNIQUE]\n"
        "FROM SYS.INDEXES IXS\n"
        "INNER JOIN SYS.INDEX_COLUMNS   IXCS\n"
        "ON IXS.OBJECT_ID=IXCS.OBJECT_ID  AND IXS.INDEX_ID = IXCS.INDEX_ID\n"
        "INNER   JOIN SYS.COLUMNS C  ON IXS.OBJECT_ID=C.OBJECT_ID\n"
        "AND IXCS.COLUMN_ID=C.COLUMN_ID\n"
        "WHERE IXS.TYPE_DESC='NONCLUSTERED' and OBJECT_NAME(IXS.OBJECT_ID) =?\n",
        {tableName}};
    const auto rows = TRY(ReadCatalog(ctx, query));
    IndexMap indexes;
    for (const CatalogRow& row : rows) {
      const IndexType type = TRY(text::ParseBool(row[2])) ? IndexType::Unique : IndexType::Index;
      AddIndexColumn(indexes, IndexFromCatalog(row[0], tableName, type), text::Trim(row[1], "` "));
    }
    return indexes;
  }

 private:
  static Result<Column> readColumn(const CatalogRow& row, std::string_view tableName) {
    Column column;
    column.Name = text::Trim(row[0], "` ");
    column.SQLType = ReadType(row[1]);
    // One unknown type makes the whole `GetColumns` call fail instead of leaving out the column.
    if (!column.SQLType.IsKnown()) {
      return errors::Format("Unknown colType %v for %v - %v", column.SQLType.Name, tableName, column.Name);
    }
    // For DECIMAL the digits are in precision and scale, so DECIMAL(10,2) gives 10 and 2.
    // max_length counts bytes of storage and would be wrong there.
    if (column.SQLType.Is("DECIMAL")) {
      column.Length = TRY(ParseLength(row[3]));
      column.Length2 = TRY(ParseLength(row[4]));
    } else {
      column.Length = TRY(ParseLength(row[2]));
    }
    column.Nullable = TRY(text::ParseBool(row[5]));
    // The query turns a missing default into an empty text, so only this flag tells the two apart.
    column.DefaultIsEmpty = TRY(text::ParseBool(row[6]));
    column.Default = row[7];
    column.IsPrimaryKey = TRY(text::ParseBool(row[8]));
    column.IsAutoIncrement = TRY(text::ParseBool(row[9]));
    return column;
  }
};

}  // namespace

std::unique_ptr<Dialect> NewMSSQL() {
  return std::make_unique<MSSQL>();
}

}  // namespace lumeris::brelko::dialects
