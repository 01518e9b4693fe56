/*
 * Computes the day of the year and the ISO week of a time, reading both the week's year and its
 * number off the Thursday of that week.
 */
#include "base/time/calendar.h"

namespace lumeris {
namespace {

Time ThursdayOfWeek(const Time& time) {
  // Weekday counts from Sunday as 0, which becomes 6 here.
  const int daysSinceMonday = (time.Weekday() + 6) % 7;
  return time.AddDate(0, 0, 3 - daysSinceMonday);
}

}  // namespace

ISOWeek::ISOWeek(const Time& time) {
  const Time thursday = ThursdayOfWeek(time);
  Year = thursday.Year();
  // 2024-12-31 is a Tuesday; its Thursday is 2025-01-02, day 2, hence week 1 of 2025.
  Week = (YearDay(thursday) - 1) / 7 + 1;
}

int YearDay(const Time& time) {
  constexpr int DaysBefore[] = {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334};
  const Civil civil = time.ToCivil();
  const bool leapYear = civil.Year % 4 == 0 && (civil.Year % 100 != 0 || civil.Year % 400 == 0);
  return DaysBefore[civil.Month - 1] + civil.Day + (leapYear && civil.Month > 2 ? 1 : 0);
}

}  // namespace lumeris
