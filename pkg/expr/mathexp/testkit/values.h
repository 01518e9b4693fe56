#pragma once

#include <ostream>
#include <string>
#include <utility>
#include <vector>

#include "pkg/expr/mathexp/values.h"

namespace lumeris::mathexp {

void PrintTo(const Results& results, std::ostream* out);

namespace testkit {

/// Shorthands for values as a data source gives them. Times are seconds since 1970.
Value SeriesOf(std::string name, const data::Labels& labels,
               const std::vector<std::pair<int64_t, NullableFloat>>& points);
Value NumberOf(const data::Labels& labels, NullableFloat value);

/// The frames that the values become under the name "X", such as "number A{host=a} 5", "series A 1:0.5 2:null" and
/// "scalar A NaN", each on a line.
std::string Text(const Results& results);

}  // namespace testkit
}  // namespace lumeris::mathexp
