#include "pkg/tsdb/sqleng/time_series.h"

#include <cmath>

#include "base/testkit/expect.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::sqleng {
namespace {

using data::NewField;
using data::Optional;
using data::testkit::CellsText;

TEST(SQLTimeColumnTest, ReadsSecondsMillisecondsAndNanoseconds) {
  const std::pair<data::FieldPtr, std::string> cases[] = {
      {NewField<int64_t>("", {}, {1600000000, 1600000000000, 1600000000000000000, -1600000000}),
       "2020-09-13T12:26:40Z 2020-09-13T12:26:40Z 2020-09-13T12:26:40Z 1919-04-20T11:33:20Z"},
      {NewField<int64_t>("", {}, {999999999, 10000000000}), "1970-01-12T13:46:39.999Z 1970-04-26T17:46:40Z"},
      {NewField<double>("", {}, {1600000000.5, -0.9, 253402300799999, 253402300800000, -62135596800001, NAN, INFINITY}),
       "2020-09-13T12:26:40.5Z 1970-01-01T00:00:00Z 9999-12-31T23:59:59.999Z null null null null"},
      {NewField<Optional<int32_t>>("", {}, {nullptr, 1600000000}), "null 2020-09-13T12:26:40Z"},
      {NewField<uint64_t>("", {}, {std::numeric_limits<uint64_t>::max()}), "null"},
  };
  for (const auto& [column, times] : cases) {
    data::Frame frame{.Fields = {column}};
    frame.Fields[0]->Labels = data::Labels{{"a", "b"}};
    ASSERT_OK(ConvertSQLTimeColumnToEpochMS(frame, 0));
    EXPECT_EQ(CellsText(*frame.Fields[0]), times);
    EXPECT_EQ(frame.Fields[0]->LabelsOrEmpty(), column->LabelsOrEmpty());
  }
}

TEST(SQLColumnsTest, ConvertEveryTypeThatTheyCan) {
  const data::FramePtr original = data::testkit::FrameOfEveryType();
  for (int64_t i = 0; i < std::ssize(original->Fields); ++i) {
    const data::Field& column = *original->Fields[i];
    const data::FieldType type = column.Type().NonNullableType();
    const bool isShort =
        type.Number() <= data::types::Int16.Number() || type == data::types::Uint8 || type == data::types::Uint16;

    data::Frame frame = *original;
    const Result<> toTime = ConvertSQLTimeColumnToEpochMS(frame, i);
    EXPECT_EQ(toTime.Ok(), type.Time() || (type.Numeric() && !isShort)) << column.Type().String();
    EXPECT_EQ(frame.Fields[i]->Type().Time(), toTime.Ok());

    frame = *original;
    const Result<> toFloat = ConvertSQLValueColumnToFloat(frame, i);
    EXPECT_EQ(toFloat.Ok(), type.Numeric()) << column.Type().String();
    for (int64_t row = 0; toFloat && row < column.Len(); ++row) {
      EXPECT_EQ(frame.Fields[i]->Type(), data::types::NullableFloat64);
      EXPECT_EQ(text::ToString(MUST(frame.Fields[i]->NullableFloatAt(row))),
                text::ToString(MUST(column.NullableFloatAt(row))));
    }
  }
  data::Frame frame{.Fields = {NewField<bool>(""), NewField<Optional<std::string>>("")}};
  EXPECT_FAILS(ConvertSQLTimeColumnToEpochMS(frame, 1), "column type \"[]*string\" is not convertible to time.Time");
  EXPECT_FAILS(ConvertSQLValueColumnToFloat(frame, 0), "metricIndex 0 type []bool can't be converted to float");
}

data::FieldPtr Times(const std::vector<int64_t>& seconds) {
  data::FieldPtr times = NewField<Time>("time");
  for (const int64_t second : seconds) {
    times->Push(Time::FromUnix(second));
  }
  return times;
}

backend::TimeRange Seconds(double from, double to) {
  return {Time::FromUnixMilli(std::llround(from * 1000)), Time::FromUnixMilli(std::llround(to * 1000))};
}

TEST(ResampleTest, FillsTheGridByTheMode) {
  const data::FramePtr frame = data::NewFrame(
      "f", {Times({1000, 1001, 1010, 1030}), NewField<double>("v", data::Labels{{"a", "b"}}, {1, 2, 3, 4}),
            NewField<std::string>("host", {}, {"w", "x", "y", "z"})});
  frame->EnsureMeta().ExecutedQueryString = "SELECT";
  const std::pair<data::FillMissing, std::string> cases[] = {
      {{data::FillMode::Previous}, "null 1 3 3 4 4"},
      {{data::FillMode::Null}, "null 1 3 null 4 null"},
      {{data::FillMode::Value, 9.5}, "9.5 1 3 9.5 4 9.5"},
  };
  for (const auto& [missing, values] : cases) {
    const data::FramePtr resampled = MUST(Resample(frame, {missing, 10s}, Seconds(995, 1040)));
    EXPECT_EQ(data::testkit::FrameText(*resampled),
              R"("f" "" {"executedQueryString":"SELECT"})"
              "\n"
              R"("time" []time.Time null null: 1970-01-01T00:16:30Z 1970-01-01T00:16:40Z 1970-01-01T00:16:50Z )"
              "1970-01-01T00:17:00Z 1970-01-01T00:17:10Z 1970-01-01T00:17:20Z\n"
              R"("v" []*float64 {"a":"b"} null: )" +
                  values +
                  "\n"
                  R"("host" []*string null null: null w y y z z)"
                  "\n");
  }
}

TEST(ResampleTest, TakesIntervalsUnderASecond) {
  const data::FramePtr frame = data::NewFrame("", {Times({1, 2}), NewField<double>("", {}, {1, 2})});
  const data::FramePtr resampled = MUST(Resample(frame, {{data::FillMode::Null}, 250ms}, Seconds(0.9, 1.5)));
  EXPECT_EQ(CellsText(*resampled->Fields[0]),
            "1970-01-01T00:00:00.75Z 1970-01-01T00:00:01Z 1970-01-01T00:00:01.25Z 1970-01-01T00:00:01.5Z");
  EXPECT_EQ(CellsText(*resampled->Fields[1]), "null 1 null null");
}

TEST(ResampleTest, RefusesWhatCannotBeFilled) {
  const data::FieldPtr value = NewField<double>("", {}, {1});
  const data::FramePtr series = data::NewFrame("", {Times({1}), value});
  const backend::TimeRange range = Seconds(0, 10);
  EXPECT_EQ(MUST(Resample(series, {}, range)), series);
  EXPECT_FAILS(Resample(data::NewFrame("", {value}), {{}, 1s}, range), "can not fill missing, not timeseries frame");
  EXPECT_FAILS(Resample(data::NewFrame("", {NewField<Optional<Time>>("", {}, {nullptr}), value}), {{}, 1s}, range),
               "time point is nil");
  EXPECT_FAILS(Resample(series, {{}, -1s}, range), "the fill interval is negative");
  const std::string tooMany = "the fill interval makes more than 20000000 values";
  EXPECT_FAILS(Resample(series, {{}, 1s}, Seconds(0, 30 * 365 * 86400.0)), tooMany);
  EXPECT_FAILS(Resample(series, {{}, 1ns}, {Time(), Time::FromUnix(253402300799)}), tooMany);
}

}  // namespace
}  // namespace lumeris::sqleng
