/*
 * Checks how line protocol becomes frames by rendering each frame as a short text and comparing it
 * with an expected one. The tests cover both formats, the messages for malformed lines and the
 * limits on size. The last test expects no fixed texts: it sends the same lines through Convert
 * and to an InfluxDB test server, and compares what both make of them. All conversions take their
 * present time from a manual clock, so a line without a time gets the same one on each run.
 */
#include "pkg/services/live/convert/convert.h"

#include <ranges>

#include "base/http/client.h"
#include "base/http/testkit/calls.h"
#include "base/json/reader.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/text/strings.h"
#include "base/url/url.h"
#include "pkg/tsdb/influxdb/testkit/influxdb_server.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::convert {
namespace {

using data::testkit::CellsText;
using testing::ElementsAre;
using testing::HasSubstr;

/// A frame as "cpu: labels= ...; time= ...".
std::string Describe(const data::Frame& frame) {
  // Labels stand in braces only where a column has some, so a plain one reads "v *float64=1 2".
  return text::Concat(frame.Name, ": ", text::Join(frame.Fields, "; ", [](const data::FieldPtr& field) {
                        const std::string labels = field->LabelsOrEmpty().String();
                        return text::Concat(field->Name, labels.empty() ? "" : "{" + labels + "}", " ",
                                            field->Type().ItemTypeString(), "=", CellsText(*field));
                      }));
}

// Keeps the order in which the frames come, so the ordered matchers of the tests pin that order
// too.
std::vector<std::string> Converted(std::string_view body, std::string_view format) {
  std::vector<std::string> described;
  for (const data::FramePtr& frame : MUST(Convert(body, format, testkit::ManualClock()))) {
    described.push_back(Describe(*frame));
  }
  return described;
}

TEST(Convert, MakesARowOfEachLine) {
  // The second cpu line comes after mem but still joins the first cpu frame. Its row has no b and
  // the first row no c, so null fills both gaps. Tags and fields come out sorted whatever their
  // order in the line, 2.5e1 loses its "\r" and becomes 25, and the line without a time gets the
  // clock's.
  EXPECT_THAT(Converted("cpu,zone=x,host=a b=1,a=5i 10\nmem v=7u 1000000000\n\n# cpu a=1\ncpu,host=b c=t,a=2.5e1\r\n",
                        "labels_column"),
              ElementsAre("cpu: labels string=host=a, zone=x host=b; "
                          "time time.Time=1970-01-01T00:00:00.00000001Z 2024-01-02T03:04:05Z; "
                          "a *float64=5 25; b *float64=1 null; c *bool=null true",
                          "mem: labels string=; time time.Time=1970-01-01T00:00:01Z; v *float64=7"));
  // An empty body is no error; it gives no frames.
  EXPECT_THAT(Converted("", "labels_column"), ElementsAre());
}

TEST(Convert, KeepsAColumnsTypeWhateverComes) {
  // The first value fixes the type of the column, and a quoted "NaN" in that place makes it a
  // float column. Later values that don't fit become null in float and bool columns, while a
  // string column takes them as text, such as 1e21 as "1e+21". The double space after null in the
  // first case is the empty string.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"("x" "NaN" "" 1e21 -5i 7u t)", R"(v *string=x null  1e+21 -5 7 true)"},
      {R"("NaN" "x" 1 f 2i)", "v *float64=null null 1 null 2"},
      {R"(F "NaN" T "x" 1)", "v *bool=false null true null null"},
  };
  for (const auto& [values, column] : cases) {
    std::string body;
    for (const std::string& value : text::Split(values, " ")) {
      // Each line has the time 0 and yet keeps a row of its own, since this format doesn't merge
      // lines of equal times.
      body += text::Concat("m v=", value, " 0\n");
    }
    EXPECT_THAT(Converted(body, "labels_column"), ElementsAre(testing::EndsWith(std::string(column)))) << values;
  }
}

TEST(Convert, MakesAFrameOfEachTime) {
  // The first and the third line share the time 10 and end up in one frame, although a line with
  // another time lies between them. Their v columns stay apart because their labels differ.
  EXPECT_THAT(
      Converted("cpu,host=a v=1 10\ncpu,host=b w=3,v=2 20\ncpu,host=b v=4 10", "wide"),
      ElementsAre("cpu: time time.Time=1970-01-01T00:00:00.00000001Z; v{host=a} *float64=1; v{host=b} *float64=4",
                  "cpu: time time.Time=1970-01-01T00:00:00.00000002Z; v{host=b} *float64=2; w{host=b} *float64=3"));
}

TEST(Convert, RefusesTheWholeBodyForOneBadLine) {
  // Whatever has no digit, or has a byte that no number contains, is read as a bool. That is why
  // "nan", "0x10" and the empty value complain about a bool, while "1.2.3" and "1e999" get the
  // message of the number parser.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"cpu", R"(missing field key or "=")"},
      {",a=b v=1", "missing measurement"},
      {"cpu,a v=1", R"(missing tag key or "=")"},
      {"cpu,a= v=1", "missing tag value"},
      {"cpu v", R"(missing field key or "=")"},
      {"cpu v=", "unparseable bool"},
      {"cpu v=nan", "unparseable bool"},
      {"cpu v=0x10", "unparseable bool"},
      {"cpu v=1.2.3", R"(parsing "1.2.3": invalid syntax)"},
      {"cpu v=1e999", R"(parsing "1e999": value out of range)"},
      {"cpu v=9223372036854775808i", R"(parsing "9223372036854775808": value out of range)"},
      {R"(cpu v="a)", "missing closing quote"},
      {R"(cpu v="a"b)", "unexpected text after a quote"},
      {"cpu v=1 now", R"(parsing "now": invalid syntax)"},
      {"cpu v=1 1 1", "unexpected text after the time"},
  };
  for (const auto& [line, message] : cases) {
    // Two good lines go first, which shows that they don't save the body and that lines are
    // counted from 1.
    EXPECT_FAILS(Convert(text::Concat("a v=1\nb v=2\n", line), "wide", testkit::ManualClock()),
                 text::Format("error converting metrics: error parsing metrics: %s at line 3", message))
        << line;
  }
  // The name of the format is case-sensitive, and a wrong one is refused even when there is
  // nothing to convert.
  EXPECT_FAILS(Convert("", "Wide", testkit::ManualClock()), ErrUnsupportedFrameFormat);
}

TEST(Convert, LetsNoSmallBodyFillTheMemory) {
  const auto fields = [](int count) {
    std::vector<std::string> texts(static_cast<size_t>(count));
    std::ranges::generate(texts, [i = 0]() mutable { return text::Format("f%d=1", i++); });
    return text::Join(texts, ",");
  };
  // The first body has 20,000 lines with a different field in each, which would need a table of
  // 20,000 by 20,000, or 400 million cells. The second has few lines but one very wide one: about
  // 1,000 rows by 100,000 columns. That line just keeps within the limit for a single line, which
  // the last two bodies exceed by one item.
  const std::pair<std::string, std::string> tables[] = {
      {text::Concat("m ", text::ReplaceAll(fields(20'000), ",", "\nm ")), "too many different fields at once"},
      {text::Concat(text::Repeat("m a=1\n", 1000), "m ", fields(100'000)), "too many different fields at once"},
      {text::Concat("m ", fields(100'001)), "too many fields at line 1"},
      {text::Concat("m,", fields(100'001), " a=1"), "too many tags at line 1"},
  };
  for (const auto& [body, message] : tables) {
    EXPECT_FAILS(Convert(body, "labels_column", testkit::ManualClock()), HasSubstr(message));
  }
  // In the wide format each column carries all tags of its line. 2,000 fields with 2,000 tags make
  // 4 million labels, and 2,000 fields with one tag of 2 MB would come to 4 GB if each had its own
  // copy.
  for (const std::string& tags : {fields(2'000), "a=" + std::string(2'000'000, 'a')}) {
    EXPECT_FAILS(Convert(text::Concat("m,", tags, " ", fields(2'000)), "wide", testkit::ManualClock()),
                 HasSubstr("too many different fields at once"));
  }
}
/// A field of a line as "cpu{host=a} v=1 @10".
std::string Describe(const std::string& name, const data::Labels& tags, std::string_view field, std::string_view value,
                     int64_t time) {
  // Both the frames and the server's answer are brought into this form, so that they can be
  // compared as plain texts.
  return text::Format("%s{%s} %s=%s @%d", name, tags, field, value, time);
}

TEST(Convert, ReadsLinesLikeADatabaseDoes) {
  // Each line has its own time, so none shares a frame with another. None may go without one, as
  // the manual clock and the server would fill in different times.
  constexpr std::string_view Lines = R"(
cpu,host=a,zone=b v=1.5,n=-3i,on=true,s="x y" 1000000001
c\,p\ u,ho\=st=a\ b,c\,d=\x f\ g=1e3,h="\"q\" \\ \x, =" 1000000002
# a comment
   cpu,host=é v=-2,w=.5,x=3.,t=T,f=FALSE   1000000003
cpu v=1,v=2 -5
cpu s="two
lines" 1000000004
a\b,c=d\x v=1 1000000005)";
  std::vector<std::string> read;
  for (const data::FramePtr& frame : MUST(Convert(Lines, "wide", testkit::ManualClock()))) {
    // The first column is the time. Row 0 is enough for it because a wide frame has one row.
    for (const data::FieldPtr& field : frame->Fields | std::views::drop(1)) {
      read.push_back(Describe(frame->Name, field->LabelsOrEmpty(), field->Name, CellsText(*field),
                              frame->Fields[0]->Find<Time>(0)->UnixNano()));
    }
  }

  const testkit::InfluxDBServer server;
  // The unit must match the "epoch=ns" of the query below, or the times would differ.
  server.Write(std::string(Lines), "ns");
  // "GROUP BY *" makes the server return tags as the labels of a series instead of mixing them
  // with the field columns.
  const std::string answer = MUST(http::testkit::BodyOf(http::Client{}.Get(
      {},
      text::Concat(server.URL(), "/query?db=metrics&epoch=ns&q=", url::QueryEscape("SELECT * FROM /.*/ GROUP BY *")))));
  const json::Value document = MUST(json::Parse(answer));
  std::vector<std::string> stored;
  for (const json::Value& series : document["results"].At(0)["series"].Items()) {
    data::Labels tags;
    for (const json::Member& tag : series["tags"].Members()) {
      // The server lists a tag that only other series of the measurement have with an empty value,
      // such as host for the line at -5. The line itself has no such tag.
      if (!tag.GetValue().String().empty()) {
        tags.emplace(tag.Key(), tag.GetValue().String());
      }
    }
    for (const json::Value& row : series["values"].Items()) {
      // Column 0 is the time. A null stands where the row lacks a field that the measurement has
      // elsewhere.
      for (size_t i = 1; i < row.Size(); ++i) {
        const json::Value& value = row.At(i);
        if (!value.IsNull()) {
          stored.push_back(Describe(series["name"].String(), tags, series["columns"].At(i).String(),
                                    value.IsNumber() ? text::Format("%v", *value.AsDouble()) : value.String(),
                                    *row.At(0).AsInt64()));
        }
      }
    }
  }
  // The server groups its answer by series and the frames are split by time, so the order can't be
  // compared.
  EXPECT_THAT(read, testing::UnorderedElementsAreArray(stored)) << answer;
}

}  // namespace
}  // namespace lumeris::convert
