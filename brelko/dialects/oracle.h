/*
 * Declares how statements and catalogue queries are spelled for Oracle, as one implementation of
 * the dialect interface. The class adds no fields, so a call depends on its arguments and on what
 * the base class holds. The two check methods only hand back a query for the caller to run, while
 * the methods that take a context report their outcome as a result or an error.
 */
#pragma once

#include "brelko/dialect.h"

namespace lumeris::brelko::dialects {

/// Comes into use only in a program that registers a database driver for Oracle with base/sql.
class Oracle final : public Dialect {
 public:
  // False rules out a single conditional DROP statement, so MustDropTable covers that case.
  bool SupportDropIfExists() const override { return false; }
  bool IndexOnTable() const override { return false; }
  std::string_view AutoIncrStr() const override { return "AUTO_INCREMENT"; }
  bool IsReserved(std::string_view name) const override;
  std::string Quote(std::string_view name) const override;
  std::string AdjustedType(Column& column) const override;
  std::string CreateTableSql(const Table& table, std::string_view tableName, std::string_view storeEngine,
                             std::string_view charset) const override;
  std::string DropTableSql(std::string_view tableName) const override;
  std::span<const Filter* const> Filters() const override;
  CatalogQuery TableCheckSql(std::string_view tableName) const override;
  CatalogQuery IndexCheckSql(std::string_view tableName, std::string_view indexName) const override;
  Result<bool> IsColumnExist(const Context& ctx, std::string_view tableName,
                             std::string_view columnName) const override;
  Result<std::vector<Table>> GetTables(const Context& ctx) const override;
  Result<std::vector<Column>> GetColumns(const Context& ctx, std::string_view tableName) const override;
  Result<IndexMap> GetIndexes(const Context& ctx, std::string_view tableName) const override;

  /// Drops the table when it exists.
  Result<> MustDropTable(const Context& ctx, std::string_view tableName) const;
};

}  // namespace lumeris::brelko::dialects
