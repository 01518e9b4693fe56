#pragma once

#include "base/time/time.h"

namespace lumeris {

/// A week by ISO 8601: it begins on Monday, and belongs to the year that its Thursday lies in.
struct ISOWeek {
  explicit ISOWeek(const Time& time);

  int Year;
  int Week;  ///< 1 to 53.
};

/// 1 to 366.
int YearDay(const Time& time);

}  // namespace lumeris
