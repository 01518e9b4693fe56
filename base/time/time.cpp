/*
 * Converts between instants, kept as seconds since 1970 plus nanoseconds, and calendar readings in
 * a zone. Dates go through day numbers: one helper turns a year and month into days, another turns
 * days back into a date, and the zone supplies the offset between wall clock and UTC. Instants
 * built from numbers pass through one constructor, which limits the seconds and carries surplus
 * nanoseconds. Wider integers are used where nanosecond products could exceed 64 bits.
 */
#include "base/time/time.h"

#include <algorithm>

namespace lumeris {
namespace {

constexpr int64_t NanosecondsPerSecond = 1'000'000'000;
constexpr int64_t SecondsPerDay = 86400;

// About a billion years either way. Holding instants within it keeps all calendar arithmetic free of overflow.
constexpr int64_t FarthestSecond = int64_t{1} << 55;

// The calendar repeats every 400 years. Counting years from 1 March puts the leap day last.
constexpr int64_t DaysPerEra = 146097;
constexpr int64_t DaysFromEraTo1970 = 719468;

__extension__ using Int128 = __int128;

// Rounds down for a positive `divisor`, where plain division cuts towards zero: -1 by 86400 gives
// -1, the day before 1970.
constexpr int64_t FloorDivide(int64_t value, int64_t divisor) {
  return value / divisor - (value % divisor < 0 ? 1 : 0);
}

constexpr int64_t FloorRemainder(int64_t value, int64_t divisor) {
  return (value % divisor + divisor) % divisor;
}

/// The days from 1970-01-01 to the first of a month. The month may lie outside 1 to 12.
int64_t DaysToMonth(int64_t year, int64_t month) {
  // January and February count as months 10 and 11 of the year before: January 2024 becomes year
  // 2023, month 10.
  year += FloorDivide(month - 3, 12);
  const int64_t monthFromMarch = FloorRemainder(month - 3, 12);
  const int64_t yearOfEra = FloorRemainder(year, 400);
  // The last term gives the days before a month counted from March: 0, 31, 61 for March, April,
  // May.
  const int64_t dayOfEra = yearOfEra * 365 + yearOfEra / 4 - yearOfEra / 100 + (153 * monthFromMarch + 2) / 5;
  return FloorDivide(year, 400) * DaysPerEra + dayOfEra - DaysFromEraTo1970;
}

Civil DateOfDay(int64_t daysSince1970) {
  const int64_t days = daysSince1970 + DaysFromEraTo1970;
  const int64_t dayOfEra = FloorRemainder(days, DaysPerEra);
  // Takes out the leap days before dividing by 365. The last term is for the final day of an era:
  // 146096 - 100 + 4 - 1 = 145999 gives year 399, where 146000 would give 400.
  const int64_t yearOfEra = (dayOfEra - dayOfEra / 1460 + dayOfEra / 36524 - dayOfEra / 146096) / 365;
  const int64_t dayOfYear = dayOfEra - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
  const int64_t monthFromMarch = (5 * dayOfYear + 2) / 153;
  const int64_t year = FloorDivide(days, DaysPerEra) * 400 + yearOfEra + (monthFromMarch >= 10 ? 1 : 0);
  return {.Year = static_cast<int>(year),
          .Month = static_cast<int>((monthFromMarch + 2) % 12 + 1),
          .Day = static_cast<int>(dayOfYear - (153 * monthFromMarch + 2) / 5 + 1)};
}

int64_t InstantOf(const Zone& zone, int64_t daysSince1970, const Civil& clock) {
  // Fields are not checked; hour 25 simply lands at 1 on the next day.
  const int64_t secondOfDay = int64_t{clock.Hour} * 3600 + int64_t{clock.Minute} * 60 + clock.Second;
  return zone.InstantOf(daysSince1970 * SecondsPerDay + secondOfDay);
}

}  // namespace

// Clamping comes first so that the carry cannot overflow. Negative nanoseconds borrow: 0 s and -1
// ns become -1 s and 999,999,999 ns.
Time::Time(int64_t unixSeconds, int64_t extraNanoseconds, const Zone* shownIn)
    : seconds(std::clamp(unixSeconds, -FarthestSecond, FarthestSecond) +
              FloorDivide(extraNanoseconds, NanosecondsPerSecond)),
      nanoseconds(static_cast<int32_t>(FloorRemainder(extraNanoseconds, NanosecondsPerSecond))),
      zone(shownIn) {}

Time Time::FromUnix(int64_t seconds, int64_t nanoseconds) {
  return {seconds, nanoseconds, &Zone::Local()};
}

Time Time::FromUnixMilli(int64_t milliseconds) {
  // Both parts may be negative: -1500 ms passes -1 s and -500,000,000 ns, which are stored as -2 s
  // and 500,000,000 ns.
  return FromUnix(milliseconds / 1000, milliseconds % 1000 * 1'000'000);
}

Time Time::FromCivil(const Civil& civil, const Zone& zone) {
  const int64_t days = DaysToMonth(civil.Year, civil.Month) + civil.Day - 1;
  // Only the address of `zone` is kept, so the zone must outlive the time.
  return {InstantOf(zone, days, civil), civil.Nanosecond, &zone};
}

int64_t Time::UnixMilli() const {
  return static_cast<int64_t>(Int128{seconds} * 1000 + nanoseconds / 1'000'000);
}

int64_t Time::UnixNano() const {
  return static_cast<int64_t>(Int128{seconds} * NanosecondsPerSecond + nanoseconds);
}

const Zone& Time::Location() const {
  return zone != nullptr ? *zone : Zone::UTC();
}

Time Time::In(const Zone& other) const {
  Time moved = *this;
  moved.zone = &other;
  return moved;
}

Time Time::UTC() const {
  return In(Zone::UTC());
}

Time Time::Local() const {
  return In(Zone::Local());
}

int Time::Offset() const {
  return Location().At(seconds).Offset;
}

Civil Time::ToCivil() const {
  // Shifted by the offset, the seconds can be split as if they were UTC.
  const int64_t wallSeconds = seconds + Offset();
  const int secondOfDay = static_cast<int>(FloorRemainder(wallSeconds, SecondsPerDay));
  Civil civil = DateOfDay(FloorDivide(wallSeconds, SecondsPerDay));
  civil.Hour = secondOfDay / 3600;
  civil.Minute = secondOfDay / 60 % 60;
  civil.Second = secondOfDay % 60;
  civil.Nanosecond = nanoseconds;
  return civil;
}

int Time::Weekday() const {
  constexpr int Thursday = 4;  // 1970-01-01
  return static_cast<int>(FloorRemainder(FloorDivide(seconds + Offset(), SecondsPerDay) + Thursday, 7));
}

Time Time::AddDate(int years, int months, int days) const {
  const Civil civil = ToCivil();
  // Days count from the first of the target month, so 31 January 2023 plus one month is 3 March.
  // The zone then finds the instant anew, as the offset may differ on that date.
  const int64_t day = DaysToMonth(int64_t{civil.Year} + years, int64_t{civil.Month} + months) + civil.Day - 1 + days;
  return {InstantOf(Location(), day, civil), nanoseconds, zone};
}

Time Time::Truncate(Duration step) const {
  if (step <= Duration::zero()) {
    return *this;
  }
  const Int128 sinceZero = Int128{seconds - ZeroSeconds} * NanosecondsPerSecond + nanoseconds;
  // Adding `step` once more keeps the excess at 0 or above for times before the zero time, so
  // these round down too.
  const Int128 excess = (sinceZero % step.count() + step.count()) % step.count();
  return *this - Duration(static_cast<int64_t>(excess));
}

Time Time::operator+(Duration span) const {
  return {seconds + span.count() / NanosecondsPerSecond, nanoseconds + span.count() % NanosecondsPerSecond, zone};
}

Time Time::operator-(Duration span) const {
  // Subtracts the parts instead of adding `-span`, because the smallest `Duration` has no positive
  // counterpart.
  return {seconds - span.count() / NanosecondsPerSecond, nanoseconds - span.count() % NanosecondsPerSecond, zone};
}

Duration Time::operator-(const Time& earlier) const {
  const Int128 span = Int128{seconds - earlier.seconds} * NanosecondsPerSecond + nanoseconds - earlier.nanoseconds;
  return Duration(static_cast<int64_t>(std::clamp<Int128>(span, Duration::min().count(), Duration::max().count())));
}

}  // namespace lumeris
