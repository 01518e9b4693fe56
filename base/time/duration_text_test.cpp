/*
 * Checks the three duration notations through tables of texts and spans. Where a notation can be
 * written, the same table is run in both directions, so its texts must be exactly what the
 * formatter produces. Spellings that are only read, and texts that must fail, have tables of their
 * own.
 */
#include "base/time/duration_text.h"

#include "base/testkit/expect.h"

namespace lumeris {
namespace {

using Case = std::pair<std::string_view, Duration>;

TEST(PlainDuration, ReadsWhatItWrites) {
  const Case cases[] = {{"0s", 0s},
                        {"1ns", 1ns},
                        {"870µs", 870us},
                        {"1.503ms", 1503us},
                        {"10s", 10s},
                        {"1m2.5s", 62500ms},
                        {"1h0m0s", 1h},
                        {"-1.000000001s", -1s - 1ns},
                        {"2562047h47m16.854775807s", Duration::max()},
                        {"-2562047h47m16.854775808s", Duration::min()}};
  for (const auto& [text, duration] : cases) {
    EXPECT_EQ(FormatDuration(duration), text);
    EXPECT_EQ(MUST(ParsePlainDuration(text)), duration) << text;
  }
}

TEST(PlainDuration, ReadsOtherSpellings) {
  const Case cases[] = {{"0", 0s},
                        {"-0", 0s},
                        {"+.5h", 30min},
                        {"1.s", 1s},
                        {"30m1h", 90min},
                        {"1us1μs", 2us},
                        {"0.33333333333333333333334h", 20min}};
  for (const auto& [text, duration] : cases) {
    EXPECT_EQ(MUST(ParsePlainDuration(text)), duration) << text;
  }
}

TEST(PlainDuration, SaysWhatIsWrong) {
  EXPECT_FAILS(ParsePlainDuration("5"), R"(time: missing unit in duration "5")");
  EXPECT_FAILS(ParsePlainDuration("2d"), R"(time: unknown unit "d" in duration "2d")");
  for (const std::string bad :
       {"", "-", "s", ".s", " 1s", "2562047h47m16.854775808s", "99999999999999999999999999999999999999999h"}) {
    EXPECT_FAILS(ParsePlainDuration(bad), "time: invalid duration \"" + bad + "\"");
  }
}

TEST(ExtendedDuration, AddsFourUnitsThatStandAlone) {
  // "1m" is a minute, not a month: unit names are case-sensitive, and it falls through to the
  // plain notation.
  const Case cases[] = {{"1d", 24h}, {"2w", 336h}, {"1M", 730h + 30min}, {"1y", 8766h}, {"1m", 1min}};
  for (const auto& [text, duration] : cases) {
    EXPECT_EQ(MUST(ParseExtendedDuration(text)), duration) << text;
  }
  // Only "293y" fails for its size; the others are refused by the plain parser.
  for (const std::string_view bad : {"d", "1.5d", "-1d", "1d1h", "30 days", "293y"}) {
    EXPECT_FALSE(ParseExtendedDuration(bad).Ok()) << bad;
  }
}

TEST(MetricsDuration, ReadsWhatItWrites) {
  // "365d1s5ms" does not become a year, because the second and the milliseconds would be left
  // over.
  const Case cases[] = {{"0s", 0s},   {"1h30m", 90min}, {"2w", 336h},
                        {"8d", 192h}, {"1y", 8760h},    {"365d1s5ms", 8760h + 1005ms}};
  for (const auto& [text, duration] : cases) {
    EXPECT_EQ(FormatMetricsDuration(duration), text);
    EXPECT_EQ(MUST(ParseMetricsDuration(text)), duration) << text;
  }
  EXPECT_EQ(MUST(ParseMetricsDuration("1w3d")), 240h);
  EXPECT_EQ(MUST(ParseMetricsDuration("0")), 0s);
  EXPECT_EQ(FormatMetricsDuration(999us), "0s");
}

TEST(MetricsDuration, SaysWhatIsWrong) {
  EXPECT_FAILS(ParseMetricsDuration(""), "empty duration string");
  EXPECT_FAILS(ParseMetricsDuration("293y"), "duration out of range");
  // "30m1h" breaks the order and "1h1h" repeats a unit; both fail because used units are no longer
  // allowed.
  for (const std::string bad : {"1", "30m1h", "1h1h", "1.5h", "-1h", "1M", "1us"}) {
    EXPECT_FAILS(ParseMetricsDuration(bad), "not a valid duration string: \"" + bad + "\"");
  }
}

}  // namespace
}  // namespace lumeris
