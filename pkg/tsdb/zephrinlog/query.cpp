/*
 * Turns the queries of a request into the form in which the log database is asked. ParseQuery
 * hands each one to ParseOne, which reads the JSON model, fills the variables into the expression,
 * checks the type and direction, and works out the step. The interval and time range come from the
 * request's query and not from the model. A failure in one query ends the parsing of the whole
 * request.
 */
#include "pkg/tsdb/zephrinlog/query.h"

#include <algorithm>
#include <cmath>

#include "base/json/json.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "pkg/tsdb/intervalv2/intervalv2.h"

namespace lumeris::zephrinlog {

// The keys under which the model's fields are read. A key that is absent leaves its field at the
// default, so a renamed key would go unnoticed instead of failing.
DESCRIBE(QueryJSONModel, FIELD(QueryType, .json = "queryType"), FIELD(Expr, .json = "expr"),
         FIELD(Direction, .json = "direction"), FIELD(LegendFormat, .json = "legendFormat"),
         FIELD(Interval, .json = "interval"), FIELD(IntervalMS, .json = "intervalMS"),
         FIELD(Resolution, .json = "resolution"), FIELD(MaxLines, .json = "maxLines"),
         FIELD(VolumeQuery, .json = "volumeQuery"));

namespace {

/// The most points that the log database gives for one series.
constexpr int64_t MaxPoints = 11'000;

// The comparison is exact: "Range" with a capital is an error, not a range query.
Result<QueryType> ParseQueryType(std::string_view text) {
  if (text.empty() || text == "range") {
    return QueryType::Range;
  }
  if (text == "instant") {
    return QueryType::Instant;
  }
  return errors::Format("invalid queryType: %s", text);
}

Result<Direction> ParseDirection(std::string_view text) {
  if (text.empty() || text == "backward") {
    return Direction::Backward;
  }
  if (text == "forward") {
    return Direction::Forward;
  }
  return errors::Format("invalid queryDirection: %s", text);
}

// Takes the longer of the interval times the resolution and the shortest step that keeps a series
// within MaxPoints. An interval of 15s with resolution 2 over one hour gives 30s, as 3600s / 11000
// is only about 327ms. Over 30 days the limit wins: 2592000s / 11000 is about 235.636s, which
// becomes 235637ms.
Duration CalculateStep(Duration interval, Duration timeRange, int64_t resolution) {
  const bool isOffered = (resolution >= 1 && resolution <= 5) || resolution == 10;
  const int64_t factor = isOffered ? resolution : 1;
  // Room for rounding up.
  constexpr Duration Longest = Duration::max() - 1ms;
  // Comparing with the divided limit avoids a multiplication that could overflow; an interval too
  // long for it is capped.
  const Duration wanted = interval < Longest / factor ? interval * factor : Longest;
  // Rounding up matters, as a step rounded down could give more points than allowed.
  return std::chrono::ceil<std::chrono::milliseconds>(std::max(wanted, timeRange / MaxPoints));
}

Result<ZephrinlogQuery> ParseOne(const backend::DataQuery& query) {
  const auto model = TRY(json::Unmarshal<QueryJSONModel>(query.JSON));
  const Duration timeRange = query.TimeRange.Duration();
  ZephrinlogQuery parsed;
  // The variables get the plain interval, before the resolution is applied: at 15s and resolution
  // 2, `$__interval` is 15s while the step is 30s.
  parsed.Expr = InterpolateVariables(model.Expr, query.Interval, timeRange);
  parsed.QueryType = TRY(ParseQueryType(model.QueryType));
  parsed.Direction = TRY(ParseDirection(model.Direction));
  parsed.Step = CalculateStep(query.Interval, timeRange, model.Resolution);
  parsed.MaxLines = model.MaxLines;
  parsed.LegendFormat = model.LegendFormat;
  parsed.Start = query.TimeRange.From;
  parsed.End = query.TimeRange.To;
  parsed.RefID = query.RefID;
  parsed.VolumeQuery = model.VolumeQuery;
  return parsed;
}

}  // namespace

// Gives the same words that ParseDirection accepts.
std::string_view String(Direction direction) {
  return direction == Direction::Forward ? "forward" : "backward";
}

Result<std::vector<ZephrinlogQuery>> ParseQuery(const backend::QueryDataRequest& request) {
  std::vector<ZephrinlogQuery> queries;
  for (const backend::DataQuery& query : request.Queries) {
    queries.push_back(TRY(ParseOne(query)));
  }
  return queries;
}

std::string InterpolateVariables(std::string_view expr, Duration interval, Duration timeRange) {
  const std::string intervalMS = text::ToString(interval / 1ms);
  const std::string intervalText = intervalv2::FormatDuration(interval);
  // Fractions of a millisecond are dropped here. The seconds below are rounded from this number
  // instead, so 1499 gives 1 and 1500 gives 2.
  const int64_t milliseconds = timeRange / 1ms;
  const std::string rangeMS = text::ToString(milliseconds);
  const std::string rangeS = text::ToString(std::llround(static_cast<double>(milliseconds) / 1000));

  // A longer name goes before those that it begins with.
  const std::pair<std::string_view, std::string> variables[] = {
      {"$__interval_ms", intervalMS},  {"$__interval", intervalText}, {"$__range_ms", rangeMS},
      {"$__range_s", rangeS},          {"$__range", rangeS + "s"},    {"${__interval_ms}", intervalMS},
      {"${__interval}", intervalText}, {"${__range_ms}", rangeMS},    {"${__range_s}", rangeS},
      {"${__range}", rangeS + "s"},
  };
  std::string text(expr);
  // The variables are replaced one after the other in the listed order. If `$__interval` came
  // first, `$__interval_ms` would turn into "15s_ms". The forms in braces end with their brace, so
  // none of them begins another.
  for (const auto& [variable, value] : variables) {
    text = text::ReplaceAll(text, variable, value);
  }
  return text;
}

}  // namespace lumeris::zephrinlog
