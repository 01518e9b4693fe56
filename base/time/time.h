#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/time/duration.h"
#include "base/time/zone.h"

namespace lumeris {

/// A wall-clock reading in the proleptic Gregorian calendar.
struct Civil {
  int Year = 1;
  int Month = 1;  ///< 1 to 12.
  int Day = 1;
  int Hour = 0;
  int Minute = 0;
  int Second = 0;
  int Nanosecond = 0;

  friend bool operator==(const Civil&, const Civil&) = default;
};

/// Layouts for `Time::Format` and `Time::Parse`. A layout is literal text with these fields:
///
///     %Y 2024    %y 24    %m 03    %b Mar    %d 05    %e " 5"    %a Tue    %H 07    %M 08    %S 09    %% %
///     %f   "." and the fraction without trailing zeros, nothing for a whole second; %7f cuts it to 7 digits
///     %3F  "." and exactly 3 digits of the fraction, cut
///     %z   +0100      %K  +01:00, or Z for no offset      %Z  CET, or as %z in a zone without abbreviation
///
/// When reading, a fraction of any length may follow the seconds whether or not the layout shows one.
namespace layouts {
inline constexpr std::string_view RFC3339 = "%Y-%m-%dT%H:%M:%S%K";
inline constexpr std::string_view RFC3339Milli = "%Y-%m-%dT%H:%M:%S%3F%K";
inline constexpr std::string_view RFC3339Nano = "%Y-%m-%dT%H:%M:%S%f%K";
inline constexpr std::string_view DateTime = "%Y-%m-%d %H:%M:%S";
inline constexpr std::string_view DateOnly = "%Y-%m-%d";
inline constexpr std::string_view TimeOnly = "%H:%M:%S";
inline constexpr std::string_view HTTPDate = "%a, %d %b %Y %H:%M:%S GMT";  ///< Of a time in UTC.
}  // namespace layouts

/// An instant with nanosecond resolution, and the zone in which it is shown. A small value, safe to copy bytewise.
///
/// The default is the zero time, 0001-01-01 00:00:00 UTC, which stands for "never set". Times compare as instants,
/// whatever their zones. The present comes from a `tasks::Clock`.
class Time {
 public:
  constexpr Time() = default;

  /// An instant counted from 1970-01-01 00:00:00 UTC, shown in the local zone. `nanoseconds` may have any size or sign.
  static Time FromUnix(int64_t seconds, int64_t nanoseconds = 0);
  static Time FromUnixMilli(int64_t milliseconds);
  static Time FromUnixNano(int64_t nanoseconds) { return FromUnix(0, nanoseconds); }

  /// The instant at which the clocks of `zone` show `civil`. Fields out of range roll over: 32 January is 1 February.
  static Time FromCivil(const Civil& civil, const Zone& zone);

  /// Reads the whole `text`. One without an offset is read in `zone`, or else in UTC; one with an offset keeps it.
  static Result<Time> Parse(std::string_view layout, std::string_view text, const Zone& zone);
  static Result<Time> Parse(std::string_view layout, std::string_view text);

  /// Reads a time as databases write it: a date, optionally "T" or a space and a clock time with or without seconds
  /// and fraction, optionally (after a space or not) "Z" or an offset as +hh, +hhmm, +hh:mm or +hh:mm:ss.
  static Result<Time> ParseDatabaseText(std::string_view text, const Zone& zone);

  constexpr bool IsZero() const { return seconds == ZeroSeconds && nanoseconds == 0; }

  /// Counts from 1970, rounded down. Nanoseconds wrap around outside the years 1678 to 2262.
  constexpr int64_t Unix() const { return seconds; }
  int64_t UnixMilli() const;
  int64_t UnixNano() const;
  constexpr int Nanosecond() const { return nanoseconds; }

  const Zone& Location() const;
  Time In(const Zone& other) const;
  Time UTC() const;
  Time Local() const;

  /// Seconds east of UTC at this instant.
  int Offset() const;

  /// The reading of the clocks in this time's zone.
  Civil ToCivil() const;
  int Year() const { return ToCivil().Year; }
  int Month() const { return ToCivil().Month; }
  int Day() const { return ToCivil().Day; }
  /// 0 for Sunday to 6 for Saturday.
  int Weekday() const;

  /// Moves the date and keeps the clock time. Days roll over: 31 October plus one month is 1 December.
  Time AddDate(int years, int months, int days) const;

  /// Rounds down to a multiple of `step` since the zero time. A step that is not positive changes nothing.
  Time Truncate(Duration step) const;

  std::string Format(std::string_view layout) const;
  void AppendFormat(std::string& out, std::string_view layout) const;

  /// The form for messages: "2024-03-05 07:08:09.5 +0100 CET".
  std::string String() const;

  Time operator+(Duration span) const;
  Time operator-(Duration span) const;
  Time& operator+=(Duration span) { return *this = *this + span; }
  Time& operator-=(Duration span) { return *this = *this - span; }

  /// The span between two instants, or the longest `Duration` of its sign when that cannot hold it (about 292 years).
  Duration operator-(const Time& earlier) const;

  friend constexpr bool operator==(const Time& left, const Time& right) {
    return left.seconds == right.seconds && left.nanoseconds == right.nanoseconds;
  }
  friend constexpr std::strong_ordering operator<=>(const Time& left, const Time& right) {
    return left.seconds != right.seconds ? left.seconds <=> right.seconds : left.nanoseconds <=> right.nanoseconds;
  }

 private:
  static constexpr int64_t ZeroSeconds = -62135596800;

  Time(int64_t unixSeconds, int64_t extraNanoseconds, const Zone* shownIn);

  int64_t seconds = ZeroSeconds;
  int32_t nanoseconds = 0;     // 0 to 999,999,999.
  const Zone* zone = nullptr;  // None is UTC.
};

}  // namespace lumeris
