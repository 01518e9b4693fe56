/*
 * Runs real instances on loopback ports and checks that words merged into one reach the others,
 * with and without TLS. Each Instance bundles a peer with its own log, registry and Words state; a
 * test merges or broadcasts a word on one instance and waits in Next on another. Further tests
 * cover retries of a failed join, the second exchange of states before readiness, the settling
 * polls under a manual clock, and the errors for bad settings.
 */
#include "alertmanager/cluster/peer.h"

#include <deque>

#include "base/net/testkit/certificates.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris::alertmanager::cluster {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

/// Ends a test that waits in vain.
Context Limited() {
  // Static, so that each scope outlives the call that made it. A deque that grows at its end
  // doesn't move the earlier scopes.
  static std::deque<CancelScope> scopes;
  return scopes.emplace_back(Context::Background().WithTimeout(1min));
}

/// Words that all instances share.
class Words final : public State {
 public:
  Result<std::string> MarshalBinary() const override {
    const std::lock_guard lock(mutex);
    // The set is sorted, so equal sets of words give equal bytes, in the comma-separated form that
    // Merge reads.
    return text::Join(std::vector(words.begin(), words.end()), ",");
  }

  Result<> Merge(std::string_view bytes) override {
    if (bytes == "bad") {
      return errors::New("not a word");
    }
    const std::lock_guard lock(mutex);
    for (const std::string_view word : text::Split(bytes, ",")) {
      // Only a word that is new here is queued, however often gossip delivers it. After "old",
      // merging "old,small" queues just "small".
      if (!word.empty() && words.emplace(word).second) {
        learned.Offer(std::string(word));
      }
    }
    return {};
  }

  std::string Next() { return MUST(learned.Receive(Limited())); }

 private:
  mutable std::mutex mutex;
  std::set<std::string> words;
  tasks::Queue<std::string> learned{100};
};

/// An instance with one shared state.
struct Instance {
  // Port 0 lets the system choose a free port, which Address then reports. All instances get the
  // same Key, and the short gossip interval keeps the tests quick.
  explicit Instance(std::vector<std::string> knownPeers, std::optional<TLSTransportConfig> tls = {},
                    const std::string& bindAddr = "127.0.0.1:0")
      : Peer(MUST(Peer::Create(Limited(), Log, tasks::Clock::System(), Registry,
                               {.BindAddr = bindAddr,
                                .AdvertiseAddr = "",
                                .KnownPeers = std::move(knownPeers),
                                .Key = std::string(32, 'k'),
                                .GossipInterval = 10ms,
                                .TLSTransportConfig = std::move(tls)}))),
        Channel(Peer->AddState("words", Words, Registry)) {}

  std::string Address() const { return Peer->Self().Address(); }

  // The order matters: Peer uses the log and the registry, and Channel uses Peer and Words.
  // Members are destroyed in reverse, so the channel goes first and the peer before what it uses.
  testkit::CapturedLog Log;
  prom::Registry Registry;
  cluster::Words Words;
  std::unique_ptr<cluster::Peer> Peer;
  std::unique_ptr<ClusterChannel> Channel;
};

double Read(const prom::Registry& registry, std::string_view name) {
  for (const prom::Family& family : registry.Gather()) {
    if (family.Name == name) {
      // Only the first series is read, which is enough for metrics without labels; -1 stands for a
      // name that isn't registered.
      return family.Series[0].Value;
    }
  }
  return -1;
}

void ShareWords(const std::optional<TLSTransportConfig>& tls) {
  Instance first({}, tls);
  ASSERT_OK(first.Words.Merge("old"));
  // Takes "old" out of the first instance's own queue, so that its next word is the one broadcast
  // below.
  first.Words.Next();
  Instance second({first.Address()}, tls);
  Instance third({first.Address(), "127.0.0.1:1"}, tls);
  // Both known addresses count as failed before the join: the first instance and port 1, where no
  // instance runs. Joining the first leaves 1.
  EXPECT_EQ(Read(third.Registry, "alertmanager_cluster_failed_peers"), 2);
  ASSERT_OK(second.Peer->Join(Limited(), 0s, 0s));
  ASSERT_OK(third.Peer->Join(Limited(), 0s, 0s));
  EXPECT_EQ(second.Words.Next(), "old");
  EXPECT_EQ(third.Words.Next(), "old");
  EXPECT_EQ(Read(third.Registry, "alertmanager_cluster_failed_peers"), 1);
  EXPECT_EQ(third.Peer->ClusterSize(), 3);

  third.Channel->Broadcast("small");
  EXPECT_EQ(first.Words.Next(), "small");
  EXPECT_EQ(second.Words.Next(), "small");
  EXPECT_EQ(second.Peer->ClusterSize(), 3);
  // A set drops duplicates, so this holds only if the three positions differ and are 0, 1 and 2.
  EXPECT_THAT((std::set{first.Peer->Position(), second.Peer->Position(), third.Peer->Position()}),
              ElementsAre(0, 1, 2));
  // Without a comma, Merge takes all 5000 characters as one word, so Next shows whether they
  // arrived whole and in order.
  const std::string large(5000, 'x');
  first.Channel->Broadcast(large);
  EXPECT_EQ(second.Words.Next(), large);
  EXPECT_EQ(third.Words.Next(), large);

  // Without its channel the second instance remains a peer, but its Words are no longer merged
  // into. Receipt by the third shows that "late" did go round.
  second.Channel.reset();
  first.Channel->Broadcast("late");
  EXPECT_EQ(third.Words.Next(), "late");
  ASSERT_OK(third.Peer->Leave(Limited(), 10s));
  EXPECT_THAT(MUST(second.Words.MarshalBinary()), testing::Not(HasSubstr("late")));
}

TEST(Peer, InstancesShareTheirStates) {
  ShareWords(std::nullopt);
}

/// A certificate, the authority that issued it, and the settings that use both.
class TLSFiles {
 public:
  TLSTransportConfig Config() const {
    // Every instance both accepts and dials, so one certificate serves in both roles, and the same
    // authority checks either side.
    return {.ServerConfig = {.CertFile = cert,
                             .KeyFile = key,
                             .ClientAuth = net::TLSClientAuth::RequireAndVerify,
                             .ClientCAFile = ca,
                             .CurvePreferences = {net::TLSCurve::X25519}},
            .ClientConfig = {.CAFile = ca, .CertFile = cert, .KeyFile = key}};
  }

 private:
  // The folder must come first, since the files below are written into it while the members are
  // initialised in this order.
  const testkit::TempFolder folder;
  const net::testkit::Authority authority;
  const net::testkit::Credentials credentials = authority.Issue();
  const std::string ca = folder.Write("ca.pem", authority.Root());
  const std::string cert = folder.Write("cert.pem", credentials.Certificate);
  const std::string key = folder.Write("key.pem", credentials.Key);
};

TEST(Peer, InstancesShareTheirStatesOverTLS) {
  const TLSFiles files;
  ShareWords(files.Config());
}

TEST(Peer, FindsPeersThatStartLater) {
  const std::string address = "127.0.0.1:" + std::to_string(testkit::FreePort());
  // Nobody listens on the chosen port yet, so the first attempt is refused and only the retries
  // every 50ms can succeed.
  Instance early({address});
  EXPECT_FAILS(early.Peer->Join(Limited(), 50ms, 6h), HasSubstr("connection refused"));
  EXPECT_THAT(early.Log.Lines(), Contains("info will retry joining cluster every 50ms"));
  // The late instance knows no peers, so the contact has to come from the early one.
  Instance late({}, {}, address);
  ASSERT_OK(late.Words.Merge("hello"));
  EXPECT_EQ(early.Words.Next(), "hello");
}

Result<> WaitReady(const Peer& peer, const Context& ctx) {
  // The queue has room for one result, so the callback can leave it there before anyone receives.
  // Receive has no limit of its own; the wait ends when the peer calls back, at the latest through
  // ctx.
  tasks::Queue<Result<>> outcome(1);
  peer.WaitReady(ctx, [&](Result<> ready) { outcome.Offer(std::move(ready)); });
  return MUST(outcome.Receive({}));
}

TEST(Peer, TakesInTheOthersStatesOnceMoreBeforeItIsReady) {
  Instance first({});
  ASSERT_OK(first.Words.Merge("old"));
  Instance second({first.Address()});
  // Without the channel the key "words" is unknown during the join, so "old" is dropped with a
  // warning. Only an exchange after the state is added again can bring it.
  second.Channel.reset();
  ASSERT_OK(second.Peer->Join(Limited(), 0s, 0s));
  EXPECT_THAT(second.Log.Lines(), Contains("warn unknown state key len=14 key=words"));
  second.Channel = second.Peer->AddState("words", second.Words, second.Registry);
  const CancelScope limit = Context::Background().WithCancel();
  // Cancelled beforehand, so that Settle goes on to readiness without waiting for its polls of 2s.
  limit.Cancel();
  second.Peer->Settle(limit, 2s);
  ASSERT_OK(WaitReady(*second.Peer, Limited()));
  EXPECT_EQ(MUST(second.Words.MarshalBinary()), "old");
}

/// A log in which a test waits for what it says about gossip.
class FollowedLog final : public logging::Logger {
 public:
  bool Enabled(logging::Level) const override { return true; }
  void Write(logging::Level level, std::string_view message, std::span<const text::Arg> pairs) const override {
    // Other messages are left out, so that Next returns the settling lines one after another and
    // the test can move its clock in step with them.
    if (message.contains("gossip")) {
      testkit::CapturedLog line;
      line.Write(level, message, pairs);
      lines.Offer(line.Lines().front());
    }
  }

  std::string Next() { return MUST(lines.Receive(Limited())); }

 private:
  mutable tasks::Queue<std::string> lines{100};
};

// The first poll at 2s sees the size go from 0 to 1, which isn't steady. Polls at 4s, 6s and 8s
// find it unchanged, and the one at 10s ends the wait. In the second round the limit is cancelled
// after the first poll, so the peer becomes ready with the clock still at 2s.
TEST(Peer, SettlesWhenItsSizeIsSteadyOrTimeIsUp) {
  const PeerOptions options{
      .BindAddr = "127.0.0.1:0", .AdvertiseAddr = "", .KnownPeers = {}, .Key = std::string(32, 'k')};
  for (const bool isInTime : {true, false}) {
    testkit::ManualClock clock;
    FollowedLog log;
    prom::Registry registry;
    const auto peer = MUST(Peer::Create({}, log, clock, registry, options));
    EXPECT_EQ(peer->Status(), "settling");
    // Before Settle has run the peer isn't ready, so a wait without any time must end in the
    // deadline error.
    EXPECT_FAILS(WaitReady(*peer, Context::Background().WithTimeout(0s)), ErrDeadlineExceeded);
    const CancelScope limit = Context::Background().WithCancel();
    peer->Settle(limit, 2s);
    EXPECT_EQ(log.Next(), "info Waiting for gossip to settle... interval=2s");
    clock.Advance(2s);
    EXPECT_EQ(log.Next(), "info gossip not settled polls=0 before=0 now=1 elapsed=2s");
    if (isInTime) {
      for (const std::string_view elapsed : {"4s", "6s", "8s"}) {
        clock.Advance(2s);
        EXPECT_EQ(log.Next(), text::Format("debug gossip looks settled elapsed=%s", elapsed));
      }
      clock.Advance(2s);
      EXPECT_EQ(log.Next(), "info gossip settled; proceeding elapsed=10s");
    } else {
      limit.Cancel();
      EXPECT_EQ(log.Next(), "info gossip not settled but continuing anyway polls=1 elapsed=2s");
    }
    ASSERT_OK(WaitReady(*peer, Limited()));
    EXPECT_EQ(peer->Status(), "ready");
  }
}

TEST(Peer, RefusesBadSettings) {
  // Each case gets further through Create than the one before: listen address, its port, advertise
  // address, known peers, and at last the socket. The last address comes from a range reserved for
  // documentation, so listening on it fails.
  const struct {
    PeerOptions Options;
    testing::Matcher<std::string> Error;
  } cases[] = {
      {{.BindAddr = "here"}, StartsWith("invalid listen address: ")},
      {{.BindAddr = "127.0.0.1:x"}, "address 127.0.0.1:x: invalid port"},
      {{.BindAddr = "127.0.0.1:0", .AdvertiseAddr = "here"}, StartsWith("invalid advertise address: ")},
      {{.BindAddr = "127.0.0.1:0", .AdvertiseAddr = "", .KnownPeers = {"a"}},
       StartsWith("resolve peers: split host/port for peer a: ")},
      {{.BindAddr = "192.0.2.1:0", .AdvertiseAddr = "", .KnownPeers = {}, .Key = std::string(32, 'k')},
       StartsWith("create cluster membership: listen tcp 192.0.2.1:0: ")},
  };
  testkit::CapturedLog log;
  for (const auto& [options, error] : cases) {
    // A new registry for each case keeps metrics of one attempt from meeting those of the next.
    prom::Registry registry;
    EXPECT_FAILS(Peer::Create({}, log, tasks::Clock::System(), registry, options), error);
  }
}

}  // namespace
}  // namespace lumeris::alertmanager::cluster
