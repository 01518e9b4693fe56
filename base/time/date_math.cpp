/*
 * Evaluates times such as "now-1d/d" from left to right. ParseDateMath reads the anchor, then an
 * operator, digits and a unit for each step, and has Add move the time or Round take it to an edge
 * of the unit. The result of each step is clamped to the calendar before the next one starts from
 * it. The first step that cannot be read ends the whole with an error.
 */
#include "base/time/date_math.h"

#include <algorithm>
#include <array>

#include "base/text/numbers.h"

namespace lumeris {
namespace {

// More of any unit than the calendar has, and few enough that no sum overflows.
constexpr int64_t MaxUnits = int64_t{10'000} * 366 * 86400;
// Limits the units counted in days or months: 3,660,000 times 12, the largest length among them,
// still fits an int.
constexpr int64_t MaxDays = int64_t{10'000} * 366;

constexpr int Saturday = 6;

// The length is in seconds, days or months according to the kind, so "w" is 7 days and "fQ" 3
// months.
struct Unit {
  enum class Kind { Seconds, Days, BusinessDays, Months, FiscalMonths };

  std::string_view name;
  Kind kind;
  int length;
};

// TakeUnit takes the first name that matches. No name here begins with another; one that did, such
// as "ms", would have to stand before "m".
constexpr std::array<Unit, 12> Units = {{{"fy", Unit::Kind::FiscalMonths, 12},
                                         {"fQ", Unit::Kind::FiscalMonths, 3},
                                         {"y", Unit::Kind::Months, 12},
                                         {"Q", Unit::Kind::Months, 3},
                                         {"M", Unit::Kind::Months, 1},
                                         {"w", Unit::Kind::Days, 7},
                                         {"d", Unit::Kind::Days, 1},
                                         {"b", Unit::Kind::BusinessDays, 1},
                                         {"h", Unit::Kind::Seconds, 3600},
                                         {"H", Unit::Kind::Seconds, 3600},
                                         {"m", Unit::Kind::Seconds, 60},
                                         {"s", Unit::Kind::Seconds, 1}}};

// Returns the calendar days to move for `count` business days, which must not be 0. From
// Wednesday, 3 gives day 2 and target 5, which is one week and day 0: 7 + 0 - 2 = 5 days, to
// Monday.
int CountBusinessDays(int weekday, int count) {
  int day = (weekday + 6) % 7;  // From Monday.
  int moved = 0;
  if (day > 4) {  // Counting starts from the business day that lies behind.
    // Forwards, a weekend counts from Friday, so that one day on is Monday. Backwards it counts
    // from Monday, so that one day back is Friday.
    const int start = count > 0 ? 4 : 7;
    moved = start - day;
    day = start % 7;
  }
  const int target = day + count;
  // Division rounds toward zero, so a negative remainder takes one week more: a target of -11 is
  // week -3, day 4.
  const int weeks = target / 5 - (target % 5 < 0 ? 1 : 0);
  return moved + weeks * 7 + (target - weeks * 5) - day;
}

Time AddMonths(const Time& time, int months) {
  // One month back from 2024-03-31 is February 31, which rolls over to March 2. Day 2 is less than
  // 31, and going back 2 days gives February 29.
  const Time moved = time.AddDate(0, months, 0);
  const int day = moved.Day();
  return day < time.Day() ? moved.AddDate(0, 0, -day) : moved;  // The month was too short and it rolled over.
}

Time Add(const Time& time, const Unit& unit, int64_t count) {
  const int days = static_cast<int>(std::clamp(count, -MaxDays, MaxDays));
  switch (unit.kind) {
    case Unit::Kind::Seconds:
      // Adds elapsed time, whereas AddDate below moves the date and keeps the clock's reading
      // across a change of offset.
      return Time::FromUnix(time.Unix() + count * unit.length, time.Nanosecond()).In(time.Location());
    case Unit::Kind::Days:
      return time.AddDate(0, 0, days * unit.length);
    case Unit::Kind::BusinessDays:
      // For 0, CountBusinessDays would move a weekend to Monday.
      return days != 0 ? time.AddDate(0, 0, CountBusinessDays(time.Weekday(), days)) : time;
    case Unit::Kind::Months:
    case Unit::Kind::FiscalMonths:
      return AddMonths(time, days * unit.length);
  }
  return time;
}

Time Round(const Time& time, const Unit& unit, const DateMathOptions& options) {
  const Civil civil = time.ToCivil();
  if (unit.kind == Unit::Kind::Seconds) {  // Not by the clock's reading, which comes twice when summer time ends.
    // At 10:20:30 this is 1230 for an hour, 30 for a minute and 0 for a second.
    const int second = (civil.Minute * 60 + civil.Second) % unit.length;
    const Time start = time - second * 1s - civil.Nanosecond * 1ns;
    return options.RoundUp ? start + unit.length * 1s - 1ns : start;
  }
  Civil start{.Year = civil.Year, .Month = civil.Month, .Day = civil.Day};
  Civil next = start;
  if (unit.kind == Unit::Kind::Days || unit.kind == Unit::Kind::BusinessDays) {
    const int weekday = time.Weekday();
    if (unit.length == 7) {
      // With weeks from Monday, a Sunday goes back (0 - 1 + 7) % 7 = 6 days.
      start.Day -= (weekday - options.WeekStart + 7) % 7;
    } else if (unit.kind == Unit::Kind::BusinessDays) {
      start.Day -= weekday == Saturday ? 1 : weekday == 0 ? 2 : 0;
    }
    next.Day = start.Day + unit.length;
  } else {
    const int first = unit.kind == Unit::Kind::FiscalMonths ? options.FiscalYearStart : 1;
    // With a fiscal year from April, March goes back (3 - 4 + 12) % 12 = 11 months, to month -8,
    // which is April of the year before. FromCivil has to carry such values over.
    start.Month -= (civil.Month - first + 12) % unit.length;
    start.Day = 1;
    next = start;
    next.Month += unit.length;
  }
  // The end is taken from the start of the next unit, so days of 23 or 25 hours and months of any
  // length come out right.
  return options.RoundUp ? Time::FromCivil(next, options.Location) - 1ns : Time::FromCivil(start, options.Location);
}

const Unit* TakeUnit(std::string_view& steps) {
  const auto* const unit = std::find_if(Units.begin(), Units.end(),
                                        [&](const Unit& candidate) { return steps.starts_with(candidate.name); });
  if (unit == Units.end()) {
    return nullptr;
  }
  steps.remove_prefix(unit->name.size());
  return unit;
}

}  // namespace

Time ClampToCalendar(const Time& time) {
  // The start of that day and not its end, so that zones ahead of UTC still show the year 9999.
  static const Time last = Time::FromCivil({.Year = 9999, .Month = 12, .Day = 31}, Zone::UTC());
  return std::clamp(time, Time(), last).In(time.Location());
}

Result<Time> ParseDateMath(std::string_view expression, const Time& now, const DateMathOptions& options) {
  constexpr std::string_view Now = "now";
  constexpr std::string_view Separator = "||";
  Time time = now.In(options.Location);
  std::string_view steps;
  if (expression.starts_with(Now)) {
    steps = expression.substr(Now.size());
  } else {
    // Without a separator the whole text is the anchor, and no steps remain.
    const size_t end = std::min(expression.find(Separator), expression.size());
    time = TRY(Time::ParseDatabaseText(expression.substr(0, end), options.Location)).In(options.Location);
    steps = expression.substr(std::min(end + Separator.size(), expression.size()));
  }
  while (!steps.empty()) {
    const std::string_view step = steps;
    const char operation = steps.front();
    steps.remove_prefix(1);
    const std::string_view digits = steps.substr(0, steps.find_first_not_of("0123456789"));
    steps.remove_prefix(digits.size());
    const Unit* unit = TakeUnit(steps);
    const bool rounds = operation == '/';
    // A rounding takes no number and the other steps need one, so "now/2d" and "now-d" are both
    // refused.
    if (unit == nullptr || rounds != digits.empty() || !(rounds || operation == '+' || operation == '-')) {
      return errors::Format("invalid time %q: cannot read %q", expression, step);
    }
    // Cut before the sign is applied and before Add multiplies, so neither can overflow.
    const int64_t count = std::min(text::ParseIntClamped(digits), MaxUnits);
    time = ClampToCalendar(rounds ? Round(time, *unit, options) : Add(time, *unit, operation == '-' ? -count : count));
  }
  // Needed when there are no steps, as the anchor itself has not been clamped yet.
  return ClampToCalendar(time);
}

}  // namespace lumeris
