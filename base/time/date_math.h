#pragma once

#include <string_view>

#include "base/errors/result.h"
#include "base/time/time.h"

namespace lumeris {

/// How relative times are read.
struct DateMathOptions {
  const Zone& Location = Zone::UTC();  ///< Of dates without an offset, and of the calendar.
  int WeekStart = 1;                   ///< 0 for Sunday to 6 for Saturday.
  int FiscalYearStart = 1;             ///< The month, from 1.
  bool RoundUp = false;                ///< "/d" leads to the last instant of the day, not to its first.
};

/// Reads an anchor and what is done to it, from left to right: "now-1d/d", "2024-02-29T12:00:00Z||+1M/M".
///
/// The anchor is "now" or a date with or without a clock time and an offset, which "||" parts from the steps. A step
/// adds or subtracts a whole number of units, or rounds to one: y, Q, M, w, d, h (or H), m, s, b (a business day,
/// Monday to Friday), fy and fQ (fiscal years and quarters). A month or year later is the same day, or the last of a
/// shorter month. On a weekend, the business day is the Friday before.
///
/// Times stay within `ClampToCalendar`, however large the numbers.
Result<Time> ParseDateMath(std::string_view expression, const Time& now, const DateMathOptions& options = {});

/// The nearest time between the first day of year 1 and the last of 9999, which every zone can write with four digits.
Time ClampToCalendar(const Time& time);

}  // namespace lumeris
