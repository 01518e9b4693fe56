/*
 * Lets memberships talk to each other on real local ports, and checks the seals of their messages.
 * A `Peer` is a member and its own delegate: events and states go into the queue `happened`,
 * messages into `heard`, and the tests wait for what they expect there. Where the order of events
 * isn't fixed, they are gathered in a set and compared sorted. `Limited` bounds the waiting, so
 * that a missing event fails a test instead of hanging it.
 */
#include "base/gossip/membership.h"

#include "base/gossip/delegate.h"
#include "base/gossip/seal.h"
#include "base/io/io.h"
#include "base/net/dial.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::gossip {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

/// Ends a test that waits in vain.
Context Limited() {
  // Scopes stay here until the program ends, and a deque doesn't move its elements when it grows
  // at the end, so none goes away while a test still uses its context.
  static std::deque<CancelScope> scopes;
  return scopes.emplace_back(Context::Background().WithTimeout(1min));
}

const std::string Key(KeySize, 'k');

/// A member on a real port, which writes down what happens.
class Peer final : public Delegate {
 public:
  // Port 0 lets the system choose a free one. A given port puts a peer in the place of an earlier
  // one.
  explicit Peer(std::string name, std::string key = Key, tasks::Clock& clock = tasks::Clock::System(),
                uint16_t port = 0)
      : name(name),
        membership(MUST(Membership::Create(
            {.Name = std::move(name),
             .AdvertiseHost = "",
             .Key = std::move(key),
             .Timing = {.GossipInterval = 10ms, .ProbeInterval = 500ms, .ProbeTimeout = 250ms, .PushPullInterval = 0s}},
            MUST(ListenOnSockets({}, "127.0.0.1", port)), *this, log, clock))) {
    membership->Start();
    // Takes the peer's own join out of the queue, so that tests see only what comes after it. The
    // parameter `name` has been moved from by now, hence `this->name`.
    EXPECT_EQ(Next(), "+" + this->name);
  }

  std::string Address() const { return membership->LocalNode().Address(); }
  std::string Next() { return MUST(happened.Receive(Limited())); }

  std::string NodeMeta(size_t) override { return ""; }
  std::vector<std::string> GetBroadcasts(size_t overhead, size_t limit) override {
    return broadcasts.Take(overhead, limit);
  }
  Result<> NotifyAlive(const Node&) override { return {}; }
  void NotifyMsg(std::string_view message) override { heard.Offer(std::string(message)); }
  // What peer a gives as "a joins" is written down by the other side as "state a joins".
  std::string LocalState(bool isJoin) override { return name + (isJoin ? " joins" : ""); }
  void MergeRemoteState(std::string_view state, bool) override { happened.Offer("state " + std::string(state)); }
  void NotifyJoin(const Node& node) override { happened.Offer("+" + node.Name); }
  void NotifyLeave(const Node& node) override { happened.Offer("-" + node.Name); }
  void NotifyUpdate(const Node& node) override { happened.Offer("~" + node.Name); }
  std::string AckPayload() override { return ""; }
  void NotifyPingComplete(const Node&, Duration, std::string_view) override {}

  const std::string name;
  testkit::CapturedLog log;
  tasks::Queue<std::string> happened{1000};
  tasks::Queue<std::string> heard{1000};
  // For 3 members, log10(4) is rounded up to 1, so with the multiplier 3 a message is handed out 3
  // times at most.
  BroadcastQueue broadcasts{[] { return 3; }, 3};
  // Declared last, so that the queues and the log exist before its first call and are destroyed
  // after its last.
  const std::unique_ptr<Membership> membership;
};

TEST(Membership, ThreeNodesShareWhatTheyKnow) {
  Peer a("a");
  Peer b("b");
  auto c = std::make_unique<Peer>("c");
  // The second address is expected to refuse. That doesn't fail the call, which counts only the
  // nodes that answered.
  EXPECT_EQ(MUST(b.membership->Join(Limited(), {a.Address(), "127.0.0.1:1"})), 1);
  EXPECT_THAT((std::set{b.Next(), b.Next()}), ElementsAre("+a", "state a joins"));
  EXPECT_THAT((std::set{a.Next(), a.Next()}), ElementsAre("+b", "state b joins"));
  EXPECT_EQ(MUST(c->membership->Join(Limited(), {b.Address()})), 1);
  EXPECT_EQ(a.Next(), "+c") << "b passes it on";
  EXPECT_EQ(a.membership->NumMembers(), 3);

  a.broadcasts.Queue("small");
  EXPECT_EQ(MUST(b.heard.Receive(Limited())), "small");
  EXPECT_EQ(MUST(c->heard.Receive(Limited())), "small");
  const std::string large(3 << 20, 'x');
  Peer lone("lone");
  // 3 MiB are far more than a packet holds, so they go over a stream. `lone` has joined nobody:
  // its address and the common key are enough.
  ASSERT_OK(a.membership->SendReliable(Limited(), lone.membership->LocalNode(), large));
  EXPECT_EQ(MUST(lone.heard.Receive(Limited())), large);

  ASSERT_OK(b.membership->Leave(Limited(), 1min));
  EXPECT_EQ(a.Next(), "-b");
  c.reset();  // As if killed.
  EXPECT_EQ(a.Next(), "-c");
  EXPECT_FAILS(a.membership->Join(Limited(), {"127.0.0.1:1"}), HasSubstr("connection refused"));
}

TEST(Membership, ANodeIsMissedAlsoWhereAnotherHasItsAddress) {
  Peer a("a");
  auto killed = std::make_unique<Peer>("b");
  const net::Address address = killed->membership->LocalNode().Addr;
  EXPECT_EQ(MUST(a.membership->Join(Limited(), {address.String()})), 1);
  EXPECT_THAT((std::set{a.Next(), a.Next()}), ElementsAre("+b", "state b joins"));
  killed.reset();
  // Takes over the port of the killed b, and answers stream pings there with the name "c".
  // `PingOverStream` therefore doesn't confirm b, and a must report it as gone.
  Peer restarted("c", Key, tasks::Clock::System(), address.Port);
  EXPECT_EQ(MUST(restarted.membership->Join(Limited(), {a.Address()})), 1);
  // This is the set's order, not that of the events: "+" sorts before "-", and both before
  // letters.
  EXPECT_THAT((std::set{a.Next(), a.Next(), a.Next()}), ElementsAre("+c", "-b", "state c joins"));
  EXPECT_THAT((std::set{restarted.Next(), restarted.Next()}), ElementsAre("+a", "state a joins"));
  EXPECT_EQ(restarted.happened.Poll(), std::nullopt) << "it doesn't take its former self for another member";
  EXPECT_THAT(a.log.Lines(), Not(Contains(HasSubstr("answers on a stream but not to packets node=b"))));
}

TEST(Membership, NodesWithOtherKeysDontExistForEachOther) {
  Peer a("a");
  Peer stranger("s", std::string(KeySize, 's'));
  for (int i = 0; i < 3; ++i) {
    EXPECT_FAILS(stranger.membership->Join(Limited(), {a.Address()}), HasSubstr("gave no answer"));
  }
  EXPECT_EQ(a.membership->NumMembers(), 1);
  // One line for three attempts, since they fall within the same warning interval.
  EXPECT_THAT(a.log.Lines(), ElementsAre(HasSubstr("warn Somebody without the cluster's key talks to this node")));
  EXPECT_FAILS(Membership::Create({.Name = "x", .AdvertiseHost = "", .Key = "short", .Timing = {}},
                                  MUST(ListenOnSockets({}, "127.0.0.1", 0)), a, a.log, tasks::Clock::System()),
               "the cluster's key has 5 bytes instead of 32");
}

TEST(Membership, StrangersAreCutOff) {
  // The members' time stands still until `Advance`, so a connection that closes before it was cut
  // off for what it sent and not for being slow.
  testkit::ManualClock clock;
  Peer a("a", Key, clock);
  const auto talk = [&](std::string_view bytes) {
    auto conn = MUST(net::Dial(Limited(), net::Network::TCP, a.Address()));
    MUST(conn->Write(Limited(), bytes));
    return conn;
  };
  const auto isClosed = [](net::Conn& conn) {
    std::array<char, 1> buffer;
    const Result<size_t> count = conn.Read(Limited(), buffer);
    // An error such as a reset counts as closed too. Running into the test's own time limit
    // doesn't, as the connection was still open then.
    return count.Or(0) == 0 && !count.Is(ErrDeadlineExceeded);
  };
  const std::string salt(32, '-');
  EXPECT_TRUE(isClosed(*talk(salt + "\xff\xff\xff\xff")));
  EXPECT_TRUE(isClosed(*talk("GET / HTTP/1.1\r\nHost: somewhere.example\r\n\r\n")));
  // The length 4 is needed because the literal begins with a zero byte, at which the string would
  // otherwise end.
  EXPECT_TRUE(isClosed(*talk(salt + std::string("\0\0\0\x20", 4) + std::string(32, '?'))));

  const auto silent = talk("");
  const auto halfway = talk(SealForStream(Key, "", "message").substr(0, 50));
  // When `b` has joined, the two connections before it have been admitted.
  Peer b("b", Key, clock);
  EXPECT_EQ(MUST(b.membership->Join(Limited(), {a.Address()})), 1);
  // This is the default `TCPTimeout`. Both unfinished connections must end now, while the join
  // below shows that `a` still admits others.
  clock.Advance(10s);
  EXPECT_TRUE(isClosed(*silent));
  EXPECT_TRUE(isClosed(*halfway));
  EXPECT_EQ(MUST(b.membership->Join(Limited(), {a.Address()})), 1);
}

TEST(Seal, KeepsMessagesWholeAndInTheirPlace) {
  const auto open = [](std::string_view sealed, std::string_view question) -> Result<std::string> {
    StreamOpener opener(Key, question);
    while (opener.Wanted() > 0) {
      if (sealed.empty()) {
        return io::ErrUnexpectedEOF;
      }
      // Hands over at most 1000 bytes at a time, so that the opener has to put its message
      // together from parts, and never more than it wants.
      const std::string_view some = sealed.substr(0, std::min<size_t>(opener.Wanted(), 1000));
      sealed.remove_prefix(some.size());
      TRY(opener.Add(some));
    }
    return opener.Take();
  };
  for (const size_t size : {0, 1, 65'519, 65'520, 300'000}) {
    const std::string message(size, 'm');
    const std::string sealed = SealForStream(Key, "q", message);
    EXPECT_EQ(MUST(open(sealed, "q")), message) << size;
    EXPECT_FAILS(open(sealed, "another question"), ErrForeignKey);
    // Without its last byte the message must count as unfinished, not as a shorter one.
    EXPECT_FAILS(open(sealed.substr(0, sealed.size() - 1), "q"), io::ErrUnexpectedEOF);
  }
  std::string swapped = SealForStream(Key, "", std::string(200'000, 'm'));
  // Exchanges bytes 32 to 65'571 with bytes 65'572 to 131'111. Nothing is missing and the content
  // is the same letter throughout, yet the changed order must be noticed.
  std::swap_ranges(swapped.begin() + 32, swapped.begin() + 32 + 65'540, swapped.begin() + 32 + 65'540);
  EXPECT_FAILS(open(swapped, ""), ErrForeignKey);

  std::string packet = SealPacket(Key, "packet");
  EXPECT_EQ(packet.size(), 6 + PacketSealSize);
  EXPECT_EQ(MUST(OpenPacket(Key, packet)), "packet");
  // A single changed bit must be enough for the packet to be refused.
  packet.back() ^= 1;
  EXPECT_FAILS(OpenPacket(Key, packet), ErrForeignKey);
  EXPECT_FAILS(OpenPacket(Key, "short"), ErrForeignKey);
}

}  // namespace
}  // namespace lumeris::gossip
