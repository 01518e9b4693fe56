/*
 * Feeds whole JSON answers to ResponseParser and compares the frames or errors that come out. The
 * helpers wrap the text in a reader and, for single series, in the answer of one statement, so
 * that each test shows only the part it is about. Together they cover the types and dropping of
 * values, the naming by alias, the lists of SHOW statements and the assignment of errors to
 * queries.
 */
#include "pkg/tsdb/influxdb/response_parser.h"

#include "base/testkit/expect.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::influxdb {
namespace {

using data::testkit::CellsText;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Key;

// The reader lives only for the call, so the response must not depend on it afterwards.
backend::QueryDataResponse Parse(std::string_view answer, const std::vector<Query>& queries) {
  io::StringReader body{std::string(answer)};
  return ResponseParser::Parse(body, queries);
}

// Wraps the series into the result of one statement and returns its frames, or none if the entry
// has no frames.
data::Frames FramesOf(std::string_view series, Query query = {}) {
  const backend::DataResponse response =
      Parse(text::Format(R"({"results": [{"series": [%s]}]})", series), {std::move(query)}).Responses.at("");
  return response.Frames.value_or(data::Frames());
}

TEST(InfluxQLAnswers, EachColumnIsASeries) {
  Query query;
  query.RawQuery = "SELECT x";
  // The lists are chosen by what they lose. The one at 1000 has only nulls, which stay in columns
  // of numbers and drop out of "text" and "ok". "3000" and 3000.5 are no integers, so both lists
  // vanish everywhere. At 4000 the types are wrong: "9" becomes null, while 5 and "x" are dropped.
  // The last list is too short, and its 1e999 exceeds a double and becomes null. The column "list"
  // begins with an array and gives no frame.
  const data::Frames frames = FramesOf(R"({"name": "cpu", "tags": {"zone": "z", "host": "a"},
      "columns": ["time", "mean", "text", "ok", "none", "list", "Time"],
      "values": [[1000, null, null, null, null, null, 1],
                 [2000, 1.5, "a", true, null, [1], 2],
                 ["3000", 9, "b", false, null, [], 3],
                 [3000.5, 9, "b", false, null, [], 3],
                 [4000, "9", 5, "x", null, [], 4],
                 [9007199254740993, 1e999, "c"]]})",
                                       query);
  std::string text;
  for (const data::FramePtr& frame : frames) {
    MUST(frame->RowLen());
    text += data::testkit::FrameText(*frame);
  }
  constexpr std::string_view Times = R"("time" []time.Time null null: )";
  // Builds the text of one frame. The name occurs twice, as that of the frame and as the display
  // name in the value field's config.
  const auto expected = [&](std::string_view column, std::string_view times, std::string_view type,
                            std::string_view values) {
    const std::string name = text::Format("cpu.%s { host: a zone: z }", column);
    return text::Format(
        "%q \"\" {\"executedQueryString\":\"SELECT x\"}\n%s%s\n"
        "\"value\" %s {\"host\":\"a\",\"zone\":\"z\"} {\"displayNameFromDS\":%q}: %s\n",
        name, Times, times, type, name, values);
  };
  constexpr std::string_view First = "1970-01-01T00:00:01Z";
  constexpr std::string_view Second = "1970-01-01T00:00:02Z";
  constexpr std::string_view Fifth = "1970-01-01T00:00:04Z";
  // This number is 2^53 + 1, which a double can't hold, so the time is right only if it was read
  // as an integer.
  const std::string last = Time::FromUnixMilli(9007199254740993).UTC().Format(layouts::RFC3339Nano);
  const std::string all = text::Join({First, Second, Fifth, last}, " ");
  // "text" and "ok" have fewer times than the columns of numbers, because a refused value takes
  // its time with it.
  EXPECT_EQ(text, expected("mean", all, "[]*float64", "null 1.5 null null") +
                      expected("text", text::Join({Second, std::string_view(last)}, " "), "[]string", "a c") +
                      expected("ok", Second, "[]bool", "true") +
                      expected("none", all, "[]*float64", "null null null null") +
                      expected("Time", all, "[]*float64", "1 2 4 null"));
}

TEST(InfluxQLAnswers, SeriesAreNamed) {
  // "$measurement" comes from the query, not from the row's name. "$tag_zone.1" ends at the dot
  // and asks for a tag "zone", which doesn't exist, while the form in brackets finds "zone.1" and
  // inserts its empty value. In "$tag_host-x" the hyphen belongs to the key. In "$$col" the first
  // "$" is a match without a name and stays.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", "a.b.c.mean { host: x y zone.1:  }"},
      {"$tag_host, $col", "x y, mean"},
      {"[[m]]/$measurement/[[measurement]]", "chosen/chosen/chosen"},
      {"$0$1[[2]]$3$5 $-1", "abc$3$5 $-1"},
      {"[[tag_zone.1]]|$tag_zone.1|$tag_", "|$tag_zone.1|$tag_"},
      {"$tag_other [[tag_other]] $tag_host-x", "$tag_other [[tag_other]] $tag_host-x"},
      {"[[col]]] [[col] [[a b]] $ $$col {{col}}", "[[col]]] [[col] [[a b]] $ $mean {{col}}"},
  };
  for (const auto& [alias, name] : cases) {
    Query query;
    query.Alias = alias;
    query.Measurement = "chosen";
    const data::Frames frames = FramesOf(R"({"name": "a.b.c", "tags": {"zone.1": "", "host": "x y"},
                                             "columns": ["time", "mean"], "values": [[1, 1]]})",
                                         query);
    EXPECT_EQ(frames.at(0)->Name, name) << alias;
  }
  // Neither tags nor values are needed for a frame; the name then ends with the column.
  EXPECT_EQ(FramesOf(R"({"name": "a", "columns": ["time", "b"]})").at(0)->Name, "a.b");
}

TEST(InfluxQLAnswers, WithoutTimesAreLists) {
  Query query;
  // The lambda refers to the query, so the second call sees the statement that was set in between.
  const auto list = [&] {
    const data::FramePtr frame =
        FramesOf(R"({"name": "n", "columns": ["key", "value"], "values": [["k", "a"], [1, 2], ["l"], [], ["k", "b"]]})",
                 query)
            .at(0);
    return frame->Name + ": " + CellsText(*frame->Fields.at(0));
  };
  // The first position counts here. 1 is no string and the empty list has nothing, so both are
  // skipped, and the second "k" is kept.
  EXPECT_EQ(list(), "n: k l k");
  // The statement is recognised in any case of letters, and now the second position counts, where
  // 2 and the two short lists drop out.
  query.RawQuery = "Show TAG values with key = k";
  EXPECT_EQ(list(), "n: a b");
}

TEST(InfluxQLAnswers, ErrorsAreOfOneQueryOrOfAll) {
  Query b;
  b.RefID = "B";
  Query c;
  c.RefID = "C";
  // Keys match without regard to case, as "RESULTS" shows. The empty result gives "C" an entry
  // without an error, and the third result has no query.
  const auto responses =
      Parse(R"({"RESULTS": [{"error": "no such field"}, {}, {"error": "surplus"}]})", {b, c}).Responses;
  EXPECT_THAT(responses, ElementsAre(Key("B"), Key("C")));
  EXPECT_EQ(responses.at("B").Error->Text(), "no such field");
  EXPECT_FALSE(responses.at("C").Error);
  EXPECT_THAT(Parse(R"({"results": []})", {b}).Responses, testing::IsEmpty());

  // In the first case the error wins although there are results. In the third, the "x" after the
  // complete answer is the 17th character.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"error": "timeout", "results": [{}]})", "timeout"},
      {R"({"results": [{"series": [{"name": "a", "values": [[1, 2])", "unexpected end of JSON input"},
      {R"({"results": []} x)", "line 1, column 17"},
      {R"({"results": [{"series": [{"name": 1}]}]})", "name"},
      {R"({"results": [{"series": [{"values": [1]}]}]})", "values"},
      {"", "unexpected end of JSON input"},
  };
  for (const auto& [answer, error] : cases) {
    const auto failed = Parse(answer, {b}).Responses;
    // The only query is "B", yet the entry is "A", since these failures concern the answer as a
    // whole.
    ASSERT_THAT(failed, ElementsAre(Key("A"))) << answer;
    EXPECT_THAT(std::string(failed.at("A").Error->Text()), HasSubstr(std::string(error)));
    EXPECT_FALSE(failed.at("A").Frames);
  }
}

}  // namespace
}  // namespace lumeris::influxdb
