#pragma once

#include "pkg/tsdb/prometheus/buffered/api_client.h"

namespace lumeris::buffered {

/// The frame "exemplar", with a column for each label of the exemplars and their series. Of each step it holds the
/// greatest exemplars, and those that lie clearly below the ones selected before them. A panel can't draw thousands.
data::FramePtr ExemplarsToDataFrame(const prometheus::models::Query& query, const std::vector<ExemplarSeries>& series);

}  // namespace lumeris::buffered
