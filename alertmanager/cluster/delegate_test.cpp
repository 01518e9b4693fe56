/*
 * Drives a Delegate with real `States` and a real `PeerTable`, but with a manual clock and a
 * captured log. The tests call the methods that the gossip layer would call, then look at what
 * reached the states, the log lines and the metrics in the registry. They cover the routing of
 * messages by key, states that were removed, the cutting of a long queue, and the bookkeeping of
 * failed peers.
 */
#include "alertmanager/cluster/delegate.h"

#include "alertmanager/cluster/clusterpb/cluster.h"
#include "alertmanager/cluster/peer_table.h"
#include "alertmanager/cluster/states.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::alertmanager::cluster {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

/// Keeps all that is merged into it, except "bad".
class Notes final : public State {
 public:
  // Encodes the number of notes taken, and fails above 3 so that a test can provoke an encoding
  // error by resizing `Taken`.
  Result<std::string> MarshalBinary() const override {
    return Taken.size() > 3 ? Result<std::string>(errors::New("too many")) : text::Format("%d", Taken.size());
  }
  Result<> Merge(std::string_view bytes) override {
    if (bytes == "bad") {
      return errors::New("unreadable");
    }
    Taken.emplace_back(bytes);
    return {};
  }

  std::vector<std::string> Taken;
};

// Builds the encoded form in which NotifyMsg expects a broadcast.
std::string Update(std::string key, std::string data) {
  return MUST(protobuf::Marshal(clusterpb::Part{std::move(key), std::move(data), ""}));
}

class DelegateTest : public testing::Test {
 protected:
  // Returns the first series that fits, so an empty `type` suits metrics with a single series. The
  // -1 tells a missing metric from one that is 0.
  double Count(std::string_view name, std::string_view type = "") const {
    for (const prom::Family& family : registry.Gather()) {
      for (const prom::Series& series : family.Series) {
        if (family.Name == name && (type.empty() || series.Labels.at("msg_type") == type)) {
          return series.Value;
        }
      }
    }
    return -1;
  }

  // The order matters: `peers` and `delegate` hold references to what is declared above them, and
  // so must be destroyed first.
  testkit::ManualClock clock;
  testkit::CapturedLog log;
  prom::Registry registry;
  States states;
  PeerTable peers{log, clock, registry};
  Delegate delegate{log, clock, registry, states, peers, [] { return 2; }, 3, {}};
};

TEST_F(DelegateTest, LeadsMessagesToTheirStates) {
  Notes a;
  Notes b;
  const auto sharedA = states.Add("a", a);
  const auto sharedB = states.Add("b", b);
  delegate.NotifyMsg(Update("a", "one"));
  // An unknown key leaves no trace in the log, as the next line checks.
  delegate.NotifyMsg(Update("nobody", "one"));
  EXPECT_THAT(log.Lines(), IsEmpty());
  delegate.NotifyMsg(Update("a", "bad"));
  // Announces a field of 5 bytes but ends right after the length.
  delegate.NotifyMsg("\x0a\5");
  EXPECT_THAT(log.Lines(),
              ElementsAre("warn merge broadcast err=unreadable key=a", "warn decode broadcast err=unexpected EOF"));
  // All four calls count: the merged one, the unknown key, the failed merge and the undecodable
  // bytes.
  EXPECT_EQ(Count("alertmanager_cluster_messages_received_total", "update"), 4);

  // "nobody" is skipped, "two" is merged, and "bad" ends the loop, so "three" never reaches `a`.
  delegate.MergeRemoteState(MUST(protobuf::Marshal(clusterpb::FullState{
                                {{"nobody", "x", ""}, {"a", "two", ""}, {"b", "bad", ""}, {"a", "three", ""}}, ""})),
                            false);
  EXPECT_THAT(a.Taken, ElementsAre("one", "two"));
  EXPECT_THAT(log.Lines(), Contains(HasSubstr("warn unknown state key")));
  EXPECT_EQ(log.Lines().back(), "warn merge remote state err=unreadable key=b");

  const auto local = MUST(protobuf::Unmarshal<clusterpb::FullState>(delegate.LocalState(true)));
  // `a` holds "one" and "two", hence "2"; `b` refused its only note, hence "0".
  EXPECT_EQ(local.Parts, (std::vector<clusterpb::Part>{{"a", "2", ""}, {"b", "0", ""}}));
  // Four notes are above the limit of 3, so encoding `a` now fails.
  a.Taken.resize(4);
  EXPECT_EQ(delegate.LocalState(true), "") << "rather nothing than a part of it";
  // Only the first LocalState counts, since the failed one returned before the counters.
  EXPECT_EQ(Count("alertmanager_cluster_messages_sent_total", "full_state"), 1);
}

TEST_F(DelegateTest, AStateThatWasTakenAwayIsLeftAlone) {
  Notes first;
  Notes second;
  const auto sharedFirst = states.Add("a", first);
  const auto sharedSecond = states.Add("a", second);
  // Both states were added under the key "a". Removing the first must not take the second one's
  // entry with it.
  states.Remove(sharedFirst);
  delegate.NotifyMsg(Update("a", "x"));
  EXPECT_THAT(first.Taken, IsEmpty());
  EXPECT_THAT(second.Taken, ElementsAre("x"));
  states.Remove(sharedSecond);
  // Merging into a removed state succeeds but doesn't touch the State behind it, which may be gone
  // by then.
  ASSERT_OK(sharedSecond->Merge("y"));  // As by a caller that found the state before its removal.
  EXPECT_THAT(second.Taken, ElementsAre("x"));
  EXPECT_EQ(delegate.LocalState(false), "");
}

TEST_F(DelegateTest, ALongQueueIsCut) {
  // One more than the queue may hold at a check.
  for (int i = 0; i < 4097; ++i) {
    delegate.Broadcasts().Queue("x");
  }
  EXPECT_EQ(Count("alertmanager_cluster_messages_queued"), 4097);
  clock.Advance(15min);
  // The next timer is armed after the pruning and its counting, so once it exists both results can
  // be read.
  clock.AwaitTimers(1);  // For the next check.
  EXPECT_EQ(Count("alertmanager_cluster_messages_pruned_total"), 1);
  EXPECT_EQ(delegate.Broadcasts().Size(), 4096);
}

TEST_F(DelegateTest, PeersComeAndGo) {
  const auto failed = [&] {
    std::vector<std::string> addresses;
    for (const gossip::Node& node : peers.Failed()) {
      addresses.push_back(node.Address());
    }
    return addresses;
  };
  const auto node = [](std::string name, uint8_t host) {
    return gossip::Node{std::move(name), {.Host = net::IP::V4(10, 0, 0, host), .Port = 9094}, ""};
  };
  peers.SetInitialFailed({"10.0.0.1:9094", "10.0.0.2:9094", "10.0.0.3:9094", "db:9094", "10.0.0.4:x"}, "10.0.0.1:9094");
  EXPECT_THAT(failed(), ElementsAre("10.0.0.2:9094", "10.0.0.3:9094"));
  // The entry is found by address, as the name "a" wasn't known before.
  delegate.NotifyJoin(node("a", 2));
  EXPECT_THAT(failed(), ElementsAre("10.0.0.3:9094"));
  EXPECT_EQ(log.Lines().back(), "debug peer rejoined peer=a");

  delegate.NotifyLeave(node("stranger", 9));
  EXPECT_EQ(Count("alertmanager_cluster_peers_left_total"), 0);
  clock.Advance(1h);
  delegate.NotifyLeave(node("a", 2));
  EXPECT_THAT(failed(), ElementsAre("10.0.0.3:9094", "10.0.0.2:9094"));
  peers.RemoveFailedPeers(1h);
  EXPECT_THAT(failed(), ElementsAre("10.0.0.2:9094"));

  // The same address under a new name, as after a restart. The leave of "a" that follows must not
  // mark "b" as failed.
  delegate.NotifyJoin(node("b", 2));
  delegate.NotifyLeave(node("a", 2));
  EXPECT_THAT(failed(), IsEmpty()) << "the late news of a former run";
  delegate.NotifyUpdate(node("b", 2));
  EXPECT_EQ(Count("alertmanager_cluster_peers_update_total"), 1);
}

}  // namespace
}  // namespace lumeris::alertmanager::cluster
