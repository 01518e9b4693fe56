/*
 * Checks how the shape of a frame follows from its field types, how long frames become wide, how
 * wide fields are ordered, and what fills a gap. Frames are built in memory with `Times` as the
 * time field, and `Series` turns the value fields into text, so one comparison covers names,
 * labels, types and cells. The error cases also check that a refused frame keeps its metadata as
 * it was.
 */
#include "plugin-sdk/data/time_series.h"

#include "base/testkit/expect.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::data {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

// The field is nullable, so the tests also see that the time of a wide frame is not.
FieldPtr Times(const std::vector<int64_t>& seconds) {
  FieldPtr field = NewField<Optional<Time>>("time");
  for (const int64_t second : seconds) {
    field->Push(Time::FromUnix(second));
  }
  return field;
}

/// The fields behind the first.
std::vector<std::string> Series(const Frame& frame) {
  // Gives lines such as "v{host=a} []float64 0 3 4 0". The frame must have at least one field, or
  // there is nothing to skip.
  std::vector<std::string> series;
  for (const FieldPtr& field : std::span(frame.Fields).subspan(1)) {
    series.push_back(
        text::Format("%s{%s} %s %s", field->Name, field->LabelsOrEmpty(), field->Type(), testkit::CellsText(*field)));
  }
  return series;
}

TEST(TimeSeriesSchema, FollowsFromTheTypesOfTheFields) {
  using namespace types;
  using enum TimeSeriesType;
  // The expected schemas list type, time index, whether the time is nullable, value indices and
  // factor indices. A boolean with a time has no values and is no series, yet its time index 1 and
  // factor 0 are reported. In the fourth case the second time field counts as a value. `Time` and
  // `String` are qualified because `lumeris::data` has those names too.
  const std::pair<std::vector<FieldType>, TimeSeriesSchema> cases[] = {
      {{}, {}},
      {{Float64, types::String}, {}},
      {{Bool, NullableTime}, {Not, 1, true, {}, {0}}},
      {{Float64, types::Time, NullableTime, JSON}, {Wide, 1, false, {0, 2, 3}, {}}},
      {{types::Time, NullableString, Int8, NullableBool}, {Long, 0, false, {2}, {1, 3}}},
  };
  for (const auto& [fieldTypes, schema] : cases) {
    // The frames have no rows, as the schema depends on the types alone.
    EXPECT_EQ(NewFrameOfFieldTypes("", 0, fieldTypes)->TimeSeriesSchema(), schema) << text::ToString(fieldTypes);
  }
}

TEST(LongToWide, FillsGapsByTheMode) {
  // The second row of "a" at the same time replaces the first.
  const FramePtr frame = NewFrame("f", {NewField<std::string>("host", {}, {"b", "b", "a", "a", "a", "b"}),
                                        Times({1, 2, 2, 2, 3, 4}), NewField<double>("v", {}, {1, 2, 8, 3, 4, 5})});
  // Series a has no point at times 1 and 4, and b has none at 3. Filling with the previous value
  // leaves the first cell of a null, since nothing precedes it, and repeats 4 at the end. Without
  // filling the gaps are zero and the type stays plain, as it does with a fixed value.
  const std::pair<std::optional<FillMissing>, std::vector<std::string>> cases[] = {
      {std::nullopt, {"v{host=a} []float64 0 3 4 0", "v{host=b} []float64 1 2 0 5"}},
      {FillMissing{FillMode::Null}, {"v{host=a} []*float64 null 3 4 null", "v{host=b} []*float64 1 2 null 5"}},
      {FillMissing{FillMode::Previous}, {"v{host=a} []*float64 null 3 4 4", "v{host=b} []*float64 1 2 2 5"}},
      {FillMissing{FillMode::Value, 9.5}, {"v{host=a} []float64 9.5 3 4 9.5", "v{host=b} []float64 1 2 9.5 5"}},
  };
  for (const auto& [fill, series] : cases) {
    const FramePtr wide = MUST(LongToWide(*frame, fill));
    EXPECT_THAT(Series(*wide), ElementsAreArray(series));
    // The two nulls after the type are the labels and the configuration, which the time field does
    // not have.
    EXPECT_THAT(testkit::FrameText(*wide),
                testing::StartsWith(R"("f" "" {"type":"timeseries-wide"})"
                                    "\n"
                                    R"("time" []time.Time null null: 1970-01-01T00:00:01Z 1970-01-01T00:00:02Z )"
                                    "1970-01-01T00:00:03Z 1970-01-01T00:00:04Z\n"));
  }
}

// Rows 2 and 3 belong to one series, because a null text reads as empty and a null boolean as
// false. Rows 0 and 1 must stay apart although their texts z and y both join to "abc". Three
// series and two value fields thus give six fields.
TEST(LongToWide, MakesAFieldForEachValueAndCombinationOfFactors) {
  const FramePtr frame =
      NewFrame("", {Times({1, 1, 1, 2, 2}), NewField<Optional<std::string>>("z", {}, {"ab", "a", nullptr, "", "a"}),
                    NewField<std::string>("y", {}, {"c", "bc", "x", "x", "bc"}),
                    NewField<Optional<bool>>("up", {}, {true, true, nullptr, false, true}),
                    NewField<Optional<int8_t>>("n", {}, {1, 2, 3, 4, nullptr}),
                    NewField<RawMessage>("j", {}, std::vector(5, RawMessage("1")))});
  frame->SetMeta({.Path = "p"});
  const FramePtr wide = MUST(LongToWide(*frame, FillMissing{FillMode::Value, 7.9}));
  // The gap in the series of z=ab is filled with 7.9 cut to 7 in the int8 field, and stays empty
  // in the JSON field, which has no numeric value. The null of z=a at the second time is a real
  // point, so it is kept and not filled.
  EXPECT_THAT(Series(*wide),
              ElementsAre("j{up=false, y=x, z=} []json.RawMessage 1 1", "j{up=true, y=bc, z=a} []json.RawMessage 1 1",
                          "j{up=true, y=c, z=ab} []json.RawMessage 1 ", "n{up=false, y=x, z=} []*int8 3 4",
                          "n{up=true, y=bc, z=a} []*int8 2 null", "n{up=true, y=c, z=ab} []*int8 1 7"));
  // Both frames hold the same record, so the new type shows in the long one too.
  EXPECT_EQ(wide->Meta, frame->Meta);
  EXPECT_EQ(frame->Meta->Type, FrameTypeTimeSeriesWide);
}

TEST(LongToWide, RefusesFramesOfAnotherShapeAndLeavesThemAlone) {
  const FieldPtr factor = NewField<std::string>("f", {}, {"a", "b"});
  const FieldPtr values = NewField<double>("v", {}, {1, 2});
  // The cases follow the order in which the conversion checks: shape, field lengths, row count,
  // then within a row null time, order of times and label names.
  const std::pair<std::vector<FieldPtr>, std::string> cases[] = {
      {{values}, "can not convert to wide series, expected long format series input but got not series"},
      {{Times({1, 2}), values},
       "can not convert to wide series, expected long format series input but got wide series"},
      {{Times({1}), factor, values}, "frame has different field lengths, field 0 is len 1 but field 1 is len 2"},
      {{Times({}), NewField<bool>(""), NewField<double>("")},
       "can not convert to wide series, input fields have no rows"},
      {{NewField<Optional<Time>>("", {}, {Time(), nullptr}), factor, values},
       "can not convert to wide series, input has null time values"},
      {{Times({2, 1}), factor, values}, "long series must be sorted ascending by time to be converted"},
      {{Times({1, 2}), factor, factor, values}, "duplicate key 'f' in lables: [[f a] [f a]]"},
  };
  for (const auto& [fields, error] : cases) {
    Frame frame{.Fields = fields};
    // Metadata is made beforehand, so that a type set too early would show in it.
    frame.EnsureMeta();
    EXPECT_FAILS(LongToWide(frame), error);
    EXPECT_TRUE(frame.Meta->Type.Empty());
  }
}

TEST(LongToWide, RefusesToMakeMoreCellsThanItMay) {
  const FramePtr frame = NewFrame(
      "", {Times({1, 2, 3}), NewField<std::string>("f", {}, {"a", "b", "c"}), NewField<double>("v", {}, {1, 2, 3})});
  // Three times with one time column and three series make 3 * (1 + 3) = 12 cells, so 12 is just
  // enough. With 11 the third row fails, since 11 / 4 = 2 is less than the 3 times.
  EXPECT_OK(LongToWide(*frame, {}, 12));
  EXPECT_FAILS(LongToWide(*frame, {}, 11), "the wide series would have more than 11 values");
}

TEST(SortWideFrameFields, OrdersByNameAndLabelsWithTheTimeInFront) {
  const std::vector<FieldPtr> fields = {NewField<int8_t>("b"),
                                        NewField<int8_t>("a", Labels{{"x", "1"}, {"y", "2"}}),
                                        Times({}),
                                        NewField<int8_t>("a", Labels{{"x", "2"}}),
                                        NewField<int8_t>("a", Labels()),
                                        NewField<int8_t>("a"),
                                        NewField<int16_t>("a")};
  // Returns the places in `fields` of the sorted fields. The frame has its own list of pointers,
  // so each call starts from the same order.
  const auto order = [&](const std::vector<std::string>& keys) {
    Frame frame{.Fields = fields};
    MUST(SortWideFrameFields(frame, keys));
    std::vector<int64_t> indices;
    for (const FieldPtr& field : frame.Fields) {
      indices.push_back(std::ranges::find(fields, field) - fields.begin());
    }
    return indices;
  };
  // The time at index 2 first trades places with the last field, so 6 comes before 5, which ranks
  // equal: both are named a and have no labels. Then come the empty labels of 4, then x=1 and x=2,
  // and b last.
  EXPECT_THAT(order({}), ElementsAre(2, 6, 5, 4, 1, 3, 0));
  // With y as the first key, 4 and 3 come before 1, the only field that has it. Between those two,
  // x decides.
  EXPECT_THAT(order({"y", "x"}), ElementsAre(2, 6, 5, 4, 3, 1, 0));
  // No field has this label, so 1, 3 and 4 rank equal and keep their order, still behind the
  // fields without labels.
  EXPECT_THAT(order({"other"}), ElementsAre(2, 6, 5, 1, 3, 4, 0));

  EXPECT_FAILS(SortWideFrameFields(*NewFrameOfFieldTypes("", 0, {types::Time, types::Bool, types::Int8})),
               "field sorting for a wide time series frame called on a series that is not a wide frame");
}

TEST(GetMissing, GivesACellOfTheFieldsType) {
  // The fields are empty and the previous row is -1, so the mode for the previous value can only
  // give null. The mode 7 lies outside the enum and gives null as well, without using its value.
  const std::tuple<FieldType, FillMissing, Value> cases[] = {
      {types::Int16, {FillMode::Value, -3.9}, int16_t{-3}},
      {types::NullableUint8, {FillMode::Value, 300}, Optional<uint8_t>(255)},
      {types::Float32, {FillMode::Value, 0.1}, 0.1F},
      {types::String, {FillMode::Previous}, nullptr},
      {types::Int8, {FillMode{7}, 1}, nullptr},
  };
  for (const auto& [type, fill, cell] : cases) {
    EXPECT_EQ(MUST(GetMissing(fill, *NewFieldFromFieldType(type, 0), -1)), cell);
  }
  // The two ways to get an error: filling that is off, and a fixed value for a field that is not
  // numeric, which a boolean is not.
  EXPECT_FAILS(GetMissing(std::nullopt, *NewField<double>(""), -1), "fill missing is disabled");
  EXPECT_FAILS(GetMissing(FillMissing{FillMode::Value}, *NewField<bool>(""), -1), "no numeric value");
}

}  // namespace
}  // namespace lumeris::data
