#pragma once

#include "pkg/tsdb/influxdb/models/datasource_info.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::flux {

/// Runs the scripts of a request, over the time range of the first, and keeps each failure with its query. Only a data
/// source without URL or organisation fails the whole.
Result<backend::QueryDataResponse> Query(const Context& ctx, const influxdb::models::DatasourceInfo& info,
                                         const backend::QueryDataRequest& request);

}  // namespace lumeris::flux
