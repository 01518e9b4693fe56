#pragma once

#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/errors/result.h"
#include "base/sql/value.h"
#include "brelko/mapping/table.h"
#include "brelko/uri.h"

namespace lumeris::sql {
class DB;
}

namespace lumeris::brelko {

class Filter;
class ILogger;

/// A query of a database's own catalogue.
struct CatalogQuery {
  std::string SQL;
  std::vector<sql::Value> Args;
};

/// Everything that differs between databases: type names, quotes, DDL, and reading the catalogue.
/// This class holds what most databases share; brelko/dialects/ has a subclass for each of the five.
///
/// One dialect serves all threads of its engine: `Init` and the setters belong to configuration
/// time, everything else only reads. Names, defaults and comments are pasted into the texts, so
/// they must come from the program, never from a request.
class Dialect {
 public:
  virtual ~Dialect() = default;

  /// `db` is null for a dialect that only writes texts; otherwise it outlives the dialect.
  virtual void Init(sql::DB* db, Uri uri, std::string driverName, std::string dataSourceName);
  void SetLogger(std::shared_ptr<ILogger> sqlLogger) { logger = std::move(sqlLogger); }
  virtual void SetParams(const std::map<std::string, std::string>& /*params*/) {}

  sql::DB* DB() const { return database; }
  const Uri& URI() const { return settings; }
  Uri& URI() { return settings; }
  /// One of the texts of `dbtype`.
  std::string_view DBType() const { return settings.DbType; }
  const std::string& DriverName() const { return driver; }
  const std::string& DataSourceName() const { return dataSource; }

  // What the database can do.

  virtual bool SupportInsertMany() const { return true; }
  virtual bool SupportEngine() const { return false; }
  virtual bool SupportCharset() const { return false; }
  virtual bool SupportDropIfExists() const { return true; }
  virtual bool ShowCreateNull() const { return true; }
  /// Whether DROP INDEX names the table too.
  virtual bool IndexOnTable() const = 0;

  // Words and literals.

  virtual std::string_view AndStr() const { return "AND"; }
  virtual std::string_view OrStr() const { return "OR"; }
  virtual std::string_view EqStr() const { return "="; }
  virtual std::string_view RollBackStr() const { return "ROLL BACK"; }
  virtual std::string_view AutoIncrStr() const = 0;
  /// Reserved words are upper case, and so must the name be.
  virtual bool IsReserved(std::string_view name) const = 0;
  /// The empty name gives the pair of quotes.
  virtual std::string Quote(std::string_view name) const = 0;
  /// Each name quoted, with the separator between them.
  std::string QuoteAll(std::span<const std::string> names, std::string_view separator) const;
  virtual std::string FormatBytes(std::string_view bytes) const;
  /// A literal that the database reads back as exactly this text.
  virtual std::string FormatText(std::string_view text) const;

  // Column types.

  /// The column's type in this database.
  std::string SqlType(Column column) const { return AdjustedType(column); }
  /// Like `SqlType`, but changes the column as that type demands: a SERIAL column becomes an
  /// auto-incrementing key, the default "true" becomes 1. Doing so twice changes nothing more.
  virtual std::string AdjustedType(Column& column) const = 0;

  // Statements.

  /// An empty `tableName` means the description's own name.
  virtual std::string CreateTableSql(const Table& table, std::string_view tableName, std::string_view storeEngine,
                                     std::string_view charset) const;
  virtual std::string DropTableSql(std::string_view tableName) const;
  std::string CreateIndexSql(std::string_view tableName, const Index& index) const;
  virtual std::string DropIndexSql(std::string_view tableName, const Index& index) const;
  virtual std::string ModifyColumnSql(std::string_view tableName, const Column& column) const;
  /// What follows a column's definition to give it its comment; empty where comments are not written.
  virtual std::string CommentSql(const Column& /*column*/) const { return {}; }
  virtual std::string ForUpdateSql(std::string query) const { return query + " FOR UPDATE"; }

  /// The rewrites that every statement of a session goes through, in order.
  virtual std::span<const Filter* const> Filters() const = 0;
  std::string ApplyFilters(std::string sql, const Table* table) const;

  // The catalogue. The queries of `TableCheckSql` and `IndexCheckSql` yield a row when the table or index exists, and
  // still have to go through the filters. The other functions run on the pool, outside any transaction.

  virtual CatalogQuery TableCheckSql(std::string_view tableName) const = 0;
  virtual CatalogQuery IndexCheckSql(std::string_view tableName, std::string_view indexName) const = 0;
  virtual Result<bool> IsColumnExist(const Context& ctx, std::string_view tableName, std::string_view columnName) const;
  /// Descriptions without columns and indexes.
  virtual Result<std::vector<Table>> GetTables(const Context& ctx) const = 0;
  virtual Result<std::vector<Column>> GetColumns(const Context& ctx, std::string_view tableName) const = 0;
  /// All but the primary key.
  virtual Result<IndexMap> GetIndexes(const Context& ctx, std::string_view tableName) const = 0;

 protected:
  /// The values of a row as texts.
  class CatalogRow {
   public:
    explicit CatalogRow(std::vector<std::optional<std::string>> texts) : values(std::move(texts)) {}
    bool IsNull(size_t column) const { return !values.at(column); }
    /// Empty for NULL.
    std::string operator[](size_t column) const { return values.at(column).value_or(""); }

   private:
    std::vector<std::optional<std::string>> values;
  };

  void LogSQL(const CatalogQuery& query) const;
  Result<std::vector<CatalogRow>> ReadCatalog(const Context& ctx, const CatalogQuery& query) const;
  Result<bool> HasRecords(const Context& ctx, const CatalogQuery& query) const;
  /// One empty description for each name in the first column.
  Result<std::vector<Table>> ReadTableNames(const Context& ctx, const CatalogQuery& query) const;

  /// The definitions of the table's columns, separated by commas. A single key is declared with its column.
  std::string ColumnDefinitions(const Table& table, bool inlineKey = true) const;

 private:
  sql::DB* database = nullptr;
  Uri settings;
  std::string driver;
  std::string dataSource;
  std::shared_ptr<ILogger> logger;
};

}  // namespace lumeris::brelko
