#pragma once

#include "pkg/tsdb/testdatasource/answers.h"

namespace lumeris::testdatasource {

/// A value that wanders by random steps from one interval of the query to the next, 10,000 at most. The parameters come
/// from the query's model, each with a default; `index` is the number of the series.
Result<data::FramePtr> RandomWalk(const simplejson::Json& model, const data::Labels& labels, int64_t index,
                                  const backend::DataQuery& query, Budget& budget);

Result<backend::QueryDataResponse> HandleRandomWalkScenario(const Context& ctx,
                                                            const backend::QueryDataRequest& request);
Result<backend::QueryDataResponse> HandleRandomWalkTableScenario(const Context& ctx,
                                                                 const backend::QueryDataRequest& request);
Result<backend::QueryDataResponse> HandleRandomWalkSlowScenario(const Context& ctx,
                                                                const backend::QueryDataRequest& request);
Result<backend::QueryDataResponse> HandleRandomWalkWithErrorScenario(const Context& ctx,
                                                                     const backend::QueryDataRequest& request);

}  // namespace lumeris::testdatasource
