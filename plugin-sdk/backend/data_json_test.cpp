/*
 * Checks the JSON of query responses in both directions: the exact text written, which error wins
 * when frames cannot be written, what reading does to a record that already holds something, and
 * which inputs are refused. Reading is mostly checked by writing the record again and comparing
 * the text, so those cases rely on the writer tests before them.
 */
#include <limits>

#include "base/io/io.h"
#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::backend {
namespace {

using testing::StartsWith;

// A frame as it is written, with one unnamed string field and the cell `<`, which is escaped in
// cells.
const std::string OneCell =
    R"({"schema":{"fields":[{"type":"string","typeInfo":{"frame":"string"}}]},"data":{"values":[["\u003c"]]}})";
const std::string NoField = R"({"schema":{"fields":[]},"data":{"values":[]}})";

TEST(QueryResponseJSON, ShowsWhatIsPresentInTheOrderOfTheReferenceIds) {
  QueryDataResponse response;
  EXPECT_EQ(MUST(response.MarshalJSON()), R"({"results":{}})");

  response.Responses["a"] = {.Frames = data::Frames()};
  response.Responses["B"] = {.Error = errors::New("100% <\"wrong\">")};
  // An error with an empty text is present and must be shown, and the null frame must come out as
  // `null`.
  response.Responses["A"] = {
      .Frames = data::Frames{data::NewFrame("", {data::NewField<std::string>("", {}, {"<"})}), nullptr},
      .Error = errors::New("")};
  response.Responses["<"] = {};
  // The ids are sorted by their bytes, not by insertion: `<` is 0x3C, `A` 0x41, `B` 0x42 and `a`
  // 0x61.
  const std::string expected = R"({"results":{"<":{},"A":{"error":"","frames":[)" + OneCell +
                               R"(,null]},"B":{"error":"100% <\"wrong\">"},"a":{"frames":[]}}})";
  EXPECT_EQ(MUST(response.MarshalJSON()), expected);
  EXPECT_EQ(MUST(response.Responses["a"].MarshalJSON()), R"({"frames":[]})");

  // The same record through a writer with a sink, inside an array, must give the same text as
  // `MarshalJSON`. The sink is compared after `Finish`.
  io::StringWriter sink;
  json::Writer writer(sink);
  ASSERT_OK(json::Write(writer, std::vector{response}));
  ASSERT_OK(writer.Finish());
  EXPECT_EQ(sink.Text, "[" + expected + "]");
}

TEST(QueryResponseJSON, FailsWithTheErrorOfTheLastFrameThatCannotBeWritten) {
  const data::FramePtr infinite = data::NewFrame("");
  // JSON has no infinity, so this frame fails for another reason than the one with a null field,
  // and the messages tell them apart.
  infinite->EnsureMeta().Custom = std::numeric_limits<double>::infinity();
  const data::FramePtr incomplete = data::NewFrame("", {nullptr});
  QueryDataResponse response;
  // The good frame after the two bad ones, and the good response C, must not clear the failure.
  // The second bad frame is the last to fail, so its error is expected.
  response.Responses["A"].Frames = {infinite, incomplete, data::NewFrame("")};
  response.Responses["C"].Frames = {data::NewFrame("")};
  EXPECT_FAILS(response.MarshalJSON(), "frame's field at index 0 is nil");
  // B is written after A, so its failure now replaces that of A, although it was added later than
  // C.
  response.Responses["B"].Frames = {infinite};
  EXPECT_FAILS(response.MarshalJSON(), "json: unsupported value: +Inf");
}

TEST(QueryResponseJSON, IsReadOverWhatTheRecordHeld) {
  const std::pair<std::string, std::string> cases[] = {
      {"null", R"({"old":{}})"},
      {"{}", R"({"old":{}})"},
      {R"({"results":null})", "{}"},
      {R"({"results":{"A":{"frames":[]},"B":null,"C":{"frames":null,"error":""}}})",
       R"({"A":{},"B":{},"C":{"error":""}})"},
      {R"({"results":{"\u0041":{"frames":[null]},"A":{"error":"\u0025d"}}})", R"({"A":{"error":"%d"}})"},
      {R"({"results":{"A":{"frames":[null,)" + OneCell + "]}}}",
       R"({"A":{"frames":[)" + NoField + "," + OneCell + "]}}"},
  };
  for (const auto& [text, results] : cases) {
    // Each case starts with one old response, to show whether reading keeps or replaces it.
    QueryDataResponse response{{{"old", {}}}};
    ASSERT_OK(response.UnmarshalJSON(text));
    EXPECT_EQ(MUST(response.MarshalJSON()), R"({"results":)" + results + "}") << text;
  }
}

TEST(QueryResponseJSON, RefusesOtherKeysAndBadFrames) {
  // Keys must match in case, so `Results` is refused. The last input breaks off inside a list,
  // which must be an error and not a short result.
  const std::pair<std::string, std::string> cases[] = {
      {R"({"Results":{}})", "bind l1: unexpected field: Results"},
      {R"({"results":{},"results":{}})", "read results: already found results"},
      {R"({"results":{"A":{"status":200}}})", "bind l2: unexpected field: status"},
      {R"({"results":{"A":{"error":1}}})", "expected string"},
      {R"({"results":{"A":{"frames":[{"data":{"values":[[]]}}]}}})", "fields is nil"},
      {R"({"results":{"A":{"frames":[)", "unexpected end of JSON input"},
  };
  for (const auto& [text, error] : cases) {
    // Just the start of the message is compared, which leaves open what the reader may add to it.
    EXPECT_FAILS(QueryDataResponse().UnmarshalJSON(text), StartsWith(error));
  }
}

}  // namespace
}  // namespace lumeris::backend
