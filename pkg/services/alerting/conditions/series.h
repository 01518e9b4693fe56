#pragma once

#include <vector>

#include "pkg/tsdb/legacydata/models.h"

namespace lumeris::alerting::conditions {

/// A series for each value field of a frame; texts and booleans are passed over. A missing value is NaN, an absent one
/// is no point. A frame without rows, or with nothing but times, is one empty series, so that a rule sees "no data".
/// Fails for any other frame that is no time series.
Result<std::vector<legacydata::DataTimeSeries>> FrameToSeriesSlice(const data::Frame& frame);

}  // namespace lumeris::alerting::conditions
