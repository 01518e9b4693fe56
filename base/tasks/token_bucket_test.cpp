#include "base/tasks/token_bucket.h"

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::tasks {
namespace {

int TakeAll(TokenBucket& bucket) {
  int taken = 0;
  while (taken < 100 && bucket.Take()) {
    ++taken;
  }
  return taken;
}

TEST(TokenBucket, RefillsSteadilyUpToItsCapacity) {
  testkit::ManualClock clock;
  TokenBucket bucket(clock, 4, 15);
  EXPECT_EQ(TakeAll(bucket), 15);
  clock.Advance(249ms);
  EXPECT_EQ(TakeAll(bucket), 0);
  clock.Advance(1ms);
  EXPECT_EQ(TakeAll(bucket), 1);
  clock.Advance(24h);
  EXPECT_EQ(TakeAll(bucket), 15);

  TokenBucket never(clock, 0, 2);
  EXPECT_EQ(TakeAll(never), 2);
  clock.Advance(24h);
  EXPECT_EQ(TakeAll(never), 0);
  TokenBucket closed(clock, 4, 0);
  EXPECT_EQ(TakeAll(closed), 0);
}

}  // namespace
}  // namespace lumeris::tasks
