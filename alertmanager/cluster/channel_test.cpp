/*
 * Runs a channel whose callbacks record what they get, and checks the size limit, the full queue,
 * the metrics and the log. SendOversize first reports each send and then waits for `release`, so
 * the test can hold the first large message while it fills the queue behind it.
 */
#include "alertmanager/cluster/channel.h"

#include "alertmanager/cluster/clusterpb/cluster.h"
#include "base/tasks/signal.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"

namespace lumeris::alertmanager::cluster {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

/// The value of a counter, or how many values a histogram has observed.
double Read(const prom::Registry& registry, std::string_view name) {
  for (const prom::Family& family : registry.Gather()) {
    if (family.Name == name) {
      return family.Series[0].Value + double(family.Series[0].Count);
    }
  }
  // Tells a metric that isn't registered from one that is still 0.
  return -1;
}

TEST(Channel, SendsLargeChangesToEachMember) {
  prom::Registry registry;
  testkit::CapturedLog log;
  std::vector<std::string> gossiped;
  tasks::Queue<std::string> sent(10);
  tasks::Signal release;
  const Channel::Callbacks callbacks{
      .Send = [&](std::string message) { gossiped.push_back(std::move(message)); },
      .Peers = [] { return std::vector<gossip::Node>{{"a", {}, ""}, {"b", {}, ""}, {"c", {}, ""}}; },
      .SendOversize = [&](const Context& ctx, const gossip::Node& to, const std::string& message) -> Result<> {
        const auto part = MUST(protobuf::Unmarshal<clusterpb::Part>(message));
        TRY(sent.Send(ctx, to.Name + " " + part.Key + " " + std::to_string(part.Data.size())));
        TRY(release.Wait(ctx));
        return to.Name == "b" ? Result<>(errors::New("refused")) : Result<>();
      }};
  {
    Channel channel("silences:1", callbacks, log, {}, tasks::Clock::System(), registry);
    // The encoding adds 15 bytes: 2 and the 10 of the key, then 3 in front of the data. So 685
    // gives exactly 700, and 686 below is the first size that is too large.
    channel.Broadcast(std::string(685, 'x'));
    EXPECT_THAT(gossiped, ElementsAre(SizeIs(700)));
    channel.Broadcast(std::string(686, 'x'));
    std::set<std::string> receivers;
    // All three sends report before `release` is set, so they must be under way together; one
    // after the other, the second would never start. Their order is open, hence the set.
    for (int i = 0; i < 3; ++i) {
      receivers.insert(MUST(sent.Receive({})));
    }
    EXPECT_THAT(receivers, ElementsAre("a silences:1 686", "b silences:1 686", "c silences:1 686"));

    // The first message is held outside the queue, so 200 of these fill it and the last is
    // dropped.
    for (int i = 0; i < 201; ++i) {
      channel.Broadcast(std::string(800, 'x'));
    }
    EXPECT_EQ(Read(registry, "alertmanager_oversized_gossip_message_dropped_total"), 1);
    release.Set();
    for (int i = 0; i < 3; ++i) {
      MUST(sent.Receive({}));  // Begins once the first message is done with.
    }
    // Lower bounds, because later messages may go on meanwhile. The first message alone gives one
    // failure, for b, and two durations, for a and c.
    EXPECT_GE(Read(registry, "alertmanager_oversized_gossip_message_sent_total"), 4);
    EXPECT_GE(Read(registry, "alertmanager_oversized_gossip_message_failure_total"), 1);
    EXPECT_GE(Read(registry, "alertmanager_oversize_gossip_message_duration_seconds"), 2);
    EXPECT_THAT(log.Lines(), testing::Contains("debug failed to send reliable key=silences:1 node=b err=refused"));
  }
  EXPECT_THAT(registry.Gather(), SizeIs(0)) << "another channel of this name may follow";
}

}  // namespace
}  // namespace lumeris::alertmanager::cluster
