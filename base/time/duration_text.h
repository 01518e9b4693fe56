#pragma once

#include <algorithm>
// The notations of durations. Each place in the system uses exactly one of them; they differ in what a year is.

#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/time/duration.h"

namespace lumeris {

/// `count` times a positive unit. A count from outside is cut to a hundred years either way, so that the span can still
/// be added to the present.
constexpr Duration SpanOf(int64_t count, Duration unit) {
  const int64_t most = std::chrono::years(100) / unit;
  return std::clamp(count, -most, most) * unit;
}

/// The plain notation, which `FormatDuration` writes: an optional sign, then numbers with optional fractions and the
/// units ns, us (also with a Greek mu), ms, s, m and h, such as "1h30m" or "-1.5s". "0" needs no unit.
Result<Duration> ParsePlainDuration(std::string_view text);

/// The extended notation: a whole number and one of d (24 hours), w (7 days), M (30.4375 days) and y (365.25 days),
/// or else the plain notation.
Result<Duration> ParseExtendedDuration(std::string_view text);

/// The metrics notation: whole numbers with the units y (365 days), w, d, h, m, s and ms, in this order and each at
/// most once, such as "1w3d". "0" needs no unit.
Result<Duration> ParseMetricsDuration(std::string_view text);

/// The metrics notation without its zero parts, cut to milliseconds: "1h30m", "0s". Years and weeks appear only where
/// they leave no rest, so 14 days are "2w" and 8 days "8d".
std::string FormatMetricsDuration(Duration duration);

}  // namespace lumeris
