/*
 * Chooses the time between two points of a query's answer and converts such intervals from and to
 * text. The range divided by the number of points gives a raw interval, which a table turns into a
 * step that reads well. The minimum that Calculate respects can come from GetIntervalFrom, which
 * looks at the query before the data source.
 */
#include "pkg/tsdb/intervalv2/intervalv2.h"

#include <algorithm>
#include <array>

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"

namespace lumeris::intervalv2 {
namespace {

constexpr Duration Day = 24h;
constexpr Duration Year = 365 * Day;

struct Step {
  Duration atMost;
  Duration rounded;
};

// Both columns must ascend: RoundInterval takes the first row whose bound is large enough, and
// RoundIntervalUp does a binary search in the rounded values.
constexpr std::array<Step, 28> Steps = {
    {{10ms, 1ms},  {15ms, 10ms}, {35ms, 20ms}, {75ms, 50ms},   {150ms, 100ms}, {350ms, 200ms}, {750ms, 500ms},
     {1500ms, 1s}, {3500ms, 2s}, {7500ms, 5s}, {12500ms, 10s}, {17500ms, 15s}, {25s, 20s},     {45s, 30s},
     {90s, 1min},  {210s, 2min}, {450s, 5min}, {750s, 10min},  {1050s, 15min}, {25min, 20min}, {45min, 30min},
     {90min, 1h},  {150min, 2h}, {270min, 3h}, {9h, 6h},       {24h, 12h},     {7 * Day, Day}, {21 * Day, 7 * Day}}};

void RemoveFirst(std::string& text, char c) {
  if (const size_t at = text.find(c); at != std::string::npos) {
    text.erase(at, 1);
  }
}

}  // namespace

Interval::Interval(Duration value) : Text(FormatDuration(value)), Value(value) {}

Interval Calculate(const backend::TimeRange& range, Duration minInterval, int64_t maxDataPoints) {
  // Six hours at the default of 1500 points are 14.4 s, which the table rounds to 15 s.
  const Duration interval = range.Duration() / (maxDataPoints > 0 ? maxDataPoints : DefaultResolution);
  return Interval(interval < minInterval ? minInterval : RoundInterval(interval));
}

Interval CalculateSafeInterval(const backend::TimeRange& range, int64_t safeResolution) {
  return Interval(RoundInterval(range.Duration() / safeResolution));
}

Result<Duration> GetIntervalFrom(std::string_view dataSourceInterval, std::string_view queryInterval,
                                 int64_t queryIntervalMS, Duration defaultInterval) {
  // "0s" counts as not set, so the milliseconds or the data source can still decide.
  std::string_view interval = queryInterval == "0s" ? "" : queryInterval;
  // Milliseconds matter only without a text, and 0 means that there are none.
  if (interval.empty() && queryIntervalMS != 0) {
    return SpanOf(queryIntervalMS, 1ms);
  }
  if (interval.empty()) {
    interval = dataSourceInterval;
  }
  return interval.empty() ? defaultInterval : ParseIntervalStringToTimeDuration(interval);
}

Result<Duration> ParseIntervalStringToTimeDuration(std::string_view interval) {
  std::string text(interval);
  RemoveFirst(text, '<');
  RemoveFirst(text, '>');
  // "30" becomes "30s". The check for empty text is needed because all_of is true for it, and it
  // would turn into a bare "s".
  if (!text.empty() && std::ranges::all_of(text, text::IsAsciiDigit)) {
    text += 's';
  }
  return ParseExtendedDuration(text);
}

std::string FormatDuration(Duration duration) {
  constexpr std::array<std::pair<Duration, std::string_view>, 6> Units = {
      {{Year, "y"}, {Day, "d"}, {1h, "h"}, {1min, "m"}, {1s, "s"}, {1ms, "ms"}}};
  // Units go from large to small and the rest of the division is dropped, so 36 hours are "1d".
  for (const auto& [unit, name] : Units) {
    if (duration >= unit) {
      return text::Concat(text::FormatInt(duration / unit), name);
    }
  }
  return "1ms";
}

Duration RoundInterval(Duration interval) {
  const auto* const step =
      std::ranges::find_if(Steps, [interval](const Step& candidate) { return interval <= candidate.atMost; });
  if (step != Steps.end()) {
    return step->rounded;
  }
  // Past the table, which ends at 21 days, only two steps remain: 30 days below 42 days, and 365
  // days from there on.
  return interval < 42 * Day ? 30 * Day : Year;
}

Duration RoundIntervalUp(Duration interval) {
  // Finds the first step that is not shorter than the interval, so an exact step such as 15 s
  // stays as it is.
  const auto* const step = std::ranges::lower_bound(Steps, interval, {}, &Step::rounded);
  if (step != Steps.end()) {
    return step->rounded;
  }
  return interval <= 30 * Day ? 30 * Day : Year;
}

}  // namespace lumeris::intervalv2
