/*
 * Checks how annotated CSV turns into data frames: the names, labels, types and cells they get,
 * and what is left when reading fails or passes a limit. Read hands an answer built in the test to
 * ReadDataFrames, and most tests compare the frames through TextOf, which flattens them into one
 * string. The default limits of 100 stay out of the way, so only the test of the limits sets its
 * own.
 */
#include "pkg/tsdb/influxdb/flux/data_frames.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::flux {
namespace {

using testing::HasSubstr;

backend::DataResponse Read(std::string_view answer, int64_t maxPoints = 100, int64_t maxSeries = 100) {
  io::StringReader body{std::string(answer)};
  return ReadDataFrames(body, maxPoints, maxSeries);
}

/// Each frame's name, and the name, labels and cells of its fields.
std::string TextOf(const data::Frames& frames) {
  std::string text;
  for (const data::FramePtr& frame : frames) {
    // The row count is dropped; the call is there for MUST, which stops at a frame that can't give
    // one.
    MUST(frame->RowLen());
    text += frame->Name + "\n";
    for (const data::FieldPtr& field : frame->Fields) {
      // A dash marks a field without a label set, while one whose set is empty prints {}. The
      // expected texts tell the two apart.
      const std::string labels = field->Labels ? "{" + field->Labels->String() + "}" : "-";
      text += text::Format("  %s %s: %s\n", field->Name, labels, data::testkit::CellsText(*field));
    }
  }
  return text;
}

TEST(FluxFrames, AreNamedByMeasurementAndField) {
  // The second block has another layout. Within a block, series differ only in their group key.
  const backend::DataResponse response = Read(
      "#datatype,string,long,dateTime:RFC3339,dateTime:RFC3339,dateTime:RFC3339,double,string,string,string\r\n"
      "#group,false,false,true,true,false,false,true,true,true\r\n"
      "#default,_result,,,,,,,,\r\n"
      ",result,table,_start,_stop,_time,_value,_field,_measurement,host\r\n"
      ",,0,2024-01-01T00:00:00Z,2024-01-01T01:00:00Z,2024-01-01T00:01:00Z,1.5,used,cpu,a\r\n"
      ",,0,2024-01-01T00:00:00Z,2024-01-01T01:00:00Z,2024-01-01T00:02:00.25Z,,used,cpu,a\r\n"
      ",,1,2024-01-01T00:00:00Z,2024-01-01T01:00:00Z,2024-01-01T00:01:00Z,2,used,cpu,\"b,\r\n\"\"c\"\"\"\r\n"
      "\r\n"
      "#datatype,string,long,string,dateTime:RFC3339,double,dateTime:RFC3339,string,double\r\n"
      "#group,false,false,true,true,true,false,true,false\r\n"
      "#default,_result,,,,,,mem,7\r\n"
      ",result,table,text,_start,level,_time,_measurement,free\r\n"
      ",,0,,2024-01-02T03:04:05Z,1234567,2024-01-01T00:01:00Z,,\r\n");
  // The change of host from a to b starts the second cpu frame. The empty _value of the first
  // block has no default and becomes null, while the empty _measurement and free cells of the
  // second block take theirs, mem and 7.
  EXPECT_FALSE(response.Error);
  // With a _value column and one time besides _start and _stop, the fields are called Time and
  // what _field says. The second block has no _value, so its columns keep their names and the
  // grouped _start and level become labels, while the empty text cell gives none.
  EXPECT_EQ(TextOf(*response.Frames),
            "cpu\n"
            "  Time -: 2024-01-01T00:01:00Z 2024-01-01T00:02:00.25Z\n"
            "  used {host=a}: 1.5 null\n"
            "cpu\n"
            "  Time -: 2024-01-01T00:01:00Z\n"
            "  used {host=b,\r\n\"c\"}: 2\n"
            "mem\n"
            "  _time -: 2024-01-01T00:01:00Z\n"
            "  free {_start=2024-01-02 03:04:05 +0000 UTC, level=1.234567e+06}: 7\n");
}

// The first answer lists b before _time, yet the time field comes first in the frame. In the
// second, the extra time column "other" makes _time and _value keep their names, even though its
// only cell is empty; the block after it has one time and no _field, hence Time and Value.
TEST(FluxFrames, PivotedTablesKeepTheNamesOfTheirColumns) {
  EXPECT_EQ(TextOf(*Read("#datatype,string,long,dateTime:RFC3339,dateTime:RFC3339,double,dateTime:RFC3339,double\n"
                         "#group,false,false,true,true,false,false,false\n"
                         "#default,,,,,,,\n"
                         ",result,table,_start,_stop,b,_time,a\n"
                         ",,0,2024-01-01T00:00:00Z,2024-01-01T01:00:00Z,1,2024-01-01T00:01:00Z,2\n")
                        .Frames),
            "\n"
            "  _time -: 2024-01-01T00:01:00Z\n"
            "  b {_start=2024-01-01 00:00:00 +0000 UTC, _stop=2024-01-01 01:00:00 +0000 UTC}: 1\n"
            "  a {_start=2024-01-01 00:00:00 +0000 UTC, _stop=2024-01-01 01:00:00 +0000 UTC}: 2\n");
  // Two times, or a value without a name.
  EXPECT_EQ(TextOf(*Read("#datatype,string,dateTime:RFC3339,dateTime:RFC3339Nano,long\n#group,true,false,false,false\n"
                         ",host,_time,other,_value\n,a,2024-01-01T00:01:00Z,,1\n\n"
                         "#datatype,dateTime:RFC3339,long\n,_time,_value\n,2024-01-01T00:01:00Z,1\n")
                        .Frames),
            "\n"
            "  _time {host=a}: 2024-01-01T00:01:00Z\n"
            "  other {host=a}: null\n"
            "  _value {host=a}: 1\n"
            "\n"
            "  Time -: 2024-01-01T00:01:00Z\n"
            "  Value {}: 1\n");
}

TEST(FluxFrames, HaveTheColumnsTypes) {
  // Each cell is read twice, as a label and as a value, because the two can differ. The duration
  // 1m30s stays as written in the label but becomes 90 * 10^9 nanoseconds in the field, and a time
  // keeps its offset only in the label.
  struct {
    std::string_view DataType;
    std::string_view Cell;
    std::string_view FieldType;
    std::string_view Value;
    std::string_view Label;
  } const cases[] = {
      {"long", "-9223372036854775808", "[]*int64", "-9223372036854775808", "-9223372036854775808"},
      {"unsignedLong", "18446744073709551615", "[]*uint64", "18446744073709551615", "18446744073709551615"},
      {"double", "-Inf", "[]*float64", "-Inf", "-Inf"},
      {"boolean", "true", "[]*bool", "true", "true"},
      {"string", " a ", "[]*string", " a ", " a "},
      {"duration", "1m30s", "[]*int64", "90000000000", "1m30s"},
      {"base64Binary", "AQL/", "[]*string", "[1 2 255]", "[1 2 255]"},
      {"dateTime:RFC3339Nano", "2024-01-02T03:04:05.000000001+01:00", "[]*time.Time", "2024-01-02T02:04:05.000000001Z",
       "2024-01-02 03:04:05.000000001 +0100 +0100"},
  };
  for (const auto& [dataType, cell, fieldType, value, label] : cases) {
    // The second row repeats the label and leaves the value empty, so both rows land in one frame
    // and the second cell must be null.
    const backend::DataResponse response = Read(text::Format(
        "#datatype,%s,%s\n#group,true,false\n,label,value\n,%s,%s\n,%s,\n", dataType, dataType, cell, cell, cell));
    ASSERT_FALSE(response.Error) << response.Error->Text();
    // The grouped column becomes a label and no field, so the value column is field 0.
    const data::Field& field = *response.Frames->at(0)->Fields.at(0);
    EXPECT_EQ(field.Type().String(), fieldType);
    EXPECT_EQ(data::testkit::CellsText(field), text::Format("%s null", value));
    EXPECT_EQ(field.LabelsOrEmpty().Get("label"), label);
  }
}

TEST(FluxFrames, WhatWasReadStaysBesideAnError) {
  constexpr std::string_view Head = "#datatype,string,long,double\n#group,true,false,false\n,host,a,b\n,x,1,2\n";
  const std::pair<std::string_view, std::string_view> cases[] = {
      {",x,1,y\n", R"(parsing "y": invalid syntax)"},
      {",x,1\n", "a row near line 5 of the answer has 3 fields instead of 4"},
      {",x,1,\"2", "a quoted field does not end"},
      {"#datatype,string\n", "unexpected EOF"},
      {"#datatype,string\n,a,b\n", "a row near line 6 of the answer has 2 fields instead of 3"},
      {"#datatype,time\n,a\n,b\n", "no matching converter found for [time]"},
      {"#datatype,string,string\n#group,true,true\n#default,,\n,error,reference\n,out of memory,897\n",
       "out of memory"},
  };
  for (const auto& [rest, error] : cases) {
    const backend::DataResponse response = Read(text::Concat(Head, rest));
    ASSERT_TRUE(response.Error) << rest;
    EXPECT_THAT(std::string(response.Error->Text()), HasSubstr(std::string(error)));
    // The failing row leaves nothing behind, even where its first cells could be read: in ",x,1,y"
    // the 1 for a is not kept, and the fields stay equally long.
    EXPECT_EQ(TextOf(*response.Frames), "\n  a {host=x}: 1\n  b {host=x}: 2\n");
  }
  // An error table is recognised without annotations too, whereas another header without data
  // types is refused. A blank line alone is an empty answer and no failure.
  EXPECT_EQ(Read("error,reference\nbad script,1\n").Error->Text(), "bad script");
  EXPECT_EQ(Read(",result,table\n,,0\n").Error->Text(), "invalid state");
  EXPECT_FALSE(Read("\r\n").Error);
}

TEST(FluxFrames, EndAtTheLimits) {
  constexpr std::string_view Answer =
      "#datatype,string,long\n#group,true,false\n,host,n\n,a,1\n,a,2\n,b,3\n,b,4\n,c,5\n\n"
      "#datatype,string,long\n#group,true,false\n,host,m\n,c,6\n";
  // The answer holds four series, since the second block starts a new one although its host is c
  // again, and none has more than two points. Both limits are reached here but not passed.
  EXPECT_FALSE(Read(Answer, 2, 4).Error);

  // The fourth series is refused as a whole, and the three before it stay complete.
  const backend::DataResponse series = Read(Answer, 2, 3);
  EXPECT_EQ(series.Error->Text(), "results are truncated, max series reached (3)");
  EXPECT_EQ(TextOf(*series.Frames), "\n  n {host=a}: 1 2\n\n  n {host=b}: 3 4\n\n  n {host=c}: 5\n");

  // The point that passes the limit is still kept: with a limit of 1, host a ends with two points,
  // which is the count in the error. Reading stops there, before host b.
  const backend::DataResponse points = Read(Answer, 1, 3);
  EXPECT_EQ(points.Error->Text(), "max data points limit exceeded (count is 2)");
  EXPECT_EQ(TextOf(*points.Frames), "\n  n {host=a}: 1 2\n");
}

}  // namespace
}  // namespace lumeris::flux
