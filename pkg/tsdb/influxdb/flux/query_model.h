#pragma once

#include <string>

#include "base/records/records.h"
#include "pkg/tsdb/influxdb/models/datasource_info.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::flux {

/// What variables in a script stand for.
struct QueryOptions {
  std::string Bucket;
  std::string DefaultBucket;
  std::string Organization;
};
RECORD(QueryOptions);

/// A query as the browser stores it in panels.
struct QueryJSON {
  std::string RawQuery;  ///< The script.
  QueryOptions Options;
};
RECORD(QueryJSON);

struct QueryModel : QueryJSON {
  backend::TimeRange TimeRange;
  int64_t MaxDataPoints = 0;
  Duration Interval{};
};

/// The query with the data source's options where it has none of its own.
Result<QueryModel> GetQueryModel(const backend::DataQuery& query, const backend::TimeRange& timeRange,
                                 const influxdb::models::DatasourceInfo& info);

/// The script with its variables replaced: "v.timeRangeStart", "$__interval" and their like.
std::string Interpolate(const QueryModel& query);

}  // namespace lumeris::flux
