#pragma once

#include "base/context/context.h"
#include "pkg/tsdb/legacydata/models.h"

namespace lumeris::legacydata {

/// Who answers the queries of legacy alerting. Safe to use from any thread.
class RequestHandler {
 public:
  virtual ~RequestHandler() = default;

  /// Asks this data source, whatever the sub-queries name. What fails for one sub-query alone stands in its result.
  virtual Result<DataResponse> HandleRequest(const Context& ctx, const datasources::DataSource& dataSource,
                                             const DataQuery& query) = 0;
};

}  // namespace lumeris::legacydata
