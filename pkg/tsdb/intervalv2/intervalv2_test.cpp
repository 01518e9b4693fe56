/*
 * Checks how intervals are chosen, rounded, formatted and read. Most cases lie directly on a bound
 * or one nanosecond past it, where a change to the table or to a comparison shows first.
 */
#include "pkg/tsdb/intervalv2/intervalv2.h"

#include "base/testkit/expect.h"

namespace lumeris::intervalv2 {
namespace {

constexpr Duration Day = 24h;

// A fixed end keeps the ranges the same in each run.
backend::TimeRange Last(Duration span) {
  const Time now = Time::FromUnix(1'600'000'000);
  return {now - span, now};
}

TEST(IntervalV2, SuitsTheRangeAndTheNumberOfPoints) {
  // With 1000 points six hours give 21.6 s, which exceeds the minimum of 17 s and rounds to 20 s.
  // A huge number of points makes the division yield zero, and that rounds to 1 ms. A negative
  // range falls below its minimum and takes it.
  const struct {
    Duration range;
    Duration minimum;
    int64_t maxDataPoints;
    std::string_view expected;
  } cases[] = {
      {6h, 0ns, 0, "15s"},    {6h, 1min, 1000, "1m"}, {1s, 0ns, 0, "1ms"},
      {6h, 17s, 1000, "20s"}, {6h, 0ns, -1, "15s"},   {6h, 0ns, std::numeric_limits<int64_t>::max(), "1ms"},
      {-6h, 3s, 0, "3s"},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(Calculate(Last(test.range), test.minimum, test.maxDataPoints).Text, test.expected);
  }
  // The range runs backwards over an extreme span, and still the minimum comes out.
  EXPECT_EQ(Calculate({Time::FromUnixMilli(INT64_MAX), Time()}, 1s, -1).Value, 1s);

  // 30 days in 11000 points are about 235.6 s; that is over the bound of 210 s, so the step is 5
  // minutes.
  const Interval safe = CalculateSafeInterval(Last(30 * Day), 11000);
  EXPECT_EQ(safe.Text, "5m");
  EXPECT_EQ(safe.Milliseconds(), 300'000);
}

TEST(IntervalV2, RoundsToStepsWhoseBoundsAreInclusive) {
  const std::pair<Duration, Duration> cases[] = {
      {10ms, 1ms},
      {10ms + 1ns, 10ms},
      {1500ms, 1s},
      {1500ms + 1ns, 2s},
      {210s, 2min},
      {750s, 10min},
      {750s + 1ns, 15min},
      {24h, 12h},
      {7 * Day, Day},
      {21 * Day, 7 * Day},
      {21 * Day + 1ns, 30 * Day},
      {42 * Day - 1ns, 30 * Day},
      {42 * Day, 365 * Day},
  };
  for (const auto& [interval, rounded] : cases) {
    EXPECT_EQ(RoundInterval(interval), rounded) << interval.count();
  }
}

// Past 7 days the table has no longer step, so 30 days follow, and 365 days after those.
TEST(IntervalV2, RoundsUpToAStepThatIsLongEnough) {
  const std::pair<Duration, Duration> cases[] = {
      {0ns, 1ms}, {15s, 15s}, {15s + 1ns, 20s}, {7 * Day + 1ns, 30 * Day}, {30 * Day + 1ns, 365 * Day},
  };
  for (const auto& [interval, rounded] : cases) {
    EXPECT_EQ(RoundIntervalUp(interval), rounded) << interval.count();
  }
}

TEST(IntervalV2, FormatsInTheLargestUnitThatFits) {
  const std::pair<Duration, std::string_view> cases[] = {
      {0ns, "1ms"}, {999us, "1ms"}, {1500us, "1ms"},   {999ms, "999ms"},
      {90s, "1m"},  {36h, "1d"},    {400 * Day, "1y"}, {59min, "59m"},
  };
  for (const auto& [duration, text] : cases) {
    EXPECT_EQ(FormatDuration(duration), text);
  }
}

// A text in the query beats its milliseconds, and these beat the data source. The last case shows
// that an enormous number of milliseconds ends at 100 years instead of overflowing.
TEST(IntervalV2, TakesTheMinimumFromTheQueryFirst) {
  const struct {
    std::string_view dataSource;
    std::string_view query;
    int64_t milliseconds;
    Duration expected;
  } cases[] = {
      {"<10s>", "0s", 0, 10s},
      {"<10s>", "30", 0, 30s},
      {"10s", "2d", 250, 48h},
      {"10s", "", 250, 250ms},
      {"", "", 0, 7s},
      {"", ">1h30m", 0, 90min},
      {"", "", INT64_MAX, std::chrono::years(100) / 1ms * 1ms},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(MUST(GetIntervalFrom(test.dataSource, test.query, test.milliseconds, 7s)), test.expected);
  }
  // An unreadable text is an error, although usable milliseconds and a data source are there to
  // fall back on.
  EXPECT_FAILS(GetIntervalFrom("10s", "1x", 250, 7s), testing::HasSubstr("1x"));
}

}  // namespace
}  // namespace lumeris::intervalv2
