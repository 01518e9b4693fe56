#pragma once

#include <memory>

#include "pkg/services/live/managedstream/managedstream.h"

namespace lumeris::hub {
class Node;
}

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::managedstream {

std::unique_ptr<Runner> NewRunner(hub::Node& node, const tasks::Clock& clock);

/// The servers on that Redis have their last frames in common.
Result<std::unique_ptr<Runner>> NewSharedRunner(hub::Node& node, const tasks::Clock& clock,
                                                const std::string& redisAddress);

}  // namespace lumeris::managedstream
