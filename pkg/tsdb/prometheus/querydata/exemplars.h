#pragma once

#include "pkg/tsdb/prometheus/models/query.h"

namespace lumeris::querydata {

/// Puts one frame, "exemplar", in the place of all frames of exemplars: of each step the greatest, and those that lie
/// clearly below the one selected before them. A panel can't draw thousands. All other frames stay as they are.
backend::DataResponse ProcessExemplars(const prometheus::models::Query& query, backend::DataResponse response);

}  // namespace lumeris::querydata
