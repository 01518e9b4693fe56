#pragma once

// The indices of a data source whose documents are spread over one index for each hour, day, week, month or year.

#include <string>
#include <string_view>
#include <vector>

#include "plugin-sdk/backend/data.h"

namespace lumeris::es {

inline constexpr errors::Named ErrTooManyIndices{"the time range covers more than a million indices"};

/// The names of the indices that hold the documents of a time range, one for each period that it touches, oldest first.
/// The interval says how long the periods are: "hourly", "daily", "weekly", "monthly" or "yearly", in any letter case.
///
/// A pattern is literal text in brackets and dates outside of them: "[logs-]YYYY.MM.DD" names logs-2024.03.07. All
/// times are in UTC. With an empty interval the pattern is the one name, as it stands.
Result<std::vector<std::string>> GetIndices(std::string_view interval, std::string_view pattern,
                                            const backend::TimeRange& range);

}  // namespace lumeris::es
