#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/infra/log/log.h"
#include "pkg/tsdb/sqleng/query_json.h"
#include "pkg/tsdb/sqleng/settings.h"
#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/data/sqlutil/converter.h"

namespace lumeris::sql {
class DB;
}

/// What the SQL data sources have in common: they run the SQL texts of queries and make frames of the rows.
namespace lumeris::sqleng {

/// What users are told in place of any network failure, which is logged.
inline constexpr errors::Named ErrConnectionFailed{
    "failed to connect to server - please inspect Lumeris server log for details"};

/// A back end's dialect. See macros.h for what helps to write one. Called from many tasks at once.
class SQLMacroEngine {
 public:
  virtual ~SQLMacroEngine() = default;

  /// Expands the back end's macros; those without a dialect, such as $__interval, are expanded already. May switch
  /// filling on in the query.
  virtual Result<std::string> Interpolate(QueryJson& query, const backend::TimeRange& range,
                                          std::string_view sql) const = 0;
};

/// Called from many tasks at once.
class SqlQueryResultTransformer {
 public:
  virtual ~SqlQueryResultTransformer() = default;

  /// For the columns that the driver's own types don't suit. It lives as long as the transformer.
  virtual std::span<const sqlutil::Converter> GetConverterList() const = 0;

  /// What to report for an error of the macros or of the database. Never asked about network failures.
  virtual Error TransformQueryError(const Error& error) const = 0;
};

struct HandlerConfig {
  std::string Driver;  ///< Its name in base/sql.
  std::string ConnectionString;
  DataSourceInfo SourceInfo;
  std::vector<std::string> TimeColumnNames{"time"};
  std::vector<std::string> MetricColumnTypes;  ///< In the server's words.
  int64_t RowLimit = 0;
};

/// Answers the queries of one data source over a pool of connections of its own, which closes with the last holder of
/// the handler: keep the `shared_ptr` from the instance manager during a request.
class DataSourceHandler {
 public:
  DataSourceHandler(HandlerConfig config, std::unique_ptr<sql::DB> db,
                    std::unique_ptr<const SqlQueryResultTransformer> transformer,
                    std::unique_ptr<const SQLMacroEngine> macroEngine, log::Logger logger);
  DataSourceHandler(const DataSourceHandler&) = delete;
  DataSourceHandler& operator=(const DataSourceHandler&) = delete;
  ~DataSourceHandler();

  /// Runs all queries at once. Only a model that cannot be read fails the request, before any of them has begun.
  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) const;

 private:
  struct Table;

  backend::DataResponse ExecuteQuery(const Context& ctx, const backend::DataQuery& query, QueryJson model,
                                     bool fromAlert) const;
  Result<std::string> ExpandMacros(const backend::DataQuery& query, QueryJson& model) const;
  Result<Table> ReadTable(const Context& ctx, std::string_view sql, std::string_view format) const;
  Result<data::FramePtr> MakeFrame(const Context& ctx, Table table, const QueryJson& model,
                                   const backend::TimeRange& range, bool fromAlert) const;
  Error TransformQueryError(const Context& ctx, const Error& error) const;

  const std::unique_ptr<const SqlQueryResultTransformer> transformer;
  const std::unique_ptr<const SQLMacroEngine> macroEngine;
  const log::Logger logger;
  const std::string timeInterval;
  const std::vector<std::string> timeColumnNames;
  const std::vector<std::string> metricColumnTypes;
  const int64_t rowLimit;
  const std::unique_ptr<sql::DB> db;
};

/// Does not connect yet.
Result<std::shared_ptr<DataSourceHandler>> NewQueryDataHandler(
    HandlerConfig config, std::unique_ptr<const SqlQueryResultTransformer> transformer,
    std::unique_ptr<const SQLMacroEngine> macroEngine, log::Logger logger);

}  // namespace lumeris::sqleng
