#pragma once

#include <cstdint>
#include <span>

#include "base/sql/rows.h"
#include "plugin-sdk/data/frame.h"
#include "plugin-sdk/data/sqlutil/converter.h"

/// The rows of an SQL result as a frame with a field for each column.
namespace lumeris::sqlutil {

/// Reads the rows up to the limit; a negative one is none. A column goes through the first of the converters that names
/// it, and otherwise becomes a field of the type that the driver states, nullable unless the column cannot hold NULL.
///
/// When there are more rows, the frame says so in a notice, and the rest is left unread. Closing the rows would read it
/// all, so end the query's context first.
///
/// With a `Dynamic` converter, each column is typed by its values, there is no notice, all rows are in memory at once,
/// and the other converters are found by the column's name only.
Result<data::FramePtr> FrameFromRows(sql::Rows& rows, int64_t rowLimit, std::span<const Converter> converters = {});

}  // namespace lumeris::sqlutil
