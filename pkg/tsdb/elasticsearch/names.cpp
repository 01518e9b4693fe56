/*
 * Makes the names under which the fields of a frame are shown. GetFieldName chooses between three
 * sources: the query's alias with its placeholders filled in, the values of the labels, and a
 * description of the metric. The description follows the ids in pipeline metrics back to the
 * query's other metrics, so it needs the whole query and not just the metric at hand.
 */
#include "pkg/tsdb/elasticsearch/names.h"

#include <algorithm>

#include "base/regex/regex.h"
#include "base/text/strings.h"

namespace lumeris::elasticsearch {
namespace {

// A count reads no field, so it stays "Count", whereas "avg" of bytes becomes "Average bytes".
std::string DescribeMetric(std::string_view type, std::string_view field) {
  return type == "count" ? std::string(MetricTypeLabel(type)) : text::Concat(MetricTypeLabel(type), " ", field);
}

/// The script, in which each metric's description stands for its variable.
std::string DescribeScript(const Query& query, const MetricAgg& metric) {
  std::vector<std::pair<std::string, std::string>> variables(metric.PipelineVariables.begin(),
                                                             metric.PipelineVariables.end());
  // "params.ab" must not be taken for "params.a".
  std::ranges::stable_sort(variables, std::ranges::greater(),
                           [](const auto& variable) { return variable.first.size(); });
  std::string script = metric.Settings.Get("script").MustString();
  for (const auto& [name, metricID] : variables) {
    // A variable whose metric is no longer in the query is left in the script as written. With a
    // for the average of bytes and b for a count, "params.a / params.b" becomes "Average bytes /
    // Count".
    const auto read = std::ranges::find(query.Metrics, metricID, &MetricAgg::ID);
    if (read != query.Metrics.end()) {
      script = text::ReplaceAll(script, "params." + name, DescribeMetric(read->Type, read->Field));
    }
  }
  return script;
}

/// The kind of metric with what it reads, as in "Average bytes".
std::string DescribeShown(const Query& query, const Shown& shown) {
  const std::string name = GetMetricName(shown.Kind);
  // Counts and tables leave here. A table has no `Metric`, so this return must stay ahead of the
  // lines that follow the pointer.
  if (shown.Field.empty()) {
    return name;
  }
  if (!IsPipelineAgg(shown.Metric->Type)) {
    return text::Concat(name, " ", shown.Field);
  }
  if (IsPipelineAggWithMultipleBucketPaths(shown.Metric->Type)) {
    return DescribeScript(query, *shown.Metric);
  }
  const auto read = std::ranges::find(query.Metrics, shown.Field, &MetricAgg::ID);
  return read != query.Metrics.end() ? text::Concat(name, " ", DescribeMetric(read->Type, shown.Field)) : "Unset";
}

std::string ExpandAlias(const std::string& alias, const Shown& shown, const data::Labels& labels) {
  // Compiled once, on the first use, and shared by later calls.
  static const regex::Regex placeholder = regex::Regex::MustCompile(AliasPlaceholderPattern);
  return placeholder.ReplaceAllWith(alias, [&](const regex::Match& match) {
    std::string_view name = match[1];
    // The prefix is cut off `name` itself, so "{{term host}}" looks up the label "host".
    if (text::ConsumePrefix(name, "term ")) {
      return std::string(labels.Get(name));
    }
    if (name == "metric") {
      return GetMetricName(shown.Kind);
    }
    if (name == "field") {
      return shown.Field;
    }
    // Any other name is tried as a label. If there is none, the whole match goes back in, braces
    // included, and the reader sees the placeholder unchanged.
    const auto label = labels.find(name);
    return label != labels.end() ? label->second : std::string(match[0]);
  });
}

}  // namespace

// Metric labels are tried first, so "avg" gives "Average" even when it stands for a statistic. A
// percentile such as "p95.0" is in neither table and comes back as it is.
std::string GetMetricName(std::string_view kind) {
  for (const std::string_view label : {MetricTypeLabel(kind), ExtendedStatLabel(kind)}) {
    if (!label.empty()) {
      return std::string(label);
    }
  }
  return std::string(kind);
}

std::string GetFieldName(const Query& query, const Shown& shown, size_t kinds) {
  // Series carry their labels on the last field, the values. The frame must therefore have at
  // least one field, and the values must stay last.
  const data::Labels& labels = shown.Frame->Fields.back()->LabelsOrEmpty();
  if (!query.Alias.empty()) {
    return ExpandAlias(query.Alias, shown, labels);
  }
  if (labels.empty()) {
    return DescribeShown(query, shown);
  }
  const std::string values = text::Join(labels, " ", [](const auto& label) -> auto& { return label.second; });
  // A view into `values`, which has to live until the name is built. With labels "a" and "eu" the
  // name is "a eu", or "a eu Average bytes" once the answer shows more than one kind.
  const std::string_view name = text::TrimSpace(values);
  return kinds == 1 ? std::string(name) : text::Concat(name, " ", DescribeShown(query, shown));
}

}  // namespace lumeris::elasticsearch
