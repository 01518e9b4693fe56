#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/gossip/broadcast_queue.h"
#include "base/gossip/messages.h"
#include "base/time/duration.h"

namespace lumeris::gossip {

class Delegate;

struct Timing {
  Duration GossipInterval = 200ms;  ///< At least 10 ms.
  Duration ProbeInterval = 1s;
  Duration ProbeTimeout = 500ms;    ///< After this others are asked to ping the member too.
  Duration PushPullInterval = 30s;  ///< Between exchanges of whole states with some member; zero for none.
  int GossipNodes = 3;              ///< How many members each round of gossip reaches.
};

/// The rules by which members find out who is there. It knows neither clock nor network nor threads: whoever holds it
/// says what time it is and what has arrived, and carries out what `Take` returns after each call.
///
/// Each member pings one other at a time. One that stays silent, also towards those who ping it on request and over a
/// stream, is suspected. It may refute that, by raising its incarnation; if it doesn't, it is dead after a while, and
/// earlier the more members suspect it too. What is said about members travels along with pings, answers and rounds of
/// gossip.
class Protocol {
 public:
  /// Uniform from 0 up to, but not including, the bound.
  using Random = std::function<uint64_t(uint64_t bound)>;

  static constexpr size_t MaxMetaSize = 512;

  /// The delegate must outlive it.
  Protocol(const Timing& timing, Node self, size_t maxPacketSize, Delegate& delegate, Random random, Instant now);

  /// Does what is due, and says when to call again.
  void Advance(Instant now);
  Instant NextDue() const;

  void Receive(const Packet& packet, const net::Address& from, Instant now);

  /// The member of `Work::StreamPing` has answered.
  void ConfirmPing(int64_t sequence);

  /// What this member knows of the others and of itself. `Merge` takes in what another member knows.
  std::vector<Claim> LocalClaims() const;
  void Merge(std::vector<Claim> remote, Instant now);

  /// Tells the others that this member goes. `IsDepartureSent` says when that has been sent often enough.
  void Leave(Instant now);
  bool IsDepartureSent() const;

  struct Event {
    enum class Kind { Join, Leave, Update } What;
    gossip::Node Node;
  };

  struct Work {
    struct Datagram {
      net::Address To;
      std::string Packet;
    };
    struct Ping {
      gossip::Node Node;
      Duration Latency;
      std::string Payload;
    };
    struct StreamPing {
      gossip::Node Node;
      int64_t Sequence;
    };
    std::vector<Datagram> Datagrams;
    std::vector<std::string> Messages;  ///< For the delegate.
    std::vector<Ping> Pings;
    std::optional<Node> Exchange;          ///< With whom to exchange whole states.
    std::optional<StreamPing> PingStream;  ///< A member to ping over a stream, since some networks lose all packets.
  };

  /// What is to be done since the last call.
  Work Take() { return std::exchange(work, {}); }
  std::optional<Event> TakeEvent();

  const Node& Self() const { return self->Node; }
  /// All that are neither dead nor gone, this member included, by name.
  std::vector<Node> Members() const;
  size_t MemberCount() const { return presentCount; }

  /// 0 is healthy, 7 the worst. The higher it is, the slower this member is to suspect others.
  int HealthScore() const { return healthScore; }

 private:
  struct Member {
    gossip::Node Node;
    gossip::Standing Standing = gossip::Standing::Dead;
    int64_t Incarnation = 0;
    Instant Since{};                   ///< When it came to this standing.
    std::set<std::string> Accusers{};  ///< Of a suspect.

    bool IsPresent() const { return Standing == gossip::Standing::Alive || Standing == gossip::Standing::Suspect; }
  };

  /// Our own ping that has no answer yet.
  struct Probe {
    int64_t Sequence = 0;
    std::string Name;
    Instant Sent;
    Instant Deadline;  ///< When to ask others for help, or `Never` once that is done.
    bool HasHelpers = false;
    int NacksDue = 0;
  };

  /// A ping that another member asked for.
  struct IndirectPing {
    net::Address Asker;
    int64_t Sequence = 0;  ///< The asker's.
    Instant Deadline;      ///< When to tell it that nobody answers.
  };

  void TakeClaim(const Claim& claim, Instant now);
  void TakeAlive(const Claim& claim, Instant now);
  void BecomeAlive(Member& member, const Claim& claim, Instant now);
  void TakeSuspicion(const Claim& claim, Instant now);
  void TakeDeath(const Claim& claim, Instant now);
  /// Overrules what others have said about this member in that incarnation.
  void Refute(int64_t incarnation);

  void BeginProbe(Instant now);
  const Member* NextToProbe();
  void AskOthers();
  void TakeAck(const Packet& ack, Instant now);
  void EndProbe(Instant now);

  void ExpireSuspicions(Instant now);
  Duration SuspicionTime(size_t accusers) const;
  void ForgetTheDead(Instant now);

  void Gossip(Instant now);
  void Spread(const Claim& claim);
  /// Fills the packet with what is to be spread, and sends as much of it as fits into about `count` packets.
  void Send(Packet packet, const net::Address& to, size_t count = 1);

  void AdjustHealthScore(int change);
  Member* Find(std::string_view name) const;
  /// Other members at random, at most `count`.
  std::vector<const Member*> Pick(size_t count, const std::function<bool(const Member&)>& suits);
  Duration RandomPart(Duration whole) const;

  const Timing timing;
  const size_t maxPacketSize;
  Delegate& delegate;
  const Random random;

  std::map<std::string, std::unique_ptr<Member>, std::less<>> members;
  Member* self = nullptr;
  size_t presentCount = 0;
  bool isLeaving = false;
  int healthScore = 0;
  BroadcastQueue claims;

  int64_t lastSequence = 0;
  std::vector<std::string> probeOrder;  ///< The members still to be pinged in this round, the next one last.
  std::optional<Probe> probe;
  std::map<int64_t, IndirectPing> indirectPings;
  Instant nextProbe;
  Instant nextGossip;
  Instant nextPushPull;

  Work work;
  std::deque<Event> events;
};

}  // namespace lumeris::gossip
