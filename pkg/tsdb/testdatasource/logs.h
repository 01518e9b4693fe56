#pragma once

#include "pkg/tsdb/testdatasource/answers.h"

namespace lumeris::testdatasource {

/// Made-up lines about requests, the newest first.
Result<backend::QueryDataResponse> HandleLogsScenario(const Context& ctx, const backend::QueryDataRequest& request);

}  // namespace lumeris::testdatasource
