#pragma once

#include "base/context/context.h"

namespace lumeris::migrator {
class Dialect;
}

namespace lumeris::sqlstore {

/// Whether work that has just failed is to run again: when SQLite was busy or locked, or a server has ended it to
/// resolve a deadlock, and at most five times. If so, it pauses first. `retry` counts the repetitions so far.
Result<bool> PauseForRetry(const Context& ctx, const migrator::Dialect& dialect, const Error& failure, int retry);

/// Whether the database stores nothing new because its disk is full. That may last for hours.
bool IsDiskFull(const Error& failure);

}  // namespace lumeris::sqlstore
