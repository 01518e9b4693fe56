#pragma once

// A panel's query, as its editor stores it.

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/components/simplejson/simplejson.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::elasticsearch {

/// One level of grouping. Its settings are always an object, whose numbers keep their text.
struct BucketAgg {
  std::string Field;
  std::string ID;  ///< Its key in the search and in the answer.
  simplejson::Json Settings;
  std::string Type;  ///< "date_histogram", "histogram", "terms", "filters" or "geohash_grid".
};

/// What is computed in each of the innermost buckets.
struct MetricAgg {
  std::string Field;
  bool Hide = false;  ///< Asked for, but not shown as a series.
  std::string ID;
  std::string PipelineAggregate;                         ///< The id of the metric that a pipeline metric reads.
  std::map<std::string, std::string> PipelineVariables;  ///< By their names, the ids of the metrics behind them.
  simplejson::Json Settings;                             ///< Always an object, like `Meta`.
  simplejson::Json Meta;                                 ///< What to show of the answer.
  std::string Type;
};

struct Query {
  std::string TimeField;
  std::string RawQuery;               ///< A filter in the server's own query language.
  std::vector<BucketAgg> BucketAggs;  ///< The outermost first.
  std::vector<MetricAgg> Metrics;
  std::string Alias;  ///< Names the series; `AliasPlaceholderPattern` finds its placeholders.
  std::string Interval;
  std::string RefID;
  int64_t MaxDataPoints = 0;
};

/// In the order of the request. One that cannot be read fails them all.
Result<std::vector<Query>> ParseQueries(const std::vector<backend::DataQuery>& queries);

/// A whole number of the settings, which some editors store as a text.
std::optional<int64_t> IntegerOrTextIn(const simplejson::Json& settings, std::string_view key);

/// {{name}}, with any characters between the braces.
inline constexpr std::string_view AliasPlaceholderPattern = R"(\{\{([\s\S]+?)\}\})";

/// What people read for a kind of metric, such as "Average" for "avg"; empty for an unknown one.
std::string_view MetricTypeLabel(std::string_view type);
/// What people read for a member of the extended statistics, such as "Avg" for "avg"; empty for an unknown one.
std::string_view ExtendedStatLabel(std::string_view statistic);

/// Whether the kind reads other metrics rather than a field of the documents.
bool IsPipelineAgg(std::string_view type);
/// Whether the kind reads several other metrics, through named variables.
bool IsPipelineAggWithMultipleBucketPaths(std::string_view type);
/// Whether the settings of the kind may hold a script.
bool IsMetricAggregationWithInlineScriptSupport(std::string_view type);

}  // namespace lumeris::elasticsearch
