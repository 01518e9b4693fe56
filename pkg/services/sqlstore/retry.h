#pragma once

#include "base/context/context.h"

namespace lumeris::migrator {
class Dialect;
}

namespace lumeris::sqlstore {

/// Whether work that has just failed is to run again: when SQLite was busy or locked, or a server has ended it to
/// resolve a deadlock, and at most five times. If so, it pauses first. `retry` counts the repetitions so far.
Result<bool> PauseForRetry(const Context& ctx, const migrator::Dialect& dialect, const Error& failure, int retry);

}  // namespace lumeris::sqlstore
