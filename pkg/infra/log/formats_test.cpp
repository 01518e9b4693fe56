/*
 * Feeds records to the three formatters and compares the lines they return. ExpectValue writes one
 * value under the key k in each format, so a row of the value tests shows where the formats part.
 * Whole records, headings, keys and refused values have tests of their own, which share nothing
 * but a fixed time stamp.
 */
#include "pkg/infra/log/formats.h"

#include <cmath>

#include "base/json/value.h"
#include "base/testkit/expect.h"
#include "base/time/time.h"
#include "pkg/components/simplejson/simplejson.h"

namespace lumeris::log {
namespace {

using logging::Level;

// This is 06:08:09.5 in UTC and 07:08:09.5 at the offset of one hour, so a formatter that ignored
// the zone would fail.
const Time Stamp = Time::FromUnix(1709618889, 500'000'000).In(Zone::Fixed(3600));

Result<std::string> Line(Formatter format, std::initializer_list<text::Arg> record) {
  return format(record);
}

/// Compares how the three formats write one value.
void ExpectValue(const text::Arg& value, const std::string& console, const std::string& text, const std::string& json) {
  // Only the end is compared, since the console puts a heading and padding before the pair.
  EXPECT_THAT(MUST(Line(FormatConsole, {"k", value})), testing::EndsWith(" k=" + console + "\n"));
  EXPECT_EQ(MUST(Line(FormatText, {"k", value})), "k=" + text + "\n");
  EXPECT_EQ(MUST(Line(FormatJSON, {"k", value})), "{\"k\":" + json + "}\n");
}

struct Crew {
  std::string Name;
  std::vector<int> Members;
  std::map<std::string, bool> Duties;
  std::optional<double> Rate;
};
// JSON uses the names given here and leaves Duties out, while the printed form keeps the member
// names and shows all four fields.
DESCRIBE(Crew, FIELD(Name, .json = "name"), FIELD(Members), FIELD(Duties, .json = "-"), FIELD(Rate));

TEST(LogFormats, ShowRecordsAndDocumentsByTheirFields) {
  const std::string printed = R"("{Name:ops Members:[1 2] Duties:map[night:true] Rate:<nil>}")";
  ExpectValue(Crew{"ops", {1, 2}, {{"night", true}}}, printed, printed,
              R"({"Members":[1,2],"Rate":null,"name":"ops"})");
  ExpectValue(simplejson::Json(json::Value::Object({{"a", 1}})), "map[a:1]", "map[a:1]", R"({"a":1})");
}

TEST(LogFormats, WriteWholeRecords) {
  const auto line = [](Formatter format) {
    return MUST(Line(format, {"logger", "sqlstore", "t", Stamp, "level", Level::Info, "msg", "Connecting to DB",
                              "dbtype", "sqlite3"}));
  };
  EXPECT_EQ(line(FormatText),
            "logger=sqlstore t=2024-03-05T07:08:09.5+01:00 level=info msg=\"Connecting to DB\" dbtype=sqlite3\n");
  // JSON sorts the keys, where the other formats keep the order of the record.
  EXPECT_EQ(
      line(FormatJSON),
      R"({"dbtype":"sqlite3","level":"info","logger":"sqlstore","msg":"Connecting to DB","t":"2024-03-05T07:08:09.5+01:00"})"
      "\n");
  EXPECT_EQ(line(FormatConsole), "\x1b[32mINFO \x1b[0m[03-05|07:08:09] Connecting to DB " + std::string(24, ' ') +
                                     "\x1b[32mlogger\x1b[0m=sqlstore \x1b[32mdbtype\x1b[0m=sqlite3\n");
}

TEST(LogFormats, ConsoleHeadings) {
  const std::string longMessage(40, 'm');
  EXPECT_EQ(MUST(Line(FormatConsole, {"t", Stamp, "level", Level::Error, "msg", "x"})),
            "\x1b[31mERROR\x1b[0m[03-05|07:08:09] x \n");
  // The time is shown at its own offset, so -02:00 still reads 07:08:09. The absent message leaves
  // two spaces at the end.
  EXPECT_EQ(MUST(Line(FormatConsole, {"t", "2024-03-05T07:08:09-02:00", "level", "crit"})),
            "\x1b[35mERROR\x1b[0m[03-05|07:08:09]  \n");
  // Forty bytes need no padding, a time that cannot be parsed stays a pair, and the key 7 is
  // marked because it is not text.
  EXPECT_EQ(MUST(Line(FormatConsole, {"msg", longMessage, "t", "soon", 7, "x"})),
            "[INFO ] [01-01|00:00:00] " + longMessage + " t=soon LOG15_ERROR=\n");
}

TEST(LogFormats, Values) {
  ExpectValue(nullptr, "nil", "null", "null");
  ExpectValue("null", "null", R"("null")", R"("null")");
  ExpectValue("", "", "", R"("")");
  ExpectValue(2.0, "2.000", "2", "2");
  ExpectValue(true, "true", "true", "true");
  ExpectValue(UINT64_MAX, "18446744073709551615", "18446744073709551615", "18446744073709551615");
  ExpectValue(1500ms, "1.5s", "1.5s", R"("1.5s")");
  ExpectValue(errors::New("a=b"), R"("a=b")", R"("a=b")", R"("a=b")");
  ExpectValue(R"(a\b)", R"(a\\b)", R"(a\b)", R"("a\\b")");
  ExpectValue("<é>", "<é>", "<é>", R"("<é>")");
  ExpectValue("\"\n\x01", "\"\\\"\\n\x01\"", R"("\"\n\u0001")", R"("\"\n\u0001")");
  ExpectValue("\xff", "\xff", R"("\ufffd")", R"("\ufffd")");
  ExpectValue(std::vector{1, 2}, R"("[1 2]")", R"("[1 2]")", "[1,2]");
  ExpectValue(std::map<std::string, int>{{"a", 1}}, "map[a:1]", "map[a:1]", R"({"a":1})");
  ExpectValue(json::Value::Array({1}), "[1]", "[1]", "[1]");
}

TEST(LogFormats, Keys) {
  EXPECT_EQ(MUST(Line(FormatText, {"a \"b\"=\n", 1, 7, 2})), "ab=1 7=2\n");
  EXPECT_FAILS(Line(FormatText, {" ", 1}), "invalid key");
  EXPECT_FAILS(Line(FormatText, {nullptr, 1}), "nil key");
  // Of a repeated key, JSON keeps the last value.
  EXPECT_EQ(MUST(Line(FormatJSON, {"err", 1, "err", 2})), "{\"err\":2}\n");
}

TEST(LogFormats, JSONRefusesWhatItCannotHold) {
  // JSON has no number for NaN, so the formatter must fail rather than write a line that no parser
  // accepts.
  EXPECT_FALSE(Line(FormatJSON, {"k", NAN}).Ok());
}

}  // namespace
}  // namespace lumeris::log
