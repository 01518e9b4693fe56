#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "alertmanager/textform/text_form.h"
#include "base/records/records.h"
#include "base/time/time.h"

/// Recurring periods of time by the calendar. YAML and JSON have one form, which is checked when it is read, but for
/// the names of time zones.
namespace lumeris::alertmanager::timeinterval {

using textform::FromJson;
using textform::TextForm;

/// For ranges, which are items of lists: unlike other types, they refuse null.
template <class T, FromJson Accepted = FromJson::Text>
struct RangeForm : TextForm<T, Accepted> {
  Result<> ReadJSON(json::Reader& reader) {
    return static_cast<T*>(this)->FromText(TRY(textform::ReadText(reader, Accepted)).value_or(""));
  }
};

/// Both ends belong to it.
struct InclusiveRange {
  int64_t Begin = 0;
  int64_t End = 0;

  bool Contains(int64_t value) const { return Begin <= value && value <= End; }
  bool operator==(const InclusiveRange&) const = default;
};

/// 0 for Sunday to 6 for Saturday: "monday:friday", "sunday".
struct WeekdayRange : InclusiveRange, RangeForm<WeekdayRange> {
  Result<> FromText(std::string_view text);
  Result<std::optional<std::string>> ToText() const;
};
RECORD(WeekdayRange);

/// 1 to 31, or -1 for the last day of the month to -31: "1:15", "-7:-1".
struct DayOfMonthRange : InclusiveRange, RangeForm<DayOfMonthRange, FromJson::TextOrNumber> {
  Result<> FromText(std::string_view text);
  std::string ToText() const;
};
RECORD(DayOfMonthRange);

/// Read from names or numbers and written as numbers: "june:august", "6:8".
struct MonthRange : InclusiveRange, RangeForm<MonthRange, FromJson::TextOrNumber> {
  Result<> FromText(std::string_view text);
  std::string ToText() const;
};
RECORD(MonthRange);

struct YearRange : InclusiveRange, RangeForm<YearRange, FromJson::TextOrNumber> {
  Result<> FromText(std::string_view text);
  std::string ToText() const;
};
RECORD(YearRange);

/// A part of a day in minutes since midnight, from 0 to 1440: {"start_time": "09:00", "end_time": "17:00"}.
struct TimeRange {
  int64_t StartMinute = 0;
  int64_t EndMinute = 0;  ///< The first minute that no longer belongs to it.

  Result<> ReadYAML(const yaml::Node& node);
  Result<> ReadJSON(json::Reader& reader);
  Result<> WriteYAML(yaml::Writer& writer) const;
  Result<> WriteJSON(json::Writer& writer) const;
  bool operator==(const TimeRange&) const = default;
};
RECORD(TimeRange);

/// The name of a time zone, which this machine may not know.
struct Location : TextForm<Location> {
  std::string Name;

  bool IsZero() const { return Name.empty(); }
  Result<> FromText(std::string_view text);
  Result<std::optional<std::string>> ToText() const;
};
RECORD(Location);

/// The instants that each of the lists contains. A list that is absent contains every instant, an empty one none.
struct TimeInterval {
  std::optional<std::vector<TimeRange>> Times;
  std::optional<std::vector<WeekdayRange>> Weekdays;
  std::optional<std::vector<DayOfMonthRange>> DaysOfMonth;
  std::optional<std::vector<MonthRange>> Months;
  std::optional<std::vector<YearRange>> Years;
  timeinterval::Location
      Location;  ///< Whose clocks and calendar count; without one, those that the instant is shown in.

  /// False while this machine doesn't know the time zone.
  bool ContainsTime(const Time& time) const;
  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(TimeInterval);

}  // namespace lumeris::alertmanager::timeinterval
