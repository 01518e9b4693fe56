#pragma once

#include <optional>

#include "base/cue/graph.h"

namespace lumeris::cue {

/// Where an instance of `narrow` need not be one of `wide`; nothing if it always is. Both are fully evaluated.
std::optional<Failure> Escape(const Context& context, const Node& wide, const Node& narrow, Subsumption how);

}  // namespace lumeris::cue
