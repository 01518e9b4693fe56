#include "pkg/services/live/features/features.h"

#include "base/localcache/cache.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::features {
namespace {

TEST(Broadcasts, AreKeptForNewcomersWhileTheyHaveRoomTogether) {
  testkit::ManualClock clock;
  const auto cache = localcache::ProvideService(clock);
  BroadcastRunner broadcasts(*cache);
  const auto publish = [&](int64_t orgID, std::string channel) {
    std::string message(30 << 20, channel[0]);
    const auto reply =
        MUST(broadcasts.OnPublish({}, {.OrgID = orgID}, {.Channel = std::move(channel), .Data = message}));
    EXPECT_TRUE(reply.Data == message);
  };
  /// What newcomers get on the channels "a" to "c" of the first organisation, and on "a" of the second.
  const auto kept = [&] {
    std::string first;
    for (const auto& [orgID, channel] : {std::pair(1, "a"), {1, "b"}, {1, "c"}, {2, "a"}}) {
      const auto reply = MUST(broadcasts.OnSubscribe({}, {.OrgID = orgID}, {.Channel = channel}));
      first += reply.Data ? reply.Data->front() : '-';
    }
    return first;
  };
  publish(1, "a");
  publish(1, "b");
  EXPECT_EQ(kept(), "ab--");
  publish(1, "a");
  EXPECT_EQ(kept(), "ab--");
  publish(1, "c");
  EXPECT_EQ(kept(), "a-c-");
  publish(2, "a");
  EXPECT_EQ(kept(), "--ca");
  clock.Advance(5min + 1ns);
  EXPECT_EQ(kept(), "----");
  publish(1, "b");
  publish(1, "a");
  EXPECT_EQ(kept(), "ab--");
}

}  // namespace
}  // namespace lumeris::features
