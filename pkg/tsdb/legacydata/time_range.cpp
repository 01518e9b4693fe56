/*
 * Reads the two texts of a range against its `Now` through one shared parser, then offers the
 * results as times or as counts since 1970.
 */
#include "pkg/tsdb/legacydata/time_range.h"

#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::legacydata {
namespace {

// The order matters: a bare number is taken as milliseconds before durations or date math are
// tried.
Result<Time> Parse(std::string_view text, const Time& now, const DateMathOptions& options) {
  if (const Result<int64_t> milliseconds = text::ParseInt(text)) {
    return ClampToCalendar(Time::FromUnixMilli(*milliseconds));
  }
  // The added minus turns "6h" into "-6h", which summed with `now` is six hours ago.
  if (const Result<Duration> back = ParsePlainDuration(text::Concat("-", text))) {
    return ClampToCalendar(now + *back);
  }
  return ParseDateMath(text, now, options);
}

}  // namespace

Result<Time> DataTimeRange::ParseFrom(const DateMathOptions& options) const {
  // The options are rebuilt so that the caller's `RoundUp` is replaced: false here, true in
  // `ParseTo`.
  return Parse(From, Now, {options.Location, options.WeekStart, options.FiscalYearStart, false});
}

Result<Time> DataTimeRange::ParseTo(const DateMathOptions& options) const {
  return Parse(To, Now, {options.Location, options.WeekStart, options.FiscalYearStart, true});
}

Time DataTimeRange::MustGetFrom() const {
  return ParseFrom().Or(Time::FromUnix(0));
}

Time DataTimeRange::MustGetTo() const {
  return ParseTo().Or(Time::FromUnix(0));
}

int64_t DataTimeRange::GetFromAsMsEpoch() const {
  return data::EpochMilliseconds(MustGetFrom());
}

int64_t DataTimeRange::GetToAsMsEpoch() const {
  return data::EpochMilliseconds(MustGetTo());
}

DataTimeRange NewDataTimeRange(std::string from, std::string to, const tasks::Clock& clock) {
  return {std::move(from), std::move(to), clock.Now()};
}

}  // namespace lumeris::legacydata
