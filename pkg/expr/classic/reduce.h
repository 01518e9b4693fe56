#pragma once

#include <string_view>

#include "pkg/expr/mathexp/values.h"

namespace lumeris::classic {

/// Makes one number of a series, or null. Most leave out its nulls and NaNs.
using Reducer = mathexp::NullableFloat (*)(const mathexp::Series& series);

/// "avg", "sum", "min", "max", "count", "count_non_null", "last", "median", "diff", "diff_abs", "percent_diff" or
/// "percent_diff_abs"; null for any other name.
Reducer FindReducer(std::string_view name);

}  // namespace lumeris::classic
