#pragma once

// What the log record of a request tells about its work, kept in the request's context.

#include <cstdint>

#include "base/context/context.h"

namespace lumeris::log {

/// A context with a new count of database calls, which all tasks under it share.
[[nodiscard]] Context InitCounter(const Context& ctx);

/// Counts one call. Returns `ctx`, or a context with a new count when it had none.
Context IncDBCallCounter(const Context& ctx);

/// 0 in a context without a count.
int64_t TotalDBCallCount(const Context& ctx);

/// A context that knows when its request began.
[[nodiscard]] Context InitstartTime(const Context& ctx, Instant now);

/// 0 in a context that does not know.
Duration TimeSinceStart(const Context& ctx, Instant now);

}  // namespace lumeris::log
