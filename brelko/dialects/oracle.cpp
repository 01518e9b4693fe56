/*
 * Maps columns to Oracle types and reads tables, columns and indexes back from the user catalogue
 * views. Several types share one Oracle type, so reading back gives a representative and not the
 * declared type. Catalogue queries write their numbered placeholders themselves, while other
 * statements get them from the filters. Rows are read by position, so a change to a SELECT list
 * has to be followed in the loop below it.
 */
#include "brelko/dialects/oracle.h"

#include "base/sql/db.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "brelko/dialects/common.h"
#include "brelko/dialects/dialects.h"
#include "brelko/dialects/reserved_words.h"
#include "brelko/statement/filter.h"

namespace lumeris::brelko::dialects {
namespace {

// Unlike a mapping that adjusts the column, this one only chooses a name. The lengths stay as
// declared, so decimal(10,2) becomes NUMBER(10,2). A type that is not listed, such as UUID, keeps
// its name.
std::string BaseType(const SQLType& type) {
  if (type.Is("BIT", "TINYINT", "SMALLINT", "MEDIUMINT", "INT", "INTEGER", "BIGINT", "BOOL", "SERIAL", "BIGSERIAL",
              "FLOAT", "DOUBLE", "NUMERIC", "DECIMAL")) {
    return "NUMBER";
  }
  if (type.Is("BINARY", "VARBINARY", "BLOB", "TINYBLOB", "MEDIUMBLOB", "LONGBLOB", "BYTEA")) {
    return "BLOB";
  }
  if (type.Is("TIME", "DATETIME", "TIMESTAMP")) {
    return "TIMESTAMP";
  }
  if (type.Is("TIMESTAMPZ")) {
    return "TIMESTAMP WITH TIME ZONE";
  }
  if (type.Is("TEXT", "MEDIUMTEXT", "LONGTEXT", "JSON")) {
    return "CLOB";
  }
  return type.Is("CHAR", "VARCHAR", "TINYTEXT") ? "VARCHAR2" : type.Name;
}

SQLType ReadType(std::string_view dataType) {
  // The names below are compared without their parameters, so TIMESTAMP(6) is looked up as
  // TIMESTAMP.
  const std::string_view base = dataType.substr(0, dataType.find('('));
  if (base == "TIMESTAMP WITH TIME ZONE") {
    return {.Name = "TIMESTAMPZ"};
  }
  if (base == "LONG" || base == "LONG RAW") {
    return {.Name = "TEXT"};
  }
  if (base == "RAW") {
    return {.Name = "BINARY"};
  }
  if (base == "ROWID") {
    return {.Name = "VARCHAR", .DefaultLength = 18};
  }

  SQLType type{.Name = text::AsciiUpper(base)};
  if (base == "VARCHAR2" || base == "NVARCHAR2") {
    // Drops the final 2, which turns VARCHAR2 into VARCHAR and NVARCHAR2 into NVARCHAR.
    type.Name.pop_back();
  } else if (base == "NUMBER") {
    // NUMBER holds integers and fractions alike, so it is read as DOUBLE, which `BaseType` maps to
    // NUMBER again.
    type.Name = "DOUBLE";
  }
  const std::vector<std::string_view> lengths = SplitDDL(Parenthesised(dataType), ",");
  if (!lengths.empty()) {
    // A length that cannot be read counts as 0 here and does not make the call fail.
    type.DefaultLength = ParseLength(lengths[0]).Or(0);
  }
  if (lengths.size() > 1) {
    type.DefaultLength2 = ParseLength(lengths[1]).Or(0);
  }
  return type;
}

}  // namespace

std::unique_ptr<Dialect> NewOracle() {
  return std::make_unique<Oracle>();
}

bool Oracle::IsReserved(std::string_view name) const {
  return IsOracleReserved(name);
}

std::string Oracle::Quote(std::string_view name) const {
  return "[" + std::string(name) + "]";
}

std::string Oracle::AdjustedType(Column& column) const {
  const std::string base = BaseType(column.SQLType);
  // BLOB takes no length, so one that was declared is dropped.
  return base == "BLOB" ? base : base + LengthSuffix(column);
}

std::string Oracle::CreateTableSql(const Table& table, std::string_view tableName, std::string_view /*storeEngine*/,
                                   std::string_view /*charset*/) const {
  // The key is kept out of the column definitions, so the clause below is needed for a single key
  // too. Writing it in both places would declare the primary key twice.
  std::string definitions = ColumnDefinitions(table, /*inlineKey=*/false);
  if (!table.PrimaryKeys.empty()) {
    definitions += text::Format(", PRIMARY KEY ( %s )", QuoteAll(table.PrimaryKeys, ","));
  }
  return text::Format("CREATE TABLE %s (%s)", Quote(tableName.empty() ? table.Name : tableName), definitions);
}

std::string Oracle::DropTableSql(std::string_view tableName) const {
  // The backquotes become brackets when the statement goes through `ApplyFilters`.
  return text::Format("DROP TABLE `%s`", tableName);
}

std::span<const Filter* const> Oracle::Filters() const {
  static const QuoteFilter quote;
  // Numbers the placeholders from 1, so two question marks become :1 and :2. The filters are
  // static because the returned span only points at them.
  static const SeqFilter sequence(":", 1);
  static const IdFilter id;
  static const Filter* const filters[] = {&quote, &sequence, &id};
  return filters;
}

// The name is compared exactly. Oracle stores names that were created without quotes in capitals,
// so such a table is found only under its capital form.
CatalogQuery Oracle::TableCheckSql(std::string_view tableName) const {
  return {"SELECT table_name FROM user_tables WHERE table_name = :1", {tableName}};
}

CatalogQuery Oracle::IndexCheckSql(std::string_view tableName, std::string_view indexName) const {
  return {"SELECT INDEX_NAME FROM USER_INDEXES WHERE TABLE_NAME = :1 AND INDEX_NAME = :2", {tableName, indexName}};
}

Result<bool> Oracle::IsColumnExist(const Context& ctx, std::string_view tableName, std::string_view columnName) const {
  return HasRecords(ctx, {"SELECT column_name FROM USER_TAB_COLUMNS WHERE table_name = :1 AND column_name = :2",
                          {tableName, columnName}});
}

Result<std::vector<Table>> Oracle::GetTables(const Context& ctx) const {
  return ReadTableNames(ctx, {"SELECT table_name FROM user_tables", {}});
}

Result<std::vector<Column>> Oracle::GetColumns(const Context& ctx, std::string_view tableName) const {
  const CatalogQuery query{
      "SELECT column_name,data_default,data_type,data_length,data_precision,data_scale,nullable"
      " FROM USER_TAB_COLUMNS WHERE table_name = :1",
      {tableName}};
  const auto rows = TRY(ReadCatalog(ctx, query));
  std::vector<Column> columns;
  for (const CatalogRow& row : rows) {
    // Passed over before the type check, because the unknown type would otherwise make the whole
    // read fail.
    if (row[2] == "AQ$_SUBSCRIBERS") {
      continue;
    }
    const SQLType type = ReadType(row[2]);
    if (!type.IsKnown()) {
      return errors::Format("Unknown colType %v {%v %v %v}", row[2], type.Name, type.DefaultLength,
                            type.DefaultLength2);
    }
    Column& column = columns.emplace_back();
    column.Name = text::Trim(row[0], "\" ");
    column.SQLType = type;
    // This is data_length, which can differ from the length in the type: a TIMESTAMP(6) listed
    // with 11 gives 11 here and 6 in the type.
    column.Length = TRY(ParseLength(row[3]));
    column.Nullable = row[6] == "Y";
    // Without a default the column keeps the initial state of both fields.
    if (!row.IsNull(1)) {
      column.Default = type.IsText() || type.IsTime() ? "'" + row[1] + "'" : row[1];
      column.DefaultIsEmpty = false;
    }
  }
  return columns;
}

Result<IndexMap> Oracle::GetIndexes(const Context& ctx, std::string_view tableName) const {
  // The join compares the table name as well as the index name, so each row pairs a column with
  // the uniqueness of its own index. An index over two columns comes as two rows, which
  // `AddIndexColumn` joins.
  const CatalogQuery query{
      "SELECT t.column_name,i.uniqueness,i.index_name FROM user_ind_columns t,user_indexes i"
      " WHERE t.index_name = i.index_name and t.table_name = i.table_name and t.table_name =:1",
      {tableName}};
  const auto rows = TRY(ReadCatalog(ctx, query));
  IndexMap indexes;
  for (const CatalogRow& row : rows) {
    const IndexType type = row[1] == "UNIQUE" ? IndexType::Unique : IndexType::Index;
    AddIndexColumn(indexes, IndexFromCatalog(text::Trim(row[2], "\" "), tableName, type), row[0]);
  }
  return indexes;
}

Result<> Oracle::MustDropTable(const Context& ctx, std::string_view tableName) const {
  // A missing table counts as success and nothing is sent. The check and the drop are separate
  // statements, so if the table disappears between them, the error of the drop is returned.
  if (TRY(HasRecords(ctx, TableCheckSql(tableName)))) {
    const CatalogQuery drop{text::Format("Drop Table \"%s\"", tableName), {}};
    // Logged before it runs, so a drop that fails is in the log as well.
    LogSQL(drop);
    TRY(DB()->Exec(ctx, drop.SQL));
  }
  return {};
}

}  // namespace lumeris::brelko::dialects
