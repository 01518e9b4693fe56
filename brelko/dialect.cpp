/*
 * Writes the SQL that dialects have in common and runs their catalogue queries. The texts are
 * built on virtual calls such as Quote, CommentSql and SupportEngine, so a subclass can change a
 * detail without replacing a whole statement. Catalogue queries pass through LogSQL to the
 * database given to Init, which therefore has to come first; ReadCatalog collects whole results,
 * while HasRecords looks for a first row.
 */
#include "brelko/dialect.h"

#include "base/sql/db.h"
#include "base/text/strings.h"
#include "brelko/logger.h"
#include "brelko/statement/filter.h"

namespace lumeris::brelko {

void Dialect::Init(sql::DB* db, Uri uri, std::string driverName, std::string dataSourceName) {
  database = db;
  settings = std::move(uri);
  driver = std::move(driverName);
  dataSource = std::move(dataSourceName);
}

std::string Dialect::QuoteAll(std::span<const std::string> names, std::string_view separator) const {
  return text::Join(names, separator, [this](const std::string& name) { return Quote(name); });
}

std::string Dialect::FormatBytes(std::string_view bytes) const {
  return text::Format("0x%x", bytes);
}

std::string Dialect::FormatText(std::string_view value) const {
  // Quotes inside are doubled: it's becomes 'it''s'.
  return text::Concat("'", text::ReplaceAll(value, "'", "''"), "'");
}

std::string Dialect::ColumnDefinitions(const Table& table, bool inlineKey) const {
  // The key is declared with its column only when it is the sole one. With two keys neither column
  // carries it, and CreateTableSql adds a clause for both.
  const bool withKey = inlineKey && table.PrimaryKeys.size() == 1;
  return text::Join(table.Columns(), ", ", [&](const Column& column) {
    const std::string definition = withKey && column.IsPrimaryKey ? column.String(*this) : column.StringNoPk(*this);
    // Concat puts nothing between its parts, so a comment clause has to bring its own leading
    // space.
    return text::Concat(text::TrimSpace(definition), CommentSql(column));
  });
}

std::string Dialect::CreateTableSql(const Table& table, std::string_view tableName, std::string_view storeEngine,
                                    std::string_view charset) const {
  std::string sql = text::Concat("CREATE TABLE IF NOT EXISTS ", Quote(tableName.empty() ? table.Name : tableName), " (",
                                 ColumnDefinitions(table));
  // A single key already stands with its column; naming it here too would declare the primary key
  // twice.
  if (table.PrimaryKeys.size() > 1) {
    sql += text::Concat(", PRIMARY KEY ( ", QuoteAll(table.PrimaryKeys, ","), " )");
  }
  sql += ')';
  if (SupportEngine() && !storeEngine.empty()) {
    sql += text::Concat(" ENGINE=", storeEngine);
  }
  // The caller's charset goes before the one from the data source, and either is written only
  // where the dialect supports it.
  if (charset.empty()) {
    charset = settings.Charset;
  }
  if (SupportCharset() && !charset.empty()) {
    sql += text::Concat(" DEFAULT CHARSET ", charset);
  }
  return sql;
}

std::string Dialect::DropTableSql(std::string_view tableName) const {
  return "DROP TABLE IF EXISTS " + Quote(tableName);
}

std::string Dialect::CreateIndexSql(std::string_view tableName, const Index& index) const {
  // The space belongs to " UNIQUE", so a plain index gives "CREATE INDEX" with a single space.
  return text::Format("CREATE%s INDEX %v ON %v (%v)", index.Type == IndexType::Unique ? " UNIQUE" : "",
                      Quote(index.XName(tableName)), Quote(tableName), QuoteAll(index.Cols, ","));
}

std::string Dialect::DropIndexSql(std::string_view tableName, const Index& index) const {
  return text::Format("DROP INDEX %v ON %s", Quote(index.NameInDatabase(tableName)), Quote(tableName));
}

std::string Dialect::ModifyColumnSql(std::string_view tableName, const Column& column) const {
  return text::Format("alter table %s MODIFY COLUMN %s", tableName, column.StringNoPk(*this));
}

std::string Dialect::ApplyFilters(std::string sql, const Table* table) const {
  // Each filter gets the text that the one before it returned, so their order affects the result.
  for (const Filter* filter : Filters()) {
    sql = filter->Do(std::move(sql), *this, table);
  }
  return sql;
}

Result<bool> Dialect::IsColumnExist(const Context& ctx, std::string_view tableName, std::string_view columnName) const {
  const std::string select = text::Format("SELECT %v FROM %v.%v WHERE %v = ? AND %v = ? AND %v = ?",
                                          Quote("COLUMN_NAME"), Quote("INFORMATION_SCHEMA"), Quote("COLUMNS"),
                                          Quote("TABLE_SCHEMA"), Quote("TABLE_NAME"), Quote("COLUMN_NAME"));
  // HasRecords applies no filters, so the ? marks reach the driver as written. A dialect with
  // other placeholders needs its own version of this method. The schema looked in is the database
  // name from the data source.
  return HasRecords(ctx, {select, {settings.DbName, tableName, columnName}});
}

void Dialect::LogSQL(const CatalogQuery& query) const {
  if (!logger || !logger->IsShowSQL()) {
    return;
  }
  if (query.Args.empty()) {
    logger->Infof("[SQL] %v", query.SQL);
  } else {
    logger->Infof("[SQL] %v %v", query.SQL, query.Args);
  }
}

// Copies the whole result before returning, so callers can send further queries while they walk
// the rows. An error on the way, even after some rows, gives up the rows read so far.
Result<std::vector<Dialect::CatalogRow>> Dialect::ReadCatalog(const Context& ctx, const CatalogQuery& query) const {
  LogSQL(query);
  sql::Rows rows = TRY(database->Query(ctx, query.SQL, query.Args));
  std::vector<CatalogRow> all;
  while (TRY(rows.Next())) {
    std::vector<std::optional<std::string>> texts;
    for (const sql::Value& value : rows.Row()) {
      // Starts as nullopt and stays so for NULL, which lets CatalogRow::IsNull tell NULL from an
      // empty text.
      texts.emplace_back();
      if (!value.IsNull()) {
        texts.back() = TRY(value.ToText());
      }
    }
    all.emplace_back(std::move(texts));
  }
  return all;
}

Result<bool> Dialect::HasRecords(const Context& ctx, const CatalogQuery& query) const {
  LogSQL(query);
  // Fetches at most one row; the rest of the result is dropped with the temporary Rows.
  return TRY(database->Query(ctx, query.SQL, query.Args)).Next();
}

Result<std::vector<Table>> Dialect::ReadTableNames(const Context& ctx, const CatalogQuery& query) const {
  const std::vector<CatalogRow> rows = TRY(ReadCatalog(ctx, query));
  std::vector<Table> tables;
  for (const CatalogRow& row : rows) {
    // The query must select the name as its first column. A NULL there gives an empty name.
    tables.emplace_back().Name = row[0];
  }
  return tables;
}

}  // namespace lumeris::brelko
