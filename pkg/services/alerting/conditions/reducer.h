#pragma once

#include <string_view>
#include <vector>

#include "pkg/tsdb/legacydata/models.h"

namespace lumeris::alerting::conditions {

/// Makes one value of a series. Null and NaN count only for "count". The result is null when nothing is left, and for
/// a type that there isn't.
null::Float Reduce(std::string_view type, const std::vector<legacydata::DataTimePoint>& points);

}  // namespace lumeris::alerting::conditions
