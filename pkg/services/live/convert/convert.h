#pragma once

#include <string_view>

#include "plugin-sdk/data/frame.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::convert {

inline constexpr errors::Named ErrUnsupportedFrameFormat{"unsupported frame format"};

/// Makes frames of metrics in Influx line protocol. Each is named like its measurement, and all numbers are floats. A
/// line without a time gets the present one.
///
/// "labels_column" makes one frame for each measurement, with a row for each line. Its columns are "labels", which
/// holds the tags as text, "time" and the fields. "wide" makes one frame for each measurement and time, with one row;
/// each field of a line is a column with the tags as labels. Any other format is `ErrUnsupportedFrameFormat`.
///
/// One malformed line is enough for an error.
Result<data::Frames> Convert(std::string_view body, std::string_view frameFormat, const tasks::Clock& clock);

}  // namespace lumeris::convert
