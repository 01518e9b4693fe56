/*
 * Declares the engine that turns the macros of a query into SQL Server expressions for one time
 * range.
 */
#pragma once

#include "pkg/tsdb/sqleng/sql_engine.h"

namespace lumeris::mssql {

/// SQL Server's macros.
class MSSQLMacroEngine final : public sqleng::SQLMacroEngine {
 public:
  Result<std::string> Interpolate(sqleng::QueryJson& query, const backend::TimeRange& range,
                                  std::string_view sql) const override;
};

}  // namespace lumeris::mssql
