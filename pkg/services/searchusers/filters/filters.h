#pragma once

#include <memory>
#include <span>
#include <string>

#include "pkg/services/user/filter.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::searchusers::filters {

/// Keeps the users who were seen in the last 30 days if the first value says true, and all if it says false.
Result<std::shared_ptr<const user::Filter>> NewActiveLast30DaysFilter(const tasks::Clock& clock,
                                                                      std::span<const std::string> values);

/// The server's filters. There is one, "activeLast30Days".
std::unique_ptr<user::SearchUserFilter> ProvideOSSSearchUserFilter(const tasks::Clock& clock);

}  // namespace lumeris::searchusers::filters
