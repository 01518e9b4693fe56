#pragma once

#include "pkg/tsdb/sqleng/sql_engine.h"

namespace lumeris::mysql {

/// MySQL's macros. Refuses queries that ask for the data source's own account or its rights.
class MySQLMacroEngine final : public sqleng::SQLMacroEngine {
 public:
  explicit MySQLMacroEngine(log::Logger logger) : logger(std::move(logger)) {}

  Result<std::string> Interpolate(sqleng::QueryJson& query, const backend::TimeRange& range,
                                  std::string_view sql) const override;

 private:
  const log::Logger logger;
};

}  // namespace lumeris::mysql
