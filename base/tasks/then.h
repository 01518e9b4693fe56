#pragma once

#include <functional>

#include "base/context/context.h"

namespace lumeris::tasks {

class Clock;
class Signal;

// How an operation waits in its middle without holding a thread: what comes after the wait is a function.

/// Called once, on the pool, where it may block: with success when the wait is over, or with the reason why the context
/// has ended by then.
using Then = std::move_only_function<void(Result<>)>;

void SleepThen(const Context& ctx, Clock& clock, Duration duration, Then then);

/// The signal must live as long as `then`, which may own it.
void WaitThen(const Context& ctx, const Signal& signal, Then then);

}  // namespace lumeris::tasks
