#include "pkg/services/live/convert/convert.h"

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/text/strings.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::convert {
namespace {

using data::testkit::CellsText;
using testing::ElementsAre;

/// A frame as "cpu: labels= ...; time= ...".
std::string Describe(const data::Frame& frame) {
  return text::Concat(frame.Name, ": ", text::Join(frame.Fields, "; ", [](const data::FieldPtr& field) {
                        const std::string labels = field->LabelsOrEmpty().String();
                        return text::Concat(field->Name, labels.empty() ? "" : "{" + labels + "}", " ",
                                            field->Type().ItemTypeString(), "=", CellsText(*field));
                      }));
}

std::vector<std::string> Converted(std::string_view body, std::string_view format) {
  std::vector<std::string> described;
  for (const data::FramePtr& frame : MUST(Convert(body, format, testkit::ManualClock()))) {
    described.push_back(Describe(*frame));
  }
  return described;
}

TEST(Convert, MakesARowOfEachLine) {
  EXPECT_THAT(Converted("cpu,zone=x,host=a b=1,a=5i 10\nmem v=7u 1000000000\n\n# cpu a=1\ncpu,host=b c=t,a=2.5e1\r\n",
                        "labels_column"),
              ElementsAre("cpu: labels string=host=a, zone=x host=b; "
                          "time time.Time=1970-01-01T00:00:00.00000001Z 2024-01-02T03:04:05Z; "
                          "a *float64=5 25; b *float64=1 null; c *bool=null true",
                          "mem: labels string=; time time.Time=1970-01-01T00:00:01Z; v *float64=7"));
  EXPECT_THAT(Converted("", "labels_column"), ElementsAre());
}

TEST(Convert, KeepsAColumnsTypeWhateverComes) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"("x" "NaN" "" 1e21 -5i 7u t)", R"(v *string=x null  1e+21 -5 7 true)"},
      {R"("NaN" "x" 1 f 2i)", "v *float64=null null 1 null 2"},
      {R"(F "NaN" T "x" 1)", "v *bool=false null true null null"},
  };
  for (const auto& [values, column] : cases) {
    std::string body;
    for (const std::string& value : text::Split(values, " ")) {
      body += text::Concat("m v=", value, " 0\n");
    }
    EXPECT_THAT(Converted(body, "labels_column"), ElementsAre(testing::EndsWith(std::string(column)))) << values;
  }
}

TEST(Convert, MakesAFrameOfEachTime) {
  EXPECT_THAT(
      Converted("cpu,host=a v=1 10\ncpu,host=b w=3,v=2 20\ncpu,host=b v=4 10", "wide"),
      ElementsAre("cpu: time time.Time=1970-01-01T00:00:00.00000001Z; v{host=a} *float64=1; v{host=b} *float64=4",
                  "cpu: time time.Time=1970-01-01T00:00:00.00000002Z; v{host=b} *float64=2; w{host=b} *float64=3"));
}

TEST(Convert, RefusesTheWholeBodyForOneBadLine) {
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
    EXPECT_FAILS(Convert(text::Concat("a v=1\nb v=2\n", line), "wide", testkit::ManualClock()),
                 text::Format("error converting metrics: error parsing metrics: %s at line 3", message))
        << line;
  }
  EXPECT_FAILS(Convert("", "Wide", testkit::ManualClock()), ErrUnsupportedFrameFormat);
}
}  // namespace
}  // namespace lumeris::convert
