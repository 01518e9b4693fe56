/*
 * Checks times and zones against fixed examples, and the calendar against the C library from year
 * 1 to 9999. Expected instants are mostly written as RFC 3339 text and read by the parser under
 * test, so a fault in that parser can also fail tests of other things. Berlin serves as the zone
 * whose offset changes, between +01:00 in winter and +02:00 in summer.
 */
#include "base/time/time.h"

#include <array>
#include <ctime>

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/time/calendar.h"

namespace lumeris {

// The test library finds this through the namespace of Time, so it must stay outside the unnamed
// namespace.
void PrintTo(const Time& time, std::ostream* out) {
  *out << time.String();
}

namespace {

static_assert(std::is_trivially_copyable_v<Time>);

Time At(std::string_view text) {
  return MUST(Time::Parse(layouts::RFC3339, text));
}

const Zone& Berlin() {
  return *MUST(Zone::Load("Europe/Berlin"));
}

TEST(Time, ZeroIsTheFirstOfYearOne) {
  const Time zero;
  EXPECT_TRUE(zero.IsZero());
  EXPECT_EQ(zero.Format(layouts::RFC3339Nano), "0001-01-01T00:00:00Z");
  EXPECT_EQ(zero.Unix(), -62135596800);
  // The true count, -62135596800 * 10^9, does not fit in 64 bits. It wraps by three times 2^64 to
  // -6795364578871345152, and the division drops the last six digits.
  EXPECT_EQ(zero.UnixNano() / 1'000'000, -6795364578871);
  EXPECT_TRUE(zero.In(Berlin()).IsZero());
  EXPECT_FALSE(Time::FromUnix(0).IsZero());
}

TEST(Time, CalendarAgreesWithTheCLibraryFromYear1To9999) {
  // Each step is 29 days, 1 hour, 1 minute and 11 seconds, so the clock fields change along with
  // the date. The end is the first second of year 10000.
  for (time_t seconds = Time().Unix(); seconds < 253402300800; seconds += 86400 * 29 + 3671) {
    std::tm expected{};
    gmtime_r(&seconds, &expected);
    const Time time = Time::FromUnix(seconds).UTC();
    // The C library counts years from 1900 and months from 0.
    const Civil civil = {expected.tm_year + 1900, expected.tm_mon + 1, expected.tm_mday,
                         expected.tm_hour,        expected.tm_min,     expected.tm_sec};
    ASSERT_TRUE(time.ToCivil() == civil && time.Weekday() == expected.tm_wday) << seconds;
    ASSERT_EQ(YearDay(time), expected.tm_yday + 1) << seconds;
    std::array<char, 16> week{};
    ASSERT_NE(std::strftime(week.data(), week.size(), "%G-%V", &expected), 0);
    ASSERT_EQ(text::Format("%d-%02d", ISOWeek(time).Year, ISOWeek(time).Week), week.data()) << seconds;
    ASSERT_EQ(Time::FromCivil(civil, Zone::UTC()).Unix(), seconds);
  }
}

TEST(Time, Arithmetic) {
  EXPECT_EQ(Time::FromUnix(10, -1), Time::FromUnix(9, 999'999'999));
  // Seconds round down, not towards zero: -1.5 s is second -2 plus 500 ms.
  EXPECT_EQ(Time::FromUnixMilli(-1500).Unix(), -2);
  EXPECT_EQ(Time::FromUnixMilli(-1500).UnixMilli(), -1500);
  EXPECT_EQ(At("2024-01-01T00:00:00.75Z") + 500ms, At("2024-01-01T01:00:01.25+01:00"));
  EXPECT_EQ(At("2024-01-01T00:00:00.25Z") - At("2024-01-01T00:00:01.75Z"), -1500ms);
  // Half past midnight at +01:00 is 23:30 UTC on the day before.
  EXPECT_LT(At("2024-01-01T00:30:00+01:00"), At("2024-01-01T00:00:00Z"));
  // A span of some 2023 years exceeds what 64 bits of nanoseconds hold, about 292 years, so the
  // difference stops at the limit.
  EXPECT_EQ(At("2024-01-01T00:00:00Z") - Time(), Duration::max());
  EXPECT_EQ(Time() - At("2024-01-01T00:00:00Z"), Duration::min());
  // Before 1970 the count is negative, and cutting towards zero would give 11:00 instead.
  EXPECT_EQ(At("1969-05-05T10:47:59.5Z").Truncate(15min), At("1969-05-05T10:45:00Z"));
}

TEST(Time, AddDateRollsOverAndKeepsTheClockTime) {
  // February 31 does not exist in 2023, so the three days beyond the 28th run on into March.
  EXPECT_EQ(At("2023-01-31T12:00:00Z").AddDate(0, 1, 0), At("2023-03-03T12:00:00Z"));
  EXPECT_EQ(At("2024-02-29T12:00:00Z").AddDate(-10, 0, 0), At("2014-03-01T12:00:00Z"));
  // Thirteen months back is 2022-12-01, and one day less is November 30.
  EXPECT_EQ(At("2024-01-01T12:00:00Z").AddDate(0, -13, -1), At("2022-11-30T12:00:00Z"));
  // Only 23 hours pass here, because Berlin's clocks go forward that night.
  EXPECT_EQ(At("2024-03-30T12:00:00+01:00").In(Berlin()).AddDate(0, 0, 1), At("2024-03-31T12:00:00+02:00"));
}

TEST(Time, Formats) {
  const Time time = At("2024-03-05T06:08:09.012345670Z").In(Berlin());
  // Fractions are cut, not rounded: seven digits of .012345670 give .0123456. RFC3339Nano and the
  // "%7f" form drop trailing zeros, and the dot too when no digit is left, as "%1f" shows.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {layouts::RFC3339, "2024-03-05T07:08:09+01:00"},
      {layouts::RFC3339Milli, "2024-03-05T07:08:09.012+01:00"},
      {layouts::RFC3339Nano, "2024-03-05T07:08:09.01234567+01:00"},
      {layouts::DateTime, "2024-03-05 07:08:09"},
      {"%S%7f|%S%1f|", "09.0123456|09|"},
      {"%a %b %e '%y %Z 100%%", "Tue Mar  5 '24 CET 100%"},
  };
  for (const auto& [layout, expected] : cases) {
    EXPECT_EQ(time.Format(layout), expected);
  }
  EXPECT_EQ(At("2024-03-05T06:08:10Z").Format(layouts::RFC3339Milli), "2024-03-05T06:08:10.000Z");
  EXPECT_EQ(At("2024-03-05T06:08:10Z").String(), "2024-03-05 06:08:10 +0000 UTC");
  // A fixed zone has no abbreviation, so the offset is printed in its place.
  EXPECT_EQ(At("2024-03-05T06:08:10.5-00:30").String(), "2024-03-05 06:08:10.5 -0030 -0030");
}

TEST(Time, Parses) {
  EXPECT_EQ(At("2024-03-05T07:08:09.1234567891234Z").Nanosecond(), 123456789);
  EXPECT_EQ(MUST(Time::Parse(layouts::HTTPDate, "Sun, 06 Nov 1994 08:49:37 GMT")).Unix(), 784111777);
  EXPECT_EQ(MUST(Time::Parse(layouts::DateTime, "2024-07-01 12:00:00", Berlin())), At("2024-07-01T10:00:00Z"));
  // Among these are a missing offset, a day and a month that do not exist, hour 24, a dot without
  // digits, an offset without its colon and a trailing space.
  for (const std::string_view bad :
       {"", "2024-03-05", "2024-03-05T07:08:09", "2024-03-05 07:08:09Z", "2023-02-29T00:00:00Z", "2024-13-01T00:00:00Z",
        "2024-03-05T24:00:00Z", "2024-03-05T07:08:09.Z", "2024-03-05T07:08:09+0100", "2024-03-05T07:08:09Z "}) {
    EXPECT_FAILS(Time::Parse(layouts::RFC3339, bad), testing::StartsWith("parsing time ")) << bad;
  }
}

TEST(Time, ParsesWhatDatabasesWrite) {
  // Text without an offset is read in the given zone, here at +02:00 for June. An offset may also
  // have seconds: 10:11:12 less 00:53:28 is 09:17:44.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"2017-06-20", "2017-06-20T00:00:00+02:00"},
      {"2017-06-20 10:11", "2017-06-20T10:11:00+02:00"},
      {"2017-06-20T10:11:12.5", "2017-06-20T10:11:12.5+02:00"},
      {"2017-06-20 10:11:12Z", "2017-06-20T10:11:12Z"},
      {"2017-06-20 10:11:12.25 -05:00", "2017-06-20T10:11:12.25-05:00"},
      {"2017-06-20 10:11:12+05", "2017-06-20T10:11:12+05:00"},
      {"2017-06-20 10:11:12+00:53:28", "2017-06-20T09:17:44Z"},
  };
  for (const auto& [text, expected] : cases) {
    EXPECT_EQ(MUST(Time::ParseDatabaseText(text, Berlin())), At(expected)) << text;
  }
  for (const std::string_view bad : {"0000-00-00 00:00:00", "2017-06-20 10", "2017-06-20 10:11:12 CET", "12"}) {
    EXPECT_FALSE(Time::ParseDatabaseText(bad, Berlin()).Ok()) << bad;
  }
}

TEST(Zone, FollowsChangesOfOffset) {
  EXPECT_EQ(At("2500-07-01T00:00:00Z").In(Berlin()).Format("%H %Z"), "02 CEST");
  // 02:30 is skipped on this day. Taken with the earlier offset, +01:00, it is 01:30 UTC, which
  // the clocks show as 03:30.
  EXPECT_EQ(Time::FromCivil({2024, 3, 31, 2, 30}, Berlin()), At("2024-03-31T03:30:00+02:00"));
  // 02:30 comes twice on this day, and the first one, still in summer time, is meant.
  EXPECT_EQ(Time::FromCivil({2024, 10, 27, 2, 30}, Berlin()), At("2024-10-27T02:30:00+02:00"));
}

TEST(Zone, LoadsOnlyProperNames) {
  EXPECT_EQ(&Berlin(), &Berlin());
  EXPECT_EQ(Berlin().Name(), "Europe/Berlin");
  EXPECT_EQ(MUST(Zone::Load("")), &Zone::UTC());
  EXPECT_EQ(MUST(Zone::Load("Local")), &Zone::Local());
  for (const std::string bad :
       {"Mars/Olympus", "Europe", "Europe//Berlin", "../zoneinfo/UTC", "/etc/localtime", "leapseconds"}) {
    EXPECT_FAILS(Zone::Load(bad), "unknown time zone " + bad);
  }
}

TEST(ZoneDeathTest, LocalIsWhatTZNames) {
  // A new process, because the local zone is read once.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const testkit::ScopedEnv zone("TZ", "Asia/Kolkata");
  // The text goes to stderr because that is where a death test looks for its pattern. The dot in
  // the pattern stands for the plus sign, which has a meaning of its own in a regular expression.
  EXPECT_EXIT((std::fputs(Time::FromUnix(0).String().c_str(), stderr), std::exit(0)), testing::ExitedWithCode(0),
              "1970-01-01 05:30:00 .0530 IST");
}

}  // namespace
}  // namespace lumeris
