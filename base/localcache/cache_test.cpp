/*
 * Drives the cache with a manual clock, so that expiry and sweeps happen at exact instants without
 * waiting.
 */
#include "base/localcache/cache.h"

#include <gtest/gtest.h>

#include "base/testkit/manual_clock.h"

namespace lumeris::localcache {
namespace {

TEST(LocalCache, EntriesLastAsLongAsTheyWereTold) {
  testkit::ManualClock clock;
  const auto cache = ProvideService(clock);
  cache->Set("short", 1, 5s);
  cache->Set("default", 2, DefaultExpiration);
  cache->Set("kept", 3, NoExpiration);
  // A stored int is not found as a string.
  EXPECT_EQ(cache->Get<std::string>("short"), std::nullopt);

  clock.Advance(5s);
  EXPECT_EQ(cache->Get<int>("short"), 1);
  // An entry is still there at exactly 5s and gone one nanosecond later.
  clock.Advance(1ns);
  EXPECT_EQ(cache->Get<int>("short"), std::nullopt);
  EXPECT_EQ(cache->Get<int>("default"), 2);
  clock.Advance(5min);
  EXPECT_EQ(cache->Get<int>("default"), std::nullopt);
  clock.Advance(24h);
  EXPECT_EQ(cache->Get<int>("kept"), 3);
  cache->Delete("kept");
  EXPECT_EQ(cache->Get<int>("kept"), std::nullopt);
}

TEST(LocalCache, EverySweepFreesWhatHasExpired) {
  testkit::ManualClock clock;
  const auto cache = ProvideService(clock);
  const auto value = std::make_shared<int>();
  for (int round = 0; round < 2; ++round) {
    cache->Set("key", value, 1s);
    EXPECT_EQ(value.use_count(), 2);
    clock.Advance(10min);
    // No read touched the entry, so only the sweep can have released the cache's copy. The second
    // round shows that the timer was armed again.
    EXPECT_EQ(value.use_count(), 1);
  }
}

}  // namespace
}  // namespace lumeris::localcache
