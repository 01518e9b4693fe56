/*
 * Tests how samples become paths and what a bridge sends, against a receiver that plays the
 * Graphite server. The fixture ties each bridge to its own registry, manual clock and log queue,
 * and the receiver's address is used unless a test gives another. Since the clock stands still
 * unless a test advances it, whole lines can be compared, time included.
 */
#include "pkg/infra/metrics/graphitebridge/bridge.h"

#include <cmath>

#include "base/net/errors.h"
#include "base/tasks/group.h"
#include "base/tasks/queue.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"
#include "pkg/infra/metrics/graphitebridge/path.h"
#include "pkg/infra/metrics/graphitebridge/testkit/receiver.h"

namespace lumeris::graphitebridge {
namespace {

using namespace std::chrono_literals;
using prom::Type;
using testing::Contains;
using testing::ElementsAre;

// Labels are appended in the order of their names, so "status" precedes "type" although the sample
// has them the other way round. A run of unsuitable characters shrinks to one underscore, and a
// line break is among them, so a label can't begin a line of its own. The last cases show that the
// type matters: a histogram's sum gets an ending of its own, a summary's does not.
TEST(GraphitePath, FollowsNameLabelsAndType) {
  const struct {
    prom::Sample sample;
    Type type;
    std::string path;
  } cases[] = {
      {{"zephrin_api_calls_total"}, Type::Counter, "api.calls_total.count"},
      {{"process_db_open"}, Type::Gauge, "process.db_open"},
      {{"own_api_calls_count"}, Type::Gauge, "own_api_calls_count"},
      {{"a..b__c:d-e"}, Type::Gauge, "a_b_c:d-e"},
      {{"size", {{"type", "png"}, {"status", "success"}}}, Type::Gauge, "size.status.success.type.png"},
      {{"hits", {{"handler", "/ä/x y\nforged"}}}, Type::Counter, "hits.handler._x.y_forged.count"},
      {{"wait_bucket", {{"le", "0.005"}}}, Type::Histogram, "wait_bucket.le.0_005"},
      {{"wait_bucket", {{"le", "+Inf"}}}, Type::Histogram, "wait_bucket.le._Inf"},
      {{"wait_count"}, Type::Histogram, "wait_count.count"},
      {{"wait_sum"}, Type::Histogram, "wait_sum.sum"},
      {{"wait_count"}, Type::Summary, "wait_count.count"},
      {{"wait_sum"}, Type::Summary, "wait_sum"},
  };
  for (const auto& [sample, type, path] : cases) {
    EXPECT_EQ(PathOf(sample, type), path);
  }
  // Unlike in a path, each unsuitable character of a prefix gives its own underscore: one for the
  // umlaut, two for the slashes, and the last was there before.
  EXPECT_EQ(SanitizePrefix("my prefix.ä//_"), "my.prefix.____");
}

class BridgeTest : public testing::Test {
 protected:
  Bridge MakeBridge(Config config) {
    config.URL = config.URL.empty() ? graphite.Address() : config.URL;
    config.Gatherer = &registry;
    // Refers to the fixture, so a bridge must not outlive it.
    config.Logger = [this](std::span<const text::Arg> values) { logged.Offer(text::FormatList("%v %v", values)); };
    return MUST(NewBridge(std::move(config), clock));
  }

  std::vector<std::string> Pushed(Bridge& bridge) {
    EXPECT_OK(bridge.Push({}));
    return graphite.NextPush();
  }

  prom::Registry registry;
  // 1,000,999 ms are 1000 whole seconds: the expected lines end in 1000, without rounding up.
  lumeris::testkit::ManualClock clock{Time::FromUnixMilli(1'000'999)};
  testkit::Receiver graphite;
  tasks::Queue<std::string> logged{10};
};

TEST_F(BridgeTest, NeedsAURL) {
  EXPECT_FAILS(NewBridge({}, clock), "missing URL");
}

TEST_F(BridgeTest, WritesALineForEachNumber) {
  auto& level = registry.AddVec<prom::Gauge>({.Name = "level"}, {"of"});
  level.With({"a"}).Set(1'000'000);
  level.With({"b"}).Set(0.5);
  // Leaves no line at all, whereas the infinity below is sent.
  level.With({"c"}).Set(NAN);
  level.With({"d"}).Set(-INFINITY);
  Bridge bridge = MakeBridge({.Prefix = "my host."});
  EXPECT_THAT(Pushed(bridge), ElementsAre("my.host.level.of.a 1e+06 1000", "my.host.level.of.b 0.5 1000",
                                          "my.host.level.of.d -Inf 1000"));
}

TEST_F(BridgeTest, SendsOnlyCountersAndTheCountsOfSummariesAsGrowth) {
  auto& calls = registry.AddVec<prom::Counter>({.Name = "calls"}, {"to"});
  auto& histogram = registry.Add<prom::Histogram>({.Name = "h", .Buckets = {1}});
  auto& summary = registry.Add<prom::Summary>({.Name = "s"});
  const auto work = [&] {
    // Both labels are sanitised to "a_". If growth were kept by path, the first push would send 7
    // - 5 = 2 for the second series.
    calls.With({"a+"}).Add(5);
    calls.With({"a?"}).Add(7);
    histogram.Observe(2);
    summary.Observe(2);
  };
  Bridge growth = MakeBridge({.CountersAsDelta = true});
  Bridge totals = MakeBridge({});

  work();
  // Nothing was sent before, so the growth equals the totals.
  EXPECT_EQ(Pushed(growth), Pushed(totals));
  work();
  // The counters went from 5 to 10 and from 7 to 14, and the summary's count from 1 to 2, so 5, 7
  // and 1 are sent. The histogram's lines and the summary's sum remain totals, such as 4 for two
  // observations of 2.
  EXPECT_THAT(Pushed(growth), ElementsAre("calls.to.a_.count 5 1000", "calls.to.a_.count 7 1000",
                                          "h_bucket.le.1 0 1000", "h_bucket.le._Inf 2 1000", "h_sum.sum 4 1000",
                                          "h_count.count 2 1000", "s_sum 4 1000", "s_count.count 1 1000"));
  EXPECT_THAT(Pushed(totals), Contains("calls.to.a_.count 10 1000"));
}

TEST_F(BridgeTest, GivesUpOnAServerThatStopsReadingAndSendsTheRestNextTime) {
  // Together the lines are more than the sockets hold.
  constexpr size_t Series = 40;
  auto& calls = registry.AddVec<prom::Counter>({.Name = "calls"}, {"to"});
  for (size_t i = 0; i < Series; ++i) {
    calls.With({std::to_string(i)}).Inc();
  }
  // The prefix makes each line longer than 1 MiB, over 40 MiB in all. The timeout applies to each
  // line.
  Bridge bridge = MakeBridge({.Prefix = std::string(1 << 20, 'p'), .Timeout = 500ms, .CountersAsDelta = true});

  const Result<> stalled = bridge.Push({});
  ASSERT_FAILS(stalled, net::ErrTimeout);

  size_t counted = 0;
  const auto receive = [&] {
    for (const std::string& line : graphite.NextPush()) {
      // Matches a complete line with a growth of 1. A line that was cut off lacks this ending, and
      // a series that was sent before has a growth of 0. The sum therefore shows both lost and
      // repeated growth.
      counted += line.ends_with(" 1 1000") ? 1 : 0;
    }
  };
  // Takes what the stalled push got through before its connection ended, so that the next call
  // reads the next push.
  receive();
  EXPECT_LT(counted, Series);

  // On a busy machine even a server that reads can be too slow, which loses nothing either.
  for (bool complete = false; !complete;) {
    tasks::Group pushing;
    // Has to run beside the reading, as the lines don't fit into the sockets.
    pushing.Start([&](const Context& ctx) { return bridge.Push(ctx); });
    receive();
    complete = pushing.Wait().Ok();
  }
  EXPECT_EQ(counted, Series);
}

TEST_F(BridgeTest, AnEmptyRegistryIsMentionedOrEndsThePush) {
  Bridge continuing = MakeBridge({});
  EXPECT_THAT(Pushed(continuing), testing::IsEmpty());
  EXPECT_EQ(logged.Poll(), "continue on error: <nil>");

  // This address can't be dialled, so success shows that the push ended before connecting.
  Bridge aborting = MakeBridge({.URL = "no address", .ErrorHandling = HandlerErrorHandling::AbortOnError});
  EXPECT_OK(aborting.Push({}));
  EXPECT_EQ(logged.Poll(), std::nullopt);
}

TEST_F(BridgeTest, LogsAFailedPushAndTriesAgain) {
  registry.Add<prom::Counter>({.Name = "calls"}).Add(3);
  // Nobody listens on this port yet, so the first push is refused.
  const std::string address = text::Format("127.0.0.1:%d", lumeris::testkit::FreePort());
  Bridge bridge = MakeBridge({.URL = address, .CountersAsDelta = true});
  tasks::Group running;
  running.Start([&](const Context& ctx) -> Result<> {
    bridge.Run(ctx);
    return {};
  });

  // Without this the clock could advance before `Run` has set its timer, and the tick would not
  // come.
  clock.AwaitTimers(1);
  clock.Advance(15s);
  EXPECT_THAT(MUST(logged.Receive({})), testing::StartsWith("error pushing to Graphite: dial tcp"));

  // Must listen before the clock moves on, or the second push would fail as well.
  testkit::Receiver late(address);
  clock.Advance(15s);
  // The failed push left the growth of 3 unsent, so it arrives in full. The time is 1000 plus two
  // intervals of 15 s.
  EXPECT_THAT(late.NextPush(), ElementsAre("calls.count 3 1030"));
}

}  // namespace
}  // namespace lumeris::graphitebridge
