#pragma once

#include "pkg/tsdb/sqleng/sql_engine.h"

namespace lumeris::postgres {

/// PostgreSQL's macros. With `timescaledb`, rows are grouped by the function of that extension.
class PostgresMacroEngine final : public sqleng::SQLMacroEngine {
 public:
  explicit PostgresMacroEngine(bool timescaledb) : timescaledb(timescaledb) {}

  Result<std::string> Interpolate(sqleng::QueryJson& query, const backend::TimeRange& range,
                                  std::string_view sql) const override;

 private:
  const bool timescaledb;
};

}  // namespace lumeris::postgres
