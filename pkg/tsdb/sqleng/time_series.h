#pragma once

#include <cstdint>
#include <optional>

#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/data/time_series.h"

/// The steps that make time series of the frame of a query.
namespace lumeris::sqleng {

/// No answer gets more cells than this, however few rows it is made from.
inline constexpr int64_t MaxCells = 20'000'000;

/// Turns a column of seconds, milliseconds or nanoseconds since 1970 into times; the magnitude tells which they are.
/// What is no time in the years 1 to 9999 becomes null. Fails for a column that is neither numbers nor times.
Result<> ConvertSQLTimeColumnToEpochMS(data::Frame& frame, int64_t index);

/// Turns a column of numbers into nullable float64. Fails for any other.
Result<> ConvertSQLValueColumnToFloat(data::Frame& frame, int64_t index);

struct FillSettings {
  data::FillMissing Missing;
  Duration Interval{};  ///< Between two points; 0 leaves them where they are.
};

/// A frame with a row for each step of the interval within the range. It holds the last values since the step before,
/// or else what the settings say. The frame's times ascend.
Result<data::FramePtr> Resample(const data::FramePtr& frame, const FillSettings& fill, const backend::TimeRange& range);

}  // namespace lumeris::sqleng
