/*
 * Turns a stored query into a script that can be sent. GetQueryModel parses the JSON and fills
 * what is missing from the data source and from defaults; Interpolate then replaces the variables
 * in two passes, the dotted ones first and the $__interval ones after them.
 */
#include "pkg/tsdb/influxdb/flux/query_model.h"

#include "base/json/json.h"
#include "base/regex/regex.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "pkg/tsdb/intervalv2/intervalv2.h"

namespace lumeris::flux {

DESCRIBE(QueryOptions, FIELD(Bucket, .json = "bucket"), FIELD(DefaultBucket, .json = "defaultBucket"),
         FIELD(Organization, .json = "organization"));
DESCRIBE(QueryJSON, FIELD(RawQuery, .json = "query"), FIELD(Options, .json = "options"));

namespace {

std::string InterpolateFluxSpecificVariables(const QueryModel& query) {
  const auto quoted = [](std::string_view name) { return text::Concat("\"", name, "\""); };
  const auto instant = [](const Time& time) { return time.UTC().Format(layouts::RFC3339Nano); };
  // Matches whole runs of letters around a dot, and the word before it may be any: r.bucket is
  // replaced like v.bucket. Unknown names are put back unchanged, so v.bucketName survives.
  static const regex::Regex variable = regex::Regex::MustCompile("[a-zA-Z]+\\.([a-zA-Z]+)");
  return variable.ReplaceAllWith(query.RawQuery, [&](const regex::Match& match) {
    const std::string_view name = match[1];
    return name == "bucket"           ? quoted(query.Options.Bucket)
           : name == "defaultBucket"  ? quoted(query.Options.DefaultBucket)
           : name == "organization"   ? quoted(query.Options.Organization)
           : name == "timeRangeStart" ? instant(query.TimeRange.From)
           : name == "timeRangeStop"  ? instant(query.TimeRange.To)
           : name == "windowPeriod"   ? FormatDuration(query.Interval)
                                      : std::string(match[0]);
  });
}

std::string InterpolateInterval(std::string_view script, Duration interval) {
  // The longer name goes first, since $__interval is its beginning. In the other order an interval
  // of one minute would turn $__interval_ms into 1m_ms.
  const std::string milliseconds = text::ReplaceAll(script, "$__interval_ms", text::ToString(interval / 1ms));
  return text::ReplaceAll(milliseconds, "$__interval", intervalv2::FormatDuration(interval));
}

}  // namespace

Result<QueryModel> GetQueryModel(const backend::DataQuery& query, const backend::TimeRange& timeRange,
                                 const influxdb::models::DatasourceInfo& info) {
  const auto orElse = [](std::string& text, const std::string& fallback) {
    if (text.empty()) {
      text = fallback;
    }
  };
  QueryModel model;
  // Unmarshalling through the base type limits the JSON to the script and its options; the time
  // range, points and interval are set below.
  QueryJSON& stored = model;
  TRY_OR(json::Unmarshal(query.JSON, stored), errors::Format("error reading query: %w", error));
  // DefaultBucket must be filled before Bucket, which falls back to it. A query with only its own
  // defaultBucket "d" thus reads from "d", not from the data source's bucket.
  orElse(model.Options.DefaultBucket, info.DefaultBucket);
  orElse(model.Options.Bucket, model.Options.DefaultBucket);
  orElse(model.Options.Organization, info.Organization);
  model.TimeRange = timeRange;
  model.MaxDataPoints = query.MaxDataPoints != 0 ? query.MaxDataPoints : 10'000;
  // Anything under a whole millisecond becomes 1ms, as 999us / 1ms is 0, so $__interval_ms never
  // yields 0.
  model.Interval = query.Interval / 1ms != 0 ? query.Interval : 1ms;
  return model;
}

std::string Interpolate(const QueryModel& query) {
  return InterpolateInterval(InterpolateFluxSpecificVariables(query), query.Interval);
}

}  // namespace lumeris::flux
