/*
 * Turns the answers of a search into data frames, one set for each query. ResponseParser descends
 * through the nested groups and keeps the labels of the buckets it is inside in `path`. At the
 * innermost level a date histogram becomes series at once, while any other grouping only collects
 * rows, from which Parse builds a single table after the descent. Naming comes last, because a
 * name depends on how many kinds the whole answer shows. Points, rows and labels refer to the
 * answer and the query without copying them, so both must outlive the parser.
 */
#include "pkg/tsdb/elasticsearch/response_parser.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <span>

#include "base/json/json.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/tsdb/elasticsearch/names.h"
#include "plugin-sdk/data/field_config.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::elasticsearch {
namespace {

/// What an outer bucket says of everything inside it. One without a key says nothing.
struct Label {
  // Views the field in the query's grouping or a literal, so it stays valid as long as the query
  // does.
  std::string_view Name;
  std::optional<std::string> Value;
};

/// A bucket of a date histogram.
struct Point {
  Time At;
  const json::Value* Bucket;
};

/// A bucket of any other kind.
struct Row {
  size_t Parent;  ///< The index of its labels.
  const json::Value* Bucket;
};

/// Some numbers come as texts.
std::optional<double> CastToFloat(const json::Value& value) {
  if (const std::optional<std::string_view> text = value.AsString()) {
    const Result<double> number = text::ParseFloat(*text);
    // A text that is no number, or that reads as NaN, counts as no value and later becomes a null
    // in the column.
    return number && !std::isnan(*number) ? std::optional(*number) : std::nullopt;
  }
  return value.AsDouble();
}

// The formatted key is preferred to the raw one: a bucket with key 1 and "key_as_string" of "true"
// is labelled "true". A key that is neither a text nor a 64-bit integer gives nothing, and series
// then go without that label.
std::optional<std::string> KeyText(const json::Value& bucket) {
  for (const std::string_view name : {"key_as_string", "key"}) {
    if (const std::optional<std::string_view> text = bucket[name].AsString()) {
      return std::string(*text);
    }
  }
  const std::optional<int64_t> number = bucket["key"].AsInt64();
  return number ? std::optional(text::FormatInt(*number)) : std::nullopt;
}

/// The names of the extended statistics that the query shows.
std::vector<std::string_view> ChosenStats(const MetricAgg& metric) {
  std::vector<std::string_view> names;
  for (const json::Member& member : metric.Meta.Interface().Members()) {
    // Anything but a plain true counts as not chosen. The names are views into the metric's
    // `Meta`.
    if (member.GetValue().AsBool().value_or(false)) {
      names.push_back(member.Key());
    }
  }
  return names;
}

// The query names the two bounds as flat members, but the answer nests them in one object, so
// these names are translated before the lookup.
const json::Value& ExtendedStat(const json::Value& stats, std::string_view name) {
  if (name == "std_deviation_bounds_upper") {
    return stats["std_deviation_bounds"]["upper"];
  }
  if (name == "std_deviation_bounds_lower") {
    return stats["std_deviation_bounds"]["lower"];
  }
  return stats[name];
}

template <class Element>
void PushOrNull(data::Field& field, std::optional<Element> element) {
  element ? field.Push(*std::move(element)) : field.PushNull();
}

/// Reads the answer to one query: groups within groups, of which the innermost are the points of series or the rows of
/// one table.
class ResponseParser {
 public:
  explicit ResponseParser(const Query& query) : query(query) {
    const auto histogram = std::ranges::find(query.BucketAggs, "date_histogram", &BucketAgg::Type);
    if (histogram != query.BucketAggs.end()) {
      // Negative settings are raised to 0 before the cast, which would otherwise turn -1 into a
      // huge count. Without a date histogram `edges` stays 0 and Trim keeps everything.
      edges = static_cast<size_t>(std::max<int64_t>(IntegerOrTextIn(histogram->Settings, "trimEdges").value_or(0), 0));
    }
  }

  /// Nothing when the answer holds neither series nor a table, not even an empty one.
  Result<std::optional<data::Frames>> Parse(const json::Value& aggregations);

 private:
  Result<> ProcessBuckets(const json::Value& aggregations);
  Result<> ProcessOuterBucket(Label label, const json::Value& bucket);

  void ProcessMetrics(std::span<const json::Value> buckets);
  void ProcessMetric(const MetricAgg& metric, const std::vector<Point>& points);
  template <class ValueIn>
  data::Labels& AddSeries(const MetricAgg& metric, std::string kind, std::string field,
                          const std::vector<Point>& points, ValueIn valueIn);

  Result<> ProcessAggregationDocs(const BucketAgg& agg, std::span<const json::Value> buckets);
  data::FramePtr NewTable() const;

  void NameFields();

  /// Leaves out what the query cuts off at both ends, unless nothing would remain.
  template <class Item>
  std::span<const Item> Trim(const std::vector<Item>& items) const {
    const std::span<const Item> all(items);
    // The test holds exactly when more than twice `edges` items exist, and it avoids doubling a
    // large `edges` before that is known. With 2 edges, 5 items leave the middle one, while 4
    // items would leave none and are all kept.
    return (all.size() + 1) / 2 > edges ? all.subspan(edges, all.size() - 2 * edges) : all;
  }

  const Query& query;
  size_t edges = 0;
  std::vector<Label> path;  // Leads to the buckets that are being read, the outermost first.
  std::vector<Shown> shown;

  const BucketAgg* tableAgg = nullptr;      // None as long as there is no table.
  std::vector<std::vector<Label>> parents;  // Paths in the order of their labels' names.
  std::vector<Row> rows;
};

Result<std::optional<data::Frames>> ResponseParser::Parse(const json::Value& aggregations) {
  TRY(ProcessBuckets(aggregations));
  if (!rows.empty()) {
    shown.push_back({.Frame = NewTable()});
  }
  // `tableAgg` tells an empty table from no table at all: the former gives an empty list of
  // frames, the latter nothing.
  if (shown.empty() && tableAgg == nullptr) {
    return std::nullopt;
  }
  // Must run before the loop below, which moves the frames out of `shown`.
  NameFields();
  data::Frames frames;
  for (Shown& each : shown) {
    frames.push_back(std::move(each.Frame));
  }
  return frames;
}

// Buckets hold their inner groups beside metrics and counts, so a member counts as a group only if
// its name is the id of one of the query's groupings. ProcessOuterBucket calls back into this
// method for the next level.
Result<> ResponseParser::ProcessBuckets(const json::Value& aggregations) {
  for (const json::Member& member : aggregations.Members()) {
    const auto agg = std::ranges::find(query.BucketAggs, member.Key(), &BucketAgg::ID);
    if (agg == query.BucketAggs.end()) {
      continue;  // A metric, or what the bucket says of itself.
    }
    const json::Value& buckets = member.GetValue()["buckets"];
    // The length of `path` is the current depth. With three groupings, lengths 0 and 1 are outer
    // levels and length 2 is the innermost.
    if (path.size() + 1 < query.BucketAggs.size()) {
      for (const json::Value& bucket : buckets.Items()) {
        TRY(ProcessOuterBucket({agg->Field, KeyText(bucket)}, bucket));
      }
      // Filters answer with an object keyed by the filter instead of a list. The key then serves
      // as the label's value, under the fixed name "filter".
      for (const json::Member& bucket : buckets.Members()) {
        TRY(ProcessOuterBucket({"filter", std::string(bucket.Key())}, bucket.GetValue()));
      }
    } else if (agg->Type == "date_histogram") {
      ProcessMetrics(buckets.Items());
    } else {
      TRY(ProcessAggregationDocs(*agg, buckets.Items()));
    }
  }
  return {};
}

Result<> ResponseParser::ProcessOuterBucket(Label label, const json::Value& bucket) {
  // The label is on `path` just while its bucket is read, so siblings don't inherit it. After a
  // failure it stays there, which doesn't matter because the whole parse ends.
  path.push_back(std::move(label));
  TRY(ProcessBuckets(bucket));
  path.pop_back();
  return {};
}

void ResponseParser::ProcessMetrics(std::span<const json::Value> buckets) {
  std::vector<Point> points;
  for (const json::Value& bucket : buckets) {
    // Buckets without a readable key are dropped here, once for all metrics, as they have no place
    // in time.
    if (const std::optional<double> key = CastToFloat(bucket["key"])) {
      // Keys are milliseconds since the Unix epoch. They pass through a double because CastToFloat
      // accepts both numbers and texts.
      points.push_back({Time::FromUnixMilli(data::TruncateClamped<int64_t>(*key)).UTC(), &bucket});
    }
  }
  for (const MetricAgg& metric : query.Metrics) {
    if (!metric.Hide) {
      ProcessMetric(metric, points);
    }
  }
}

void ResponseParser::ProcessMetric(const MetricAgg& metric, const std::vector<Point>& points) {
  const std::string& id = metric.ID;
  if (metric.Type == "count") {
    AddSeries(metric, metric.Type, "", points, [](const json::Value& bucket) -> auto& { return bucket["doc_count"]; });
  } else if (metric.Type == "percentiles") {
    // The first bucket decides which percentiles get a series; later buckets are only asked for
    // those. Without points the value is null and no series arises. It is a named variable because
    // the keys used in the loop belong to it.
    const json::Value first = points.empty() ? json::Value() : *points.front().Bucket;
    for (const json::Member& percentile : first[id]["values"].Members()) {
      AddSeries(metric, text::Concat("p", percentile.Key()), metric.Field, points,
                [&](const json::Value& bucket) -> auto& { return bucket[id]["values"][percentile.Key()]; });
    }
  } else if (metric.Type == "top_metrics") {
    // One series for each field listed in the settings, read from the first of the bucket's top
    // entries.
    for (const json::Value& entry : metric.Settings.Interface()["metrics"].Items()) {
      if (const std::optional<std::string_view> field = entry.AsString()) {
        AddSeries(metric, metric.Type, std::string(*field), points,
                  [&](const json::Value& bucket) -> auto& { return bucket[id]["top"].At(0)["metrics"][*field]; });
      }
    }
  } else if (metric.Type == "extended_stats") {
    for (const std::string_view name : ChosenStats(metric)) {
      AddSeries(metric, std::string(name), metric.Field, points,
                [&](const json::Value& bucket) -> auto& { return ExtendedStat(bucket[id], name); });
    }
  } else {
    // A pipeline metric has no result for a bucket in which it found nothing to compute with.
    std::vector<Point> answered;
    // Such buckets are left out rather than shown as nulls. This happens before AddSeries trims,
    // so the edges are counted among the buckets that answered.
    std::ranges::copy_if(points, std::back_inserter(answered),
                         [&](const Point& point) { return (*point.Bucket)[id].IsObject(); });
    data::Labels& labels =
        AddSeries(metric, metric.Type, metric.Field, answered, [&](const json::Value& bucket) -> auto& {
          // A normalized value, where the server gives one, takes precedence over the plain value.
          const json::Value* const normalized = bucket[id].Find("normalized_value");
          return normalized != nullptr ? *normalized : bucket[id]["value"];
        });
    // Lets an alias use {{metricId}}. Without an alias the label is withheld, since GetFieldName
    // would join the id into the visible name.
    if (!query.Alias.empty()) {
      labels.insert_or_assign("metricId", id);
    }
  }
}

template <class ValueIn>
data::Labels& ResponseParser::AddSeries(const MetricAgg& metric, std::string kind, std::string field,
                                        const std::vector<Point>& points, ValueIn valueIn) {
  data::Labels labels;
  // Goes from the outermost level inwards, so when two levels group by the same field the inner
  // value replaces the outer one.
  for (const Label& label : path) {
    if (label.Value) {
      labels.insert_or_assign(std::string(label.Name), *label.Value);
    }
  }
  const std::span<const Point> kept = Trim(points);
  const data::FieldPtr times = data::NewField<Time>("time");
  const data::FieldPtr values = data::NewField<data::Optional<double>>("value", std::move(labels));
  times->Reserve(static_cast<int64_t>(kept.size()));
  values->Reserve(static_cast<int64_t>(kept.size()));
  for (const Point& point : kept) {
    times->Push(point.At);
    // An unreadable value still pushes a null, which keeps both columns equally long.
    PushOrNull(*values, CastToFloat(valueIn(*point.Bucket)));
  }
  // The values go last, where GetFieldName looks for the labels. This entry also keeps the field
  // alive, so the reference returned below stays valid for the caller.
  shown.push_back({data::NewFrame("", {times, values}), std::move(kind), std::move(field), &metric});
  return *values->Labels;
}

Result<> ResponseParser::ProcessAggregationDocs(const BucketAgg& agg, std::span<const json::Value> buckets) {
  // Set before any bucket is read, so that a grouping without buckets still counts as a table in
  // Parse.
  tableAgg = &agg;
  for (const json::Value& bucket : buckets) {
    if (const json::Value& key = bucket["key"]; !key.IsString()) {
      // The number itself is discarded; the call serves to fail the parse when a key is neither a
      // text nor a number.
      TRY(simplejson::Json(key).Float64());
    }
    // The index is that of the path added after the loop, so nothing may be added to `parents` in
    // between. All buckets of this call share it.
    rows.push_back({parents.size(), &bucket});
  }
  parents.push_back(path);
  // Sorting gives each path the same order of names, so one position means one column in all of
  // them. The sort is stable to keep levels with equal names in their order of nesting.
  std::ranges::stable_sort(parents.back(), {}, &Label::Name);
  return {};
}

/// The labels come first, then the key and the metrics, hidden ones too. Columns may have equal names. Once one key is
/// a text, all are.
data::FramePtr ResponseParser::NewTable() const {
  const data::FramePtr table = data::NewFrame("");
  const std::span<const Row> kept = Trim(rows);
  // The type of the column follows from the optional that `cellOf` returns. `kept.front()` is only
  // inspected for its type and never evaluated.
  const auto addColumn = [&](std::string_view name, auto cellOf) {
    using Element = typename decltype(cellOf(kept.front()))::value_type;
    const data::FieldPtr column = data::NewField<data::Optional<Element>>(std::string(name));
    column->Reserve(static_cast<int64_t>(kept.size()));
    for (const Row& row : kept) {
      PushOrNull(*column, cellOf(row));
    }
    table->Fields.push_back(column);
  };

  // There is one label for each level but the innermost, and rows are collected at that depth
  // alone, so all paths have this length. The first path exists because Parse builds a table only
  // when there are rows.
  for (size_t label = 0; label + 1 < query.BucketAggs.size(); ++label) {
    addColumn(parents.front()[label].Name, [&](const Row& row) { return parents[row.Parent][label].Value; });
  }

  const auto hasTextKey = [](const Row& row) { return (*row.Bucket)["key"].IsString(); };
  // Just the rows that survive trimming decide the type, so a text key that was cut off doesn't
  // turn the column into texts.
  if (std::ranges::any_of(kept, hasTextKey)) {
    addColumn(tableAgg->Field, [&](const Row& row) {
      const json::Value& key = (*row.Bucket)["key"];
      return std::optional(hasTextKey(row) ? std::string(*key.AsString()) : key.NumberText());
    });
  } else {
    addColumn(tableAgg->Field, [](const Row& row) { return (*row.Bucket)["key"].AsDouble(); });
  }

  for (const MetricAgg& metric : query.Metrics) {
    std::string name = GetMetricName(metric.Type);
    if (metric.Type == "count") {
      addColumn(name, [](const Row& row) { return CastToFloat((*row.Bucket)["doc_count"]); });
    } else if (metric.Type == "extended_stats") {
      const std::vector<std::string_view> stats = ChosenStats(metric);
      // Guards `stats[0]`: with no statistic chosen, the metric gets no column.
      if (!stats.empty()) {
        addColumn(name, [&](const Row& row) { return CastToFloat(ExtendedStat((*row.Bucket)[metric.ID], stats[0])); });
      }
    } else {
      // The field is added only where the kind alone would be ambiguous: a single average is
      // "Average", two are "Average bytes" and "Average cpu". Scripts are told apart by their
      // text.
      if (std::ranges::count(query.Metrics, metric.Type, &MetricAgg::Type) > 1) {
        name = metric.Type == "bucket_script" ? metric.Settings.Get("script").MustString()
                                              : text::Concat(name, " ", metric.Field);
      }
      addColumn(name, [&](const Row& row) { return CastToFloat((*row.Bucket)[metric.ID]["value"]); });
    }
  }
  return table;
}

// Takes two passes, since the number of distinct kinds must be known before the first name is
// made. All fields of a frame, the time included, get the same name.
void ResponseParser::NameFields() {
  std::set<std::string_view> kinds;
  for (const Shown& each : shown) {
    kinds.insert(each.Kind);
  }
  for (const Shown& each : shown) {
    const std::string name = GetFieldName(query, each, kinds.size());
    for (const data::FieldPtr& field : each.Frame->Fields) {
      field->SetConfig({.DisplayNameFromDS = name});
    }
  }
}

// An error reported by the server becomes part of this query's entry, beside an empty frame, and
// leaves the other queries alone. An answer that can't be parsed fails the call instead.
Result<backend::DataResponse> ParseResponse(const es::SearchResponse& response, const Query& query) {
  backend::DataResponse entry;
  if (response.Error.IsNull()) {
    entry.Frames = TRY(ResponseParser(query).Parse(response.Aggregations));
  } else {
    const std::string reason = es::ErrorReason(response.Error);
    entry.Frames = {data::NewFrame("")};
    entry.Error = errors::New(reason.empty() ? "Unknown elasticsearch error response" : reason);
  }
  return entry;
}

}  // namespace

Result<backend::QueryDataResponse> GetTimeSeries(const es::MultiSearchResponse& response,
                                                 const std::vector<Query>& queries) {
  backend::QueryDataResponse answer;
  // Answers belong to queries by position alone. If the lists differ in length, the surplus of the
  // longer one is ignored.
  for (size_t index = 0; index < std::min(response.Responses.size(), queries.size()); ++index) {
    // A failure here ends the whole call, and the entries already made are dropped.
    backend::DataResponse entry = TRY(ParseResponse(response.Responses[index], queries[index]));
    // The exchange was one for all queries, so one of them shows it.
    const json::Value exchange =
        index == 0 && response.DebugInfo ? TRY(json::ToValue(*response.DebugInfo)) : json::Value();
    if (entry.Frames) {
      for (const data::FramePtr& frame : *entry.Frames) {
        frame->SetMeta({.Custom = exchange});
      }
    }
    // Two queries with the same id share one entry, and the later answer replaces the earlier.
    answer.Responses.insert_or_assign(queries[index].RefID, std::move(entry));
  }
  return answer;
}

}  // namespace lumeris::elasticsearch
