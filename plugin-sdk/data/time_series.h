#pragma once

// The two shapes of time series. A long frame interleaves its series, one row for each time and series, and tells them
// apart by its factors: the text and boolean fields. A wide frame has one value field for each series, told apart by
// labels.

#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::data {

enum class TimeSeriesType : int { Not, Long, Wide };

/// "not", "long" or "wide".
std::string_view String(TimeSeriesType type);

/// What `Frame::TimeSeriesSchema` finds. Without a time field all of it is zero or empty.
struct TimeSeriesSchema {
  TimeSeriesType Type = TimeSeriesType::Not;
  int64_t TimeIndex = 0;  ///< Of the first time field.
  bool TimeIsNullable = false;
  std::vector<int64_t> ValueIndices;  ///< All fields but the first time field and the factors.
  std::vector<int64_t> FactorIndices;

  friend bool operator==(const TimeSeriesSchema&, const TimeSeriesSchema&) = default;
};

enum class FillMode : int { Previous, Null, Value };

/// What to put where a series has no point.
struct FillMissing {
  FillMode Mode = FillMode::Previous;
  double Value = 0;  ///< For `FillMode::Value`.
};

/// The cell for a gap in the field; the empty value stands for null. `previousRow` is negative when there is none. A
/// fixed value is cut to the field's type and held within its range. An error when filling is off, and for a fixed
/// value in a field that is not numeric.
Result<Value> GetMissing(const std::optional<FillMissing>& fill, const Field& field, int64_t previousRow);

/// The wide form of a long frame whose times ascend. Gaps that `GetMissing` does not fill are zero, or null; to fill
/// with null or the previous value makes all value fields nullable.
///
/// Both frames then share the values of nullable fields and one record of metadata, so the long one's type, too,
/// becomes "timeseries-wide".
///
/// Few rows can make many cells, one for each time and series. Beyond `mostCells` it fails before it makes them.
Result<FramePtr> LongToWide(const Frame& longFrame, const std::optional<FillMissing>& fill = {},
                            int64_t mostCells = std::numeric_limits<int64_t>::max());

/// Puts the time field first and the others in order: by name, then by the values of the labels `keys`, or without keys
/// by all labels.
Result<> SortWideFrameFields(Frame& frame, const std::vector<std::string>& keys = {});

}  // namespace lumeris::data
