/*
 * Turns queries into the JSON bodies of a multi-search, one request for each query and in the same
 * order. BuildSearches gets the time range in milliseconds and an interval for each query, and
 * BuildSearch writes the body: a filter, then either nested aggregations or a request for raw
 * documents. AggBuilder keeps a pointer to the level it is filling; groupings move it inwards, so
 * they must all be added before the metrics. The queries are changed on the way: groupings that
 * cannot be sent are removed and settings are converted, and the parser of the answers relies on
 * queries in that state.
 */
#include "pkg/tsdb/elasticsearch/search.h"

#include <cmath>
#include <functional>
#include <map>

#include "base/json/json.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::elasticsearch {
namespace {

// The members of these records go to the server in the order of their descriptions.

struct ExtendedBounds {
  // Both ends are milliseconds since the epoch, taken from the time range of the search.
  int64_t Min = 0;
  int64_t Max = 0;
};
DESCRIBE(ExtendedBounds, FIELD(Min, .json = "min"), FIELD(Max, .json = "max"));

// An empty interval, offset or time zone is left out of the JSON, while the format and the minimum
// count are written whatever they hold.
struct DateHistogramAgg {
  std::string Field;
  std::string FixedInterval;
  int64_t MinDocCount = 0;
  std::optional<std::string> Missing;
  // The type has to be qualified because the member has the same name and would otherwise hide it.
  elasticsearch::ExtendedBounds ExtendedBounds;
  std::string Format;
  std::string Offset;
  std::string TimeZone;
};
DESCRIBE(DateHistogramAgg, FIELD(Field, .json = "field"), FIELD(FixedInterval, .json = "fixed_interval,omitempty"),
         FIELD(MinDocCount, .json = "min_doc_count"), FIELD(Missing, .json = "missing,omitempty"),
         FIELD(ExtendedBounds, .json = "extended_bounds"), FIELD(Format, .json = "format"),
         FIELD(Offset, .json = "offset,omitempty"), FIELD(TimeZone, .json = "time_zone,omitempty"));

struct HistogramAgg {
  int64_t Interval = 0;
  std::string Field;
  int64_t MinDocCount = 0;
  std::optional<int64_t> Missing;
};
DESCRIBE(HistogramAgg, FIELD(Interval, .json = "interval,omitempty"), FIELD(Field, .json = "field"),
         FIELD(MinDocCount, .json = "min_doc_count"), FIELD(Missing, .json = "missing,omitempty"));

struct TermsAggregation {
  std::string Field;
  int64_t Size = 0;
  // Written even when no order applies, so it starts as an empty object instead of null.
  json::Value Order = json::Value::Object();
  // Has no default here, unlike in the histograms: without the setting, the server's own minimum
  // applies.
  std::optional<int64_t> MinDocCount;
  std::optional<std::string> Missing;
};
DESCRIBE(TermsAggregation, FIELD(Field, .json = "field"), FIELD(Size, .json = "size"), FIELD(Order, .json = "order"),
         FIELD(MinDocCount, .json = "min_doc_count,omitempty"), FIELD(Missing, .json = "missing,omitempty"));

struct GeoHashGridAggregation {
  std::string Field;
  int64_t Precision = 0;
};
DESCRIBE(GeoHashGridAggregation, FIELD(Field, .json = "field"), FIELD(Precision, .json = "precision"));

/// A grouping or a metric, with those inside it by their ids.
struct Aggregation {
  std::string Type;
  // JSON that was finished when the aggregation was added, so one type can hold the bodies of all
  // kinds of aggregations.
  json::Raw Body;
  std::map<std::string, Aggregation> Aggs;

  // The name of the last member is the aggregation's type, which a fixed description cannot
  // express. A grouping by host with an average inside gives {"aggs": {"1": {"avg": ...}},
  // "terms": {...}}; without inner ones "aggs" is left out.
  Result<> WriteJSON(json::Writer& writer) const {
    writer.BeginObject();
    if (!Aggs.empty()) {
      writer.Key("aggs");
      TRY(json::Write(writer, Aggs));
    }
    writer.Key(Type).Raw(Body.Text).EndObject();
    return writer.Status();
  }
};

DESCRIBE_OPAQUE(Aggregation);

using AggArray = std::map<std::string, Aggregation>;

// A grouped search fills Aggs and leaves Size at 0, which is written because the server would
// otherwise add ten documents. A search for raw documents sets the other members instead.
struct SearchBody {
  AggArray Aggs;
  std::vector<std::string> DocValueFields;
  json::Value Query;
  json::Value ScriptFields;
  int64_t Size = 0;
  json::Value Sort;
};
DESCRIBE(SearchBody, FIELD(Aggs, .json = "aggs,omitempty"), FIELD(DocValueFields, .json = "docvalue_fields,omitempty"),
         FIELD(Query, .json = "query"), FIELD(ScriptFields, .json = "script_fields,omitempty"),
         FIELD(Size, .json = "size"), FIELD(Sort, .json = "sort,omitempty"));

// Serves both as the number of terms and as the number of raw documents.
constexpr int64_t DefaultSize = 500;
constexpr int64_t DefaultGeoHashPrecision = 3;
constexpr int64_t DefaultHistogramInterval = 1000;

/// Far more than the server takes. Without a limit, a query of a few megabytes would exhaust the stack.
constexpr size_t MaxLevels = 200;

// A value of another type counts as missing, so the caller's default applies: an interval stored
// as the number 60000 ends up as "auto".
std::optional<std::string> TextIn(const simplejson::Json& settings, std::string_view key) {
  const json::Value& value = settings.Interface()[key];
  return value.IsString() ? std::optional(std::string(*value.AsString())) : std::nullopt;
}

std::optional<int64_t> IntegerIn(const simplejson::Json& settings, std::string_view key) {
  return settings.Interface()[key].AsInt64();
}

/// The server is not asked to group by an unknown type, nor by filters of which there are none.
bool CanGroup(const BucketAgg& agg) {
  if (agg.Type == "filters") {
    return !agg.Settings.Get("filters").MustArray().empty();
  }
  return agg.Type == "date_histogram" || agg.Type == "histogram" || agg.Type == "terms" || agg.Type == "geohash_grid";
}

json::Value QueryStringFilter(std::string_view query) {
  return json::Value::Object({{"query_string", json::Value::Object({{"analyze_wildcard", true}, {"query", query}})}});
}

// Both ends are included. For the field "@t" the result is {"range": {"@t": {"format":
// "epoch_millis", "gte": from, "lte": to}}}.
json::Value TimeFilter(const std::string& timeField, int64_t from, int64_t to) {
  const json::Value bounds = json::Value::Object({{"format", "epoch_millis"}, {"gte", from}, {"lte", to}});
  return json::Value::Object({{"range", json::Value::Object({{timeField, bounds}})}});
}

json::Value Filters(const Query& query, const std::string& timeField, int64_t from, int64_t to) {
  json::Value filter = TimeFilter(timeField, from, to);
  // A query of nothing but spaces adds no condition, and the filter is then the time range alone
  // instead of a list.
  if (!text::TrimSpace(query.RawQuery).empty()) {
    filter = json::Value::Array({filter, QueryStringFilter(query.RawQuery)});
  }
  return json::Value::Object({{"bool", json::Value::Object({{"filter", filter}})}});
}

/// The body with all settings added as they are, except for nulls and those without a name.
json::Value WithSettings(json::Value body, const simplejson::Json& settings) {
  for (const json::Member& member : settings.Interface().Members()) {
    if (!member.Key().empty() && !member.GetValue().IsNull()) {
      body.Set(member.Key(), member.GetValue());
    }
  }
  return body;
}

// Replaces a text such as "0.5" by the number 0.5. Other texts stay as they are, and so do
// infinities and NaN, which JSON cannot express as numbers.
void SetFloatPath(simplejson::Json& settings, const simplejson::Path& path) {
  const simplejson::Json value = settings.GetPath(path);
  if (const Result<std::string> text = value.String()) {
    if (const Result<double> number = text::ParseFloat(*text); number && std::isfinite(*number)) {
      settings.SetPath(path, *number);
    }
  }
}

/// Editors store some numbers as texts, and once stored scripts as objects.
void PrepareSettings(MetricAgg& metric) {
  if (metric.Type == "moving_avg") {
    SetFloatPath(metric.Settings, {"window"});
    SetFloatPath(metric.Settings, {"predict"});
    // These belong to the model of the moving average and sit one level deeper, in a member that
    // is itself called "settings".
    for (const std::string_view key : {"alpha", "beta", "gamma", "period"}) {
      SetFloatPath(metric.Settings, {"settings", key});
    }
  } else if (metric.Type == "serial_diff") {
    SetFloatPath(metric.Settings, {"lag"});
  }
  if (IsMetricAggregationWithInlineScriptSupport(metric.Type)) {
    // Turns {"script": {"inline": "x"}} into {"script": "x"}. This changes the query itself, which
    // is how GetTimeSeries later gets its scripts as plain texts.
    if (const Result<std::string> script = metric.Settings.GetPath({"script", "inline"}).String()) {
      metric.Settings.Set("script", *script);
    }
  }
}

json::Value TopMetrics(const simplejson::Json& settings) {
  json::Value body = json::Value::Object({{"size", "1"}});
  if (const json::Value& fields = settings.Interface()["metrics"]; fields.IsArray()) {
    // Stays null until the first text is found. ["y", 5, "z"] gives [{"field": "y"}, {"field":
    // "z"}]; the 5 is skipped.
    json::Value metrics;
    for (const json::Value& field : fields.Items()) {
      if (field.IsString()) {
        if (metrics.IsNull()) {
          metrics = json::Value::Array();
        }
        metrics.Append(json::Value::Object({{"field", field}}));
      }
    }
    body.Set("metrics", metrics);
  }
  // Sorting needs both settings: an orderBy of "@t" with the order "desc" gives [{"@t": "desc"}].
  // With one of them missing no sort is sent.
  const json::Value* const order = settings.Interface().Find("order");
  const std::optional<std::string> orderBy = TextIn(settings, "orderBy");
  if (order != nullptr && orderBy) {
    body.Set("sort", json::Value::Array({json::Value::Object({{*orderBy, *order}})}));
  }
  return body;
}

// An average of "bytes" with the setting "missing": 0 gives {"field": "bytes", "missing": 0}. The
// field is left out when empty, as for a metric computed by a script alone.
json::Value MetricBody(std::string_view type, const std::string& field, const simplejson::Json& settings) {
  if (type == "top_metrics") {
    return TopMetrics(settings);
  }
  json::Value body = json::Value::Object();
  if (!field.empty()) {
    body.Set("field", field);
  }
  return WithSettings(body, settings);
}

/// Builds the tree of aggregations from the outside inwards.
class AggBuilder {
 public:
  // Keeps pointers to the metrics, views of their ids and a pointer to the outermost level. The
  // query and the map must therefore outlive the builder, and while it is in use metrics may be
  // changed in place but not added, removed or given other ids.
  AggBuilder(const Query& query, AggArray& outermost, int64_t from, int64_t to)
      : level(&outermost), from(from), to(to) {
    for (const MetricAgg& metric : query.Metrics) {
      metrics.emplace(metric.ID, &metric);
    }
  }

  /// Whatever is added next goes inside this one.
  Result<> AddBucketAgg(const BucketAgg& bucketAgg);
  Result<> AddMetric(const MetricAgg& metric);

 private:
  Result<> AddDateHistogramAgg(const BucketAgg& bucketAgg);
  Result<> AddHistogramAgg(const BucketAgg& bucketAgg);
  Result<> AddTermsAgg(const BucketAgg& bucketAgg);
  Result<> AddFiltersAgg(const BucketAgg& bucketAgg);
  Result<> AddGeoHashGridAgg(const BucketAgg& bucketAgg);

  const MetricAgg* FindMetric(std::string_view id) const {
    const auto found = metrics.find(id);
    return found != metrics.end() ? found->second : nullptr;
  }
  std::optional<std::string> BucketPath(const std::string& metricID) const;
  Result<> AddPipeline(const MetricAgg& metric, json::Value bucketPath);

  /// Adds an aggregation, which replaces one with the same id.
  Result<> Add(const std::string& id, const std::string& type, json::Source body) {
    // The body becomes text right away, so it need not outlive the call.
    std::string json = TRY(json::Marshal(body));
    level->insert_or_assign(id, Aggregation{type, {std::move(json)}, {}});
    return {};
  }
  Result<> Nest(const BucketAgg& bucketAgg, json::Source body) {
    TRY(Add(bucketAgg.ID, bucketAgg.Type, body));
    // Elements of a std::map keep their address when others are inserted, so this pointer stays
    // valid while siblings are added.
    level = &level->at(bucketAgg.ID).Aggs;
    return {};
  }

  std::map<std::string_view, const MetricAgg*> metrics;  // Of equal ids the first.
  // The map that receives the next aggregation: at first the one of the search body, later that
  // inside the latest grouping. Not owned.
  AggArray* level;
  const int64_t from;
  const int64_t to;
};

Result<> AggBuilder::AddBucketAgg(const BucketAgg& bucketAgg) {
  if (bucketAgg.Type == "date_histogram") {
    return AddDateHistogramAgg(bucketAgg);
  }
  if (bucketAgg.Type == "histogram") {
    return AddHistogramAgg(bucketAgg);
  }
  if (bucketAgg.Type == "terms") {
    return AddTermsAgg(bucketAgg);
  }
  if (bucketAgg.Type == "filters") {
    return AddFiltersAgg(bucketAgg);
  }
  // What remains is a geohash grid, because BuildSearch has already removed the types that
  // CanGroup rejects.
  return AddGeoHashGridAgg(bucketAgg);
}

Result<> AggBuilder::AddDateHistogramAgg(const BucketAgg& bucketAgg) {
  const simplejson::Json& settings = bucketAgg.Settings;
  // The bounds span the whole time range, so with a minimum count of 0 the server also returns
  // empty buckets at both ends of the data.
  DateHistogramAgg body{.Field = bucketAgg.Field,
                        .FixedInterval = TextIn(settings, "interval").value_or("auto"),
                        .MinDocCount = IntegerOrTextIn(settings, "min_doc_count").value_or(0),
                        .Missing = TextIn(settings, "missing"),
                        .ExtendedBounds = {from, to},
                        .Format = TextIn(settings, "format").value_or("epoch_millis"),
                        .Offset = TextIn(settings, "offset").value_or(""),
                        .TimeZone = TextIn(settings, "timeZone").value_or("")};
  if (body.FixedInterval == "auto") {
    body.FixedInterval = "$__interval_msms";  // The placeholder "$__interval_ms" and its unit.
  }
  // UTC is the server's default; the emptied text is left out of the JSON.
  if (body.TimeZone == "utc") {
    body.TimeZone = "";
  }
  return Nest(bucketAgg, body);
}

Result<> AggBuilder::AddHistogramAgg(const BucketAgg& bucketAgg) {
  const simplejson::Json& settings = bucketAgg.Settings;
  return Nest(bucketAgg, HistogramAgg{.Interval = IntegerIn(settings, "interval").value_or(DefaultHistogramInterval),
                                      .Field = bucketAgg.Field,
                                      .MinDocCount = IntegerIn(settings, "min_doc_count").value_or(0),
                                      .Missing = IntegerIn(settings, "missing")});
}

Result<> AggBuilder::AddTermsAgg(const BucketAgg& bucketAgg) {
  const simplejson::Json& settings = bucketAgg.Settings;
  TermsAggregation body{.Field = bucketAgg.Field,
                        .Size = IntegerOrTextIn(settings, "size").value_or(DefaultSize),
                        .MinDocCount = IntegerIn(settings, "min_doc_count"),
                        .Missing = TextIn(settings, "missing")};
  // A size of 0 asks for the default too, as the server does not accept it.
  if (body.Size == 0) {
    body.Size = DefaultSize;
  }
  const std::optional<std::string> orderBy = TextIn(settings, "orderBy");
  const std::string direction = TextIn(settings, "order").value_or("desc");
  // An order by a metric begins with the metric's id, such as "1" or "1[95.0]".
  const std::string id = orderBy ? orderBy->substr(0, orderBy->find_first_not_of("0123456789")) : "";
  const MetricAgg* const metric = id.empty() ? nullptr : FindMetric(id);
  const bool byCount = metric != nullptr && metric->Type == "count";
  // Counts are not sent as aggregations, so an order by one uses the server's "_count". Other
  // orders keep their text, path included, except that "_term" becomes "_key". Digits that match
  // no metric set no order.
  if (byCount) {
    body.Order.Set("_count", direction);
  } else if (metric != nullptr || (orderBy && id.empty())) {
    body.Order.Set(*orderBy == "_term" ? "_key" : *orderBy, direction);
  }
  // Must come first: it moves the level inside the new grouping, where the metric for the sorting
  // belongs.
  TRY(Nest(bucketAgg, body));
  // The metric is added here without its settings. If this is the innermost grouping, AddMetric
  // later replaces it, under the same id, with the complete one.
  if (metric != nullptr && !byCount) {
    // The server sorts only by what it computes at this level.
    return Add(metric->ID, metric->Type, MetricBody(metric->Type, metric->Field, {}));
  }
  return {};
}

Result<> AggBuilder::AddFiltersAgg(const BucketAgg& bucketAgg) {
  json::Value filters = json::Value::Object();
  for (const simplejson::Json& filter : bucketAgg.Settings.Get("filters").MustArray()) {
    const std::string query = filter.Get("query").MustString();
    const std::string label = filter.Get("label").MustString();
    // The name chosen here comes back as the key of the filter's bucket in the answer, where it
    // becomes a label. Without a label the query text serves as the name.
    filters.Set(label.empty() ? query : label, QueryStringFilter(query));
  }
  return Nest(bucketAgg, json::Value::Object({{"filters", filters}}));
}

Result<> AggBuilder::AddGeoHashGridAgg(const BucketAgg& bucketAgg) {
  return Nest(bucketAgg,
              GeoHashGridAggregation{
                  .Field = bucketAgg.Field,
                  .Precision = IntegerIn(bucketAgg.Settings, "precision").value_or(DefaultGeoHashPrecision)});
}

/// Where a pipeline metric finds the values of another; nothing when the query has no such metric.
std::optional<std::string> AggBuilder::BucketPath(const std::string& metricID) const {
  // An id that is not a whole number finds nothing. If metric 1 is a count and metric 2 an
  // average, "1" gives "_count", "2" gives "2" and an unknown "9" gives nothing.
  const MetricAgg* const metric = text::ParseInt(metricID) ? FindMetric(metricID) : nullptr;
  if (metric == nullptr) {
    return std::nullopt;
  }
  return metric->Type == "count" ? "_count" : metricID;
}

// The path is a text for a metric with one source and an object of names and paths for one with
// several.
Result<> AggBuilder::AddPipeline(const MetricAgg& metric, json::Value bucketPath) {
  json::Value path = json::Value::Object({{"buckets_path", std::move(bucketPath)}});
  return Add(metric.ID, metric.Type, WithSettings(std::move(path), metric.Settings));
}

Result<> AggBuilder::AddMetric(const MetricAgg& metric) {
  if (metric.Type == "count") {
    return {};  // Each bucket says how many documents it has.
  }
  if (IsPipelineAggWithMultipleBucketPaths(metric.Type)) {
    json::Value paths = json::Value::Object();
    // Variables that refer to unknown metrics are skipped. With a = 1 (a count), ab = 2 (an
    // average) and no = 9 (unknown), the paths are {"a": "_count", "ab": "2"}.
    for (const auto& [name, metricID] : metric.PipelineVariables) {
      if (const std::optional<std::string> path = BucketPath(metricID)) {
        paths.Set(name, *path);
      }
    }
    return metric.PipelineVariables.empty() ? Result<>() : AddPipeline(metric, paths);
  }
  if (IsPipelineAgg(metric.Type)) {
    // A pipeline metric whose source is not in the query is left out.
    const std::optional<std::string> path = BucketPath(metric.PipelineAggregate);
    return path ? AddPipeline(metric, *path) : Result<>();
  }
  // Hidden metrics are sent as well, as a pipeline metric may take its values from them.
  return Add(metric.ID, metric.Type, MetricBody(metric.Type, metric.Field, metric.Settings));
}

void AskForRawDocuments(const simplejson::Json& settings, SearchBody& search) {
  // The unmapped type keeps an index that lacks the field from failing the search.
  const json::Value newestFirst = json::Value::Object({{"order", "desc"}, {"unmapped_type", "boolean"}});
  search.Size = IntegerIn(settings, "size").value_or(DefaultSize);
  search.Sort = json::Value::Object({{"@timestamp", newestFirst}});
  search.DocValueFields = {"@timestamp"};
  search.ScriptFields = json::Value::Object();
}

Result<std::string> BuildSearch(Query& query, const std::string& timeField, int64_t from, int64_t to) {
  // Comes before the limit and the choice of branch, so both see just the groupings that are sent.
  // The change stays in the caller's query, whose levels thus match those of the answer.
  std::erase_if(query.BucketAggs, std::not_fn(CanGroup));
  if (query.BucketAggs.size() > MaxLevels) {
    return errors::New("too many bucket aggregations");
  }
  SearchBody search;
  search.Query = Filters(query, timeField, from, to);
  if (!query.BucketAggs.empty()) {
    // Created after the removal above; the loops below do not add or remove metrics, so the
    // builder's pointers to them stay valid.
    AggBuilder builder(query, search.Aggs, from, to);
    for (const BucketAgg& bucketAgg : query.BucketAggs) {
      TRY(builder.AddBucketAgg(bucketAgg));
    }
    // Metrics go into the innermost grouping, hence after all groupings. Each one is prepared
    // first, because AddMetric writes its settings into the JSON at once.
    for (MetricAgg& metric : query.Metrics) {
      PrepareSettings(metric);
      TRY(builder.AddMetric(metric));
    }
  } else if (HasMetricsOrAggregations(query)) {
    // With no groupings left, the condition holds only if a first metric exists and asks for raw
    // documents, so front() is valid.
    AskForRawDocuments(query.Metrics.front().Settings, search);
  }
  return json::Marshal(search);
}

}  // namespace

// Narrower than the name suggests: without groupings, only a first metric of the type
// "raw_document" counts. A query with just an average gives false, and its body has a filter but
// asks for no results.
bool HasMetricsOrAggregations(const Query& query) {
  return !query.BucketAggs.empty() || (!query.Metrics.empty() && query.Metrics.front().Type == "raw_document");
}

// Answers are matched to queries by position, so each query yields exactly one request. The first
// failure ends the whole batch, even though earlier queries have been changed by then.
Result<std::vector<es::SearchRequest>> BuildSearches(const es::Client& client, std::vector<Query>& queries,
                                                     const backend::TimeRange& range) {
  const int64_t from = data::EpochMilliseconds(range.From);
  const int64_t to = data::EpochMilliseconds(range.To);
  std::vector<es::SearchRequest> searches;
  for (Query& query : queries) {
    const Duration minInterval = TRY(client.GetMinInterval(query.Interval));
    std::string body = TRY(BuildSearch(query, client.GetTimeField(), from, to));
    // The interval is computed for each query from its own minimum and number of points, and
    // travels beside the body, which may still contain the interval's placeholder.
    searches.push_back({intervalv2::Calculate(range, minInterval, query.MaxDataPoints), std::move(body)});
  }
  return searches;
}

}  // namespace lumeris::elasticsearch
