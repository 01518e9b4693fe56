#pragma once

#include <string_view>

#include "base/time/time.h"

namespace lumeris::backend::gtime {

/// Like `ParseExtendedDuration`, which is the SDK's notation of durations, but months and years are counted on the
/// calendar from `now`, in UTC: "1M" is 31 days on 31 January, whose date rolls over to 3 March, and 30 on 15 April.
Result<Duration> ParseInterval(std::string_view text, Time now);

}  // namespace lumeris::backend::gtime
