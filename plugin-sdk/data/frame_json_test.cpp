/*
 * Pins down the JSON form of a frame in both directions: exact text for writing, cells or error
 * prefixes for reading. The writing tests build frames and compare whole documents, parts and
 * caches. The reading tests mostly go through Read, which puts a valid schema before a data part,
 * or give whole texts to Unmarshal and UnmarshalJSON. Round trips join the two halves, one of them
 * with Node as a second reader. The first column is read by looser rules than later ones, so the
 * position of a case matters.
 */
#include "plugin-sdk/data/frame_json.h"

#include <bit>
#include <cmath>
#include <limits>
#include <random>

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::data {
namespace {

using testing::HasSubstr;
using testing::StartsWith;
using testkit::CellsText;
using testkit::FrameText;

constexpr double Infinity = std::numeric_limits<double>::infinity();

/// A frame with fields of these item types, and this data part.
Result<Frame> Read(const std::vector<std::string>& itemTypes, std::string_view data) {
  // The schema goes before the data, so the types are known when the values arrive. The data part
  // is pasted in as it stands, which lets a case pass misordered or ill-typed members.
  json::Value fields = json::Value::Array();
  for (const std::string& type : itemTypes) {
    fields.Append(json::Value::Object({{"typeInfo", json::Value::Object({{"frame", type}})}}));
  }
  return json::Unmarshal<Frame>(
      text::Format(R"({"schema":{"fields":%s},"data":%s})", MUST(json::Marshal(fields)), data));
}

TEST(FrameJSON, WritesTheSchemaWithTwoEscapingsWhateverTheWritersOwn) {
  const FramePtr frame =
      NewFrame("<\xff", {NewField<Optional<int64_t>>("<", Labels{{"<", ">"}}), NewField<std::string>("", Labels()),
                         NewField<bool>("b"), NewField<Time>("t"), NewField<Optional<RawMessage>>("j")});
  frame->SetMeta({.Custom = json::Value::Object({{"<", "\xff"}})}).RefID = "&";
  frame->Fields[0]->SetConfig({.Unit = "<"});
  frame->Fields[1]->EnsureConfig();
  // An ordinary literal, because \xff must be one byte here; in a raw string it would be four
  // characters.
  const std::string expected =
      "{\"schema\":{\"name\":\"<\xff\","
      R"("refId":"&","meta":{"custom":{"\u003c":"\ufffd"}},"fields":[{"name":"<","type":"number",)"
      R"("typeInfo":{"frame":"int64","nullable":true},"labels":{"<":">"},"config":{"unit":"\u003c"}},)"
      R"({"type":"string","typeInfo":{"frame":"string"},"labels":{},"config":{}},)"
      R"({"name":"b","type":"boolean","typeInfo":{"frame":"bool"}},)"
      R"({"name":"t","type":"time","typeInfo":{"frame":"time.Time"}},)"
      R"({"name":"j","type":"other","typeInfo":{"frame":"json.RawMessage","nullable":true}}]},)"
      R"("data":{"values":[[],[],[],[],[]]}})";
  EXPECT_EQ(MUST(frame->MarshalJSON()), expected);
  EXPECT_EQ(MUST(json::Marshal(Frames{frame, nullptr}, {.Escape = json::Escaping::Plain})), "[" + expected + ",null]");
}

TEST(FrameJSON, WritesEachKindOfCell) {
  const Time farEnd = Time::FromCivil({9999, 12, 31}, Zone::UTC());
  // Doubles take an exponent at 1e-7 and 1.5e21, but not at 1e-6 and 1e20. Times are whole
  // milliseconds cut towards zero, so -1.9 ms gives -1, not -2. A raw message keeps its spacing if
  // it is one JSON value; "1,2" and the empty one are not, and become null.
  const std::pair<FieldPtr, std::string> cases[] = {
      {NewField<Optional<int8_t>>("", {}, {-128, nullptr}), "[-128,null]"},
      {NewField<uint64_t>("", {}, {UINT64_MAX}), "[18446744073709551615]"},
      {NewField<double>("", {}, {0, 1e-7, 1e-6, 1e20, 1.5e21, 1.7976931348623157e308}),
       "[0,1e-07,0.000001,100000000000000000000,1.5e+21,1.7976931348623157e+308]"},
      {NewField<float>("", {}, {0.1F, 1e-6F}), "[0.1,0.000001]"},
      {NewField<std::string>("", {}, {"<\"\x01\xff\u2028ü"}), R"(["\u003c\"\u0001\ufffd\u2028ü"])"},
      {NewField<bool>("", {}, {true, false}), "[true,false]"},
      {NewField<Time>("", {}, {Time::FromUnixNano(-1'900'000), Time::FromUnixNano(1'900'000), farEnd, Time()}),
       "[-1,1,253402214400000,-62135596800000]"},
      {NewField<RawMessage>("", {}, {RawMessage(R"({"<": 1.0})"), RawMessage("1,2"), RawMessage()}),
       R"([{"<": 1.0},null,null])"},
  };
  for (const auto& [field, values] : cases) {
    EXPECT_EQ(MUST(FrameToJSON(*NewFrame("", {field}), IncludeDataPart)), R"({"data":{"values":[)" + values + "]}}");
  }

  // Row 1 of the first column is a real null, so it is in none of the entity lists, though its
  // value looks the same as that of the NaN in row 2. The second column has no entities and gets a
  // null, which keeps the list aligned with the fields.
  const FramePtr special =
      NewFrame("", {NewField<Optional<double>>("", {}, {-Infinity, nullptr, NAN, Infinity, NAN}),
                    NewFieldFromFieldType(types::NullableFloat64, 5), NewField<float>("", {}, {1, 2, 3, 4, INFINITY})});
  EXPECT_EQ(MUST(FrameToJSON(*special, IncludeDataPart)),
            R"({"data":{"values":[[null,null,null,null,null],[null,null,null,null,null],[1,2,3,4,null]],)"
            R"("entities":[{"NaN":[2,4],"Inf":[3],"NegInf":[0]},null,{"Inf":[4]}]}})");
}

TEST(FrameJSON, HasPartsThatTheCacheJoinsAlike) {
  const FramePtr frame = NewFrame("f");
  const FrameJSONCache cache = MUST(FrameToJSONCache(*frame));
  // Indexed by the number of the include: 1 is both parts, 2 the data, 3 the schema. 0 and 4 name
  // no part and give an empty object, not an error.
  const std::string parts[] = {"{}", R"({"schema":{"name":"f","fields":[]},"data":{"values":[]}})",
                               R"({"data":{"values":[]}})", R"({"schema":{"name":"f","fields":[]}})", "{}"};
  for (int include = 0; include < 5; ++include) {
    EXPECT_EQ(MUST(FrameToJSON(*frame, FrameInclude{include})), parts[include]);
    EXPECT_EQ(cache.Bytes(FrameInclude{include}), parts[include]);
  }
  EXPECT_EQ(MUST(json::Marshal(std::vector{cache, FrameJSONCache()})), "[" + parts[1] + ",{}]");

  frame->Fields = {NewField<bool>("")};
  const FrameJSONCache withField = MUST(FrameToJSONCache(*frame));
  frame->Extend(1);
  EXPECT_TRUE(MUST(FrameToJSONCache(*frame)).SameSchema(&withField));
  EXPECT_FALSE(cache.SameSchema(&withField));
  EXPECT_FALSE(cache.SameSchema(nullptr));
}

TEST(FrameJSON, FailsForThePartThatIsAtFault) {
  // The lengths are 1 and 0, which matters to the data part and the cache but not to the schema
  // alone.
  Frame frame{.Fields = {NewField<bool>("", {}, {true}), NewField<bool>("")}};
  EXPECT_OK(FrameToJSON(frame, IncludeSchemaPart));
  EXPECT_FAILS(FrameToJSON(frame, IncludeDataPart), StartsWith("frame has different field lengths"));
  EXPECT_FAILS(FrameToJSONCache(frame), StartsWith("frame has different field lengths"));
  frame.Fields[1] = nullptr;
  EXPECT_FAILS(FrameToJSON(frame, IncludeSchemaPart), "frame's field at index 1 is nil");
  frame.Fields.pop_back();
  // The infinite interval sits in the config, which belongs to the schema, so the data part can
  // still be written.
  frame.Fields[0]->EnsureConfig().Interval = Infinity;
  EXPECT_OK(FrameToJSON(frame, IncludeDataPart));
  EXPECT_FAILS(json::Marshal(frame), "json: unsupported value: +Inf");
}

TEST(FrameJSON, BringsBackEveryTypeFromTheFirstColumnAndFromLaterOnes) {
  const FramePtr frame = testkit::FrameOfEveryType();
  const std::vector<FieldPtr> fields = frame->Fields;
  // Each column is put in twice, to pass once through the reading of the first column and once
  // through that of later ones.
  for (const FieldPtr& field : fields) {
    frame->Fields = {field, field};
    EXPECT_EQ(FrameText(MUST(json::Unmarshal<Frame>(MUST(frame->MarshalJSON())))), FrameText(*frame));
  }
  // The same instant gets its zone by position: UTC in the first column, local time in the second.
  const Frame times = MUST(Read({"time", "time"}, R"({"values":[[1],[1]]})"));
  EXPECT_EQ(&times.Fields[0]->Find<Time>(0)->Location(), &Zone::UTC());
  EXPECT_EQ(&times.Fields[1]->Find<Time>(0)->Location(), &Zone::Local());
}

TEST(FrameJSON, GivesBrowsersAndUsTheSameBitsBack) {
  std::mt19937_64 random(1);
  const FramePtr frame = NewFrameOfFieldTypes("", 0, {types::Float64, types::Float32});
  std::vector<uint64_t> wideBits;
  std::vector<uint32_t> narrowBits;
  const auto add = [&](double wide, float narrow) {
    frame->AppendRow({wide, narrow});
    // JSON records only that a cell is NaN, so its sign and payload are lost. Both lists therefore
    // hold the usual quiet NaN in place of the one that the random bits made.
    wideBits.push_back(std::bit_cast<uint64_t>(std::isnan(wide) ? std::numeric_limits<double>::quiet_NaN() : wide));
    narrowBits.push_back(std::bit_cast<uint32_t>(std::isnan(narrow) ? NAN : narrow));
  };
  // Negative zero equals zero, so it takes a comparison of bits to show that its sign survived.
  add(-0.0, -INFINITY);
  for (int i = 0; i < 3000; ++i) {
    add(std::bit_cast<double>(random()), std::bit_cast<float>(static_cast<uint32_t>(random())));
    // Random bits seldom fall where the plain layout is.
    const double moderate = std::ldexp(static_cast<double>(random()), i % 100 - 88);
    add(moderate, static_cast<float>(-moderate));
  }
  const std::string text = MUST(frame->MarshalJSON());
  const auto browser =
      lumeris::testkit::Run({.Arguments = {"node", "plugin-sdk/data/testdata/floats_peer.js"}, .Input = text});
  // With 6001 rows, EXPECT_EQ would print two huge texts on failure; this shows the first 500
  // characters.
  EXPECT_TRUE(browser.Output == text::Format("%v %v\n", wideBits, narrowBits)) << browser.Output.substr(0, 500);
  EXPECT_TRUE(FrameText(MUST(json::Unmarshal<Frame>(text))) == FrameText(*frame));
}

TEST(FrameJSON, ConvertsWhatItCanInTheFirstColumn) {
  // 9007199254740993 is 2^53 + 1, which a double cannot hold, so integers must not pass through
  // one. Fractions are cut towards zero, and a null becomes 0 where the type isn't nullable. In
  // the last case the null stands for the whole column and gives no cells.
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"int", R"([9007199254740993,"0x10","-1_0",1.9,-1.9,1e3,null])", "9007199254740993 16 -10 1 -1 1000 0"},
      {"*uint64", "[18446744073709551615,-0,1e19,null]", "18446744073709551615 0 10000000000000000000 null"},
      {"float32", R"([7.038531e-26,"0x1p-1","-INFINITY","-nan"])", "7.038531e-26 0.5 -Inf NaN"},
      {"string", R"([5.0,1000000,true,"a"])", "5 1e+06 true a"},
      {"time", "[1.5,-1.5]", "1970-01-01T00:00:00.001Z 1969-12-31T23:59:59.999Z"},
      {"*json.RawMessage", R"([{ "a": 1.0 },null,"b"])", R"({ "a": 1.0 } null "b")"},
      {"bool", "null", ""},
  };
  for (const auto& [type, values, cells] : cases) {
    EXPECT_EQ(CellsText(*MUST(Read({type}, R"({"values":[)" + values + "]}")).Fields[0]), cells);
  }
}

TEST(FrameJSON, RefusesDataThatDoesNotFitTheSchema) {
  // In a second column, 1.9 for an int and 5 for a string are errors, though a first column
  // converts them, and the length must equal that of the first. With a single row, entities at
  // rows 1 and -1 are out of range.
  const std::tuple<std::vector<std::string>, std::string, std::string> cases[] = {
      {{"int8"}, R"("values":[[300]])", "unable to conver"},
      {{"int8"}, R"("values":[["300"]])", "unable to conver"},
      {{"uint64"}, R"("values":[[-1]])", "unable to conver"},
      {{"int64"}, R"("values":[[9223372036854775808]])", "unable to conver"},
      {{"int64"}, R"("values":[[1e300]])", "unable to conver"},
      {{"float32"}, R"("values":[[1e300]])", "unable to conver"},
      {{"float"}, R"("values":[[true]])", "unable to conver"},
      {{"int"}, R"("values":[["1.5"]])", R"(parsing "1.5": invalid syntax)"},
      {{"time"}, R"("values":[["1"]])", "error reading time"},
      {{"bool"}, R"("values":[[1]])", "expected boolean"},
      {{"int", "int8"}, R"("values":[[1,2],[1]])", "readInt8VectorJSON: expected array at line 1"},
      {{"int", "*time.Time"}, R"("values":[[1],null])", "readTimeVectorJSON: expected array"},
      {{"int", "uint8"}, R"("values":[[1],[1,2]])", "read: expected close array"},
      {{"int", "*json.RawMessage"}, R"("values":[[],[1]])", "read: expected close array"},
      {{"int", "*string"}, R"("values":[[],[null]])", "readNullableStringVectorJSON: expected close array"},
      {{"int", "int"}, R"("values":[[1],[1.9]])", "the number does not fit the type int64"},
      {{"int", "int8"}, R"("values":[[1],[128]])", "the number does not fit the type int8"},
      {{"int", "string"}, R"("values":[[1],[5]])", "expected string"},
      {{"int"}, R"("values":[[1],[1]])", R"("values" has an item at index 1)"},
      {{}, R"("values":[[1]])", "fields is nil, malformed key order or frame without schema"},
      {{"float"}, R"("values":[[1]],"entities":[null,null])", R"("entities" has an item at index 1)"},
      {{"float"}, R"("values":[[1]],"entities":[{"NaN":[1]}])", "an entity is at row 1"},
      {{"float"}, R"("values":[[1]],"entities":[{"NaN":[-1]}])", "an entity is at row -1"},
      {{"int"}, R"("values":[[1]],"entities":[{"NaN":[0]}])", "a field of type []int64 has no entities"},
      {{"float"}, R"("entities":[null],"values":[[1]])", R"("entities" comes before "values")"},
      {{"float"}, R"("Values":[])", "bind l2: unexpected field: Values"},
  };
  for (const auto& [itemTypes, members, error] : cases) {
    EXPECT_FAILS(Read(itemTypes, "{" + members + "}"), StartsWith(error)) << members;
  }
}

TEST(FrameJSON, LeavesTheTargetAloneWhenTheFrameIsMalformed) {
  // The last text lacks its closing brace: a complete schema named "new" precedes the error, and
  // still must not reach the frame.
  const std::pair<std::string, std::string> cases[] = {
      {R"({"Schema":{}})", "bind l1: unexpected field: Schema"},
      {R"({"schema":{"fields":[null]}})", "field 0 of the schema has no type"},
      {R"({"schema":{"fields":[{"type":"number"}]}})", "field 0 of the schema has no type"},
      {R"({"schema":{"fields":[{"typeInfo":{"frame":"uint"}}]}})", "unknown field type: uint"},
      {R"({"schema":{"name":1}})", "json: cannot read number"},
      {R"({"schema":{"name":"new"})", "unexpected end of JSON input"},
  };
  for (const auto& [text, error] : cases) {
    Frame frame{.Name = "old"};
    EXPECT_FAILS(json::Unmarshal(text, frame), StartsWith(error));
    EXPECT_EQ(frame.Name, "old");
  }
}

TEST(FrameJSON, ReadsPartsThatComeOneAfterAnotherIntoOneFrame) {
  Frame frame;
  ASSERT_OK(frame.UnmarshalJSON("null"));
  // Data may precede the schema here because it has no columns; a column without a field to go
  // into is an error.
  ASSERT_OK(frame.UnmarshalJSON(
      R"({"data":{"values":[]},"schema":{"NAME":"f","other":1,"fields":[{"typeInfo":{"frame":"float"}}]}})"));
  // This schema adds to the fields instead of replacing them: the expected text has both the float
  // column and b.
  ASSERT_OK(frame.UnmarshalJSON(R"({"schema":{"fields":[{"name":"b","typeInfo":{"frame":"bool","nullable":true}}]}})"));
  ASSERT_OK(frame.UnmarshalJSON(R"({"data":{"values":[[1,2,3],[true,true,true]]}})"));
  // New data replaces the rows, three before and two after. Undef turns the null in row 1 into
  // NaN, and the 7 in the place of the bool column's entities is passed over.
  ASSERT_OK(frame.UnmarshalJSON(R"({"data":{"values":[[4,null],[null,false]],"entities":[{"Undef":[1]},7]}})"));
  EXPECT_EQ(FrameText(frame), R"("" "" null
"" []float64 null null: 4 NaN
"b" []*bool null null: null false
)");
  EXPECT_FAILS(frame.UnmarshalJSON("{} {}"), HasSubstr("nothing after the value"));
}

}  // namespace
}  // namespace lumeris::data
