#pragma once

#include "pkg/tsdb/testdatasource/answers.h"

// Waves whose values depend on nothing but the time, so that everybody who asks for a range gets the same.

namespace lumeris::testdatasource {

/// A query without a valid pulse has no answer.
Result<backend::QueryDataResponse> HandlePredictablePulseScenario(const Context& ctx,
                                                                  const backend::QueryDataRequest& request);
Result<backend::QueryDataResponse> HandlePredictableCSVWaveScenario(const Context& ctx,
                                                                    const backend::QueryDataRequest& request);

}  // namespace lumeris::testdatasource
