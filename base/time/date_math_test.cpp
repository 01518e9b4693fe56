/*
 * Runs ParseDateMath on tables of expressions and compares the results as text. The first test
 * uses the default options and reads each case rounded down and up, the second changes zone, week
 * and fiscal year, and the third holds what must be refused.
 */
#include "base/time/date_math.h"

#include "base/testkit/expect.h"

namespace lumeris {
namespace {

// A failure returns the error's text, so in a comparison it shows up as a mismatch that says what
// went wrong.
std::string Read(std::string_view expression, std::string_view now, const DateMathOptions& options) {
  const Result<Time> time = ParseDateMath(expression, MUST(Time::Parse(layouts::RFC3339, now)), options);
  return time ? time->Format(layouts::RFC3339Nano) : std::string(time.Err().Text());
}

// The dates are picked for their edges. From Saturday 2024-05-18, "now+5b" counts from Friday the
// 17th and ends on Friday the 24th; "now+1Q" from January 31 passes through April 31, which rolls
// over and is brought back to April 30.
TEST(DateMath, ReadsAnchorsAndSteps) {
  const struct {
    std::string_view now;
    std::string_view expression;
    std::string_view expected;
    // A case that gives no fourth value expects RoundUp to change nothing, as in expressions
    // without a rounding.
    std::string_view roundedUp = expected;
  } cases[] = {
      // 2024-05-15 is a Wednesday.
      {"2024-05-15T10:20:30.5Z", "now", "2024-05-15T10:20:30.5Z"},
      {"2024-05-15T10:20:30.5+02:00", "now", "2024-05-15T08:20:30.5Z"},
      {"2024-05-15T10:20:30Z", "now-6h+30m-5s", "2024-05-15T04:50:25Z"},
      {"2024-05-15T10:20:30Z", "now-2w+1d", "2024-05-02T10:20:30Z"},
      {"2024-05-15T10:20:30.5Z", "now/s", "2024-05-15T10:20:30Z", "2024-05-15T10:20:30.999999999Z"},
      {"2024-05-15T10:20:30.5Z", "now/m", "2024-05-15T10:20:00Z", "2024-05-15T10:20:59.999999999Z"},
      {"2024-05-15T10:20:30.5Z", "now/H", "2024-05-15T10:00:00Z", "2024-05-15T10:59:59.999999999Z"},
      {"2024-05-15T10:20:30.5Z", "now-1d/d", "2024-05-14T00:00:00Z", "2024-05-14T23:59:59.999999999Z"},
      {"2024-05-15T10:20:30Z", "now/w", "2024-05-13T00:00:00Z", "2024-05-19T23:59:59.999999999Z"},
      {"2024-05-19T10:20:30Z", "now/w", "2024-05-13T00:00:00Z", "2024-05-19T23:59:59.999999999Z"},
      {"2024-02-15T10:20:30Z", "now/M", "2024-02-01T00:00:00Z", "2024-02-29T23:59:59.999999999Z"},
      {"2024-05-15T10:20:30Z", "now/Q", "2024-04-01T00:00:00Z", "2024-06-30T23:59:59.999999999Z"},
      {"2024-12-31T10:20:30Z", "now/y", "2024-01-01T00:00:00Z", "2024-12-31T23:59:59.999999999Z"},
      {"2024-05-15T10:20:30Z", "now/fy", "2024-01-01T00:00:00Z", "2024-12-31T23:59:59.999999999Z"},

      // The last day of a shorter month.
      {"2024-03-31T10:20:30Z", "now-1M", "2024-02-29T10:20:30Z"},
      {"2024-02-29T10:20:30Z", "now-1y", "2023-02-28T10:20:30Z"},
      {"2024-01-31T10:20:30Z", "now+1Q", "2024-04-30T10:20:30Z"},

      // Business days, from a Wednesday, a Friday, a Saturday and a Sunday.
      {"2024-05-15T10:20:30Z", "now+3b", "2024-05-20T10:20:30Z"},
      {"2024-05-15T10:20:30Z", "now-13b", "2024-04-26T10:20:30Z"},
      {"2024-05-17T10:20:30Z", "now+1b", "2024-05-20T10:20:30Z"},
      {"2024-05-18T10:20:30Z", "now+5b", "2024-05-24T10:20:30Z"},
      {"2024-05-19T10:20:30Z", "now-1b", "2024-05-17T10:20:30Z"},
      {"2024-05-19T10:20:30Z", "now+0b", "2024-05-19T10:20:30Z"},
      {"2024-05-19T10:20:30Z", "now/b", "2024-05-17T00:00:00Z", "2024-05-17T23:59:59.999999999Z"},

      {"", "2024-02-29", "2024-02-29T00:00:00Z"},
      {"", "2024-02-29T12:30:00.25+02:00", "2024-02-29T10:30:00.25Z"},
      {"", "2024-02-29T12:30:00Z||+1M/M", "2024-03-01T00:00:00Z", "2024-03-31T23:59:59.999999999Z"},

      // However large, a number leads nowhere but to the end of the calendar.
      {"2024-05-15T10:20:30Z", "now+99999999999999999999s", "9999-12-31T00:00:00Z"},
      {"2024-05-15T10:20:30Z", "now-99999999999999999999b", "0001-01-01T00:00:00Z"},
      {"2024-05-15T10:20:30Z", "now+99999999999999999999fy", "9999-12-31T00:00:00Z"},
  };
  for (const auto& test : cases) {
    // Cases with a date as their anchor leave `now` empty because it must not matter, but Read
    // still needs a time that parses.
    const std::string_view now = test.now.empty() ? "2024-01-01T00:00:00Z" : test.now;
    EXPECT_EQ(Read(test.expression, now, {}), test.expected) << test.expression << " at " << now;
    EXPECT_EQ(Read(test.expression, now, {.RoundUp = true}), test.roundedUp) << test.expression << " at " << now;
  }
}

TEST(DateMath, GoesByTheCalendarOfItsOptions) {
  const DateMathOptions options{.Location = *MUST(Zone::Load("Europe/Berlin")), .WeekStart = 0, .FiscalYearStart = 4};
  const std::string_view summer = "2024-05-15T23:20:30Z";
  // 23:20:30 UTC is already 01:20:30 on May 16 in Berlin, so the day must be taken after the
  // change of zone.
  EXPECT_EQ(Read("now/d", summer, options), "2024-05-16T00:00:00+02:00");
  // May 16 is a Thursday, weekday 4, and with weeks from Sunday it goes back 4 days.
  EXPECT_EQ(Read("now/w", summer, options), "2024-05-12T00:00:00+02:00");
  // Two months back is March 16, before April, so the fiscal year is the one that began in 2023.
  // The offset is that of the result, not of March.
  EXPECT_EQ(Read("now-2M/fy", summer, options), "2023-04-01T00:00:00+02:00");
  // May is (5 - 4 + 12) % 3 = 1 month into its fiscal quarter.
  EXPECT_EQ(Read("now/fQ", summer, options), "2024-04-01T00:00:00+02:00");
  // A date without an offset is midnight in the zone of the options, not in UTC.
  EXPECT_EQ(Read("2024-05-15", summer, options), "2024-05-15T00:00:00+02:00");
  // The hour that comes twice when summer time ends, its second time. A day later the clocks show the same.
  EXPECT_EQ(Read("now/h", "2024-10-27T01:30:00Z", options), "2024-10-27T02:00:00+01:00");
  // From 12:00 at +02:00 to 12:00 at +01:00 is 25 hours, which adding 86400 seconds would miss.
  EXPECT_EQ(Read("now+1d", "2024-10-26T10:00:00Z", options), "2024-10-27T12:00:00+01:00");
}

// Each expression breaks one rule. "now " leaves a blank as a step, "now||+1d" has bars that only
// a date may have, "2024-02-29+1d" lacks them, so all of it is read as a date, and "now-1f" stops
// short of "fy" or "fQ".
TEST(DateMath, RefusesEverythingElse) {
  for (const std::string_view expression :
       {"", "soon", "now ", "now-", "now-d", "now-1", "now-1x", "now/", "now/2d", "now*1d", "now-1d/", "2024-02-30",
        "2024-02-29|+1d", "2024-02-29+1d", "||+1d", "now||+1d", "now-1f"}) {
    EXPECT_FALSE(ParseDateMath(expression, Time()).Ok()) << expression;
  }
  // The message quotes the whole expression, then the rest from the operator of the step that
  // failed; the step "-1d" before it was read and is not repeated.
  EXPECT_FAILS(ParseDateMath("now-1d-1x", Time()), R"(invalid time "now-1d-1x": cannot read "-1x")");
}

}  // namespace
}  // namespace lumeris
