/*
 * Checks the conversions between host records and plug-in messages, and the numbers of the
 * protocol itself. Outgoing messages are serialized and printed by field number, because plug-ins
 * built earlier depend on the numbers and not on the names. Answers are built as messages,
 * converted, and compared as frames and JSON. The protocol tests at the end cover messages that
 * have no conversion here, building them from text by field name. Each map in the printed samples
 * has a single entry, so the expected texts depend on no map order.
 */
#include "plugin-sdk/backend/convert.h"

#include <google/protobuf/text_format.h>

#include "base/testkit/expect.h"
#include "plugin-sdk/backend/pluginv2/services.h"
#include "plugin-sdk/data/arrow.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::backend {
namespace {

/// As a plug-in would get it, and by the numbers of its fields: those are what plug-ins have been built against.
std::string OnTheWire(const protobuf::Message& message) {
  // Parsing into a set of unknown fields drops the schema, which leaves numbers and raw values.
  // The printer then shows a length-delimited value as a nested message if its bytes happen to
  // parse as one, and otherwise as a string. Choose sample strings with care: `pa` would print as
  // field 14 with the value 97. An empty nested message prints as `""`.
  google::protobuf::UnknownFieldSet fields;
  EXPECT_TRUE(fields.ParseFromString(MUST(protobuf::Marshal(message))));
  google::protobuf::TextFormat::Printer printer;
  printer.SetSingleLineMode(true);
  std::string text;
  printer.PrintUnknownFieldsToString(fields, &text);
  return text;
}

TEST(ConvertToProtobuf, SendsEveryFieldOfAContextButTheType) {
  const PluginContext context{
      .OrgID = 2,
      .PluginID = "plug",
      .User = User{"login", "name", "a@b.c", "role"},
      .AppInstanceSettings = AppInstanceSettings{"{}", {{"key", "secret"}}, Time::FromUnix(3)},
      .DataSourceInstanceSettings = DataSourceInstanceSettings{
          7, "uid", "type", "name", "url", "user", "db", true, "basic", "[]", {{"word", "a\xff"}}, Time::FromUnix(4)}};
  // Fields print in the order of their numbers, so `uid`, number 11, comes last. The times of 3
  // and 4 seconds arrive as 3000 and 4000. The byte `\xff` is not valid UTF-8 and arrives as the
  // replacement character, `\357\277\275` in octal.
  EXPECT_EQ(OnTheWire(ConvertToProtobuf::PluginContext(context)),
            R"(1: 2 2: "plug" 3 { 1: "login" 2: "name" 3: "a@b.c" 4: "role" } )"
            R"(4 { 3: "{}" 4 { 1: "key" 2: "secret" } 5: 3000 } )"
            R"(5 { 1: 7 2: "name" 3: "url" 4: "user" 5: "db" 6: 1 7: "basic" 8: "[]" )"
            R"(9 { 1: "word" 2: "a\357\277\275" } 10: 4000 11: "uid" } )");
  // Absent parts leave no trace, and neither does the empty plug-in id, since proto3 does not send
  // default values.
  EXPECT_EQ(OnTheWire(ConvertToProtobuf::PluginContext({.OrgID = 2})), "1: 2 ");
}

TEST(ConvertToProtobuf, SendsEveryFieldOfARequest) {
  // The ids run B, A to show that the queries are not sorted.
  const QueryDataRequest data{
      {.OrgID = 2},
      {{"name", "value"}},
      {{"B", "type", 100, 1500ms, {Time::FromUnix(1), Time::FromUnix(2)}, "{}"},
       {.RefID = "A", .Interval = 999'999ns, .TimeRange = {Time::FromUnix(0), Time::FromUnix(0)}}}};
  // The second query's interval of 999,999 ns is cut to 0 and so is missing. Its time range has
  // two zeros, hence no content, but was set and therefore appears as `4: ""`.
  EXPECT_EQ(OnTheWire(ConvertToProtobuf::QueryDataRequest(data)),
            R"(1 { 1: 2 } 2 { 1: "name" 2: "value" } )"
            R"(3 { 1: "B" 2: 100 3: 1500 4 { 1: 1000 2: 2000 } 5: "{}" 6: "type" } 3 { 1: "A" 4: "" } )");

  // The values `z`, `a` show that their order is kept. The body is bytes rather than text, so here
  // `\xff` arrives unchanged.
  const CallResourceRequest resource{{.OrgID = 2}, "path", "GET", "path?q", {{"name", {"z", "a"}}}, "\xff"};
  EXPECT_EQ(OnTheWire(ConvertToProtobuf::CallResourceRequest(resource)),
            R"(1 { 1: 2 } 2: "path" 3: "GET" 4: "path?q" 5 { 1: "name" 2 { 1: "z" 1: "a" } } 6: "\377" )");
  // A header without values still gets its entry. The context is set in every request, so even an
  // empty one shows as `1: ""`.
  EXPECT_EQ(OnTheWire(ConvertToProtobuf::CallResourceRequest({.Headers = {{"name", {}}}})),
            R"(1: "" 5 { 1: "name" 2: "" } )");
}

TEST(ConvertToProtobuf, CutsTimesTowardZeroAndWrapsThemAround) {
  // The 0.9 ms of the first time are cut off. The unset time lies 62,135,596,800 seconds before
  // the epoch, too far for 64 bits of nanoseconds: adding 2^64 three times leaves
  // -6,795,364,578,871,345,152 ns, and cutting that to milliseconds gives the last number.
  for (const auto& [time, milliseconds] : {std::pair<Time, int64_t>{Time::FromUnix(1609459200, 900'000), 1609459200000},
                                           {Time::FromUnixNano(-1'500'000), -1},
                                           {Time(), -6795364578871}}) {
    EXPECT_EQ(ConvertToProtobuf::TimeRange({.From = time}).fromepochms(), milliseconds);
  }
}

TEST(ConvertFromProtobuf, DecodesAllFramesOrNone) {
  const data::FramePtr frame = data::testkit::FrameOfEveryType();
  pluginv2::QueryDataResponse message;
  auto& answers = *message.mutable_responses();
  // A has two frames to show their order, B just an error, with a percent sign that must not be
  // taken for a format, and C neither of them.
  answers["A"].add_frames(MUST(data::MarshalArrow(*frame)));
  answers["A"].add_frames(MUST(data::MarshalArrow(*data::NewFrame("second"))));
  answers["B"].set_error("100% wrong");
  answers["C"].set_jsonmeta("{}");

  QueryDataResponse response = MUST(ConvertFromProtobuf::QueryDataResponse(message));
  // Taking A out of the map leaves B and C for the JSON check below, which expects an empty list
  // of frames for both.
  const data::Frames frames = response.Responses.extract("A").mapped().Frames.value();
  ASSERT_EQ(frames.size(), 2U);
  EXPECT_EQ(data::testkit::FrameText(*frames[0]), data::testkit::FrameText(*frame));
  EXPECT_EQ(frames[1]->Name, "second");
  EXPECT_EQ(MUST(response.MarshalJSON()), R"({"results":{"B":{"error":"100% wrong","frames":[]},"C":{"frames":[]}}})");

  // One bad frame under C fails the conversion although A and B are good. The expected text comes
  // from the decoder itself, so the test also shows that its error is passed on unchanged.
  answers["C"].add_frames("no frame");
  EXPECT_FAILS(ConvertFromProtobuf::QueryDataResponse(message),
               testkit::ErrorText(data::UnmarshalArrowFrame("no frame")));
}

// The peers of the other tests are generated from our own backend.proto, and would follow a changed number.
TEST(Protocol, KeepsTheNumbersOfWhatNoConversionSends) {
  // Each case has a message's name, its content by field names, and the same content by numbers.
  // The enumeration cases use values other than zero, because a zero is not sent and would show
  // nothing.
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"QueryDataResponse", R"(responses { key: "A" value { frames: "f" error: "e" jsonMeta: "m" } })",
       R"(1 { 1: "A" 2 { 1: "f" 2: "e" 3: "m" } } )"},
      {"CallResourceResponse", R"(code: 201 headers { key: "k" value { values: "v" } } body: "b")",
       R"(1: 201 2 { 1: "k" 2 { 1: "v" } } 3: "b" )"},
      {"CollectMetricsRequest", "pluginContext { orgId: 7 }", "1 { 1: 7 } "},
      {"CollectMetricsResponse", R"(metrics { prometheus: "p" })", R"(1 { 1: "p" } )"},
      {"CheckHealthRequest", R"(pluginContext { orgId: 7 } headers { key: "k" value: "v" })",
       R"(1 { 1: 7 } 2 { 1: "k" 2: "v" } )"},
      {"CheckHealthResponse", R"(status: OK message: "m" jsonDetails: "d")", R"(1: 1 2: "m" 3: "d" )"},
      {"CheckHealthResponse", "status: ERROR", "1: 2 "},
      {"SubscribeStreamRequest", R"(pluginContext { orgId: 7 } path: "p" data: "d")", R"(1 { 1: 7 } 2: "p" 3: "d" )"},
      {"SubscribeStreamResponse", R"(status: NOT_FOUND data: "d")", R"(1: 1 2: "d" )"},
      {"SubscribeStreamResponse", "status: PERMISSION_DENIED", "1: 2 "},
      {"PublishStreamRequest", R"(pluginContext { orgId: 7 } path: "p" data: "d")", R"(1 { 1: 7 } 2: "p" 3: "d" )"},
      {"PublishStreamResponse", R"(status: NOT_FOUND data: "d")", R"(1: 1 2: "d" )"},
      {"PublishStreamResponse", "status: PERMISSION_DENIED", "1: 2 "},
      {"RunStreamRequest", R"(pluginContext { orgId: 7 } path: "p" data: "d")", R"(1 { 1: 7 } 2: "p" 3: "d" )"},
      {"StreamPacket", R"(data: "d")", R"(1: "d" )"},
  };
  // Any message of the schema leads to its file, in which the loop looks up the others by name.
  const google::protobuf::FileDescriptor& schema = *pluginv2::StreamPacket::descriptor()->file();
  EXPECT_EQ(schema.name(), "backend.proto");
  for (const auto& [name, byNames, byNumbers] : cases) {
    const google::protobuf::Descriptor* type = schema.FindMessageTypeByName(name);
    ASSERT_NE(type, nullptr) << name;
    // `New` on a prototype without an arena gives a message that the caller owns, hence the
    // `unique_ptr`.
    const std::unique_ptr<protobuf::Message> message(
        google::protobuf::MessageFactory::generated_factory()->GetPrototype(type)->New());
    // Fails on a field name that the schema does not have, so a renamed field shows up here and a
    // renumbered one in the comparison below.
    ASSERT_TRUE(google::protobuf::TextFormat::ParseFromString(byNames, message.get())) << name;
    EXPECT_EQ(OnTheWire(*message), byNumbers) << name;
  }
}

TEST(Protocol, NamesTheValuesOfItsEnumerations) {
  // A new message has status 0, which must be the value named UNKNOWN.
  EXPECT_EQ(pluginv2::String(pluginv2::CheckHealthResponse().status()), "UNKNOWN");
  EXPECT_EQ(pluginv2::String(pluginv2::SubscribeStreamResponse::Status{2}), "PERMISSION_DENIED");
  // No name belongs to 7. Proto3 enumerations are open, so an unknown number can arrive and is
  // shown as a number.
  EXPECT_EQ(pluginv2::String(pluginv2::PublishStreamResponse::Status{7}), "7");
}

}  // namespace
}  // namespace lumeris::backend
