/*
 * Turns the JSON of a panel's query into a `Query` with its step found and its variables filled
 * in. `Parse` reads the model, then finds the step, and only then replaces the variables, since
 * some of them are worked out from the step. Start and end are kept as asked, and
 * `Query::TimeRange` aligns them on demand. The rest names series, words the query for metadata
 * and reads a frame's result type. No state is kept between calls.
 */
#include "pkg/tsdb/prometheus/models/query.h"

#include <algorithm>
#include <cmath>

#include "base/json/json.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/tsdb/intervalv2/intervalv2.h"
#include "pkg/util/converter/names.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::prometheus::models {

DESCRIBE(QueryModel, FIELD(Expr, .json = "expr"), FIELD(LegendFormat, .json = "legendFormat"),
         FIELD(Interval, .json = "interval"), FIELD(IntervalMS, .json = "intervalMS"),
         FIELD(StepMode, .json = "stepMode"), FIELD(RangeQuery, .json = "range"),
         FIELD(InstantQuery, .json = "instant"), FIELD(ExemplarQuery, .json = "exemplar"),
         FIELD(IntervalFactor, .json = "intervalFactor"), FIELD(UtcOffsetSec, .json = "utcOffsetSec"));

namespace {

/// More points in one series than this are refused by servers.
constexpr int64_t SafeResolution = 11'000;
constexpr Duration DefaultMinInterval = 15s;
constexpr std::string_view DefaultScrapeInterval = "15s";
constexpr std::string_view MetricName = "__name__";

bool IsRateInterval(std::string_view interval) {
  return interval == "$__rate_interval" || interval == "${__rate_interval}";
}

// These stand for a step that has yet to be found, so as a shortest step they can't be parsed and
// count as not given.
bool IsVariableInterval(std::string_view interval) {
  return IsRateInterval(interval) || interval == "$__interval" || interval == "$__interval_ms" ||
         interval == "${__interval}" || interval == "${__interval_ms}";
}

Duration Multiply(Duration interval, int64_t factor) {
  int64_t product = 0;
  // Overflow ends at the limit instead of wrapping: 15s times the largest factor gives
  // `Duration::max()`.
  if (__builtin_mul_overflow(interval.count(), factor, &product)) {
    return factor > 0 ? Duration::max() : Duration::min();
  }
  return Duration(product);
}

/// Wide enough that `rate` finds at least two samples in it. 0 when the scrape interval can't be read.
Duration CalculateRateInterval(Duration interval, std::string_view scrapeInterval) {
  const Result<Duration> scrape =
      intervalv2::ParseIntervalStringToTimeDuration(scrapeInterval.empty() ? DefaultScrapeInterval : scrapeInterval);
  if (!scrape) {
    return 0ns;
  }
  // With scrapes every 15s, a step of 1min gives max(75s, 60s) = 75s and one of 15s gives max(30s,
  // 60s) = 60s. Doubles keep the sum from overflowing before it is clamped.
  const auto scrapeTime = static_cast<double>(scrape->count());
  return Duration(
      data::TruncateClamped<int64_t>(std::max(static_cast<double>(interval.count()) + scrapeTime, 4 * scrapeTime)));
}

// A query that asks for neither kind counts as a range query.
bool AsksForRange(const QueryModel& model) {
  return model.RangeQuery || !model.InstantQuery;
}

Result<Duration> CalculatePrometheusInterval(const QueryModel& model, const backend::DataQuery& query,
                                             std::string_view timeInterval) {
  const std::string_view queryInterval = IsVariableInterval(model.Interval) ? "" : std::string_view(model.Interval);
  const Duration minInterval =
      TRY(intervalv2::GetIntervalFrom(timeInterval, queryInterval, model.IntervalMS, DefaultMinInterval));
  // The longer of two steps wins: the one that suits the panel's number of points and the one
  // meant to keep a series within `SafeResolution`.
  const Duration adjusted = std::max(intervalv2::Calculate(query.TimeRange, minInterval, query.MaxDataPoints).Value,
                                     intervalv2::CalculateSafeInterval(query.TimeRange, SafeResolution).Value);
  // A step that follows the rate interval takes no factor.
  const auto stepFor = [&](Duration interval) {
    return IsRateInterval(model.Interval) ? CalculateRateInterval(interval, timeInterval)
                                          : Multiply(interval, model.IntervalFactor != 0 ? model.IntervalFactor : 1);
  };
  const Duration step = stepFor(adjusted);
  // The safe interval is rounded to the nearest usual step, which can be too short for a range request.
  const Duration shortest = query.TimeRange.Duration() / SafeResolution;
  // Two days / 11,000 is about 15.7s. A step of 15s is too short for that, so 15.7s is rounded up
  // to 20s and goes through `stepFor` again. With a factor of 2 the step is already 30s and stays.
  return AsksForRange(model) && step < shortest ? stepFor(intervalv2::RoundIntervalUp(shortest)) : step;
}

std::string InterpolateVariables(const QueryModel& model, Duration step, Duration range,
                                 std::string_view timeInterval) {
  // A step that already is a rate interval is used as it is; computing one from it again would
  // widen 1m to 1m15s with 15s scrapes.
  const Duration rateInterval = IsRateInterval(model.Interval) ? step : CalculateRateInterval(step, timeInterval);
  const int64_t rangeMS = range / 1ms;
  // To the nearest second: 1499ms gives 1 and 1500ms gives 2.
  const std::string rangeSeconds = text::FormatInt(std::llround(static_cast<double>(rangeMS) / 1000));
  // A name comes before those with which it begins.
  const std::pair<std::string_view, std::string> variables[] = {
      {"__interval_ms", text::FormatInt(step / 1ms)},
      {"__interval", intervalv2::FormatDuration(step)},
      {"__range_ms", text::FormatInt(rangeMS)},
      {"__range_s", rangeSeconds},
      {"__range", rangeSeconds + "s"},
      {"__rate_interval", FormatDuration(rateInterval)},
  };
  std::string expr = model.Expr;
  for (const auto& [name, value] : variables) {
    expr = text::ReplaceAll(expr, text::Concat("$", name), value);
  }
  // The first loop can't touch these, as a brace follows their dollar sign. The closing brace
  // tells a name from a longer one, so order doesn't matter here.
  for (const auto& [name, value] : variables) {
    expr = text::ReplaceAll(expr, text::Concat("${", name, "}"), value);
  }
  return expr;
}

/// As the server's own language writes the series: up{instance="a:1", job="api"}.
std::string MetricText(const data::Labels& labels) {
  const std::string_view metric = labels.Get(MetricName);
  // A lone metric name is written up and not up{}. The size alone wouldn't do, as {job="api"} has
  // one label too.
  const bool isAlone = labels.size() == 1 && labels.contains(MetricName);
  return isAlone ? std::string(metric) : text::Concat(metric, converter::LabelsText(labels, MetricName));
}

}  // namespace

TimeRange Query::TimeRange() const {
  return {
      .Start = AlignTimeRange(Start, Step, UtcOffsetSec), .End = AlignTimeRange(End, Step, UtcOffsetSec), .Step = Step};
}

// `Parse` sets at least one of the first two flags, so the last two names come up just for a
// `Query` built otherwise.
std::string_view Query::Type() const {
  return InstantQuery ? "instant" : RangeQuery ? "range" : ExemplarQuery ? "exemplar" : "unknown";
}

std::string Query::SeriesName(const data::Labels& labels) const {
  const bool isAuto = LegendFormat == "__auto";
  if (isAuto && !labels.empty()) {
    return "";
  }
  std::string name =
      isAuto || LegendFormat.empty() ? MetricText(labels) : converter::FillInLegend(LegendFormat, labels);
  // Without labels `MetricText` gives {}, which tells a reader nothing. A legend of {} is replaced
  // as well.
  return name == "{}" ? Expr : name;
}

std::string Query::ExecutedQueryString() const {
  return text::Concat("Expr: ", Expr, "\nStep: ", FormatDuration(Step));
}

Result<Query> Parse(const backend::DataQuery& query, std::string_view timeInterval, bool fromAlert) {
  const auto model = TRY(json::Unmarshal<QueryModel>(query.JSON));
  return Parse(query, model, timeInterval, fromAlert);
}

Result<Query> Parse(const backend::DataQuery& query, const QueryModel& model, std::string_view timeInterval,
                    bool fromAlert) {
  const Duration step = TRY(CalculatePrometheusInterval(model, query, timeInterval));
  return Query{.Expr = InterpolateVariables(model, step, query.TimeRange.Duration(), timeInterval),
               .Step = step,
               .LegendFormat = model.LegendFormat,
               .Start = query.TimeRange.From,
               .End = query.TimeRange.To,
               .RefId = query.RefID,
               .InstantQuery = model.InstantQuery,
               .RangeQuery = AsksForRange(model),
               .ExemplarQuery = model.ExemplarQuery && !fromAlert,
               .UtcOffsetSec = model.UtcOffsetSec};
}

Time AlignTimeRange(const Time& time, Duration step, int64_t offset) {
  if (step <= 0ns) {
    return time.UTC();
  }
  const auto sinceEpoch = static_cast<double>((time - Time::FromUnix(0)).count());
  const double shift = static_cast<double>(offset) * 1e9;
  const auto width = static_cast<double>(step.count());
  // Shifts to the local clock, rounds down and shifts back: with a step of a day and an offset of
  // 3600, 10:00Z is 11:00 there, goes back to 00:00 and becomes 23:00Z of the day before. `floor`
  // also goes back for times before 1970, where -1s with a step of 10s gives -10s.
  const double aligned = std::floor((sinceEpoch + shift) / width) * width - shift;
  return Time::FromUnixNano(data::TruncateClamped<int64_t>(aligned)).UTC();
}

std::string_view ResultTypeFromFrame(const data::Frame& frame) {
  if (!frame.Meta) {
    return "";
  }
  // The returned view is of a literal, so it stays valid after the frame is gone.
  for (const std::string_view type : {"matrix", "exemplar", "vector"}) {
    if (frame.Meta->Custom["resultType"] == json::Value(type)) {
      return type;
    }
  }
  return "";
}

}  // namespace lumeris::prometheus::models
