#pragma once

#include <initializer_list>

#include "base/context/context.h"

namespace lumeris::os {

/// From now on, and for the life of the process, these signals no longer have their default effect but are kept for
/// `AwaitSignal`.
Result<> CatchSignals(std::initializer_list<int> signals);

/// The number of the next signal that was caught. For one task at a time.
Result<int> AwaitSignal(const Context& ctx);

/// The calling thread is never interrupted by the signals that end or disturb a process.
void LeaveSignalsToOthers();

}  // namespace lumeris::os
