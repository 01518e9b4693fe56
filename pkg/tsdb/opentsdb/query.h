#pragma once

#include <cstdint>

#include "base/json/value.h"
#include "base/records/records.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::opentsdb {

/// The body of a request.
struct OpenTsdbQuery {
  int64_t Start = 0;  ///< Unix milliseconds, like the end.
  int64_t End = 0;
  std::vector<json::Value> Queries;
};
RECORD(OpenTsdbQuery);

/// The metric that a query asks for, in OpenTSDB's terms. Null when the query's model is no JSON.
json::Value BuildMetric(const backend::DataQuery& query);

}  // namespace lumeris::opentsdb
