/*
 * These tests run query models through parsing, search building and a real HTTP multisearch, then
 * compare what a local test server received with exact JSON. Send is the path for all of that: the
 * server's handler stores the request body in a member, and Send returns its search lines. The
 * parsed queries stay in another member, so a test can also look at how the build left them. Since
 * whole texts are compared, the order of members and the spelling of numbers count too.
 */
#include "pkg/tsdb/elasticsearch/search.h"

#include "base/http/testkit/test_server.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::elasticsearch {
namespace {

/// Sends queries over the first hour of 2024 to a server that answers nothing.
class SearchTest : public testing::Test {
 protected:
  /// What the server got, without the lines that name the indices.
  Result<std::string> Send(const std::vector<std::string>& models) {
    std::vector<backend::DataQuery> dataQueries;
    for (const std::string& model : models) {
      // An hour over 100 points is 36 seconds a point. The expected texts show it as the rounder
      // 30s, or 30000ms in a date histogram.
      dataQueries.push_back({.RefID = "A", .MaxDataPoints = 100, .JSON = model});
    }
    // Kept in the fixture instead of a local, because BuildSearches changes the queries in place
    // and tests look at them after Send.
    queries = TRY(ParseQueries(dataQueries));
    const es::Client client = TRY(es::OpenClient(*clients, ds, range));
    // The handler stores the body before it writes its answer, so the text is there once this call
    // has succeeded.
    TRY(client.ExecuteMultisearch({}, TRY(BuildSearches(client, queries, range))));
    std::string searches;
    for (const std::string_view line : text::SplitViews(sent, "\n")) {
      // A multisearch body alternates a header line with a search line. Headers are known by their
      // first member, so a header that began differently would show up in the compared text. The
      // empty piece behind the last newline is dropped as well.
      if (!line.starts_with(R"({"ignore_unavailable":true,)") && !line.empty()) {
        searches += text::Concat(line, "\n");
      }
    }
    return searches;
  }

  const std::unique_ptr<httpclient::Provider> clients = httpclient::NewProvider();
  std::string sent;
  std::vector<Query> queries;
  // Declared after the text its handler writes to. Members are destroyed in reverse order, so the
  // server goes first and no handler outlives that text.
  const http::testkit::TestServer server{[this](http::ResponseWriter& writer, http::Request& request) {
    sent = MUST(io::ReadAll(*request.Body));
    writer.Write("{}").Ignore();
  }};
  // Needs the server's address, so it must stay below the server. Its time field is the one that
  // the range filters name, whatever a model's own timeField says.
  const es::DatasourceInfo ds{.URL = server.URL(), .TimeField = "@t"};
  // 2024-01-01 from 00:00 to 01:00 UTC, 3,600,000 ms apart.
  const backend::TimeRange range{Time::FromUnixMilli(1704067200000), Time::FromUnixMilli(1704070800000)};
};

// The whole filter of a search without a query text: a single object. With a query text the filter
// becomes an array of two, as the first search in the next test shows.
constexpr std::string_view TimeFilter =
    R"({"range":{"@t":{"format":"epoch_millis","gte":1704067200000,"lte":1704070800000}}})";

// A raw_document metric in first place asks for documents, 500 unless its size says otherwise, as
// the 7 does. With a count in front of it the search asks for none, size 0. A query of blanks adds
// no query_string, and $__interval is replaced within the text. The less-than sign arrives as an
// escape, which means the same in JSON.
TEST_F(SearchTest, QueriesWithoutAggregationsAskForDocumentsOrNothing) {
  EXPECT_EQ(
      MUST(Send({
          R"({"timeField": "other", "query": "a:<1 AND $__interval", "metrics": [{"type": "raw_document"}]})",
          R"({"timeField": "other", "query": " \t", "metrics": [{"type": "raw_document", "settings": {"size": 7}}]})",
          R"({"timeField": "", "metrics": [{"type": "count"}, {"type": "raw_document"}]})",
      })),
      R"({"docvalue_fields":["@timestamp"],"query":{"bool":{"filter":[)"
      R"({"range":{"@t":{"format":"epoch_millis","gte":1704067200000,"lte":1704070800000}}},)"
      R"({"query_string":{"analyze_wildcard":true,"query":"a:\u003c1 AND 30s"}}]}},)"
      R"("script_fields":{},"size":500,"sort":{"@timestamp":{"order":"desc","unmapped_type":"boolean"}}})"
      "\n"
      R"({"docvalue_fields":["@timestamp"],"query":{"bool":{"filter":)"
      R"({"range":{"@t":{"format":"epoch_millis","gte":1704067200000,"lte":1704070800000}}}}},)"
      R"("script_fields":{},"size":7,"sort":{"@timestamp":{"order":"desc","unmapped_type":"boolean"}}})"
      "\n"
      R"({"query":{"bool":{"filter":)"
      R"({"range":{"@t":{"format":"epoch_millis","gte":1704067200000,"lte":1704070800000}}}}},"size":0})"
      "\n");
  EXPECT_TRUE(HasMetricsOrAggregations(queries[0]));
  // A leading count without buckets isn't enough, even with a raw_document behind it. This is the
  // query that was sent with size 0 above.
  EXPECT_FALSE(HasMetricsOrAggregations(queries[2]));
}

// Each bucket aggregation goes inside the one before it. One of an unknown type, or a filters
// aggregation with an empty list, is left out, and the next takes its place: "4" sits directly in
// "2" when "3" is "significant".
TEST_F(SearchTest, BucketAggregationsNest) {
  // The kind of a setting matters. A date histogram takes the interval "1m" but not the number 60,
  // for which it uses the computed 30000ms. A histogram takes 10 but turns 0.5 into 1000, and its
  // min_doc_count "1" into 0. A geohash precision of "6" becomes 3, while 6 stays. Filters are
  // keyed by label, or by query without one. Of two labelled "first" the later wins, and the 7
  // ends up as an empty filter under an empty key.
  const struct {
    std::string_view BucketAggs;
    std::string_view Aggs;
  } cases[] = {
      {R"([{"type": "date_histogram", "id": "2", "field": "@t", "settings": {"interval": 60, "min_doc_count": "x"}}])",
       R"({"2":{"date_histogram":{"field":"@t","fixed_interval":"30000ms","min_doc_count":0,)"
       R"("extended_bounds":{"min":1704067200000,"max":1704070800000},"format":"epoch_millis"}}})"},
      {R"([{"type": "date_histogram", "id": "2", "field": "@t", "settings": {"interval": "1m", "min_doc_count": "2",
            "missing": "", "format": "yyyy", "offset": "+6h", "timeZone": "Europe/Berlin", "trimEdges": "1"}}])",
       R"({"2":{"date_histogram":{"field":"@t","fixed_interval":"1m","min_doc_count":2,"missing":"",)"
       R"("extended_bounds":{"min":1704067200000,"max":1704070800000},"format":"yyyy","offset":"+6h",)"
       R"("time_zone":"Europe/Berlin"}}})"},
      {R"([{"type": "histogram", "id": "2", "field": "bytes", "settings": {"interval": 0.5, "min_doc_count": "1"}},
           {"type": "significant", "id": "3"},
           {"type": "histogram", "id": "4", "settings": {"interval": 10, "min_doc_count": 1, "missing": 0}}])",
       R"({"2":{"aggs":{"4":{"histogram":{"interval":10,"field":"","min_doc_count":1,"missing":0}}},)"
       R"("histogram":{"interval":1000,"field":"bytes","min_doc_count":0}}})"},
      {R"([{"type": "filters", "id": "2", "settings": {"filters": []}},
           {"type": "filters", "id": "3", "settings": {"filters": [{"query": "b"}, {"query": "a", "label": "first"},
                                                                   {"query": "c", "label": "first"}, 7]}},
           {"type": "geohash_grid", "id": "4", "field": "place", "settings": {"precision": 6}},
           {"type": "geohash_grid", "id": "5", "field": "place", "settings": {"precision": "6"}}])",
       R"({"3":{"aggs":{"4":{"aggs":{"5":{"geohash_grid":{"field":"place","precision":3}}},)"
       R"("geohash_grid":{"field":"place","precision":6}}},"filters":{"filters":{)"
       R"("":{"query_string":{"analyze_wildcard":true,"query":""}},)"
       R"("b":{"query_string":{"analyze_wildcard":true,"query":"b"}},)"
       R"("first":{"query_string":{"analyze_wildcard":true,"query":"c"}}}}}})"},
  };
  // Each model goes out in a request of its own, so the expected text is a single line.
  for (const auto& example : cases) {
    const std::string model = text::Concat(R"({"timeField": "@t", "bucketAggs": )", example.BucketAggs, "}");
    EXPECT_EQ(MUST(Send({model})), text::Concat(R"({"aggs":)", example.Aggs, R"(,"query":{"bool":{"filter":)",
                                                TimeFilter, R"(}},"size":0})", "\n"));
  }
}

// A size is taken from 10 or "10", while "0", "ten", 10.0 and a missing one give 500. Without
// orderBy the order stays empty, even if a direction is set. "_term" is sent as "_key", ordering
// by the count metric "1" as "_count", and a missing direction as "desc". An orderBy that is no
// text, or names no known metric, gives an empty order too.
TEST_F(SearchTest, TermsAreSizedAndOrdered) {
  const struct {
    std::string_view Settings;
    std::string_view Terms;
    // The metric that the terms are ordered by, as it must appear next to the nested buckets. It
    // ends in a comma because "5" follows it in the expected text.
    std::string_view OrderMetric = "";
  } cases[] = {
      {"{}", R"({"field":"host","size":500,"order":{}})"},
      {R"({"size": "10", "min_doc_count": 0, "missing": "none", "order": "asc"})",
       R"({"field":"host","size":10,"order":{},"min_doc_count":0,"missing":"none"})"},
      {R"({"size": "0", "orderBy": "_term", "order": "asc"})", R"({"field":"host","size":500,"order":{"_key":"asc"}})"},
      {R"({"size": 10.0, "orderBy": "_count"})", R"({"field":"host","size":500,"order":{"_count":"desc"}})"},
      {R"({"size": "ten", "orderBy": "1"})", R"({"field":"host","size":500,"order":{"_count":"desc"}})"},
      {R"({"size": 10, "orderBy": "3[95.0]", "order": "asc"})",
       R"({"field":"host","size":10,"order":{"3[95.0]":"asc"}})", R"("3":{"percentiles":{"field":"bytes"}},)"},
      {R"({"size": 10, "orderBy": "4"})", R"({"field":"host","size":10,"order":{}})"},
      {R"({"size": 10, "orderBy": 3})", R"({"field":"host","size":10,"order":{}})"},
  };
  for (const auto& example : cases) {
    // The geohash_grid inside keeps two places apart: metrics belong in the innermost bucket, but
    // one used for ordering must also sit directly in the terms. For "3[95.0]" the metric "3" is
    // therefore sent twice, and the copy for ordering comes without its percents.
    const std::string model = text::Concat(
        R"({"timeField": "@t", "bucketAggs": [{"type": "terms", "id": "2", "field": "host", "settings": )",
        example.Settings, R"(}, {"type": "geohash_grid", "id": "5", "field": "place"}], "metrics": [)",
        R"({"type": "count", "id": "1"}, {"type": "percentiles", "id": "3", "field": "bytes", "hide": true,)",
        R"( "settings": {"percents": [95]}}]})");
    // The count leaves no aggregation of its own. The percentiles are sent although they are
    // hidden.
    EXPECT_EQ(MUST(Send({model})),
              text::Concat(R"({"aggs":{"2":{"aggs":{)", example.OrderMetric,
                           R"("5":{"aggs":{"3":{"percentiles":{"field":"bytes","percents":[95]}}},)",
                           R"("geohash_grid":{"field":"place","precision":3}}},"terms":)", example.Terms,
                           R"(}},"query":{"bool":{"filter":)", TimeFilter, R"(}},"size":0})", "\n"));
  }
}

// Settings are copied with their numbers as spelled, 1.50 and not 1.5, while null and nameless
// ones are dropped. A setting called "field" beats the metric's own field. An inline script is
// unwrapped for avg but not for cardinality. A top_metrics has size "1" whatever was asked for,
// skips metrics that aren't texts, and is sorted only if orderBy is a text. In a moving_avg,
// numeric texts become numbers: "5" gives 5 and "1e1" gives 10, but "inf" and "x" stay texts.
TEST_F(SearchTest, MetricsTakeTheirSettingsAlong) {
  // Each beside the metrics "1", a count, and "3", an average without a field.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"type": "avg", "field": "b", "settings": {"missing": 1.50, "script": {"inline": "_value*2"}, "": 1, "x": null}})",
       R"({"avg":{"field":"b","missing":1.50,"script":"_value*2"}})"},
      {R"({"type": "cardinality", "field": "b", "settings": {"field": "c", "script": {"inline": "x"}}})",
       R"({"cardinality":{"field":"c","script":{"inline":"x"}}})"},
      {R"({"type": "raw_document"})", R"({"raw_document":{}})"},
      {R"({"type": "top_metrics", "field": "b",
           "settings": {"metrics": ["a", 5, "b"], "order": "desc", "orderBy": "timestamp", "size": 3}})",
       R"({"top_metrics":{"metrics":[{"field":"a"},{"field":"b"}],"size":"1","sort":[{"timestamp":"desc"}]}})"},
      {R"({"type": "top_metrics", "settings": {"metrics": [], "order": "desc"}})",
       R"({"top_metrics":{"metrics":null,"size":"1"}})"},
      {R"({"type": "top_metrics", "settings": {"metrics": "a", "order": "desc", "orderBy": 1}})",
       R"({"top_metrics":{"size":"1"}})"},
      {R"({"type": "derivative", "field": "3", "pipelineAgg": "3", "settings": {"unit": "1s"}})",
       R"({"derivative":{"buckets_path":"3","unit":"1s"}})"},
      {R"({"type": "derivative", "pipelineAgg": "1"})", R"({"derivative":{"buckets_path":"_count"}})"},
      {R"({"type": "derivative", "pipelineAgg": "8"})", ""},
      {R"({"type": "derivative", "pipelineAgg": "three"})", ""},
      {R"({"type": "moving_avg", "pipelineAgg": "3", "settings": {"window": "5", "predict": "x", "model": "holt",
           "settings": {"alpha": "0.3", "beta": "inf", "gamma": 0.10, "period": "1e1"}}})",
       R"({"moving_avg":{"buckets_path":"3","model":"holt","predict":"x",)"
       R"("settings":{"alpha":0.3,"beta":"inf","gamma":0.10,"period":10},"window":5}})"},
      {R"({"type": "serial_diff", "pipelineAgg": "3", "settings": {"lag": "30"}})",
       R"({"serial_diff":{"buckets_path":"3","lag":30}})"},
      {R"({"type": "bucket_script", "settings": {"script": "params.a"}, "pipelineVariables": [
           {"name": "a", "pipelineAgg": "3"}, {"name": "a", "pipelineAgg": "1"}, {"name": "b", "pipelineAgg": "3"},
           {"name": "c", "pipelineAgg": "8"}, {"name": "d", "pipelineAgg": "three"}, {"name": "e"}, 7]})",
       R"({"bucket_script":{"buckets_path":{"a":"_count","b":"3"},"script":"params.a"}})"},
      {R"({"type": "bucket_script", "pipelineVariables": [{"name": "c", "pipelineAgg": "8"}]})",
       R"({"bucket_script":{"buckets_path":{}}})"},
      {R"({"type": "bucket_script", "pipelineVariables": {}, "pipelineAgg": "3"})", ""},
  };
  // An empty expected aggregation means that the metric isn't sent. That happens to a derivative
  // whose pipelineAgg is unknown or no number, and to a bucket_script whose variables are no
  // array. If only single variables can't be resolved, just those are left out, down to an empty
  // buckets_path. Of two variables with the same name the later wins, so "a" ends as "_count".
  for (const auto& [metric, aggregation] : cases) {
    // The case's opening brace is cut off, because the text before it has already opened the
    // object with the id "4".
    const std::string model = text::Concat(
        R"({"timeField": "@t", "bucketAggs": [{"type": "geohash_grid", "id": "2"}], "metrics": [)",
        R"({"type": "count", "id": "1"}, {"type": "avg", "id": "3"}, {"id": "4", )", metric.substr(1), "]}");
    // The metric "1" never shows up here, since a count needs no aggregation. Pipelines over it
    // read "_count" instead.
    EXPECT_EQ(MUST(Send({model})),
              text::Concat(R"({"aggs":{"2":{"aggs":{"3":{"avg":{}})", aggregation.empty() ? "" : R"(,"4":)",
                           aggregation, R"(},"geohash_grid":{"field":"","precision":3}}},"query":{"bool":{"filter":)",
                           TimeFilter, R"(}},"size":0})", "\n"));
  }
}

// The model gives the script as an object with an inline member. The build replaces it with its
// text in the caller's queries, not just in what is sent.
TEST_F(SearchTest, ScriptsAreTextsAfterwards) {
  ASSERT_OK(Send({R"({"timeField": "@t", "bucketAggs": [{"type": "terms", "id": "2"}],
                      "metrics": [{"type": "bucket_script", "settings": {"script": {"inline": "params.a"}}}]})"}));
  EXPECT_EQ(queries[0].Metrics[0].Settings.Get("script").MustString(), "params.a");
}

// One bad query fails the whole call. A bucket aggregation must have a text as its id, and each
// aggregation and metric a text as its type. 201 nested buckets are too many.
TEST_F(SearchTest, UnreadableQueriesFailTheRequest) {
  const std::pair<std::string, std::string_view> cases[] = {
      {"{}", "type assertion to string failed"},
      {R"({"timeField": 5})", "type assertion to string failed"},
      {R"({"timeField": "@t", "bucketAggs": [{"type": "terms", "id": 2}]})", "type assertion to string failed"},
      {R"({"timeField": "@t", "bucketAggs": [7]})", "type assertion to string failed"},
      {R"({"timeField": "@t", "metrics": [{"id": "1"}]})", "type assertion to string failed"},
      {R"({"timeField": "@t", "bucketAggs": [)" + text::Repeat(R"({"type": "terms", "id": "2"},)", 200) +
           R"({"type": "terms", "id": "2"}]})",
       "too many bucket aggregations"},
      {R"({"timeField": "@t", "interval": "soon"})", R"(time: invalid duration "soon")"},
  };
  // The bad model comes second, behind a good one, so the good one is shown not to rescue the
  // request.
  for (const auto& [model, error] : cases) {
    EXPECT_FAILS(Send({R"({"timeField": "@t"})", model}), std::string(error));
  }
  // Broken JSON has to fail too, but the wording of that error is left open.
  EXPECT_FALSE(Send({"{"}).Ok());
}

// Unlike the members in the test before, these may have the wrong kind without failing anything.
// Even a metric's id may be a number, which reads as empty, whereas a bucket aggregation's id may
// not.
TEST_F(SearchTest, OptionalMembersOfAnotherKindCountAsAbsent) {
  ASSERT_OK(Send({R"({"timeField": "@t", "query": 1, "alias": 2, "interval": 3, "bucketAggs": {}, "metrics": "x"})",
                  R"({"timeField": "@t", "alias": "{{metric}}", "metrics": [
                      {"type": "max", "id": 2, "hide": "true", "settings": [], "meta": 5},
                      {"type": "max", "hide": true, "meta": {"avg": true}}]})"}));
  // The joined text is empty only if all three are.
  EXPECT_EQ(queries[0].RawQuery + queries[0].Alias + queries[0].Interval, "");
  EXPECT_EQ(queries[0].BucketAggs.size() + queries[0].Metrics.size(), 0U);
  EXPECT_EQ(queries[1].Alias, "{{metric}}");
  const std::vector<MetricAgg>& metrics = queries[1].Metrics;
  EXPECT_EQ(metrics[0].ID, "");
  // The text "true" doesn't hide a metric; only the boolean does, as the second metric shows.
  EXPECT_FALSE(metrics[0].Hide);
  // Settings given as an array and meta given as a number are both replaced by objects, so later
  // lookups in them find an object.
  EXPECT_TRUE(metrics[0].Settings.Interface().IsObject() && metrics[0].Meta.Interface().IsObject());
  EXPECT_TRUE(metrics[1].Hide && metrics[1].Meta.Get("avg").MustBool());
}

}  // namespace
}  // namespace lumeris::elasticsearch
