#pragma once

#include <ostream>
#include <string>

#include "plugin-sdk/data/frame.h"

namespace lumeris::data {

void PrintTo(const Value& value, std::ostream* out);

namespace testkit {

/// A frame with a field of each of the 28 types, named by its item type, and ten rows: three values near the type's
/// limits in turn, and in nullable fields null in rows 1 and 8. It has metadata, and some fields labels or a
/// configuration.
FramePtr FrameOfEveryType();

/// The cells, as in "1 null 2.5". Times are shown in UTC.
std::string CellsText(const Field& field);

/// All that a frame holds, a line for each field, for comparing frames.
std::string FrameText(const Frame& frame);

}  // namespace testkit
}  // namespace lumeris::data
