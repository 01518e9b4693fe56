#pragma once

// The two roundings of frames and of the plug-in protocol. Both go toward zero.

#include <concepts>
#include <cstdint>
#include <limits>
#include <optional>

#include "base/time/time.h"

namespace lumeris::data {

/// A float without its fraction; nothing for NaN and for what the integer cannot hold, whose plain cast is undefined.
template <std::integral Integer>
std::optional<Integer> Truncate(double value) {
  using Limits = std::numeric_limits<Integer>;
  // Unlike the greatest integer itself, these two are exact as floats.
  constexpr auto Lowest = static_cast<double>(Limits::min());
  constexpr double PastHighest = 2 * static_cast<double>(Integer{1} << (Limits::digits - 1));
  const double whole = __builtin_trunc(value);
  return whole >= Lowest && whole < PastHighest ? std::optional(static_cast<Integer>(whole)) : std::nullopt;
}

/// Like `Truncate`, but gives the nearest limit for what is out of range, and 0 for NaN.
template <std::integral Integer>
Integer TruncateClamped(double value) {
  using Limits = std::numeric_limits<Integer>;
  return Truncate<Integer>(value).value_or(value > 0 ? Limits::max() : value < 0 ? Limits::min() : 0);
}

/// Milliseconds since 1970, cut toward zero where `Time::UnixMilli` rounds down.
inline int64_t EpochMilliseconds(const Time& time) {
  const bool roundedDown = time.Unix() < 0 && time.Nanosecond() % 1'000'000 != 0;
  return time.UnixMilli() + (roundedDown ? 1 : 0);
}

}  // namespace lumeris::data
