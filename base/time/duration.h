#pragma once

#include <chrono>
#include <string>

namespace lumeris {

/// A span of time: signed 64-bit nanoseconds.
using Duration = std::chrono::nanoseconds;

/// A reading of the monotonic clock, for deadlines and elapsed time. Never stored or shown.
using Instant = std::chrono::time_point<std::chrono::steady_clock, Duration>;

/// The deadline of a wait without one.
inline constexpr Instant Never = Instant::max();

using namespace std::chrono_literals;

/// The plain notation: "1h0m0s", "1m2.5s", "1.503ms", "0s".
std::string FormatDuration(Duration duration);

}  // namespace lumeris
