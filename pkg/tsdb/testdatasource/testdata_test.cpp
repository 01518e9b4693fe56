/*
 * Checks the scenarios by sending queries through the service's public QueryData and comparing the
 * answers. Query builds a query over a small fixed time range, the fixture's Ask sends it, and the
 * two Text functions turn frames and responses into one string, so that many cases fit into a
 * table of type, model and expected text. Random data is checked by its shape instead. Other tests
 * cover the limits on the amount of data, contexts that end, and the helpers for names, labels and
 * CSV; the last one asks a whole server.
 */
#include "pkg/tsdb/testdatasource/testdata.h"

#include "base/crypto/encoding.h"
#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/on_wait.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/plugins/client.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/testdatasource/answers.h"
#include "pkg/tsdb/testdatasource/csv_data.h"
#include "plugin-sdk/data/arrow.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::testdatasource {
namespace {

using testing::HasSubstr;

/// A query over the first ten seconds of 1970, a point every four.
backend::DataQuery Query(std::string refID, std::string type, std::string json) {
  // From 0 to 10 seconds in steps of 4 there are points at 0, 4 and 8, the three of Times; 12
  // would lie past the end.
  return {.RefID = std::move(refID),
          .QueryType = std::move(type),
          .MaxDataPoints = 100,
          .Interval = 4s,
          .TimeRange = {.From = Time::FromUnix(0), .To = Time::FromUnix(10)},
          .JSON = std::move(json)};
}

/// "name[field{label=value} cell cell, field cell cell]"
std::string Text(const data::Frame& frame) {
  return frame.Name + "[" +
         text::Join(
             frame.Fields, ", ",
             [](const data::FieldPtr& field) {
               // A field with an empty set of labels shows "{}", one without labels shows nothing,
               // so the expected texts tell the two apart.
               const std::string labels = field->Labels ? "{" + field->Labels->String() + "}" : "";
               // A field without cells would end in the blank that separates name and cells, so it
               // is trimmed: "Cellar{}".
               return std::string(text::TrimRightSpace(field->Name + labels + " " + data::testkit::CellsText(*field)));
             }) +
         "]";
}

/// "A: frame frame (error)", a line for each entry.
std::string Text(const backend::QueryDataResponse& response) {
  // A query without an entry leaves no trace in the text, while an entry without frames gives "A:"
  // and a line break. The cases rely on this difference.
  std::string text;
  for (const auto& [refID, entry] : response.Responses) {
    text += refID + ":";
    // Frames may be unset; that reads the same here as an empty list.
    for (const data::FramePtr& frame : entry.Frames.value_or(data::Frames())) {
      text += " " + Text(*frame);
    }
    text += entry.Error ? text::Format(" (%v)\n", *entry.Error) : "\n";
  }
  return text;
}

class TestData : public testing::Test {
 protected:
  // Runs after the service has been constructed. That works because the service keeps a reference
  // to cfg and reads the path when it opens a file.
  TestData() { cfg.StaticRootPath = folder.Path(); }

  // The queries travel in one request. As ctx brings no allowance of its own, separate calls don't
  // use up each other's.
  Result<backend::QueryDataResponse> Ask(std::vector<backend::DataQuery> queries) {
    return service.QueryData(ctx, {.PluginContext = {}, .Headers = {}, .Queries = std::move(queries)});
  }

  const Context ctx;
  const testkit::TempFolder folder;
  setting::Cfg cfg;
  const lumeris::testkit::Toggles features;
  lumeris::testkit::ManualClock clock;
  // Must stay the last member: it holds references to cfg, features and clock, which have to be
  // constructed before it and destroyed after it.
  Service service{cfg, features, clock};
};

constexpr std::string_view Times = "1970-01-01T00:00:00Z 1970-01-01T00:00:04Z 1970-01-01T00:00:08Z";

// One query for each case. Where a scenario is random, the model takes the chance out: a spread of
// 0 keeps the walk at its start value 7, and equal "min" and "max" force it to 10 despite the
// noise. A "drop" of 100 removes all the points but leaves the fields, so that names can be
// checked alone.
TEST_F(TestData, ScenariosAnswer) {
  // LoadCsvFile looks in the folder "testdata" below the static root path.
  folder.Write("testdata/a_1.csv", "n\n1\n");
  // The arrow scenario takes a marshalled frame in base64. The frame keeps its own name, so the
  // answer starts with "own" and not with the RefID.
  const std::string arrow =
      crypto::Base64Encode(MUST(data::MarshalArrow(*data::NewFrame("own", {data::NewField<double>("x", {}, {1.5})}))));
  const std::string times(Times);
  // Some answers worked out: three CSV metric values over ten seconds lie 10 / (3 - 1) = 5 seconds
  // apart. The pulse has a cycle of 3 * (1 + 2) = 9 seconds, so its on value, null, comes at 0 and
  // 9, and 5 at 3 and 6. A sine with a period of 32 seconds has gone through an eighth of it after
  // 4 seconds, which gives 0.707, and a quarter after 8, which gives 1.
  const struct {
    std::string Type;
    std::string Model;
    std::string Answer;
  } cases[] = {
      {"random_walk", R"({"startValue": 7, "spread": 0})", "A: [time " + times + ", A-series{} 7 7 7]\n"},
      {"random_walk", R"({"startValue": 7, "noise": 5, "spread": 5, "min": 10, "max": 10, "labels": "{a=\"1\"}"})",
       "A: [time " + times + ", A-series{a=1} 10 10 10]\n"},
      {"random_walk", R"({"drop": 100, "seriesCount": 3, "alias": "__house_locations"})",
       "A: [time, Cellar{}] [time, Living room{}] [time, Porch{}]\n"},
      {"random_walk", R"({"seriesCount": 0})", ""},
      {"random_walk", "{", ""},
      {"slow_query", R"({"startValue": 7, "spread": 0, "stringInput": "abc"})",
       "A: [time " + times + ", A-series{} 7 7 7]\n"},
      {"random_walk_with_error", R"({"startValue": 7, "spread": 0})",
       "A: [time " + times + ", A-series{} 7 7 7] (this is an error and it can include URLs http://localhost/)\n"},
      {"datapoints_outside_range", "{}", "A: A-series[Time 1969-12-31T23:00:00Z, Value 10]\n"},
      {"csv_metric_values", R"({"stringInput": "1, 20,90"})",
       "A: [time 1970-01-01T00:00:00Z 1970-01-01T00:00:05Z 1970-01-01T00:00:10Z, A-series 1 20 90]\n"},
      {"server_error_500", R"({"stringInput": "1", "alias": "b"})", "A: [time 1970-01-01T00:00:00Z, b 1]\n"},
      {"table_static", "",
       "A: A[Time " + times +
           ", Message This is a message This is a message This is a message, "
           "Description Description Description Description, Value 23.1 23.1 23.1]\n"},
      {"arrow", R"({"stringInput": ")" + arrow + R"("})", "A: own[x 1.5]\n"},
      {"arrow", "{}", ""},
      {"csv_content", R"({"csvContent": "a,b\n1,x\n", "alias": "t"})", "A: t[a 1, b x]\n"},
      {"csv_content", "{}", ""},
      {"csv_file", R"({"csvFileName": "a_1.csv"})", "A: a_1.csv[n 1]\n"},
      {"csv_file", "{}", ""},
      {"predictable_pulse",
       R"({"labels": "{a=1}", "pulseWave": {"timeStep": 3, "onCount": 1, "offCount": 2, "onValue": "null", "offValue": 5}})",
       "A: A-series[Time 1970-01-01T00:00:00Z 1970-01-01T00:00:03Z 1970-01-01T00:00:06Z 1970-01-01T00:00:09Z, "
       "Value{a=1} null 5 5 null]\n"},
      {"predictable_csv_wave", R"({"csvWave": [{"timeStep": 4, "valuesCSV": " 1, nan,null,, "},
                                               {"timeStep": 4, "valuesCSV": "7", "labels": "a=1", "name": "n"}]})",
       "A: A-series[Time " + times + ", Value{} 1 NaN null] n[Time " + times + ", Value{a=1} 7 7 7]\n"},
      {"predictable_csv_wave", R"({"csvWave": []})", "A:\n"},
      {"usa", R"({"usa": {"period": "4ns", "fields": ["foo", "bar", "baz"], "states": ["X", "Y"]}})",
       "A: [state X Y, foo 0.9092974268 0, bar -0.4161468365 1, baz -2.1850398632 0]\n"},
      {"usa", R"({"usa": {"mode": "values-as-fields", "period": "4ns", "fields": ["a"], "states": ["X", "Y"]}})",
       "A: a[X 0.9092974268, Y 0]\n"},
      {"usa",
       R"({"usa": {"mode": "values-as-labeled-fields", "period": "4ns", "fields": ["a", "b"], "states": ["X"]}})",
       "A: a[{state=X} 0] b[{state=X} 0]\n"},
      {"usa", R"({"usa": {"mode": "timeseries", "period": "5s", "fields": ["bar"], "states": ["X", "Y"]}})",
       "A: bar[Time " + times + ", Value{state=X} -0.1269641614 -0.6478077482 -0.958615455] bar[Time " + times +
           ", Value{state=Y} 1 -0.6733904463 -0.1606902426]\n"},
      {"usa", R"({"usa": {"mode": "timeseries-wide", "period": "4s", "fields": ["bar", "a"], "states": ["X"]}})",
       "A: [Time " + times + ", bar{state=X} 1 1 1, a{state=X} 0 0 0]\n"},
      {"simulation", R"({"sim": {"key": {"type": "sine"}, "config": {"period": 32}}})",
       "A: [Time " + times + ", Value 0 0.7071067811865475 1]\n"},
      {"no_data_points", "{}", ""},
      {"streaming_client", "{}", ""},
      {"live", "{}", ""},
      {"lumeris_api", "{}", ""},
      {"annotations", "{}", ""},
      {"node_graph", "{}", ""},
      {"raw_frame", "{}", ""},
  };
  for (const auto& [type, model, answer] : cases) {
    // The type and model are printed on failure, as the cases share one test and the line number
    // alone doesn't tell them apart.
    EXPECT_EQ(Text(MUST(Ask({Query("A", type, model)}))), answer) << type << " " << model;
  }
}

TEST_F(TestData, TablesAndHeatmapsHaveTheirShape) {
  // Returns the frame pointer by value, so it stays usable after the response it came from is
  // gone.
  const auto frame = [&](const std::string& type, const std::string& model, Duration interval) {
    backend::DataQuery query = Query("A", type, model);
    query.Interval = interval;
    return MUST(Ask({query})).Responses.at("A").Frames->front();
  };
  // With an interval of zero or less a walk would not get to the end of its range; it stops at
  // 10'000 rows, even though the query's MaxDataPoints is 100.
  EXPECT_EQ(frame("random_walk", "{}", 0ns)->Rows(), 10'000);
  EXPECT_EQ(frame("random_walk", "{}", -1h)->Rows(), 10'000);

  const data::FramePtr table = frame("random_walk_table", R"({"startValue": 50, "withNil": true})", 0ns);
  // Must hold before the loop, which reads 100 rows by index.
  ASSERT_EQ(table->Rows(), 100);
  for (int64_t row = 0; row < 100; ++row) {
    const double value = MUST(table->FloatAt(1, row));
    // Written as negated comparisons because "withNil" lets cells be empty: a comparison with NaN
    // is false, so such a row passes, where EXPECT_LT would fail. With numbers, the second column
    // has to stay below the value and the third above it.
    EXPECT_FALSE(MUST(table->FloatAt(2, row)) >= value);
    EXPECT_FALSE(MUST(table->FloatAt(3, row)) <= value);
    EXPECT_THAT(*table->Fields[4]->Find<std::string>(row), testing::AnyOf("up", "down", "up fast", "down fast"));
  }

  // The field names are the bucket bounds: powers of two in one heatmap, steps of ten in the
  // other.
  for (const auto& [type, names] : {std::pair("exponential_heatmap_bucket_data", "time 1 2 4 8 16 32 64 128 256 512"),
                                    {"linear_heatmap_bucket_data", "time 0 10 20 30 40 50 60 70 80 90"}}) {
    const data::FramePtr heatmap = frame(type, "{}", 10ms);
    EXPECT_EQ(text::Join(heatmap->Fields, " ", [](const auto& field) { return field->Name; }), names);
    // The rows are half a second apart although the interval is 10 ms, and 10 s / 0.5 s = 20.
    EXPECT_EQ(heatmap->Rows(), 20);
    EXPECT_THAT(data::testkit::CellsText(*heatmap->Fields[0]), HasSubstr("00:00:00.5Z 1970-01-01T00:00:01Z"));
  }
}

TEST_F(TestData, LogsAreNewestFirst) {
  const auto frame = [&](const std::string& model) {
    return MUST(Ask({Query("A", "logs", model)})).Responses.at("A").Frames->front();
  };
  const data::FramePtr logs = frame("{}");
  EXPECT_EQ(logs->Name, "A");
  EXPECT_EQ(logs->Meta->PreferredVisualization.String(), "logs");
  // The times go back from the end of the range by the interval: 10, 6, 2. The next, -2, would lie
  // before the start.
  EXPECT_EQ(data::testkit::CellsText(*logs->Fields[0]),
            "1970-01-01T00:00:10Z 1970-01-01T00:00:06Z 1970-01-01T00:00:02Z");
  for (int64_t row = 0; row < 3; ++row) {
    // The level is left open as it may vary, and the two digit classes cover the seconds 10, 06
    // and 02. The pattern has to match the whole message, so an added or dropped part shows up
    // here.
    EXPECT_THAT(
        *logs->Fields[1]->Find<std::string>(row),
        testing::MatchesRegex(
            R"(t=1970-01-01T00:00:[01][026]Z lvl=[a-z]* msg="Request Completed" logger=context userId=1 orgId=1 )"
            R"(uname=admin method=GET path=/api/datasources/proxy/152/api/prom/label status=502 remote_addr=\[::1\] )"
            R"(time_ms=1 size=0 referer="http://localhost:3000/explore\?left=%5B%22now-6h%22,%22now%22,)"
            R"(%22Prometheus%202.x%22,%7B%7D,%7B%22ui%22:%5Btrue,true,true,%22none%22%5D%7D%5D")"));
    EXPECT_THAT(*logs->Fields[3]->Find<std::string>(row), testing::AnyOf("srv-001", "srv-002"));
  }
  // Two lines are fewer than the three that fit into the range, so here "lines" sets the number of
  // rows.
  const data::FramePtr levels = frame(R"({"levelColumn": true, "lines": 2})");
  EXPECT_EQ(levels->Rows(), 2);
  EXPECT_EQ(text::Join(levels->Fields, " ", [](const auto& field) { return field->Name; }),
            "time message container_id hostname level");
  // With a level column the level moves out of the message: "msg" follows the time directly,
  // without "lvl".
  EXPECT_THAT(*levels->Fields[1]->Find<std::string>(0), testing::StartsWith("t=1970-01-01T00:00:10Z msg="));
  // A negative number of lines gives a frame without rows, not an error.
  EXPECT_EQ(frame(R"({"lines": -1})")->Rows(), 0);
}

TEST_F(TestData, APulseMustBeComplete) {
  // Each case is the rest of a pulse that already has "onCount" and "onValue". Refused are absent
  // members, a number in quotes, a step written as 3.0, a step of zero and a negative count. The
  // last two are about overflow: 9223372036854775 seconds times 10 steps doesn't fit into 64 bits
  // as milliseconds, and 1 + 9223372036854775807 doesn't fit at all.
  const std::string_view cases[] = {
      "",
      R"(, "timeStep": 3, "offCount": 1, "offValue": "5")",
      R"(, "timeStep": 3.0, "offCount": 1, "offValue": 1)",
      R"(, "timeStep": 0, "offCount": 1, "offValue": 1)",
      R"(, "timeStep": 3, "offCount": -1, "offValue": 1)",
      R"(, "timeStep": 9223372036854775, "offCount": 9, "offValue": 1)",
      R"(, "timeStep": 3, "offCount": 9223372036854775807, "offValue": 1)",
  };
  for (const std::string_view rest : cases) {
    const std::string model = text::Format(R"({"pulseWave": {"onCount": 1, "onValue": 1%s}})", rest);
    // An incomplete pulse doesn't fail the request; its query just gets no entry.
    EXPECT_EQ(Text(MUST(Ask({Query("A", "predictable_pulse", model)}))), "") << model;
  }
}

TEST_F(TestData, WavesStartBeforeTheRange) {
  // 10:00:30 to 11:00:30, an hour before a multiple of three minutes.
  backend::DataQuery query =
      Query("A", "predictable_pulse",
            R"({"pulseWave": {"timeStep": 60, "onCount": 1, "offCount": 2, "onValue": 10, "offValue": 0}})");
  // The cycle lasts 60 * (1 + 2) = 180 seconds and 36'000 is 200 * 180, so a cycle starts 30
  // seconds before the range does.
  query.TimeRange = {.From = Time::FromUnix(36'030), .To = Time::FromUnix(39'630)};
  const data::FramePtr pulse = MUST(Ask({query})).Responses.at("A").Frames->front();
  // The points run from 36'000 to 39'600 in steps of 60: 3'600 / 60 + 1 = 61.
  ASSERT_EQ(pulse->Rows(), 61);
  EXPECT_EQ(pulse->Fields[0]->Find<Time>(0)->Unix(), 36'000);
  // The cycle is counted from the epoch and not from the start of the range, so the on value comes
  // first, followed by two off values.
  EXPECT_THAT(data::testkit::CellsText(*pulse->Fields[1]), testing::StartsWith("10 0 0 10 0 0 10"));
}

TEST_F(TestData, OfStatesWithOneReferenceTheLastIsAnswered) {
  const std::string model =
      R"({"usa": {"mode": "values-as-fields", "period": "4ns", "states": ["X"], "fields": ["%s"]}})";
  // Both queries have the RefID A, and the second replaces the first. CSV metric values behave
  // differently: there the frames of both queries are kept in one entry.
  EXPECT_EQ(Text(MUST(Ask({Query("A", "usa", text::Format(model, "a")), Query("A", "usa", text::Format(model, "b"))}))),
            "A: b[X 0]\n");
  // A model without any settings falls back to the full list of states, 51 rows, and to three
  // fields next to the state.
  const auto all = MUST(Ask({Query("A", "usa", "{}")})).Responses.at("A").Frames->front();
  EXPECT_EQ(all->Rows(), 51);
  EXPECT_EQ(text::Join(all->Fields, " ", [](const auto& field) { return field->Name; }), "state foo bar baz");
}

// These queries name their scenario by type, so the handler's error becomes the error of the whole
// request. Sent through the fallback, the same failure would be logged and the query left without
// an entry.
TEST_F(TestData, BadQueriesFailTheRequest) {
  // Type, model and a part of the error. The models are raw literals, so \n in them is an escape
  // of JSON and becomes a line break when the model is parsed. That is how "a.csv\n" tests that
  // the whole file name must match, and how the CSV content "a\n1,2" has two fields on its second
  // line under a header of one.
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"arrow", R"({"stringInput": "QQ="})", "illegal base64 data"},
      {"arrow", R"({"stringInput": "QUFB"})", ""},
      {"arrow", "{", ""},
      {"csv_content", "{", "failed to parse query json: "},
      {"csv_content", R"({"csvContent": "a\n1,2"})", "failed to read line: record on line 2: wrong number of fields"},
      {"csv_content", R"({"csvContent": "\n"})", "failed to read header line: EOF"},
      {"predictable_csv_wave", "{", ""},
      {"predictable_csv_wave", "{}", ""},
      {"predictable_csv_wave", R"({"csvWave": [{"timeStep": "1", "valuesCSV": "1"}]})", "timeStep"},
      {"predictable_csv_wave", R"({"csvWave": [{"timeStep": 1, "valuesCSV": "1,abc"}]})",
       "failed to parse value 'abc' into nullable float: "},
      {"predictable_csv_wave", R"({"csvWave": [{"timeStep": 1, "valuesCSV": "1,,2"}]})", "failed to parse value ''"},
      {"predictable_csv_wave", R"({"csvWave": [{"timeStep": 0, "valuesCSV": "1"}]})", ""},
      {"usa", R"({"usa": {"states": "X"}})", "failed to parse query json: "},
      {"usa", R"({"usa": {"period": "x"}})", "failed to parse query json: "},
      {"usa", R"({"usa": {"period": "0"}})", "failed to parse query json: "},
      {"csv_file", "{", "failed to parse query json "},
      {"csv_file", R"({"csvFileName": "../a.csv"})", R"(invalid csv file name: "../a.csv")"},
      {"csv_file", R"({"csvFileName": "a.csv\n"})", R"(invalid csv file name: "a.csv\n")"},
      {"csv_file", R"({"csvFileName": "a.csv"})", "failed open file: "},
  };
  for (const auto& [type, model, error] : cases) {
    EXPECT_FAILS(Ask({Query("A", type, model)}), HasSubstr(error)) << type << " " << model;
  }
}

TEST_F(TestData, AQueryNamesItsScenarioByTypeOrInItsModel) {
  // Holds settings for two scenarios at once: the walk stays at 1, while CSV metric values give 5.
  // The answer thus shows which of them was chosen.
  const std::string flat = R"("startValue": 1, "spread": 0, "stringInput": "5")";
  // A names nothing and gets the random walk. B's type wins over its "scenarioId". C's type is
  // unknown, so its "scenarioId" counts, and both queries C are answered together. D names an
  // unknown scenario, E can't be parsed and F asks for a file that doesn't exist: they vanish from
  // the answer without harming the others.
  const backend::QueryDataResponse response = MUST(Ask(
      {Query("A", "", "{" + flat + "}"), Query("B", "random_walk", R"({"scenarioId": "table_static",)" + flat + "}"),
       Query("C", "other", R"({"scenarioId": "csv_metric_values",)" + flat + "}"),
       Query("C", "other", R"({"scenarioId": "csv_metric_values",)" + flat + "}"),
       Query("D", "", R"({"scenarioId": "missing"})"), Query("E", "", "{"),
       Query("F", "", R"({"scenarioId": "csv_file", "csvFileName": "missing.csv"})")}));
  const std::string times(Times);
  EXPECT_EQ(Text(response), "A: [time " + times + ", A-series{} 1 1 1]\nB: [time " + times +
                                ", B-series{} 1 1 1]\n"
                                "C: [time 1970-01-01T00:00:00Z, C-series 5] [time 1970-01-01T00:00:00Z, C-series 5]\n");
}

TEST_F(TestData, OneRequestMakesALimitedAmount) {
  // Each case asks for far more than one request may make. The walk has no points at all, since
  // "drop" is 100; its names of 10'000'000 characters must count for it to be stopped.
  const std::tuple<std::string, Duration, std::string> cases[] = {
      {"random_walk", 4s,
       R"({"seriesCount": 9223372036854775807, "drop": 100, "alias": ")" + std::string(10'000'000, 'x') + R"("})"},
      {"logs", 0s, R"({"lines": 9223372036854775807})"},
      {"usa", 0s, R"({"usa": {"mode": "timeseries"}})"},
  };
  for (const auto& [type, interval, model] : cases) {
    backend::DataQuery query = Query("B", type, model);
    // Interval and MaxDataPoints are set so that they don't keep the amount small in place of the
    // limit.
    query.Interval = interval;
    query.MaxDataPoints = std::numeric_limits<int64_t>::max();
    // The modest query A comes first and keeps its frame. B gets the error in its own entry, with
    // Frames unset, and the request as a whole succeeds.
    const backend::QueryDataResponse response = MUST(Ask({Query("A", type, "{}"), query}));
    EXPECT_EQ(response.Responses.at("A").Frames->size(), 1) << type;
    EXPECT_FALSE(response.Responses.at("B").Frames) << type;
    EXPECT_EQ(response.Responses.at("B").Error, ErrTooMuchData) << type;
  }
}

TEST_F(TestData, TheCallsOfOneRequestShareTheLimit) {
  // Twenty series with names of 8'000'000 characters make 160'000'000 in one call. That fits into
  // the allowance once but not twice.
  const backend::DataQuery query = Query(
      "A", "random_walk", R"({"seriesCount": 20, "drop": 100, "alias": ")" + std::string(8'000'000, 'x') + R"("})");
  // QueryData goes on using an allowance that the context already carries, so both calls below
  // draw on this one.
  const Context shared = tsdb::WithAllowance(ctx);
  // The first call passes, the second goes over the limit.
  for (const bool tooMuch : {false, true}) {
    const auto response = MUST(service.QueryData(shared, {.Queries = {query}}));
    EXPECT_EQ(response.Responses.at("A").Error.has_value(), tooMuch);
  }
}

TEST_F(TestData, OnlyAFewRequestsMakeMuchDataAtOnce) {
  const std::string name(1 << 20, 'x');
  const std::string arrow = crypto::Base64Encode(
      MUST(data::MarshalArrow(*data::NewFrame("", {data::NewField<std::string>("", {}, {name})}))));
  // One large query for each way of making much data: by long names, by many values, by many lines
  // or by a large cell.
  const std::pair<std::string, std::string> large[] = {
      {"random_walk", R"({"alias": ")" + name + R"("})"},
      {"predictable_pulse", R"({"pulseWave": {"timeStep": 3, "onCount": 1, "offCount": 2, "onValue": 1, "offValue": 5},
                               "alias": ")" +
                                name + R"("})"},
      {"usa", R"({"usa": {"mode": "values-as-fields", "fields": ["a"], "states": [")" + name + R"("]}})"},
      {"csv_metric_values", R"({"stringInput": "1)" + text::Repeat(",1", 20'000) + R"("})"},
      {"csv_content", R"({"csvContent": "a)" + text::Repeat(R"(\n1)", 40'000) + R"("})"},
      {"arrow", R"({"stringInput": ")" + arrow + R"("})"},
  };
  // Asks in such a way that a call which has to wait is cancelled at once. It then fails with
  // ErrCanceled instead of blocking the test.
  const auto ask = [&](const Context& request, const std::string& type, const std::string& model) {
    const CancelScope operation = request.WithCancel();
    const testkit::OnWait impatience([&] { operation.Cancel(); });
    return service.QueryData(operation, {.Queries = {Query("A", type, model)}});
  };

  // Keeps the contexts alive after their calls have returned. A request holds its place among the
  // large ones as long as its context, with the allowance, exists.
  std::vector<Context> requests;
  for (int i = 0; i < 4; ++i) {
    requests.push_back(tsdb::WithAllowance(ctx));
    for (const auto& [type, model] : large) {
      // One place is enough for all the large queries of a request, as they share its allowance.
      EXPECT_EQ(MUST(ask(requests.back(), type, model)).Responses.at("A").Frames->size(), 1) << type;
    }
  }
  // ctx has no allowance, so each call here is a request of its own, the fifth beside the four
  // that hold a place. It would have to wait.
  for (const auto& [type, model] : large) {
    EXPECT_FAILS(ask(ctx, type, model), ErrCanceled) << type;
  }
  // Small answers need no place, so they get through while the four are held.
  EXPECT_OK(ask(ctx, "random_walk", "{}"));
  EXPECT_OK(Ask({Query("A", "slow_query", "{}")}));
  // Dropping one context frees its place, and the same large walk that was cancelled above
  // succeeds.
  requests.pop_back();
  EXPECT_OK(ask(ctx, "random_walk", large[0].second));
}

TEST_F(TestData, EndlessSeriesEndWithTheirContext) {
  const CancelScope left = ctx.WithCancel();
  left.Cancel();
  // The context has ended before the call, and even a short walk has to notice it instead of
  // returning its points.
  EXPECT_FAILS(service.QueryData(left, {.Queries = {Query("A", "random_walk", "{}")}}), ErrCanceled);
}

TEST_F(TestData, ASlowQueryEndsWithItsContext) {
  // The first round reaches the handler by type, the second through the fallback, which usually
  // logs a handler's failure and goes on. There the check of the context must turn it into the
  // error of the request.
  for (const std::string type : {"slow_query", ""}) {
    // The timeout of 1 ms is far below the hour the query asks to sleep, so a handler that ignored
    // its context would hang the test.
    const CancelScope left = ctx.WithTimeout(1ms);
    const backend::DataQuery query = Query("A", type, R"({"scenarioId": "slow_query", "stringInput": "1h"})");
    EXPECT_FAILS(service.QueryData(left, {.PluginContext = {}, .Headers = {}, .Queries = {query}}),
                 ErrDeadlineExceeded);
  }
}

TEST_F(TestData, TheConditionalErrorIsAHardFailure) {
  // B has no string input, and its failure leaves QueryData as an exception, not as a Result. A
  // would have been answered, but its data is lost with the rest.
  EXPECT_THROW(
      Ask({Query("A", "server_error_500", R"({"stringInput": "1"})"), Query("B", "server_error_500", "{}")}).Ignore(),
      errors::HardFailure);
}

TEST(TestDataSeries, HaveNamesAndLabels) {
  // The alias is written with %q because it stands as a string inside the JSON model.
  const auto name = [](const std::string& alias, int64_t index) {
    return FrameNameForQuery(MUST(simplejson::NewJson(text::Format(R"({"alias": %q})", alias))), index,
                             Query("B", "", ""));
  };
  // The first series carries no number; later ones get their index.
  EXPECT_EQ(name("", 0), "B-series");
  EXPECT_EQ(name("", 3), "B-series3");
  // The alias picks a list of names. 28 is its last index, and past the end the alias itself is
  // the name.
  EXPECT_EQ(name("__server_names", 28), "Zookeeper-04");
  EXPECT_EQ(name("__server_names", 29), "__server_names");

  // Braces, blanks and quotes around the parts are dropped, and a part without "=" is skipped. The
  // first "=" splits key and value, the rest belongs to the value, and of two equal keys the later
  // counts: "a=b=c,a=2," gives a=2.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", ""},       {"{}", ""},   {"{x}", ""},           {"{a=b, c = \"d\"}", "a=b, c=d"},
      {"a,b=", "b="}, {"==", "=="}, {"a=b=c,a=2,", "a=2"}, {"{{a=b=c}}", "a=b=c"},
  };
  for (const auto& [text, labels] : cases) {
    EXPECT_EQ(ParseLabelsString(text).String(), labels) << text;
  }
}

TEST(CsvData, ColumnsBecomeFields) {
  // The type of a field follows from the cells of its column. 1 and 2.5 together give floats, 1
  // and x give text, and 9223372036854775808, one more than an int64 holds, becomes a float. Empty
  // cells turn null. Under a name such as Runtime, 1000 is read as milliseconds after the epoch,
  // 2.9 is cut to 2 ms, and 1e300 turns null.
  const struct {
    std::string_view Content;
    std::string_view Frame;
  } cases[] = {
      {"a", "[]"},
      {" a b ,c\n x ,\tx\n", "[a b x, c \tx]"},
      {"b\nt\nx\nNULL\n\"\"\nTRUE", "[b true false null null true]"},
      {"s\nnull\ntrue", "[s null true]"},
      {"i,f,g,h\n1,1,,0x1p4\nnull,2.5,1e3,1_0", "[i 1 null, f 1 2.5, g null 1000, h 16 10]"},
      {"big\n9223372036854775808", "[big 9.223372036854776e+18]"},
      {"mixed,empty\n1,\nx,null", "[mixed 1 x, empty null null]"},
      {"Runtime,time\n1000,no\n,date", "[Runtime 1970-01-01T00:00:01Z null, time no date]"},
      {"time\n1e300\n2.9", "[time null 1970-01-01T00:00:00.002Z]"},
      {"Timestamp\n2021-03-04T05:06:07.5+01:00\nx", "[Timestamp 2021-03-04T04:06:07.5Z null]"},
  };
  for (const auto& [content, frame] : cases) {
    io::StringReader reader{std::string(content)};
    // A new budget for each case, so that none depends on what the earlier ones used.
    Budget budget({});
    EXPECT_EQ(Text(*MUST(LoadCsvContent(reader, "", budget))), frame);
  }
  // Blanks around the values don't turn the integers into text.
  EXPECT_EQ(CsvLineToField("1, 2 ,3")->Type(), data::types::NullableInt64);
  // An empty line still makes one cell, and it is null.
  EXPECT_EQ(data::testkit::CellsText(*CsvLineToField("")), "null");
}

TEST(TestDataOnTheServer, AnswersWithTheShippedFiles) {
  // Starts from the server's own configuration instead of the fixture's temporary folder, so the
  // files that are read are the real ones.
  const testkit::Console console;
  backend::QueryDataRequest request;
  // The plugin client serves many plugins and needs the id to find this one.
  request.PluginContext.PluginID = "testdata";
  for (const std::string name : {"hall_climate", "servers", "sites"}) {
    // The file's name is also the RefID, by which types finds the answer below.
    request.Queries.push_back(Query(name, "csv_file", R"({"csvFileName": ")" + name + R"(.csv"})"));
  }
  const backend::QueryDataResponse response = MUST(console.Services().PluginClient->QueryData({}, request));
  const auto types = [&](const std::string& name) {
    return text::Join(response.Responses.at(name).Frames->front()->Fields, " ",
                      [](const data::FieldPtr& field) { return field->Type().ItemTypeString(); });
  };
  // The star marks a type that allows null. The types follow from the content of the files, so a
  // cell that doesn't fit its column changes them and fails here.
  EXPECT_EQ(types("hall_climate"), "*time.Time *float64 *float64 *float64");
  EXPECT_EQ(types("servers"), "*string *string *int64 *float64 *bool *string *string");
  EXPECT_EQ(types("sites"), "*string *float64 *float64 *int64 *float64");
}

}  // namespace
}  // namespace lumeris::testdatasource
