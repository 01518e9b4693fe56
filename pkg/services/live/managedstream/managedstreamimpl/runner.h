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

}  // namespace lumeris::managedstream
