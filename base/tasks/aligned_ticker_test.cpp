#include "base/tasks/aligned_ticker.h"

#include "base/testkit/expect.h"

namespace lumeris::tasks {
namespace {

/// Its time of day can be set, as an administrator does.
class AdjustableClock final : public Clock {
 public:
  explicit AdjustableClock(Duration timeOfDay) : timeOfDay(timeOfDay) {}

  Time Now() const override { return Time::FromUnix(1'700'006'400) + timeOfDay; }
  Instant Monotonic() const override { return now; }

  void Adjust(Duration by) { timeOfDay += by; }

  void Advance(Duration span) {
    now += span;
    timeOfDay += span;
    std::unique_lock lock(mutex);
    while (!schedule.empty() && schedule.begin()->first <= now) {
      FireFirst(lock);
    }
  }

 private:
  void TimerWasSet(Instant) override {}

  Duration timeOfDay;
  Instant now;
};

std::vector<Duration> TakeAll(AlignedTicker& ticker) {
  std::vector<Duration> ticks;
  while (const std::optional<Time> tick = ticker.Poll()) {
    ticks.push_back(*tick - Time::FromUnix(1'700'006'400));
  }
  return ticks;
}

TEST(AlignedTicker, TicksOnMultiplesAndDropsNone) {
  AdjustableClock clock(3500ms);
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
  AdjustableClock clock(0s);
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
  EXPECT_EQ(MUST(ticker.Wait({})), Time::FromUnix(1'700'006'410));

  clock.Adjust(25s);
  clock.Advance(11s);
  EXPECT_THAT(TakeAll(ticker), testing::ElementsAre(20s, 30s, 40s));
}

}  // namespace
}  // namespace lumeris::tasks
