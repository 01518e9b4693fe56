/*
 * Turns the stored JSON of panel queries into `Query` values and answers questions about kinds of
 * metrics. ParseQueries hands each query to ParseQuery, which reads the plain members and leaves
 * the two nested lists to ParseBucketAggs and ParseMetrics. A failure at any depth is passed
 * straight up through TRY, so the caller gets all queries or an error, never a part. The questions
 * about kinds are linear searches through the constant tables at the top, and the metric parser
 * asks one of them to decide whether to read variables.
 */
#include "pkg/tsdb/elasticsearch/models.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/text/numbers.h"

namespace lumeris::elasticsearch {
namespace {

using Title = std::pair<std::string_view, std::string_view>;

constexpr std::array<Title, 17> MetricTypeLabels = {{{"count", "Count"},
                                                     {"avg", "Average"},
                                                     {"sum", "Sum"},
                                                     {"max", "Max"},
                                                     {"min", "Min"},
                                                     {"extended_stats", "Extended Stats"},
                                                     {"percentiles", "Percentiles"},
                                                     {"top_metrics", "Top Metrics"},
                                                     {"cardinality", "Unique Count"},
                                                     {"moving_avg", "Moving Average"},
                                                     {"moving_fn", "Moving Function"},
                                                     {"cumulative_sum", "Cumulative Sum"},
                                                     {"derivative", "Derivative"},
                                                     {"serial_diff", "Serial Difference"},
                                                     {"bucket_script", "Bucket Script"},
                                                     {"raw_document", "Raw Document"},
                                                     {"rate", "Rate"}}};

// Kept apart from the metric labels because the two overlap with different texts: "avg" is
// "Average" as a metric but "Avg" as a statistic.
constexpr std::array<Title, 8> ExtendedStatLabels = {{{"avg", "Avg"},
                                                      {"min", "Min"},
                                                      {"max", "Max"},
                                                      {"sum", "Sum"},
                                                      {"count", "Count"},
                                                      {"std_deviation", "Std Dev"},
                                                      {"std_deviation_bounds_upper", "Std Dev Upper"},
                                                      {"std_deviation_bounds_lower", "Std Dev Lower"}}};

constexpr std::array<std::string_view, 6> PipelineMetricTypes = {"moving_avg", "moving_fn",   "cumulative_sum",
                                                                 "derivative", "serial_diff", "bucket_script"};
// An entry here must stand in `PipelineMetricTypes` too. DescribeShown asks about that list first,
// and a kind missing from it would be named by its field instead of its script.
constexpr std::array<std::string_view, 1> MultiPathPipelineTypes = {"bucket_script"};
constexpr std::array<std::string_view, 7> ScriptMetricTypes = {
    "avg", "sum", "max", "min", "extended_stats", "percentiles", "bucket_script"};

// An unknown name gives an empty view, which GetMetricName takes as "no label", so no entry may
// have an empty label. The views point to literals and stay valid for the whole run.
template <size_t Size>
std::string_view Find(const std::array<Title, Size>& labels, std::string_view name) {
  const auto found = std::ranges::find(labels, name, &Title::first);
  return found != labels.end() ? found->second : std::string_view();
}

template <size_t Size>
bool Contains(const std::array<std::string_view, Size>& types, std::string_view type) {
  return std::ranges::find(types, type) != types.end();
}

// A member that is missing, null or of another kind is replaced by a new object. This is what
// keeps the promise that settings and meta are always objects, so readers need no check of their
// own.
simplejson::Json ObjectIn(const simplejson::Json& element, std::string_view key) {
  const simplejson::Json value = element.Get(key);
  return value.Interface().IsObject() ? value : simplejson::New();
}

// The order of the elements is kept, as it is the order of nesting. A missing type or id fails the
// query, since the answer's groups are matched by id and read by type; a missing field is let
// through.
Result<std::vector<BucketAgg>> ParseBucketAggs(const simplejson::Json& model) {
  std::vector<BucketAgg> aggs;
  for (const simplejson::Json& element : model.Get("bucketAggs").MustArray()) {
    BucketAgg agg;
    agg.Type = TRY(element.Get("type").String());
    agg.ID = TRY(element.Get("id").String());
    agg.Field = element.Get("field").MustString();
    agg.Settings = ObjectIn(element, "settings");
    aggs.push_back(std::move(agg));
  }
  return aggs;
}

/// What is no pair of texts is passed over.
std::map<std::string, std::string> ParsePipelineVariables(const simplejson::Json& metric) {
  std::map<std::string, std::string> variables;
  for (const json::Value& element : metric.Get("pipelineVariables").Interface().Items()) {
    const std::optional<std::string_view> name = element["name"].AsString();
    const std::optional<std::string_view> metricID = element["pipelineAgg"].AsString();
    if (name && metricID) {
      // When two entries have the same name, the later one wins.
      variables.insert_or_assign(std::string(*name), std::string(*metricID));
    }
  }
  return variables;
}

// Of a metric's members only the type is required, because it decides how results are read. The
// others fall back to defaults, so a metric without an id or a field still passes.
Result<std::vector<MetricAgg>> ParseMetrics(const simplejson::Json& model) {
  std::vector<MetricAgg> metrics;
  for (const simplejson::Json& element : model.Get("metrics").MustArray()) {
    MetricAgg metric;
    metric.Field = element.Get("field").MustString();
    metric.Hide = element.Get("hide").MustBool();
    metric.ID = element.Get("id").MustString();
    metric.PipelineAggregate = element.Get("pipelineAgg").MustString();
    metric.Settings = ObjectIn(element, "settings");
    metric.Meta = ObjectIn(element, "meta");
    metric.Type = TRY(element.Get("type").String());
    // The type has to be read before this test. Kinds other than "bucket_script" keep an empty
    // map, even if the JSON holds variables for them.
    if (IsPipelineAggWithMultipleBucketPaths(metric.Type)) {
      metric.PipelineVariables = ParsePipelineVariables(element);
    }
    metrics.push_back(std::move(metric));
  }
  return metrics;
}

Result<Query> ParseQuery(const backend::DataQuery& dataQuery) {
  // Text that is not valid JSON ends the parsing here, before any member is read.
  const simplejson::Json model = TRY(simplejson::NewJson(dataQuery.JSON));
  Query query;
  // The one plain member that must be present as a text; the ones read with `Must` calls fall back
  // to a default.
  query.TimeField = TRY(model.Get("timeField").String());
  query.RawQuery = model.Get("query").MustString();
  query.BucketAggs = TRY(ParseBucketAggs(model));
  query.Metrics = TRY(ParseMetrics(model));
  query.Alias = model.Get("alias").MustString();
  query.Interval = model.Get("interval").MustString();
  // The id and the limit of points come from the request around the JSON, not from the JSON
  // itself. GetTimeSeries later files the answer under this id.
  query.RefID = dataQuery.RefID;
  query.MaxDataPoints = dataQuery.MaxDataPoints;
  return query;
}

}  // namespace

Result<std::vector<Query>> ParseQueries(const std::vector<backend::DataQuery>& queries) {
  std::vector<Query> parsed;
  for (const backend::DataQuery& query : queries) {
    parsed.push_back(TRY(ParseQuery(query)));
  }
  return parsed;
}

// A text is decided by parsing alone: "5" gives 5, while "abc" gives nothing and is not tried as a
// number afterwards. Callers can't tell a missing setting from an unreadable one, so each supplies
// its own default, as the response parser does with 0 for "trimEdges".
std::optional<int64_t> IntegerOrTextIn(const simplejson::Json& settings, std::string_view key) {
  const json::Value& value = settings.Interface()[key];
  if (const std::optional<std::string_view> text = value.AsString()) {
    const Result<int64_t> parsed = text::ParseInt(*text);
    return parsed ? std::optional(*parsed) : std::nullopt;
  }
  return value.AsInt64();
}

std::string_view MetricTypeLabel(std::string_view type) {
  return Find(MetricTypeLabels, type);
}

std::string_view ExtendedStatLabel(std::string_view statistic) {
  return Find(ExtendedStatLabels, statistic);
}

bool IsPipelineAgg(std::string_view type) {
  return Contains(PipelineMetricTypes, type);
}

bool IsPipelineAggWithMultipleBucketPaths(std::string_view type) {
  return Contains(MultiPathPipelineTypes, type);
}

bool IsMetricAggregationWithInlineScriptSupport(std::string_view type) {
  return Contains(ScriptMetricTypes, type);
}

}  // namespace lumeris::elasticsearch
