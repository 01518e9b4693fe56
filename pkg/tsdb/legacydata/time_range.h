#pragma once

#include <cstdint>
#include <string>

#include "base/time/date_math.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::legacydata {

/// A time range as users write it. Each text is read when it is asked for, as the first that fits of:
///
///   1600000000000   milliseconds since 1970
///   1h30m           so long before `Now`
///   now-1d/d        date math; see `ParseDateMath`
///
/// Of a unit to which date math rounds, `From` means the first instant and `To` the last. Times stay on the calendar.
struct DataTimeRange {
  std::string From;
  std::string To;
  Time Now;  ///< What "now" stands for.

  /// The options' `RoundUp` does not matter.
  Result<Time> ParseFrom(const DateMathOptions& options = {}) const;
  Result<Time> ParseTo(const DateMathOptions& options = {}) const;

  // A text that cannot be read counts as 1970 in all of these.

  Time MustGetFrom() const;
  Time MustGetTo() const;
  Time GetFromAsTimeUTC() const { return MustGetFrom().UTC(); }
  Time GetToAsTimeUTC() const { return MustGetTo().UTC(); }

  /// Counts since 1970, cut toward zero.
  int64_t GetFromAsMsEpoch() const;
  int64_t GetToAsMsEpoch() const;
  int64_t GetFromAsSecondsEpoch() const { return GetFromAsMsEpoch() / 1000; }
  int64_t GetToAsSecondsEpoch() const { return GetToAsMsEpoch() / 1000; }
};

/// With the present as `Now`.
DataTimeRange NewDataTimeRange(std::string from, std::string to, const tasks::Clock& clock);

}  // namespace lumeris::legacydata
