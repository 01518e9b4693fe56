/*
 * Checks which duration ParseInterval makes of a text at a given moment, and which error it gives.
 * One table compares exact spans, the other two separate texts out of range from malformed ones.
 */
#include "plugin-sdk/backend/gtime/gtime.h"

#include "base/testkit/expect.h"

namespace lumeris::backend::gtime {
namespace {

TEST(ParseInterval, CountsMonthsAndYearsOnTheCalendarOfUTC) {
  using std::chrono::days;
  // The 1 March row is still 28 February, 23:00, in UTC, so its month ends on 28 March after 28
  // days; counted from the local date it would be 31.
  const std::tuple<std::string_view, std::string_view, Duration> cases[] = {
      {"1M", "2023-01-31T12:00:00Z", days(31)},      {"1M", "2023-04-15T12:00:00Z", days(30)},
      {"1M", "2023-03-01T01:00:00+02:00", days(28)}, {"1y", "2024-02-29T00:00:00Z", days(366)},
      {"1y", "2024-03-01T00:00:00Z", days(365)},     {"3507M", "2000-01-01T00:00:00Z", days(106'742)},
      {"2w", "2024-03-25T00:00:00Z", days(14)},      {"0d", "2024-03-25T00:00:00Z", 0s},
      {"-1h30m", "2024-03-25T00:00:00Z", -90min},
  };
  for (const auto& [text, now, span] : cases) {
    EXPECT_EQ(MUST(ParseInterval(text, MUST(Time::Parse(layouts::RFC3339, now)))), span) << text << " at " << now;
  }
}

TEST(ParseInterval, FailsLikeADuration) {
  // 4294967297 is 2^32 + 1 and would pass as one month if it were narrowed to 32 bits unchecked.
  for (const std::string_view huge : {"293y", "3508M", "4294967297M", "106752d", "99999999999999999999y"}) {
    EXPECT_FAILS(ParseInterval(huge, Time()), text::Format("parsing %q: value out of range", huge));
  }
  for (const std::string_view bad : {"", "M", "-1M", "1.5y", "1y1M", "5D"}) {
    EXPECT_FAILS(ParseInterval(bad, Time()), testing::StartsWith("time: "));
  }
}

}  // namespace
}  // namespace lumeris::backend::gtime
