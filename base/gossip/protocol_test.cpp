/*
 * Plays whole clusters of the gossip protocol in one thread, on a simulated clock and network. An
 * arena advances time in ticks of 10 ms, hands over the datagrams that are due, and advances each
 * running player whose time has come. After each such call it empties the player's protocol and
 * passes on the packets, events, messages and pings. Streams skip the datagram queue: two players
 * merge each other's claims directly. The tests then compare member counts, recorded events and
 * heard messages.
 */
#include "base/gossip/protocol.h"

#include <queue>
#include <random>

#include "base/gossip/delegate.h"
#include "base/testkit/expect.h"

namespace lumeris::gossip {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

constexpr size_t PacketSize = 1372;

/// A member of a cluster that exists in one thread only.
class Player final : public Delegate {
 public:
  // The number gives both address and name: 300 yields 1 and 44 as the last two bytes, and 7 is
  // called "007", so that names sort by number. `dice` is kept by reference and has to outlive the
  // player. The random function needs a bound of at least 1, since `bound - 1` would wrap at 0.
  Player(int number, std::mt19937& dice, Instant now, Duration gossipInterval = 200ms)
      : address{.Host = net::IP::V4(10, 0, uint8_t(number / 256), uint8_t(number % 256)), .Port = 9094},
        protocol(
            {.GossipInterval = gossipInterval}, {.Name = text::Format("%03d", number), .Addr = address}, PacketSize,
            *this, [&dice](uint64_t bound) { return std::uniform_int_distribution<uint64_t>(0, bound - 1)(dice); },
            now) {}

  std::string NodeMeta(size_t) override { return meta; }
  std::vector<std::string> GetBroadcasts(size_t overhead, size_t limit) override {
    return broadcasts.Take(overhead, limit);
  }
  Result<> NotifyAlive(const Node&) override { return {}; }
  // Only a message heard for the first time is queued to be passed on. Otherwise two players would
  // send it back and forth without end. The tests also call this to start a message.
  void NotifyMsg(std::string_view message) override {
    if (heard.insert(std::string(message)).second) {
      broadcasts.Queue(std::string(message));
    }
  }
  std::string LocalState(bool) override { return ""; }
  void MergeRemoteState(std::string_view, bool) override {}
  void NotifyJoin(const Node& node) override { events.push_back("+" + node.Name); }
  void NotifyLeave(const Node& node) override { events.push_back("-" + node.Name); }
  void NotifyUpdate(const Node& node) override { events.push_back("~" + node.Name + "=" + node.Meta); }
  std::string AckPayload() override { return "ack"; }
  void NotifyPingComplete(const Node&, Duration latency, std::string_view payload) override {
    EXPECT_EQ(payload, "ack");
    longestPing = std::max(longestPing, latency);
  }

  const net::Address address;
  std::string meta;
  std::set<std::string> heard;
  std::vector<std::string> events;
  Duration longestPing{};
  // The function reads `protocol`, which is constructed after this queue, so it must not run
  // before then.
  BroadcastQueue broadcasts{[this] { return protocol.MemberCount(); }, 4};
  Protocol protocol;
  bool isRunning = true;
  // Datagrams and streams pass only between equal sides. A datagram is checked when it arrives, so
  // one that is under way when the sides part gets lost.
  int side = 0;  ///< Of a partition.
};

/// A network of members with a clock of its own. Everything happens in the same order each time.
class Arena {
 public:
  Arena(int count, double loss) : loss(loss) {
    for (int i = 0; i < count; ++i) {
      players.push_back(std::make_unique<Player>(i, dice, now));
      byAddress[players.back()->address.String()] = players.back().get();
    }
  }

  Player& operator[](size_t number) { return *players[number]; }
  size_t Size() const { return players.size(); }

  // Stands in for an exchange over a stream, which suffers neither loss nor delay. `other` merges
  // first, so the claims that `one` gets back already include what `other` has just learnt. Events
  // that result stay in both protocols until their next `Carry`.
  void Meet(Player& one, Player& other) {
    if (one.isRunning && other.isRunning && one.side == other.side) {
      other.protocol.Merge(one.protocol.LocalClaims(), now);
      one.protocol.Merge(other.protocol.LocalClaims(), now);
    }
  }

  void AllJoinTheFirst() {
    for (const auto& player : players) {
      Meet(*player, *players.front());
    }
  }

  // Arrivals are rounded up to the tick: a packet with a delay of 12 ms is handed over 20 ms after
  // it was sent. A new packet is due at least 1 ms later, so the inner loop can't go on for ever
  // within one tick.
  void Run(Duration span) {
    const Instant end = now + span;
    while (now < end) {
      now += 10ms;
      while (!datagrams.empty() && datagrams.top().due <= now) {
        // Copied, because `pop` destroys the original and `Carry` pushes new datagrams.
        const Datagram datagram = datagrams.top();
        datagrams.pop();
        if (datagram.to->isRunning && datagram.from->side == datagram.to->side) {
          datagram.to->protocol.Receive(MUST(protobuf::Unmarshal<Packet>(datagram.packet)), datagram.from->address,
                                        now);
          Carry(*datagram.to);
        }
      }
      for (const auto& player : players) {
        if (player->isRunning && player->protocol.NextDue() <= now) {
          player->protocol.Advance(now);
          Carry(*player);
        }
      }
    }
  }

  /// The member counts that the running players see, each once.
  std::set<size_t> Views() const {
    std::set<size_t> views;
    for (const auto& player : players) {
      if (player->isRunning) {
        views.insert(player->protocol.MemberCount());
      }
    }
    return views;
  }

  /// For each departed member, how many others have been told.
  std::map<std::string, int> Departures() const {
    // The keys keep their sign, as in "-003". Events of players that have stopped since are
    // counted too.
    std::map<std::string, int> departures;
    for (const auto& player : players) {
      for (const std::string& event : player->events) {
        if (event.starts_with('-')) {
          ++departures[event];
        }
      }
    }
    return departures;
  }

 private:
  struct Datagram {
    Instant due;
    uint64_t number;
    Player* from;
    Player* to;
    std::string packet;
    // Reversed, because a priority queue has its greatest element on top. So the earliest datagram
    // comes first, and of two that are due together the one with the lower number, which was sent
    // first.
    bool operator<(const Datagram& other) const { return std::pair(due, number) > std::pair(other.due, other.number); }
  };

  void Carry(Player& player) {
    Protocol::Work work = player.protocol.Take();
    while (const auto event = player.protocol.TakeEvent()) {
      switch (event->What) {
        case Protocol::Event::Kind::Join:
          player.NotifyJoin(event->Node);
          break;
        case Protocol::Event::Kind::Leave:
          player.NotifyLeave(event->Node);
          break;
        case Protocol::Event::Kind::Update:
          player.NotifyUpdate(event->Node);
          break;
      }
    }
    for (Protocol::Work::Datagram& datagram : work.Datagrams) {
      EXPECT_LE(datagram.Packet.size(), PacketSize);
      // With a loss of 1 no datagram gets through, and with 0 every one does.
      if (std::bernoulli_distribution(1 - loss)(dice)) {
        const Duration delay = std::uniform_int_distribution(1, 50)(dice) * 1ms;
        datagrams.push(
            {now + delay, ++lastNumber, &player, byAddress.at(datagram.To.String()), std::move(datagram.Packet)});
      }
    }
    for (const std::string& message : work.Messages) {
      player.NotifyMsg(message);
    }
    for (const Protocol::Work::Ping& ping : work.Pings) {
      player.NotifyPingComplete(ping.Node, ping.Latency, ping.Payload);
    }
    if (work.Exchange) {
      Meet(player, *byAddress.at(work.Exchange->Address()));
    }
    // Without a connection the protocol hears nothing, just as if the ping were still unanswered.
    if (work.PingStream) {
      const Player& other = *byAddress.at(work.PingStream->Node.Address());
      if (other.isRunning && other.side == player.side) {
        player.protocol.ConfirmPing(work.PingStream->Sequence);
      }
    }
  }

  const double loss;
  // The fixed seed makes runs repeatable. Players and network draw from this one generator, so a
  // single additional draw changes everything after it. It is declared before `players`, which
  // refer to it.
  std::mt19937 dice{42};
  Instant now{};
  std::vector<std::unique_ptr<Player>> players;
  std::map<std::string, Player*> byAddress;
  std::priority_queue<Datagram> datagrams;
  uint64_t lastNumber = 0;
};

TEST(Protocol, HundredsKnowEachOtherAndHearEverythingOnABadNetwork) {
  Arena arena(200, 0.1);
  arena.AllJoinTheFirst();
  arena.Run(10s);
  EXPECT_THAT(arena.Views(), ElementsAre(200));

  // The number makes each message distinct, as `heard` is a set. Together they have 6030 bytes,
  // more than four packets of 1372 bytes can hold.
  for (int i = 0; i < 20; ++i) {
    arena[7].NotifyMsg(std::to_string(i) + std::string(300, '.'));
  }
  arena.Run(5s);
  for (size_t i = 0; i < arena.Size(); ++i) {
    EXPECT_THAT(arena[i].heard, SizeIs(20)) << i;
  }
  EXPECT_THAT(arena.Departures(), IsEmpty());
  // One way takes 10 to 50 ms in whole ticks, so a ping that is answered directly and at once
  // takes 20 to 100 ms.
  EXPECT_GT(arena[0].longestPing, 2ms);
  EXPECT_LE(arena[0].longestPing, 120ms);
}

TEST(Protocol, TheDeadAreFoundAndLeaversAreKnownAtOnce) {
  Arena arena(100, 0.02);
  arena.AllJoinTheFirst();
  arena.Run(5s);
  EXPECT_FALSE(arena[3].protocol.IsDepartureSent());
  // The arena's clock began at `Instant()` and has run for 5 s, so this is its present time.
  arena[3].protocol.Leave(Instant() + 5s);
  EXPECT_FALSE(arena[3].protocol.IsDepartureSent());
  arena.Run(2s);
  EXPECT_TRUE(arena[3].protocol.IsDepartureSent());
  // Player 3 is still running, so its own view must have dropped to 99 as well.
  EXPECT_THAT(arena.Views(), ElementsAre(99));

  arena[3].isRunning = false;
  arena[4].isRunning = false;
  arena.Run(40s);
  EXPECT_THAT(arena.Views(), ElementsAre(98));
  // 100 is the number of all players, so the leaver's own event is included. 98 is the number of
  // those still running when player 4 is given up.
  EXPECT_THAT(arena.Departures(), ElementsAre(std::pair("-003", 100), std::pair("-004", 98)));
}

TEST(Protocol, HalvesPartAndMeetAgain) {
  Arena arena(40, 0);
  arena.AllJoinTheFirst();
  arena.Run(5s);
  for (size_t i = 0; i < 10; ++i) {
    arena[i].side = 1;
  }
  arena.Run(2min);
  EXPECT_THAT(arena.Views(), ElementsAre(10, 30));
  for (size_t i = 0; i < 10; ++i) {
    arena[i].side = 0;
  }
  arena.Run(1min);
  EXPECT_THAT(arena.Views(), ElementsAre(10, 30)) << "the dead are forgotten until somebody joins them";
  // One meeting across the gap has to be enough; the other 38 players learn of it through the
  // protocol.
  arena.Meet(arena[5], arena[20]);
  arena.Run(5s);
  EXPECT_THAT(arena.Views(), ElementsAre(40));
}

TEST(Protocol, ASuspectThatComesBackObjects) {
  Arena arena(5, 0);
  arena.AllJoinTheFirst();
  arena.Run(5s);
  arena[2].isRunning = false;
  arena.Run(3s);
  // Nothing hands the new text to the protocol, which gets it by calling `NodeMeta`. Player 0 must
  // see it in the end.
  arena[2].meta = "awake";
  arena[2].isRunning = true;
  arena.Run(1min);
  EXPECT_THAT(arena.Views(), ElementsAre(5));
  EXPECT_THAT(arena.Departures(), IsEmpty());
  EXPECT_EQ(arena[0].events.back(), "~002=awake");
  EXPECT_EQ(arena[2].protocol.HealthScore(), 0);
}

TEST(Protocol, NobodyDiesWhereOnlyStreamsArrive) {
  Arena arena(5, 1);
  arena.AllJoinTheFirst();
  // In the first round player 1 met the first player before 2, 3 and 4 had. The second round gives
  // everybody the full list.
  arena.AllJoinTheFirst();
  arena.Run(1min);
  EXPECT_THAT(arena.Views(), ElementsAre(5));
  EXPECT_THAT(arena.Departures(), IsEmpty());
}

TEST(Protocol, AMemberWithoutNetworkRaisesItsHealthScore) {
  Arena arena(5, 0);
  arena.AllJoinTheFirst();
  arena.Run(5s);
  arena[2].side = 1;
  arena.Run(5s);
  EXPECT_GE(arena[2].protocol.HealthScore(), 3);
  EXPECT_EQ(arena[0].protocol.HealthScore(), 0) << "those who helped were there";
}

TEST(Protocol, RestsBetweenItsRoundsWhateverItsSettings) {
  std::mt19937 dice;
  for (const Duration interval : {0s, -1s}) {
    Player player(0, dice, Instant(), interval);
    // A minute late, so that the next round must be counted from now and not from the time that
    // was missed.
    const Instant now = Instant() + 1min;
    player.protocol.Advance(now);
    EXPECT_EQ(player.protocol.NextDue(), now + 10ms);
  }
}

TEST(BroadcastQueue, GivesTheLeastSentFirstAndEachALimitedNumberOfTimes) {
  BroadcastQueue queue([] { return 10; }, 1);  // Each message is sent twice.
  queue.Queue("aaaa");
  queue.Queue("bb");
  queue.Queue("old", "x");
  queue.Queue("newer", "x");
  // "newer" has replaced "old", which had the same name. It takes 5 + 1 of the 8 bytes, and even
  // "bb" would need 3 more.
  EXPECT_THAT(queue.Take(1, 8), ElementsAre("newer"));
  // Those not sent yet go before "newer", and 4 + 1 + 2 + 1 fill the limit exactly.
  EXPECT_THAT(queue.Take(1, 8), ElementsAre("aaaa", "bb"));
  EXPECT_TRUE(queue.Holds("x"));
  // This is the second time for all three, so they leave the queue.
  EXPECT_THAT(queue.Take(1, 100), ElementsAre("newer", "aaaa", "bb"));
  EXPECT_FALSE(queue.Holds("x"));
  EXPECT_EQ(queue.Size(), 0);

  queue.Queue("sent");
  queue.Take(0, 4);
  queue.Queue("new");
  // Of the two messages the one already sent has to go.
  queue.Prune(1);
  EXPECT_THAT(queue.Take(0, 100), ElementsAre("new"));
}

}  // namespace
}  // namespace lumeris::gossip
