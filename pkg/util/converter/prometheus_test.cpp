/*
 * Checks the conversion of Prometheus-like answers by turning each response into text and
 * comparing it whole or in part. Read() feeds the answer through a slow source and prints the
 * frames, the response's error and the tokenizer's failure, so a case shows which of the two ways
 * a fault took. ReadData() and ReadResult() wrap a fragment in the envelope, which keeps the
 * tables of cases short. The tests go from the result types over the envelope to broken answers
 * and the limit on sparse frames.
 */
#include "pkg/util/converter/prometheus.h"

#include "base/io/io.h"
#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/text/format.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::converter {
namespace {

using testing::HasSubstr;

constexpr Options Wide{.WideMatrix = true, .WideVector = true};

/// Hands out a few bytes at a time, so that no text outlives the next call by luck.
class SlowReader final : public io::Reader {
 public:
  explicit SlowReader(std::string_view text) : whole(std::string(text)) {}

  // The caller has to offer room for at least five characters, as first(5) requires.
  Result<size_t> Read(std::span<char> buffer) override { return whole.Read(buffer.first(5)); }

 private:
  io::StringReader whole;
};

/// A line for each frame, as in `{"type":"x"} | Name{label=value} cell cell | Name cell`, then the response's error and
/// the tokenizer's.
std::string Read(std::string_view answer, Options options = {}) {
  // The tokenizer reads from this source until the last status check, so the source is declared
  // first and outlives it.
  SlowReader source(answer);
  json::Reader tokenizer(source, json::Numbers::Double);
  const std::optional<backend::DataResponse> response = ReadPrometheusStyleResult(tokenizer, options);
  std::string text = response ? "" : "nothing\n";
  for (const data::FramePtr& frame : response && response->Frames ? *response->Frames : data::Frames()) {
    // Checked before the tokenizer's status is known, because columns must have equal length in
    // broken answers too.
    MUST(frame->RowLen());
    text += MUST(json::Marshal(frame->Meta));
    for (const data::FieldPtr& field : frame->Fields) {
      // An empty label set prints as "{}" and a column without labels prints nothing, so the cases
      // can tell the two apart.
      const std::string labels = field->Labels ? "{" + field->Labels->String() + "}" : "";
      text += text::Format(" | %s%s %s", field->Name, labels, data::testkit::CellsText(*field));
    }
    text += "\n";
  }
  if (response && response->Error) {
    text += text::Format("error: %v\n", *response->Error);
  }
  const Result<> status = tokenizer.Status();
  // Frames made before the failure stay in the text, so the cases also show what a broken answer
  // leaves behind.
  return status ? text : text + text::Format("broken: %v\n", status.Err());
}

std::string ReadData(std::string_view data, Options options = {}) {
  return Read(text::Format(R"({"status": "success", "data": %s})", data), options);
}

// Puts the type before the result, the order that the converter needs. Cases with another order
// write out the envelope themselves.
std::string ReadResult(std::string_view type, std::string_view result, Options options = {}) {
  return ReadData(text::Format(R"({"resultType": "%s", "result": %s})", type, result), options);
}

// Samples whose text is no number vanish, and a later one takes the next row. In the wide matrix
// the instants arrive as 3, 4 and 1 seconds and come out sorted; 4 seconds has the values 4 and
// 40, of which 40 stays. The last two cases show that each option works for its own result type
// only.
TEST(PrometheusStyleResult, SeriesBecomeFrames) {
  const std::string many = R"({"type":"timeseries-many","custom":{"resultType":")";
  const std::string wide = R"({"type":"timeseries-wide","custom":{"resultType":")";
  const struct {
    std::string_view Type;
    std::string_view Result;
    converter::Options Options;
    std::string Text;
  } cases[] = {
      {"vector",
       R"([{"metric": {"b": "2", "a": "1"}, "value": [2.5, "-1e3"]}, {"value": [1.005, "+Inf"], "other": [{}]}])",
       {},
       many + "vector\"}} | Time 1970-01-01T00:00:02.5Z | Value{a=1, b=2} -1000\n" + many +
           "vector\"}} | Time 1970-01-01T00:00:01.004Z | Value{} +Inf\n"},
      {"matrix",
       R"([{"values": [[2, "NaN"], [1, "x"], [1, "0.5"]], "metric": {"a": null}}])",
       {},
       many + "matrix\"}} | Time 1970-01-01T00:00:02Z 1970-01-01T00:00:01Z | Value{a=} NaN 0.5\n"},
      {"matrix", "[]", {}, ""},
      {"matrix", "[]", Wide, wide + "matrix\"}} | Time \n"},
      {"scalar", R"([-1.5, "7"])", {}, many + "scalar\"}} | Time 1969-12-31T23:59:58.5Z | Value{} 7\n"},
      {"scalar", R"([1, "seven"])", {}, many + "scalar\"}} | Time  | Value{} \n"},
      {"string", R"([1, "seven"])", {}, many + "string\"}} | Time 1970-01-01T00:00:01Z | Value{} seven\n"},
      // One row for each instant, in order of time; the last of several values counts.
      {"matrix",
       R"([{"metric": {"s": "a"}, "values": [[3, "30"], [2, "x"], [4, "4"], [4, "40"]]},
           {"metric": {"s": "b"}, "values": [[1, "1"], [3, "3"]]}, {"values": null}])",
       Wide,
       wide + "matrix\"}} | Time 1970-01-01T00:00:01Z 1970-01-01T00:00:03Z 1970-01-01T00:00:04Z"
              " | Value{s=a} null 30 40 | Value{s=b} 1 3 null | Value{} null null null\n"},
      {"vector",
       R"([{"value": [1, "1"]}])",
       {.WideMatrix = true},
       many + "vector\"}} | Time 1970-01-01T00:00:01Z | Value{} 1\n"},
      {"vector",
       R"([{"value": [1, "1"]}])",
       {.WideVector = true},
       wide + "vector\"}} | Time 1970-01-01T00:00:01Z | Value{} 1\n"},
  };
  for (const auto& [type, result, options, text] : cases) {
    EXPECT_EQ(ReadResult(type, result, options), text) << result;
  }
}

TEST(PrometheusStyleResult, HistogramsBecomeHeatmaps) {
  const std::string sample =
      R"([%d, {"count": "9", "buckets": [[0, "1", "2", "3"], [-1, "2", "4", "5"]], "sum": "1"}])";
  // Two samples with two buckets each give four rows, and both rows of a sample have its time.
  const std::string samples = text::Format(sample, 1) + "," + text::Format(sample, 2);
  const std::string heatmap =
      R"({"type":"heatmap-cells"} | xMax 1970-01-01T00:00:01Z 1970-01-01T00:00:01Z 1970-01-01T00:00:02Z)"
      " 1970-01-01T00:00:02Z | yMin{a=1} 1 2 1 2 | yMax 2 4 2 4 | count 3 5 3 5 | yLayout 0 -1 0 -1\n";
  // The second series has only a plain value. The wide form leaves it out because there is a
  // heatmap, while the other form gives it a frame after the heatmap.
  const std::string series = R"([{"histograms": [)" + samples + R"(], "metric": {"a": "1"}}, {"value": [1, "1"]}])";
  EXPECT_EQ(ReadResult("matrix", series, Wide), heatmap);
  EXPECT_THAT(ReadResult("matrix", series), testing::StartsWith(heatmap + R"({"type":"timeseries-many")"));

  // A bad sample gives the rows before its fault, and the next one is read.
  const std::string empty = R"({"type":"heatmap-cells"} | xMax  | yMin{}  | yMax  | count  | yLayout )"
                            "\n";
  // Its only row is from second 2. Where a faulty sample of second 1 comes first, this row proves
  // that reading went on behind it.
  const std::string one =
      R"({"type":"heatmap-cells"} | xMax 1970-01-01T00:00:02Z | yMin{} 1 | yMax 2 | count 3 | yLayout 4)"
      "\n";
  // Content that can't be used, a bucket that is too long and a surplus item are errors of the
  // response. A bucket that is too short and a layout of 400 break the whole answer instead, and
  // the heatmap stays empty.
  const std::pair<std::string_view, std::string> cases[] = {
      {R"([])", empty},
      {R"([[1, {"buckets": [[4, "1", "2", "x"], [4, "1", "2", "3"]]}], [2, {"buckets": [[4, "1", "2", "3"]]}]])",
       one + "error: parsing \"x\": invalid syntax\n"},
      {R"([[1, {"buckets": [[4, "1", "2", "3", "4"]]}], [2, {"buckets": [[4, "1", "2", "3"]]}]])",
       one + "error: expected close array\n"},
      {R"([[2, {"buckets": [[4, "1", "2", "3"]]}, 3]])", one + "error: expected to be done\n"},
      {R"([[1, {"buckets": [[4, "1"]]}]])", empty + "broken: array is too short at line 1, column 108\n"},
      {R"([[1, {"buckets": [[400, "1", "2", "3"]]}]])",
       empty + "broken: number is not an 8-bit integer at line 1, column 104\n"},
  };
  for (const auto& [histograms, text] : cases) {
    EXPECT_EQ(ReadResult("vector", text::Format(R"([{"histograms": %s}])", histograms)), text) << histograms;
  }
}

TEST(PrometheusStyleResult, StreamsBecomeOneFrame) {
  // The times take each way through the parser: "42" is nanoseconds as it stands, the 19 digits
  // with a leading 2 and the 20 digits are split after ten, and the two texts without digits end
  // at 1970. The first stream comes before any labels, and the last has none of its own, so it
  // shows those of the second.
  const std::string_view streams = R"([
      {"values": [["42", "no labels"]]},
      {"stream": {"b": "<", "a": "1"}, "values": [["1600000000000000001", "x\ny"], ["2600000000000000001", ""]]},
      {"values": [["16000000001000000001", "labels of the last"], ["x", "short"], ["abcdefghijk", "long"]], "other": 1}])";
  EXPECT_EQ(
      ReadResult("streams", streams),
      R"({} | __labels {} {"a":"1","b":"<"} {"a":"1","b":"<"} {"a":"1","b":"<"} {"a":"1","b":"<"} {"a":"1","b":"<"})"
      " | Time 1970-01-01T00:00:00.000000042Z 2020-09-13T12:26:40.000000001Z 2052-05-22T14:13:20.000000001Z"
      " 2020-09-13T12:26:41.000000001Z 1970-01-01T00:00:00Z 1970-01-01T00:00:00Z"
      " | Line no labels x\ny  labels of the last short long"
      " | TS 42 1600000000000000001 2600000000000000001 16000000001000000001 x abcdefghijk\n");
}

TEST(PrometheusStyleResult, ArraysBecomeTables) {
  // Frames without meta print "null" first. The empty object makes no row, and of the two
  // "instance" members the later value stays. "text" stands between label sets but comes out in a
  // frame of its own behind them. An "exemplars" member that is null still gives a frame without
  // rows.
  const std::pair<std::string_view, std::string> cases[] = {
      {"[]", ""},
      {R"(["a", 1000000, true, 0.00001, "b"])", "null | Value a 1e+06 true 1e-05 b\n"},
      {R"([{"__name__": "up", "job": "a"}, {}, "text", {"__name__": "down", "instance": 1, "instance": 2}])",
       "null | __name__ up down | job a  | instance  2\nnull | Value text\n"},
      // Every exemplar is a row, whatever it lacks.
      {R"([{"exemplars": [
              {"labels": {"traceID": "t1"}, "value": "6", "timestamp": 1.5},
              {"spanId": {}, "labels": {"traceID": "t2", "spanID": "s2"}, "value": "x", "timestamp": 2},
              {"value": "7"}], "seriesLabels": {"a": "1"}, "dropped": 1}, {"exemplars": null}])",
       R"({"custom":{"resultType":"exemplar"},"notices":[{"severity":"error","text":"unable to parse key: spanId in response body"}]})"
       " | Time 1970-01-01T00:00:01.5Z 1970-01-01T00:00:02Z 0001-01-01T00:00:00Z"
       " | Value{a=1} 6 0 7 | traceID t1 t2  | spanID  s2 \n"
       R"({"custom":{"resultType":"exemplar"}} | Time  | Value{} )"
       "\n"},
  };
  for (const auto& [data, text] : cases) {
    EXPECT_EQ(ReadData(data), text) << data;
  }
}

TEST(PrometheusStyleResult, EnvelopeDecides) {
  // Two equal series, so that the cases can show stats on the first frame alone but warnings on
  // both.
  const std::string_view vector = R"("resultType": "vector", "result": [{"value": [1, "1"]}, {"value": [1, "1"]}])";
  const std::string rest = " | Time 1970-01-01T00:00:01Z | Value{} 1\n";
  const std::string plain = R"({"type":"timeseries-many","custom":{"resultType":"vector"}})" + rest;
  const std::string notices = R"("notices":[{"severity":"warning","text":"w1"},{"severity":"warning","text":"w2"}]})";
  // Order matters within `data` but not around it: a result before its type is an unknown type and
  // early stats are lost, while warnings may come first. With `data` as null the value is left
  // unread, so the response's error and the tokenizer's failure appear together, and the status
  // behind it is never seen.
  const std::pair<std::string, std::string> cases[] = {
      {R"({"status": "error", "errorType": "bad_data", "error": "parse error", "warnings": ["w"], "data": []})",
       "error: bad_data: parse error\n"},
      {R"({"status": "error"})", "error: : \n"},
      {"null", "nothing\n"},
      {R"({"status": "success", "warnings": ["w"]})", "nothing\n"},
      {R"({"data": {"resultType": "vector"}})", "nothing\n"},
      {R"({"data": {"result": [], "resultType": "vector"}})", "error: unknown result type: \n"},
      {R"({"data": {"resultType": "Vector", "result": []}})", "error: unknown result type: Vector\n"},
      {R"({"data": null, "status": "error"})",
       "error: expected object type\nbroken: invalid character \"n\", expected \",\" or \"}\" at line 1, column 10\n"},
      {text::Format(R"({"data": {%s, "stats": {"n": 1e2}}, "warnings": ["w1", 2, "w2"]})", vector),
       R"({"type":"timeseries-many","custom":{"stats":{"n":100}},)" + notices + rest +
           R"({"type":"timeseries-many","custom":{"resultType":"vector"},)" + notices + rest},
      {text::Format(R"({"warnings": {"a": 1}, "data": {"stats": {"n": 1}, %s}})", vector), plain + plain},
      {text::Format(R"({"data": [], "data": {%s}})", vector), plain + plain},
  };
  for (const auto& [answer, text] : cases) {
    EXPECT_EQ(Read(answer), text) << answer;
  }
}

TEST(PrometheusStyleResult, BrokenAnswersAreTheTokenizersFailure) {
  const std::string whole =
      R"({"status": "success", "data": {"resultType": "matrix", "result": [{"metric": {}, "values": [[1, "1"], [2, "2"]]}]}})";
  // Cuts the answer at each length from 0 up to one character short of the whole, so the closing
  // brace alone is enough to make it fail.
  for (size_t length = 0; length < whole.size(); ++length) {
    EXPECT_THAT(Read(whole.substr(0, length)), HasSubstr("broken: unexpected end of JSON input")) << length;
  }
  // Each pair has a wrong shape: a time as text, a value as number, one item too few, one too
  // many, an object, and a comma left out. A text that is no number is not among them, as that
  // only drops the sample.
  for (const std::string_view pair :
       {R"(["1", "1"])", R"([1, 1])", R"([1])", R"([1, "1", 2])", R"({})", R"([1 "1"])"}) {
    EXPECT_THAT(ReadResult("vector", text::Format(R"([{"value": %s}])", pair)), HasSubstr("broken: ")) << pair;
  }
}

// Each series has an instant of its own and each label set a name of its own, so 5,000 of them
// would need 25,000,000 cells for 5,000 values. The limit is 20,000,000 more than the values,
// which such input passes from 4,473 items on.
TEST(PrometheusStyleResult, MostlyEmptyFramesAreRefused) {
  std::string series;
  std::string labelSets;
  for (int number = 0; number < 5'000; ++number) {
    const std::string_view comma = number == 0 ? "" : ",";
    series += text::Format(R"(%s{"value": [%d, "1"]})", comma, number);
    labelSets += text::Format(R"(%s{"l%d": ""})", comma, number);
  }
  EXPECT_EQ(ReadResult("vector", "[" + series + "]", Wide), "broken: the answer is too sparse for one frame\n");
  // Only a part is compared here, because the label table is already in the response when its
  // columns are refused and is printed before the failure.
  EXPECT_THAT(ReadData("[" + labelSets + "]"), HasSubstr("broken: the answer is too sparse for one frame\n"));
}

}  // namespace
}  // namespace lumeris::converter
