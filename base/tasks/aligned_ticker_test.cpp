#include "base/tasks/aligned_ticker.h"

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::tasks {
namespace {

const Time Midnight = Time::FromUnix(1'700'006'400);

std::vector<Duration> TakeAll(AlignedTicker& ticker) {
  std::vector<Duration> ticks;
  while (const std::optional<Time> tick = ticker.Poll()) {
    ticks.push_back(*tick - Midnight);
  }
  return ticks;
}

TEST(AlignedTicker, TicksOnMultiplesAndDropsNone) {
  testkit::ManualClock clock(Midnight + 3500ms);
  AlignedTicker ticker(clock, 10s);
  clock.Advance(6499ms);
  EXPECT_THAT(TakeAll(ticker), testing::IsEmpty());
  clock.Advance(1ms);
  AlignedTicker madeOnAMultiple(clock, 10s);
  EXPECT_THAT(TakeAll(ticker), testing::ElementsAre(10s));
  clock.Advance(35s);
  EXPECT_THAT(TakeAll(ticker), testing::ElementsAre(20s, 30s, 40s));
  EXPECT_THAT(TakeAll(madeOnAMultiple), testing::ElementsAre(20s, 30s, 40s));
}

TEST(AlignedTicker, FollowsAClockThatIsSet) {
  testkit::ManualClock clock(Midnight);
  AlignedTicker ticker(clock, 10s);
  int announced = 0;
  const Source::Watcher watcher(ticker, [&] { ++announced; });

  clock.Adjust(-5s);
  clock.Advance(10s);
  EXPECT_EQ(announced, 0);
  EXPECT_THAT(TakeAll(ticker), testing::IsEmpty());
  clock.Advance(5s);
  EXPECT_EQ(announced, 1);
  clock.Adjust(-1s);
  EXPECT_EQ(MUST(ticker.Wait({})), Midnight + 10s);

  clock.Adjust(25s);
  clock.Advance(11s);
  EXPECT_THAT(TakeAll(ticker), testing::ElementsAre(20s, 30s, 40s));
}

TEST(AlignedTicker, BeginsAnewWhenTheClockIsPutRight) {
  testkit::ManualClock clock(Midnight);
  AlignedTicker ticker(clock, 10s);
  clock.Adjust(1h);
  clock.Advance(10s);
  EXPECT_THAT(TakeAll(ticker), testing::SizeIs(361));
  clock.Adjust(-1h);
  clock.Advance(10s);
  EXPECT_THAT(TakeAll(ticker), testing::IsEmpty());
  clock.Advance(10s);
  EXPECT_THAT(TakeAll(ticker), testing::ElementsAre(30s));

  clock.Adjust(-1h - 5s);
  clock.Advance(15s);
  EXPECT_THAT(TakeAll(ticker), testing::ElementsAre(40s - 1h));
}

}  // namespace
}  // namespace lumeris::tasks
