/*
 * Turns the written forms of calendar ranges into numbers and back, and decides whether an instant
 * lies within them. `ParseRange` cuts a text into its ends and hands each to the parser of its
 * kind; the `FromText` of the type then checks them and stores them last, so a failed read leaves
 * the range as it was. Times of day go through `YamlTimeRange` instead, in both formats.
 * `ContainsTime` moves the instant to the interval's zone and then asks each list.
 */
#include "alertmanager/timeinterval/timeinterval.h"

#include <algorithm>
#include <array>
#include <chrono>

#include "alertmanager/textform/reading.h"
#include "base/json/json.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/yaml/yaml.h"

namespace lumeris::alertmanager::timeinterval {

DESCRIBE_OPAQUE(WeekdayRange);
DESCRIBE_OPAQUE(DayOfMonthRange);
DESCRIBE_OPAQUE(MonthRange);
DESCRIBE_OPAQUE(YearRange);
DESCRIBE_OPAQUE(TimeRange);
DESCRIBE_OPAQUE(Location);
// A list that is present but empty is still written, as `years: []`, because it means the opposite
// of an absent one.
DESCRIBE(TimeInterval, FIELD(Times, .json = "times,omitempty", .yaml = "times,omitempty"),
         FIELD(Weekdays, .json = "weekdays,omitempty", .yaml = "weekdays,omitempty,flow"),
         FIELD(DaysOfMonth, .json = "days_of_month,omitempty", .yaml = "days_of_month,omitempty,flow"),
         FIELD(Months, .json = "months,omitempty", .yaml = "months,omitempty,flow"),
         FIELD(Years, .json = "years,omitempty", .yaml = "years,omitempty,flow"),
         FIELD(Location, .json = "location,omitempty", .yaml = "location,omitempty"));

namespace {

constexpr int64_t MinutesPerHour = 60;

constexpr std::array<std::string_view, 7> WeekdayNames{"sunday",   "monday", "tuesday", "wednesday",
                                                       "thursday", "friday", "saturday"};
constexpr std::array<std::string_view, 12> MonthNames{"january",   "february", "march",    "april",
                                                      "may",       "june",     "july",     "august",
                                                      "september", "october",  "november", "december"};

// The shape of a time range in documents. A text stays empty when its key is missing, which
// `FromWritten` relies on.
struct YamlTimeRange {
  std::string StartTime;
  std::string EndTime;
};
DESCRIBE(YamlTimeRange, FIELD(StartTime, .json = "start_time", .yaml = "start_time"),
         FIELD(EndTime, .json = "end_time", .yaml = "end_time"));

// Compares exactly, so the name must be in lower case already, as `ParseRange` makes it.
template <size_t Count>
std::optional<int64_t> IndexOf(const std::array<std::string_view, Count>& names, std::string_view name) {
  const auto found = std::ranges::find(names, name);
  return found != names.end() ? std::optional<int64_t>(found - names.begin()) : std::nullopt;
}

/// Reads "member" or "begin:end".
Result<InclusiveRange> ParseRange(std::string_view text, Result<int64_t> (*parseMember)(std::string_view)) {
  // Lowered before the cut, so that names match in any case. Error messages show the lowered text
  // too.
  const std::string lower = text::AsciiLower(text);
  const auto [begin, end, found] = text::Cut(lower, ":");
  // The cut is at the first colon, so a second one ends up in `end`.
  if (end.contains(':')) {
    return errors::Format("couldn't parse range %s, invalid format", lower);
  }
  InclusiveRange range;
  range.Begin = TRY(parseMember(begin));
  // A lone member is both ends, while `monday:` still sends an empty end to the parser, which
  // refuses it.
  range.End = found ? TRY(parseMember(end)) : range.Begin;
  return range;
}

// Equal ends shrink to one number: 6:6 is written as 6.
std::string FormatRange(const InclusiveRange& range) {
  return range.Begin == range.End ? text::FormatInt(range.Begin) : text::Format("%d:%d", range.Begin, range.End);
}

Result<int64_t> ParseNumber(std::string_view text) {
  return text::ParseInt(text);
}

Result<int64_t> ParseWeekday(std::string_view text) {
  const std::optional<int64_t> weekday = IndexOf(WeekdayNames, text);
  if (!weekday) {
    return errors::Format("%s is not a valid weekday", text);
  }
  return *weekday;
}

Result<std::string> WeekdayName(int64_t weekday) {
  // The ends are public fields, so a value that was never parsed can get here. 7 has to fail
  // instead of reading past the array.
  if (weekday < 0 || weekday >= std::ssize(WeekdayNames)) {
    return errors::Format("unable to convert %d into weekday string", weekday);
  }
  return std::string(WeekdayNames[weekday]);
}

Result<int64_t> ParseMonth(std::string_view text) {
  if (const std::optional<int64_t> month = IndexOf(MonthNames, text)) {
    // Positions start at 0 but months at 1: june is found at 5 and becomes 6.
    return *month + 1;
  }
  // Numbers aren't held to 1 to 12: 13 is read, and then no date matches it.
  const std::optional<int64_t> number = text::ParseInt(text).OrNothing();
  if (!number) {
    return errors::Format("%s is not a valid month", text);
  }
  return *number;
}

// Empty for a number that is no month, so the error for 13:1 ends without a name.
std::string_view MonthName(int64_t month) {
  return month >= 1 && month <= std::ssize(MonthNames) ? MonthNames[month - 1] : "";
}

Result<> CheckDayOfMonth(int64_t day) {
  if (day < -31 || day > 31 || day == 0) {
    return errors::Format("%d is not a valid day of the month: out of range", day);
  }
  return {};
}

/// The days of a month of so many days that the range stands for.
InclusiveRange CountFromStart(const InclusiveRange& range, int64_t daysInMonth) {
  // In a month of 30 days, -1 becomes 30 - 1 + 1 = 30 and -7 becomes 24. -31 becomes 0, a day
  // before the first, which still works as the begin of a range.
  const auto count = [&](int64_t day) { return day < 0 ? daysInMonth + day + 1 : day; };
  return {count(range.Begin), count(range.End)};
}

int64_t DaysInMonth(const Civil& date) {
  using namespace std::chrono;
  const year_month_day_last last = year(date.Year) / month(date.Month) / std::chrono::last;
  return unsigned{last.day()};
}

/// Minutes since midnight.
Result<int64_t> ParseTime(std::string_view text) {
  // Two digits on each side are required, so 9:00 is refused. The check also has to come before
  // the `MUST` calls, which then only see digits.
  const bool hasForm = text.size() == 5 && text[2] == ':' && text::IsAsciiDigits(text.substr(0, 2)) &&
                       text::IsAsciiDigits(text.substr(3));
  const int64_t hours = hasForm ? MUST(text::ParseInt(text.substr(0, 2))) : 0;
  const int64_t minutes = hasForm ? MUST(text::ParseInt(text.substr(3))) : 0;
  // 24:00 is the one time after 23:59 that passes. It gives 1440, so that a range can reach the
  // end of the day.
  if (!hasForm || minutes >= MinutesPerHour || (hours >= 24 && text != "24:00")) {
    return errors::Format("couldn't parse timestamp %s, invalid format", text);
  }
  return hours * MinutesPerHour + minutes;
}

std::string FormatTime(int64_t minute) {
  return text::Format("%02d:%02d", minute / MinutesPerHour, minute % MinutesPerHour);
}

Result<TimeRange> FromWritten(const YamlTimeRange& written) {
  if (written.StartTime.empty() || written.EndTime.empty()) {
    return errors::New("both start and end times must be provided");
  }
  TimeRange range;
  range.StartMinute = TRY(ParseTime(written.StartTime));
  range.EndMinute = TRY(ParseTime(written.EndTime));
  // A range can't run over midnight: 22:00 to 02:00 would be 1320 to 120. It takes two, 22:00 to
  // 24:00 and 00:00 to 02:00.
  if (range.StartMinute >= range.EndMinute) {
    return errors::New("start time cannot be equal or greater than end time");
  }
  return range;
}

YamlTimeRange ToWritten(const TimeRange& range) {
  return {FormatTime(range.StartMinute), FormatTime(range.EndMinute)};
}

}  // namespace

Result<> WeekdayRange::FromText(std::string_view text) {
  const InclusiveRange range = TRY(ParseRange(text, ParseWeekday));
  // Ranges don't wrap around the week either: saturday:sunday is 6 to 0 and is refused.
  if (range.End < range.Begin) {
    return errors::New("start day cannot be before end day");
  }
  // Names the operator of the base, because `range` holds just the two ends and is no
  // `WeekdayRange`.
  InclusiveRange::operator=(range);
  return {};
}

Result<std::optional<std::string>> WeekdayRange::ToText() const {
  std::string text = TRY(WeekdayName(Begin));
  if (Begin != End) {
    text += ":" + TRY(WeekdayName(End));
  }
  return text;
}

Result<> DayOfMonthRange::FromText(std::string_view text) {
  const InclusiveRange range = TRY(ParseRange(text, ParseNumber));
  TRY(CheckDayOfMonth(range.Begin));
  TRY(CheckDayOfMonth(range.End));
  // The check below doesn't cover this: in 27 days, -28:5 counts as 0:5, which is in order.
  if (range.Begin < 0 && range.End > 0) {
    return errors::New("end day must be negative if start day is negative");
  }
  // As in a month of 27 days, so that 28:-1 is refused too.
  const InclusiveRange shortest = CountFromStart(range, 27);
  // 28:-1 counts as 28:27 and fails, while 27:-1 counts as 27:27 and passes. Longer months only
  // move a negative end further back from a positive begin.
  if (shortest.End < shortest.Begin) {
    return errors::Format("end day %d is always before start day %d", range.End, range.Begin);
  }
  InclusiveRange::operator=(range);
  return {};
}

std::string DayOfMonthRange::ToText() const {
  return FormatRange(*this);
}

Result<> MonthRange::FromText(std::string_view text) {
  const InclusiveRange range = TRY(ParseRange(text, ParseMonth));
  if (range.End < range.Begin) {
    return errors::Format("end month %s is before start month %s", MonthName(range.End), MonthName(range.Begin));
  }
  InclusiveRange::operator=(range);
  return {};
}

std::string MonthRange::ToText() const {
  return FormatRange(*this);
}

Result<> YearRange::FromText(std::string_view text) {
  const InclusiveRange range = TRY(ParseRange(text, ParseNumber));
  if (range.End < range.Begin) {
    return errors::Format("end year %d is before start year %d", range.End, range.Begin);
  }
  InclusiveRange::operator=(range);
  return {};
}

std::string YearRange::ToText() const {
  return FormatRange(*this);
}

Result<> TimeRange::ReadYAML(const yaml::Node& node) {
  YamlTimeRange written;
  TRY(yaml::Read(node, written));
  *this = TRY(FromWritten(written));
  return {};
}

Result<> TimeRange::ReadJSON(json::Reader& reader) {
  YamlTimeRange written;
  TRY(json::Read(reader, written));
  *this = TRY(FromWritten(written));
  return {};
}

Result<> TimeRange::WriteYAML(yaml::Writer& writer) const {
  return yaml::Write(writer, ToWritten(*this));
}

Result<> TimeRange::WriteJSON(json::Writer& writer) const {
  return json::Write(writer, ToWritten(*this));
}

Result<> Location::FromText(std::string_view text) {
  // An empty text is given the name of UTC, since an empty `Name` means that there is no location.
  // Other names are kept without looking for the zone.
  Name = text.empty() ? Zone::UTC().Name() : text;
  return {};
}

Result<std::optional<std::string>> Location::ToText() const {
  if (Name.empty()) {
    return errors::New("unable to convert nil location into string");
  }
  return Name;
}

Result<> TimeInterval::ReadYAML(const yaml::Node& node) {
  // Starts from an empty interval, so that nothing `*this` held before survives the read.
  return textform::ReadOver({}, node, *this);
}

bool TimeInterval::ContainsTime(const Time& time) const {
  Time shown = time;
  if (!Location.IsZero()) {
    // Looked up at each call rather than on reading, so that an interval begins to match once its
    // zone is installed.
    const Result<const Zone*> zone = Zone::Load(Location.Name);
    if (!zone) {
      return false;
    }
    shown = time.In(**zone);
  }
  const Civil civil = shown.ToCivil();
  const auto passes = [](const auto& ranges, const auto& contains) {
    // One matching range is enough within a list, and `any_of` over an empty list is false.
    return !ranges || std::ranges::any_of(*ranges, contains);
  };
  const auto hasValue = [](int64_t value) {
    // Captured by value, because the returned lambda outlives the parameter.
    return [value](const InclusiveRange& range) { return range.Contains(value); };
  };

  // Seconds are dropped: 16:59:59 is minute 1019, still before an end of 17:00, which is 1020.
  const int64_t minute = civil.Hour * MinutesPerHour + civil.Minute;
  return passes(Times,
                [&](const TimeRange& range) { return range.StartMinute <= minute && minute < range.EndMinute; }) &&
         passes(DaysOfMonth,
                [&](const DayOfMonthRange& range) {
                  // Counted anew for the month of each instant, as -1 is 31 in March but 30 in
                  // April. An end past the month does no harm: 29:31 still covers April 30.
                  return CountFromStart(range, DaysInMonth(civil)).Contains(civil.Day);
                }) &&
         passes(Months, hasValue(civil.Month)) && passes(Weekdays, hasValue(shown.Weekday())) &&
         passes(Years, hasValue(civil.Year));
}

}  // namespace lumeris::alertmanager::timeinterval
