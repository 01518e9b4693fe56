#pragma once

#include <span>
#include <string_view>

#include "pkg/expr/mathexp/budget.h"
#include "pkg/expr/mathexp/values.h"

namespace lumeris::mathexp {

/// Makes one number of many, among which `Null` stands for null; see numbers.h. Any null or NaN makes it NaN, but for
/// the count and the last number. Of none at all, the sum and the count are 0, and anything else is `Null`.
using Reducer = double (*)(std::span<const double> values);

/// "sum", "mean", "min", "max", "count" or "last", in any letter case.
Result<Reducer> GetReduceFunc(std::string_view name);

/// The times from `from` to `to`, a window apart, as a field for resampling `count` series, for which it charges the
/// budget. An error when it would have a single time.
Result<data::FieldPtr> NewGrid(Duration window, const Time& from, const Time& to, size_t count, Budget& budget);

}  // namespace lumeris::mathexp
