/*
 * Checks what GetTimeSeries makes of decoded answers: how series are named and labelled, which
 * points and table rows they hold, and how answers are matched to queries. Model writes the JSON
 * of a query without braces; Parse adds them, decodes both sides and calls the parser; FramesOf
 * narrows this to one query whose answer must not be an error. NamesOf and ColumnsOf then reduce
 * the frames to short texts, which the tests compare with lists of examples. The ids in a model
 * are the keys under which the answer holds its results, so both have to change together.
 */
#include "pkg/tsdb/elasticsearch/response_parser.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "plugin-sdk/data/field_config.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::elasticsearch {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using Texts = std::vector<std::string>;

// The ids "h" and "t" are also keys in the answers below. Labels and columns are named by the
// field, so frames show "host" and not "h".
constexpr std::string_view Hosts = R"({"type": "terms", "id": "h", "field": "host"})";
constexpr std::string_view Times = R"({"type": "date_histogram", "id": "t", "field": "@t"})";

/// The JSON of a query without its outer braces. The first two texts are the items of its lists.
std::string Model(std::string_view bucketAggs, std::string_view metrics, std::string_view alias = "") {
  // The outer braces are left to the callers, so a test can also pass Parse a hand-written
  // fragment, such as one with just a time field.
  return text::Format(R"("timeField": "@t", "alias": %q, "bucketAggs": [%s], "metrics": [%s])", alias, bucketAggs,
                      metrics);
}

/// Decodes the list of answers as the client does, for queries named A, B and so on.
Result<backend::QueryDataResponse> Parse(const Texts& models, std::string_view responses) {
  std::vector<backend::DataQuery> dataQueries;
  for (const std::string& model : models) {
    // The size is read before the new item is added: the first query gets 'A' + 0, the second 'A'
    // + 1. Beyond 26 queries the names would no longer be letters.
    dataQueries.push_back(
        {.RefID = std::string(1, static_cast<char>('A' + dataQueries.size())), .JSON = text::Concat("{", model, "}")});
  }
  es::MultiSearchResponse answer;
  // A malformed answer or model stops the test here, whereas a failure of GetTimeSeries is handed
  // on, so that tests can expect it.
  MUST(json::Unmarshal(text::Concat(R"({"responses": )", responses, "}"), answer, json::Numbers::Double));
  return GetTimeSeries(answer, MUST(ParseQueries(dataQueries)));
}

// The aggregations are wrapped as the only answer in the list, for a query named A. An entry
// without frames gives an empty list, so a caller that indexes into the result has to know that a
// frame exists.
data::Frames FramesOf(const std::string& model, std::string_view aggregations) {
  const backend::QueryDataResponse response =
      MUST(Parse({model}, text::Format(R"([{"aggregations": {%s}}])", aggregations)));
  const backend::DataResponse& entry = response.Responses.at("A");
  EXPECT_FALSE(entry.Error);
  return entry.Frames.value_or(data::Frames());
}

/// The name that all fields of each frame share.
Texts NamesOf(const data::Frames& frames) {
  Texts names;
  for (const data::FramePtr& frame : frames) {
    // The first field gives the name and the others must agree with it. A frame without fields, as
    // a failed answer has, must not be passed in, since the first field is read without a check.
    names.push_back(frame->Fields[0]->Config->DisplayNameFromDS);
    for (const data::FieldPtr& field : frame->Fields) {
      EXPECT_EQ(field->Config->DisplayNameFromDS, names.back());
    }
  }
  return names;
}

/// The columns of a table, as in "host: a b".
Texts ColumnsOf(const data::Frame& table) {
  // Keeps the order of the fields, so a comparison also checks the order of the columns. Columns
  // with equal names stay apart.
  Texts columns;
  for (const data::FieldPtr& field : table.Fields) {
    columns.push_back(text::Concat(field->Name, ": ", data::testkit::CellsText(*field)));
  }
  return columns;
}

// Without outer groups a series is named after its metric. With them the values of its labels come
// first, and the metric is added when the series differ in it: a count and an average give "a
// Count" and "a Average bytes", but averages of x and y are the same metric, so both series of
// host a are named "a".
TEST(ElasticsearchAnswers, SeriesAreNamedByTheirLabelsAndMetrics) {
  constexpr std::string_view Count = R"({"type": "count", "id": "1"})";
  constexpr std::string_view Average = R"({"type": "avg", "id": "2", "field": "bytes"})";
  const std::string both = text::Concat(Count, ",", Average);
  // Each known variable in the script is replaced by the name of its metric. "params.a" is the
  // beginning of "params.ab", so replacing plain substrings would turn the latter into "Countb".
  // "params.no" stays as written because no metric has the id 9.
  const std::string script = text::Concat(both, R"(,{"type": "bucket_script", "id": "3", "field": "1",
      "settings": {"script": "params.a / params.ab + params.no"}, "pipelineVariables": [
      {"name": "a", "pipelineAgg": "1"}, {"name": "ab", "pipelineAgg": "2"}, {"name": "no", "pipelineAgg": "9"}]})");
  // Alone holds the names when the date histogram is the only grouping, OfTwoHosts those when a
  // grouping by host surrounds it. An alias takes the place of the usual name: "{{term host}}"
  // becomes empty where there is no such label, while "{{nobody}}", "{{ metric }}" with its spaces
  // and the unclosed "{{open" stay as they are.
  const struct {
    std::string Metrics;
    Texts Alone;
    Texts OfTwoHosts;
    std::string_view Alias = "";
  } cases[] = {
      {std::string(Count), {"Count"}, {"a", "b"}},
      {both, {"Count", "Average bytes"}, {"a Count", "a Average bytes", "b Count", "b Average bytes"}},
      {R"({"type": "avg", "id": "1", "field": "x"}, {"type": "avg", "id": "2", "field": "y"})",
       {"Average x", "Average y"},
       {"a", "a", "b", "b"}},
      {R"({"type": "avg", "id": "2", "hide": true}, {"type": "secret", "id": "4"})", {"secret"}, {"a", "b"}},
      {R"({"type": "percentiles", "id": "p", "field": "latency"})",
       {"p25.0 latency", "p5.0 latency", "p50.0 latency"},
       {"a p25.0 latency", "a p5.0 latency", "a p50.0 latency", "b p25.0 latency", "b p5.0 latency",
        "b p50.0 latency"}},
      {R"({"type": "extended_stats", "id": "1", "field": "x",
           "meta": {"std_deviation_bounds_upper": true, "std_deviation": true, "avg": true, "bucket_script": true,
                    "max": false, "min": "true"}})",
       {"Average x", "Bucket Script x", "Std Dev x", "Std Dev Upper x"},
       {"a Average x", "a Bucket Script x", "a Std Dev x", "a Std Dev Upper x", "b Average x", "b Bucket Script x",
        "b Std Dev x", "b Std Dev Upper x"}},
      {R"({"type": "top_metrics", "id": "1", "field": "x", "settings": {"metrics": ["y", 5, "z"]}})",
       {"Top Metrics y", "Top Metrics z"},
       {"a", "a", "b", "b"}},
      {R"({"type": "avg", "id": "1", "field": "bytes", "hide": true}, {"type": "derivative", "id": "2", "field": "1"},
          {"type": "moving_avg", "id": "3", "field": "8"}, {"type": "serial_diff", "id": "4"})",
       {"Derivative Average 1", "Unset", "Serial Difference"},
       {"a Derivative Average 1", "a Unset", "a Serial Difference", "b Derivative Average 1", "b Unset",
        "b Serial Difference"}},
      {R"({"type": "count", "id": "1", "hide": true}, {"type": "cumulative_sum", "id": "2", "field": "1"})",
       {"Cumulative Sum Count"},
       {"a", "b"}},
      {script,
       {"Count", "Average bytes", "Count / Average bytes + params.no"},
       {"a Count", "a Average bytes", "a Count / Average bytes + params.no", "b Count", "b Average bytes",
        "b Count / Average bytes + params.no"}},
      {both,
       {" Count {{nobody}}", " Average bytes{{nobody}}"},
       {"a Count {{nobody}}", "a Average bytes{{nobody}}", "b Count {{nobody}}", "b Average bytes{{nobody}}"},
       "{{term host}} {{metric}} {{field}}{{nobody}}"},
      {std::string(Average),
       {"2/{{host}}{{ metric }}Average{{open"},
       {"2/a{{ metric }}Average{{open", "2/b{{ metric }}Average{{open"},
       "{{metricId}}/{{host}}{{ metric }}{{metric}}{{open"},
      {std::string(Count), {"{{metricId}}"}, {"{{metricId}}", "{{metricId}}"}, "{{metricId}}"},
  };
  // The percentiles are expected in the order of their keys as texts, not as sent: "25.0" precedes
  // "5.0", which precedes "50.0" because '.' sorts before '0'. The bucket has no values for the
  // other metrics, whose series must still be there.
  constexpr std::string_view Series =
      R"("t": {"buckets": [{"key": 0, "p": {"values": {"5.0": 1, "25.0": 2, "50.0": 3}}}]})";
  const std::string hosts = text::Format(R"("h": {"buckets": [{"key": "a", %s}, {"key": "b", %s}]})", Series, Series);
  for (const auto& example : cases) {
    SCOPED_TRACE(example.Metrics);
    EXPECT_EQ(NamesOf(FramesOf(Model(Times, example.Metrics, example.Alias), Series)), example.Alone);
    const std::string bucketAggs = text::Concat(Hosts, ",", Times);
    EXPECT_EQ(NamesOf(FramesOf(Model(bucketAggs, example.Metrics, example.Alias), hosts)), example.OfTwoHosts);
  }
}

// Labels are sorted by name, and a series without an alias is named by their values in that order:
// day, filter and metric give "day 2 a:1 x", although the filters are the outermost grouping.
TEST(ElasticsearchAnswers, OuterBucketsBecomeLabels) {
  // The histogram's field is itself called "metric", which has to work as an ordinary label.
  const std::string aggs =
      text::Concat(R"({"type": "filters", "id": "f"}, {"type": "histogram", "id": "n", "field": "metric"},)"
                   R"( {"type": "date_histogram", "id": "d", "field": "day"},)",
                   Times);
  constexpr std::string_view Series = R"("t": {"buckets": []})";
  // The label is the formatted "day 2" rather than 86400000. The count beside "d" is no grouping
  // and has to be passed over.
  const std::string days =
      text::Format(R"("doc_count": 4, "d": {"buckets": [{"key": 86400000, "key_as_string": "day 2", %s}]})", Series);
  // The buckets of filters are an object and are expected by sorted key, so "a:1" leads the result
  // though it comes last here. The key 5.5 gives the label "5", and the bucket whose key is null
  // gives no label for its level.
  const std::string answer =
      text::Format(R"("f": {"buckets": {"b:1": {"n": {"buckets": [{"key": 5.5, %s}, {"key": null, %s}]}},)"
                   R"( "a:1": {"n": {"buckets": [{"key": "x", %s}]}}}})",
                   days, days, days);

  const data::Frames frames = FramesOf(Model(aggs, R"({"type": "max", "id": "1", "field": "x"})"), answer);
  Texts labels;
  for (const data::FramePtr& frame : frames) {
    // Labels belong to the values; the time field has none.
    EXPECT_FALSE(frame->Fields[0]->Labels);
    labels.push_back(frame->Fields[1]->Labels->String());
  }
  EXPECT_THAT(labels, ElementsAre("day=day 2, filter=a:1, metric=x", "day=day 2, filter=b:1, metric=5",
                                  "day=day 2, filter=b:1"));
  EXPECT_THAT(NamesOf(frames), ElementsAre("day 2 a:1 x", "day 2 b:1 5", "day 2 b:1"));

  // With an alias, the metric's id stays.
  const data::Frames named = FramesOf(Model(Times, R"({"type": "max", "id": "1"}, {"type": "count"})", "x"), Series);
  EXPECT_EQ(named[0]->Fields[1]->Labels->String(), "metricId=1");
  // A count gets no such label. For the same reason the alias "{{metricId}}" stays unreplaced in
  // the naming test, even though that count has the id 1.
  EXPECT_EQ(named[1]->Fields[1]->Labels->String(), "");
}

// The bucket without a key gives no point in any series, so its count of 8 does not appear. Keys
// and numbers may also come as texts: "1600000001000" is a time, "12.5" a count and "-Infinity" a
// value.
TEST(ElasticsearchAnswers, EachPointHasItsTimeAndItsValue) {
  // Three buckets, of which the last has no results, and one without a time.
  constexpr std::string_view Series = R"("t": {"buckets": [
      {"key": 1600000000999, "doc_count": 3, "1": {"value": 1.5, "max": 4, "values": {"5.0": 7},
       "std_deviation_bounds": {"upper": 9, "lower": "-Infinity"},
       "top": [{"metrics": {"x": 5}}, {"metrics": {"x": 6}}]}},
      {"key": "1600000001000", "doc_count": "12.5", "1": {"value": "NaN", "normalized_value": "2e3", "max": true,
       "values": {"5.0": null}, "top": [{"metrics": {"x": null}}]}},
      {"doc_count": 8, "1": {"value": 8}},
      {"key": 1600000001001}]})";
  constexpr std::string_view First = "2020-09-13T12:26:40.999Z";
  const std::string all = text::Concat(First, " 2020-09-13T12:26:41Z 2020-09-13T12:26:41.001Z");
  // The average skips the bucket without results, while the other metrics keep its time and show
  // null. Its second value is 2000, since the normalized "2e3" is preferred to the "NaN" beside
  // it. Of the top metrics the first item counts, hence 5 and not 6. A maximum of true is no
  // number and becomes null.
  const struct {
    std::string_view Metric;
    std::string Times;
    std::string_view Values;
  } cases[] = {
      {R"("type": "count")", all, "3 12.5 null"},
      {R"("type": "percentiles")", all, "7 null null"},
      {R"("type": "top_metrics", "settings": {"metrics": ["x"]})", all, "5 null null"},
      {R"("type": "extended_stats", "meta": {"max": true})", all, "4 null null"},
      {R"("type": "extended_stats", "meta": {"std_deviation_bounds_upper": true})", all, "9 null null"},
      {R"("type": "extended_stats", "meta": {"std_deviation_bounds_lower": true})", all, "-Inf null null"},
      {R"("type": "avg")", text::Concat(First, " 2020-09-13T12:26:41Z"), "1.5 2000"},
  };
  for (const auto& example : cases) {
    const data::Frames frames = FramesOf(Model(Times, text::Format(R"({"id": "1", %s})", example.Metric)), Series);
    ASSERT_EQ(frames.size(), 1U) << example.Metric;
    EXPECT_THAT(ColumnsOf(*frames[0]), ElementsAre("time: " + example.Times, text::Concat("value: ", example.Values)))
        << example.Metric;
  }
}

// Trimming by n takes n points from each end, provided that more than 2n exist. Of five points, 2
// leaves the third; of four it would leave none, so all four stay.
TEST(ElasticsearchAnswers, EdgesAreTrimmedWhenSomethingRemains) {
  const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
      {R"("1")", "1 2 3 4 5", "2 3 4"},
      {"2", "1 2 3 4 5", "3"},
      {"2", "1 2 3 4", "1 2 3 4"},
      {"1", "1 2", "1 2"},
      {"1", "", ""},
      {"-1", "1 2 3", "1 2 3"},
      {"1.0", "1 2 3", "1 2 3"},
      {R"("one")", "1 2 3", "1 2 3"},
      {"9223372036854775807", "1 2 3", "1 2 3"},
  };
  // A whole number works as a text too, but -1, 1.0 and "one" leave the points alone. The largest
  // 64-bit integer would overflow if it were doubled for the comparison with the length, so it
  // guards that calculation.
  for (const auto& [edges, values, kept] : cases) {
    const std::string times =
        text::Format(R"({"type": "date_histogram", "id": "t", "field": "@t", "settings": {"trimEdges": %s}})", edges);
    // Key and count are the same number, so the remaining cells show which buckets were kept.
    const std::string buckets = text::Join(text::Fields(values), ",", [](const std::string& value) {
      return text::Format(R"({"key": %s, "doc_count": %s})", value, value);
    });
    const std::string series = text::Format(R"("t": {"buckets": [%s]})", buckets);
    // A series has a frame even when there are no buckets, so at(0) also holds for the empty
    // example. A table without rows has none, which the last check allows for.
    const data::FramePtr frame = FramesOf(Model(times, R"({"type": "count"})"), series).at(0);
    EXPECT_EQ(data::testkit::CellsText(*frame->Fields[1]), kept) << edges;
    EXPECT_EQ(frame->Fields[0]->Len(), frame->Fields[1]->Len());

    // Now the date histogram is the outer grouping, with a single bucket, and its setting trims
    // the rows of the table inside it. Column 0 is "@t", so column 1 holds the keys of the hosts.
    const std::string table = text::Format(R"("t": {"buckets": [{"key": 0, "h": {"buckets": [%s]}}]})", buckets);
    const data::Frames frames = FramesOf(Model(text::Concat(times, ",", Hosts), R"({"type": "count"})"), table);
    EXPECT_EQ(frames.empty() ? "" : data::testkit::CellsText(*frames[0]->Fields[1]), kept) << edges;
  }
}

TEST(ElasticsearchAnswers, OtherBucketsBecomeTheRowsOfATable) {
  constexpr std::string_view Rows = R"("h": {"buckets": [
      {"key": "a", "doc_count": 3, "1": {"value": 1.5, "max": 4, "min": 2}, "2": {"value": "7"}},
      {"key": "b", "doc_count": 5, "1": {"value": null}}]})";
  // An average carries its field in its name only when there are two of them. A lone bucket script
  // is called "Bucket Script", but two are named by their scripts, with an empty name where there
  // is none. Extended statistics give one column, here 4 from "max" rather than 2 from "min", and
  // no column when the meta asks for nothing.
  const struct {
    std::string_view Metrics;
    Texts Columns;
  } cases[] = {
      {"", {"host: a b"}},
      {R"({"type": "avg", "id": "1", "field": "bytes", "hide": true}, {"type": "count", "id": "3"})",
       {"host: a b", "Average: 1.5 null", "Count: 3 5"}},
      {R"({"type": "avg", "id": "1", "field": "x"}, {"type": "max", "id": "1"}, {"type": "avg", "id": "2", "field": "x"})",
       {"host: a b", "Average x: 1.5 null", "Max: 1.5 null", "Average x: 7 null"}},
      {R"({"type": "bucket_script", "id": "1", "settings": {"script": "params.a"}})",
       {"host: a b", "Bucket Script: 1.5 null"}},
      {R"({"type": "bucket_script", "id": "1", "settings": {"script": "params.a"}}, {"type": "bucket_script", "id": "2"})",
       {"host: a b", "params.a: 1.5 null", ": 7 null"}},
      {R"({"type": "extended_stats", "id": "1", "meta": {"min": true, "max": true}},
          {"type": "extended_stats", "id": "1", "meta": {"min": false}}, {"type": "percentiles", "id": "3"})",
       {"host: a b", "Extended Stats: 4 null", "Percentiles: null null"}},
  };
  for (const auto& example : cases) {
    const data::Frames frames = FramesOf(Model(Hosts, example.Metrics), Rows);
    ASSERT_EQ(frames.size(), 1U);
    EXPECT_EQ(ColumnsOf(*frames[0]), example.Columns);
    EXPECT_THAT(NamesOf(frames), ElementsAre(""));
  }
  // A table belongs to no single host or metric, so those placeholders become empty in its alias,
  // while "{{host}}" stays.
  EXPECT_THAT(NamesOf(FramesOf(Model(Hosts, "", "{{term host}}-{{metric}}{{field}}{{host}}"), Rows)),
              ElementsAre("-{{host}}"));
}

// Keys of outer groupings become columns sorted by name and repeated in each row: "Count", "host",
// "zone". The innermost key and the metrics follow. Equal names are not merged, so "host" appears
// twice and "Count" three times.
TEST(ElasticsearchAnswers, AllParentsShareOneTable) {
  const std::string aggs =
      text::Concat(R"({"type": "terms", "id": "z", "field": "zone"}, {"type": "terms", "id": "c", "field": "Count"},)"
                   R"( {"type": "terms", "id": "h2", "field": "host"},)",
                   Hosts);
  // The group of 8 and "y" has no inner buckets and leaves no row. The rows of "east" are appended
  // to the same columns as those of "west".
  const std::string answer = R"("z": {"buckets": [
      {"key": "west", "c": {"buckets": [
        {"key": 7, "h2": {"buckets": [{"key": "x", "h": {"buckets": [{"key": 1, "doc_count": 10},
                                                                     {"key": 2.5, "doc_count": 20}]}}]}},
        {"key": 8, "h2": {"buckets": [{"key": "y", "h": {"buckets": []}}]}}]}},
      {"key": "east", "c": {"buckets": [
        {"key": 9, "h2": {"buckets": [{"key": "z", "h": {"buckets": [{"key": 3, "doc_count": 30}]}}]}}]}}]})";
  const data::Frames frames = FramesOf(Model(aggs, R"({"type": "count"}, {"type": "count"})"), answer);
  ASSERT_EQ(frames.size(), 1U);
  EXPECT_THAT(ColumnsOf(*frames[0]), ElementsAre("Count: 7 7 9", "host: x x z", "zone: west west east", "host: 1 2.5 3",
                                                 "Count: 10 20 30", "Count: 10 20 30"));
}

TEST(ElasticsearchAnswers, KeysOfATableAreTextsOrNumbers) {
  const auto parse = [](std::string_view buckets) {
    return Parse({Model(Hosts, "")}, text::Format(R"([{"aggregations": {"h": {"buckets": %s}}}])", buckets));
  };
  // One null key fails the whole answer, even after a good one.
  EXPECT_FAILS(parse(R"([{"key": "a"}, {"key": null}])"), "invalid value type");
  EXPECT_FAILS(parse(R"([7])"), "invalid value type");
  EXPECT_THAT(ColumnsOf(*MUST(parse(R"([{"key": 1.5}, {"key": "a"}])")).Responses.at("A").Frames->at(0)),
              ElementsAre("host: 1.5 a"));
  // Without rows the entry has an empty list of frames, which differs from having no list.
  for (const std::string_view none : {"[]", R"({"a": {"doc_count": 1}})"}) {
    EXPECT_THAT(MUST(parse(none)).Responses.at("A").Frames, testing::Optional(IsEmpty())) << none;
  }
}

TEST(ElasticsearchAnswers, EachQueryGetsTheAnswerAtItsPlace) {
  // Six queries meet five answers. E has no groupings, so its entry has no list of frames although
  // its answer has contents.
  const std::string model = Model(Times, R"({"type": "count"})");
  const backend::QueryDataResponse response =
      MUST(Parse({model, model, model, model, R"("timeField": "@t")", model}, R"([
      {"error": {"reason": "all shards failed", "root_cause": [{"reason": "no such field"}]}},
      {"error": {"reason": "all shards failed", "root_cause": [{"reason": ""}]}},
      {"error": {}, "aggregations": {"t": {"buckets": [{"key": 1}]}}},
      {"aggregations": {"t": {"buckets": [{"key": 1}]}}},
      {"aggregations": {"t": {"buckets": [{"key": 1}]}}, "hits": {"hits": [{"_id": "1"}]}}])"));
  // The reason of a root cause is preferred; B's is empty, so the outer reason is used. C has
  // neither, and its aggregations are ignored because an error object is present.
  const std::pair<std::string, std::string_view> failed[] = {
      {"A", "no such field"}, {"B", "all shards failed"}, {"C", "Unknown elasticsearch error response"}};
  for (const auto& [refID, error] : failed) {
    const backend::DataResponse& entry = response.Responses.at(refID);
    EXPECT_EQ(entry.Error->Text(), error);
    ASSERT_EQ(entry.Frames->size(), 1U);
    EXPECT_THAT(entry.Frames->front()->Fields, IsEmpty());
  }
  EXPECT_EQ(response.Responses.at("D").Frames->size(), 1U);
  EXPECT_FALSE(response.Responses.at("E").Frames);
  EXPECT_FALSE(response.Responses.contains("F"));

  EXPECT_THAT(MUST(Parse({}, "[{}]")).Responses, IsEmpty());
}

TEST(ElasticsearchAnswers, TheFirstAnswerShowsTheExchange) {
  const std::vector<Query> queries = MUST(
      ParseQueries({{.RefID = "A", .JSON = text::Format("{%s}", Model(Times, R"({"type": "count"}, {"type": "sum"})"))},
                    {.RefID = "B", .JSON = text::Format("{%s}", Model(Times, R"({"type": "count"})"))}}));
  // Empty buckets are enough, as a series without points still has a frame to carry the details.
  const json::Value aggregations = MUST(json::Parse(R"({"t": {"buckets": []}})"));
  const backend::QueryDataResponse response =
      MUST(GetTimeSeries({.Responses = {{.Aggregations = aggregations}, {.Aggregations = aggregations}},
                          .DebugInfo = es::SearchDebugInfo{.Request = {.Method = "POST"}, .Response = {.Status = 200}}},
                         queries));
  // The details go to each frame of the first answer, here those of the count and the sum.
  for (const data::FramePtr& frame : *response.Responses.at("A").Frames) {
    EXPECT_EQ(frame->Meta->Custom["request"]["method"], "POST");
    EXPECT_EQ(frame->Meta->Custom["response"]["status"], 200);
  }
  EXPECT_TRUE(response.Responses.at("B").Frames->front()->Meta->Custom.IsNull());
}

}  // namespace
}  // namespace lumeris::elasticsearch
