#pragma once

#include <string_view>

#include "pkg/expr/mathexp/values.h"
#include "pkg/infra/log/log.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::expr {

/// The numbers or series in a data source's answer to one query:
///
///   - a single frame of texts with one column of numbers has a number in each row, labelled by the texts;
///   - an instant vector of Prometheus has one in each frame, or in each column of a wide one;
///   - any other frame must be a wide time series, with a series in each of its columns, or have no rows.
///
/// Exemplars are left out. A query that failed gives a `QueryError`. `type` is the id of the data source's plug-in.
Result<mathexp::Results> ReadAnswer(const backend::QueryDataResponse& answer, std::string_view type,
                                    const log::Logger& logger);

}  // namespace lumeris::expr
