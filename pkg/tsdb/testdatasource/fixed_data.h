#pragma once

#include "pkg/tsdb/testdatasource/answers.h"

// Scenarios whose frames have a given shape, or the values that the query brings.

namespace lumeris::testdatasource {

Result<backend::QueryDataResponse> HandleExponentialHeatmapBucketDataScenario(const Context& ctx,
                                                                              const backend::QueryDataRequest& request);
Result<backend::QueryDataResponse> HandleLinearHeatmapBucketDataScenario(const Context& ctx,
                                                                         const backend::QueryDataRequest& request);
Result<backend::QueryDataResponse> HandleDatapointsOutsideRangeScenario(const Context& ctx,
                                                                        const backend::QueryDataRequest& request);
Result<backend::QueryDataResponse> HandleCSVMetricValuesScenario(const Context& ctx,
                                                                 const backend::QueryDataRequest& request);
/// Throws when a query has no values, for trying out what such a failure does.
Result<backend::QueryDataResponse> HandleServerError500Scenario(const Context& ctx,
                                                                const backend::QueryDataRequest& request);
Result<backend::QueryDataResponse> HandleArrowScenario(const Context& ctx, const backend::QueryDataRequest& request);
Result<backend::QueryDataResponse> HandleTableStaticScenario(const Context& ctx,
                                                             const backend::QueryDataRequest& request);
Result<backend::QueryDataResponse> HandleCsvContentScenario(const Context& ctx,
                                                            const backend::QueryDataRequest& request);

}  // namespace lumeris::testdatasource
