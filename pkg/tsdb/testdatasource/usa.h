#pragma once

#include "pkg/tsdb/testdatasource/answers.h"

namespace lumeris::testdatasource {

/// Values for the states of the USA, in several shapes. They depend on nothing but the time and the query.
Result<backend::QueryDataResponse> HandleUSAScenario(const Context& ctx, const backend::QueryDataRequest& request);

}  // namespace lumeris::testdatasource
