#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "plugin-sdk/data/frame.h"

namespace lumeris::io {
class Reader;
}

namespace lumeris::testdatasource {

class Budget;

/// Reads CSV with a header line into a frame of that name. Each column becomes a field of booleans, integers, floats or
/// texts, whichever fits all its cells; an empty cell and "null" are null. Where the header says "time", numbers are
/// milliseconds since 1970 and texts are read as RFC 3339.
/// Without records there are no fields.
Result<data::FramePtr> LoadCsvContent(io::Reader& input, std::string name, Budget& budget);

/// A field without a name from one line of values, in which spaces don't count.
data::FieldPtr CsvLineToField(std::string_view line);

}  // namespace lumeris::testdatasource
