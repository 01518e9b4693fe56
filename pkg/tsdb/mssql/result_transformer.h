/*
 * Adapts SQL Server results to the common SQL engine, which takes the converters for reading
 * columns and passes query errors through for rewording.
 */
#pragma once

#include "pkg/tsdb/sqleng/sql_engine.h"

namespace lumeris::mssql {

class MSSQLQueryResultTransformer final : public sqleng::SqlQueryResultTransformer {
 public:
  explicit MSSQLQueryResultTransformer(log::Logger logger) : logger(std::move(logger)) {}

  std::span<const sqlutil::Converter> GetConverterList() const override;
  Error TransformQueryError(const Error& error) const override;

 private:
  const log::Logger logger;
};

}  // namespace lumeris::mssql
