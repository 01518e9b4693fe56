/*
 * Checks how labels, field settings, value mappings and frame metadata are read from JSON and
 * written back. Rewritten parses a text into a record and marshals it again, so a text that comes
 * out unchanged has lost or moved no member. The other cases pin down what changes on the way and
 * which input is refused.
 */
#include <limits>

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/text/numbers.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/labels.h"

namespace lumeris::data {
namespace {

using testing::HasSubstr;

constexpr double Infinity = std::numeric_limits<double>::infinity();

template <class Record>
std::string Rewritten(std::string_view text) {
  return MUST(json::Marshal(MUST(json::Unmarshal<Record>(text))));
}

TEST(Labels, HaveTwoTextFormsInTheOrderOfTheirNames) {
  const Labels labels{{"b", "x=\"<y>\", z"}, {"a\n", "\xff"}};
  EXPECT_EQ(labels.String(), "a\n=\xff, b=x=\"<y>\", z");
  // Only what JSON requires is escaped: the newline and the quotes are, while <, > and the lone
  // byte \xff pass through.
  EXPECT_EQ(MUST(json::Marshal(std::vector{labels, Labels()})), "[{\"a\\n\":\"\xff\",\"b\":\"x=\\\"<y>\\\", z\"},{}]");
}

TEST(Labels, ContainTheirSubsets) {
  const Labels labels{{"a", "1"}, {"b", "2"}};
  // A label that is missing differs from one with an empty value, so c= is not contained.
  const std::pair<Labels, bool> cases[] = {
      {Labels(), true},           {labels, true},
      {Labels{{"b", "2"}}, true}, {Labels{{"b", "1"}}, false},
      {Labels{{"c", ""}}, false}, {Labels{{"a", "1"}, {"b", "2"}, {"c", "3"}}, false},
  };
  for (const auto& [other, contained] : cases) {
    EXPECT_EQ(labels.Contains(other), contained) << other.String();
    EXPECT_EQ(labels.Equals(other), contained && other.size() == 2) << other.String();
  }
}

TEST(FieldConfig, KeepsEveryMemberInItsOrder) {
  // The false and zero members must survive, since being set to zero differs from being absent.
  // Number forms are part of the check too: max becomes 1e+06 again while interval stays 1000000.
  const std::string_view text =
      R"({"displayName":"a","displayNameFromDS":"b","path":"c","description":"\u003c","filterable":false,)"
      R"("writeable":true,"unit":"s","decimals":0,"min":1.5e-07,"max":1e+06,"interval":1000000,"mappings":[)"
      R"({"type":"value","options":{"1":{"text":"on","color":"red","index":1},"2":{}}},)"
      R"({"type":"range","options":{"to":0,"result":{}}},{"type":"special","options":{"match":"","result":{}}}],)"
      R"("thresholds":{"mode":"absolute","steps":[{"color":"green"},{"value":123456,"state":"ok"}]},)"
      R"("color":{"mode":"fixed"},"links":[{"title":"t","targetBlank":true,"url":"/u"},{}],"noValue":"-",)"
      R"("custom":{"\u003c":[1.0],"z":null}})";
  EXPECT_EQ(Rewritten<FieldConfig>(text), text);
  // Null, an empty list and an empty object are dropped on writing, but thresholds stay even when
  // empty, with both members spelled out.
  EXPECT_EQ(Rewritten<FieldConfig>(R"({"mappings":null,"min":null,"links":[],"color":{},"thresholds":{}})"),
            R"({"thresholds":{"mode":"","steps":null}})");
}

TEST(FieldConfig, WritesNumbersThatJsonLacksAsNull) {
  FieldConfig config{.Thresholds = ThresholdsConfig{.Steps = std::vector{Threshold{.Value = -Infinity}}}};
  config.SetMin(0).SetMax(Infinity).SetDecimals(2).SetFilterable(true);
  const std::string text = MUST(json::Marshal(config));
  EXPECT_EQ(text,
            R"({"filterable":true,"decimals":2,"min":0,"max":null,"thresholds":{"mode":"","steps":[{"value":null}]}})");
  // The way back is lossy: the null written for -Infinity is read as 0.
  EXPECT_EQ(MUST(json::Unmarshal<FieldConfig>(text)).Thresholds->Steps->at(0).Value, 0);
  EXPECT_FAILS(json::Unmarshal<FieldConfig>(R"({"min":"1"})"), text::ErrSyntax);
}

TEST(ValueMappings, AreReplacedOnlyByAListWhoseItemsAreSound) {
  const std::string sound = R"([{"options":{},"type":"range"},)";
  // The first item is sound each time. Where the second one is refused, the three mappings from
  // before stay; in the last case only the syntax after the sound item is broken, and one mapping
  // is left.
  const std::tuple<std::string, std::string, size_t> cases[] = {
      {sound + R"({"type":"Range","options":{}}])", "unknown mapping type: Range", 3},
      {sound + R"({"options":{}}])", "unknown mapping type: ", 3},
      {sound + R"({"type":"value"}])", "unexpected end of JSON input", 3},
      {sound + R"({"type":"special","options":{"match":1}}])", "cannot read number", 3},
      {sound + "]", "invalid character", 1},
  };
  for (const auto& [text, error, left] : cases) {
    ValueMappings mappings(3);
    EXPECT_FAILS(json::Unmarshal(text, mappings), HasSubstr(error));
    EXPECT_EQ(mappings.size(), left) << text;
  }
}

TEST(FrameMeta, KeepsEveryMemberInItsOrder) {
  // A stat's value has the form 1e-7, unlike the 1.5e-07 of a field's min above.
  const std::string_view text = R"({"type":"timeseries-many","path":"a.b","pathSeparator":".","custom":false,)"
                                R"("stats":[{"value":0},{"displayName":"Rows","unit":"short","value":1e-7}],)"
                                R"("notices":[{"text":""},{"severity":"warning","text":"w","link":"/l","inspect":2},)"
                                R"({"severity":"error","text":"e"}],"channel":"c","preferredVisualisationType":"logs",)"
                                R"("executedQueryString":"a \u0026 b","dataTopic":"annotations"})";
  EXPECT_EQ(Rewritten<FrameMeta>(text), text);
  // Member names match in either case and unknown ones are skipped. The severity "info" is not
  // written back, whereas a notice's text is, even when empty.
  const FrameMeta meta =
      MUST(FrameMetaFromJSON(R"({"TYPE":"x","other":1,"notices":[{"severity":"info","inspect":4}]})"));
  EXPECT_EQ(MUST(json::Marshal(meta)), R"({"type":"x","notices":[{"text":"","inspect":4}]})");
  EXPECT_EQ(String(meta.Notices[0].Inspect), "stats");

  EXPECT_FAILS(FrameMetaFromJSON(R"({"notices":[{"severity":"Info"}]})"), "unrecognized notice severity Info");
  // Null counts as an unknown severity with an empty name, not as an absent member.
  EXPECT_FAILS(FrameMetaFromJSON(R"({"notices":[{"severity":null}]})"), "unrecognized notice severity ");
  EXPECT_FAILS(FrameMetaFromJSON(R"({"notices":[{"severity":1}]})"), HasSubstr("expected string"));
  EXPECT_EQ(MUST(json::Marshal(NoticeSeverity(NoticeSeverity::Level{3}))), R"("")");
}

TEST(FrameType, IsKnownOnlyForTimeSeries) {
  for (const std::string_view known : {"timeseries-wide", "timeseries-long", "timeseries-many"}) {
    EXPECT_TRUE(FrameType(known).IsKnownType()) << known;
  }
  // The match is exact, so a capital T is enough to be unknown.
  for (const std::string_view other : {"", "Timeseries-wide", "directory-listing"}) {
    EXPECT_FALSE(FrameType(other).IsKnownType()) << other;
  }
}

}  // namespace
}  // namespace lumeris::data
