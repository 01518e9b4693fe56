#pragma once

// The step between two points of an answer: wide enough that there are not too many, and one that people read easily.

#include <cstdint>
#include <string>
#include <string_view>

#include "plugin-sdk/backend/data.h"

namespace lumeris::intervalv2 {

/// The number of points for queries that don't name one.
inline constexpr int64_t DefaultResolution = 1500;

struct Interval {
  explicit Interval(Duration value);

  std::string Text;  ///< As `FormatDuration` writes it.
  Duration Value;

  int64_t Milliseconds() const { return Value / 1ms; }
};

/// The interval for at most about `maxDataPoints` points, or the default number when that is not positive. Never below
/// the minimum, which is not rounded.
Interval Calculate(const backend::TimeRange& range, Duration minInterval, int64_t maxDataPoints);

/// The finest interval that keeps an answer within `safeResolution` points, which must be positive.
Interval CalculateSafeInterval(const backend::TimeRange& range, int64_t safeResolution);

/// The minimum that the query asks for, as text or in milliseconds, else the data source's, else the default. The error
/// is that of `ParseIntervalStringToTimeDuration`.
Result<Duration> GetIntervalFrom(std::string_view dataSourceInterval, std::string_view queryInterval,
                                 int64_t queryIntervalMS, Duration defaultInterval);

/// Reads the extended notation, also with "<" and ">" around it (">10s"). Digits alone are seconds.
Result<Duration> ParseIntervalStringToTimeDuration(std::string_view interval);

/// The largest unit that fits, in whole numbers: 90 seconds are "1m". "1ms" for anything shorter.
std::string FormatDuration(Duration duration);

/// The nearest of the steps that people read easily, from 1 ms to 365 days.
Duration RoundInterval(Duration interval);

/// The shortest step that people read easily and that isn't below the interval. At most 365 days.
Duration RoundIntervalUp(Duration interval);

}  // namespace lumeris::intervalv2
