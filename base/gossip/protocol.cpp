/*
 * Keeps the table of members and decides when to ping, suspect, bury and gossip. `Receive` and
 * `Merge` pass what others say through `TakeClaim`, which changes `members` and queues the news in
 * `claims`; `Send` later packs that news into whatever packet goes out. `Advance` does what time
 * demands: probes, late answers for others, expired suspicions, gossip and exchanges. Nothing is
 * sent from here: results pile up in `work` and `events` until the holder takes them.
 * `presentCount` has to follow each change of a member between present and absent, since timeouts
 * and the queue depend on it.
 */
#include "base/gossip/protocol.h"

#include <algorithm>
#include <cmath>

#include "base/gossip/delegate.h"

namespace lumeris::gossip {
namespace {

constexpr int RetransmitMultiplier = 4;
constexpr int SuspicionMultiplier = 4;
// A lone suspicion lasts six times as long as one that enough others have confirmed.
constexpr int LongestSuspicion = 6;  ///< Times the shortest.
constexpr size_t IndirectProbes = 3;
constexpr int MaxHealthScore = 7;
/// The dead hear for a while what is said of them, so that they can refute it.
constexpr Duration DeadRetention = 30s;
/// How many packets a round of gossip may send to each member that it reaches.
constexpr size_t PacketsPerRound = 8;
/// From this size on, exchanges of whole states become rarer.
constexpr double LargeCluster = 32;
// `Refute` adds one to an incarnation that others name, and this bound leaves room for that
// without overflow.
constexpr int64_t LastIncarnation = int64_t{1} << 62;
// With an interval of zero, `NextDue` would keep naming the moment just served, and a holder that
// follows it would never rest.
constexpr Duration ShortestGossipInterval = 10ms;

/// What the encoding of a packet adds to a message in it.
constexpr size_t MessageOverhead = 6;

Timing WithPauses(Timing timing) {
  timing.GossipInterval = std::max(timing.GossipInterval, ShortestGossipInterval);
  return timing;
}

Claim AliveClaim(const Node& node, int64_t incarnation) {
  return {.Standing = Standing::Alive,
          .Name = node.Name,
          .Incarnation = incarnation,
          .Host = HostBytes(node.Addr),
          .Port = node.Addr.Port,
          .Meta = node.Meta};
}

}  // namespace

// The first times are random parts of their intervals, so that members started together don't act
// in step. `RandomPart` needs `timing` and `random`, which are therefore declared before these
// times.
Protocol::Protocol(const Timing& given, Node node, size_t maxPacketSize, Delegate& delegate, Random random, Instant now)
    : timing(WithPauses(given)),
      maxPacketSize(maxPacketSize),
      delegate(delegate),
      random(std::move(random)),
      claims([this] { return presentCount; }, RetransmitMultiplier),
      nextProbe(now + RandomPart(timing.ProbeInterval)),
      nextGossip(now + RandomPart(timing.GossipInterval)),
      nextPushPull(timing.PushPullInterval > 0s ? now + RandomPart(timing.PushPullInterval) : Never) {
  node.Meta = delegate.NodeMeta(MaxMetaSize);
  self = members.emplace(node.Name, std::make_unique<Member>()).first->second.get();
  self->Node.Name = node.Name;
  // A new `Member` counts as dead, so this takes the path of any join: it sets `presentCount` to
  // 1, queues our first claim and reports a `Join` for ourselves.
  BecomeAlive(*self, AliveClaim(node, 1), now);
}

void Protocol::Advance(Instant now) {
  if (now >= nextProbe) {
    // An open probe must be judged before `BeginProbe` overwrites it. The dead are dropped in
    // between, while no probe refers to them.
    EndProbe(now);
    ForgetTheDead(now);
    BeginProbe(now);
  } else if (probe && now >= probe->Deadline) {
    AskOthers();
  }
  // Sequences grow and all these pings get the same time to be answered, so the first entry is
  // also the first to fall due, provided that `now` never goes back.
  while (!indirectPings.empty() && now >= indirectPings.begin()->second.Deadline) {
    const IndirectPing indirectPing = indirectPings.begin()->second;
    indirectPings.erase(indirectPings.begin());
    Send({.Kind = PacketKind::Nack, .Sequence = indirectPing.Sequence}, indirectPing.Asker);
  }
  if (now >= nextGossip) {
    nextGossip = now + timing.GossipInterval;
    ExpireSuspicions(now);
    Gossip(now);
  }
  if (now >= nextPushPull) {
    const double size = double(presentCount) / LargeCluster;
    // Up to 32 present members the interval stays as given; 64 make it twice as long and 65 three
    // times, as log2(65 / 32) is just above 1 and is rounded up.
    nextPushPull = now + timing.PushPullInterval * (size > 1 ? static_cast<int>(std::ceil(std::log2(size))) + 1 : 1);
    for (const Member* partner : Pick(1, [](const Member& one) { return one.Standing == Standing::Alive; })) {
      work.Exchange = partner->Node;
    }
  }
}

// A probe whose helpers have been asked has the deadline `Never`, and so no longer counts here.
Instant Protocol::NextDue() const {
  Instant due = std::min({nextProbe, nextGossip, nextPushPull});
  if (probe) {
    due = std::min(due, probe->Deadline);
  }
  return indirectPings.empty() ? due : std::min(due, indirectPings.begin()->second.Deadline);
}

void Protocol::Receive(const Packet& packet, const net::Address& from, Instant now) {
  // Claims come before the answer: a ping that tells us we are suspected makes us refute first,
  // and the `Ack` can then carry the refutation. A claim that can't be decoded is skipped without
  // losing the others.
  for (const Message& message : packet.Claims) {
    if (const Result<Claim> claim = protobuf::Unmarshal<Claim>(message.Bytes)) {
      TakeClaim(*claim, now);
    }
  }
  for (const Message& message : packet.Broadcasts) {
    work.Messages.push_back(message.Bytes);
  }
  switch (packet.Kind) {
    case PacketKind::Gossip:
      break;
    case PacketKind::Ping:
      // Another member may have had our address before us.
      if (packet.Target == self->Node.Name) {
        Send({.Kind = PacketKind::Ack, .Sequence = packet.Sequence, .Payload = delegate.AckPayload()}, from);
      }
      break;
    case PacketKind::PingRequest:
      if (const net::Address target = ReadAddress(packet.Host, packet.Port); target.Host) {
        // The ping goes out under a sequence of our own, and the entry remembers the asker's. Four
        // fifths of the timeout, 400 of 500 ms, leave the `Nack` time to arrive before the asker's
        // round ends.
        indirectPings[++lastSequence] = {from, packet.Sequence, now + timing.ProbeTimeout * 4 / 5};
        Send({.Kind = PacketKind::Ping, .Sequence = lastSequence, .Target = packet.Target}, target);
      }
      break;
    case PacketKind::Ack:
      TakeAck(packet, now);
      break;
    case PacketKind::Nack:
      // A `Nack` doesn't end the probe; it only shows that a helper is there. The check for zero
      // keeps surplus ones from making the count negative.
      if (probe && packet.Sequence == probe->Sequence && probe->NacksDue > 0) {
        --probe->NacksDue;
      }
      break;
  }
}

// Our own pings and those made for others share one counter, so a sequence belongs to at most one
// of them. An entry for another member is erased before its `Ack` is passed on, so no `Nack`
// follows.
void Protocol::TakeAck(const Packet& ack, Instant now) {
  if (const auto indirectPing = indirectPings.find(ack.Sequence); indirectPing != indirectPings.end()) {
    const IndirectPing done = indirectPing->second;
    indirectPings.erase(indirectPing);
    Send({.Kind = PacketKind::Ack, .Sequence = done.Sequence, .Payload = ack.Payload}, done.Asker);
  } else if (probe && ack.Sequence == probe->Sequence) {
    // Once others have been asked, the answer may have come through one of them, and its delay
    // would say nothing about the direct way.
    if (const Member* member = Find(probe->Name); member != nullptr && probe->Deadline != Never) {
      work.Pings.push_back({member->Node, now - probe->Sent, ack.Payload});
    }
    ConfirmPing(ack.Sequence);
  }
}

// Without a probe, `EndProbe` has nobody to suspect. An answer to an earlier probe has another
// sequence and changes nothing.
void Protocol::ConfirmPing(int64_t sequence) {
  if (probe && probe->Sequence == sequence) {
    probe.reset();
    AdjustHealthScore(-1);
  }
}

// Absent members are included with their standing. Naming ourselves as accuser lets the receiver
// count our suspicion as a separate voice.
std::vector<Claim> Protocol::LocalClaims() const {
  std::vector<Claim> all;
  for (const auto& [name, member] : members) {
    Claim claim = AliveClaim(member->Node, member->Incarnation);
    claim.Standing = member->Standing;
    claim.Accuser = self->Node.Name;
    all.push_back(std::move(claim));
  }
  return all;
}

void Protocol::Merge(std::vector<Claim> remote, Instant now) {
  for (Claim& claim : remote) {
    // Old news of a death may be wrong by now, and so the dead get a chance to refute it.
    if (claim.Standing == Standing::Dead) {
      claim.Standing = Standing::Suspect;
    }
    TakeClaim(claim, now);
  }
}

void Protocol::TakeClaim(const Claim& claim, Instant now) {
  // Incarnations start at 1, because an unknown member is entered with 0 and must be older than
  // any claim. A standing outside the enumeration matches no case below and is ignored.
  if (claim.Incarnation <= 0 || claim.Incarnation > LastIncarnation || claim.Name.empty()) {
    return;
  }
  switch (claim.Standing) {
    case Standing::Alive:
      return TakeAlive(claim, now);
    case Standing::Suspect:
      return TakeSuspicion(claim, now);
    case Standing::Dead:
    case Standing::Left:
      return TakeDeath(claim, now);
  }
}

void Protocol::TakeAlive(const Claim& claim, Instant now) {
  const Node node{claim.Name, ReadAddress(claim.Host, claim.Port), claim.Meta};
  if (!node.Addr.Host || !delegate.NotifyAlive(node)) {
    return;
  }
  Member* member = Find(claim.Name);
  if (member == self) {
    // A former run of ours under the same name is still remembered.
    if (claim.Incarnation > self->Incarnation) {
      Refute(claim.Incarnation);
    }
    return;
  }
  if (node.Address() == self->Node.Address()) {
    return;  // It had our address before us, and the others have not missed it yet.
  }
  if (member == nullptr) {
    member = members.emplace(claim.Name, std::make_unique<Member>()).first->second.get();
  }
  // Only a higher incarnation brings back a suspect, dead or departed member; a repeated claim
  // stops here and isn't spread again.
  if (claim.Incarnation > member->Incarnation) {
    BecomeAlive(*member, claim, now);
  }
}

// The old state is read before it is overwritten, since it decides between `Join`, `Update` and no
// event. The assignment also drops all accusers, so a later suspicion starts afresh.
void Protocol::BecomeAlive(Member& member, const Claim& claim, Instant now) {
  const bool wasPresent = member.IsPresent();
  const Node node{claim.Name, ReadAddress(claim.Host, claim.Port), claim.Meta};
  const bool isChanged = node.Address() != member.Node.Address() || node.Meta != member.Node.Meta;
  member = {.Node = node, .Standing = Standing::Alive, .Incarnation = claim.Incarnation, .Since = now};
  Spread(claim);
  if (!wasPresent) {
    ++presentCount;
    // A random place, both ends included, keeps newcomers from being pinged in the order of their
    // arrival.
    probeOrder.insert(probeOrder.begin() + ptrdiff_t(random(probeOrder.size() + 1)), node.Name);
    events.push_back({Event::Kind::Join, node});
  } else if (isChanged) {
    events.push_back({Event::Kind::Update, node});
  }
}

// Unlike a claim of life, a suspicion already holds at the same incarnation, so a member must
// raise its own to shake it off. The absent are not suspected again.
void Protocol::TakeSuspicion(const Claim& claim, Instant now) {
  Member* member = Find(claim.Name);
  if (member == nullptr || claim.Incarnation < member->Incarnation || !member->IsPresent()) {
    return;
  }
  if (member == self) {
    return Refute(claim.Incarnation);
  }
  // Only the first accusation starts the clock; later ones shorten the wait through their number.
  // At most three accusers count, and a repeated one is not spread again, so the news dies down.
  if (member->Standing == Standing::Alive) {
    member->Standing = Standing::Suspect;
    member->Since = now;
  } else if (member->Accusers.size() >= SuspicionMultiplier - 1 || member->Accusers.contains(claim.Accuser)) {
    return;
  }
  member->Incarnation = claim.Incarnation;
  member->Accusers.insert(claim.Accuser);
  Spread(claim);
}

// The check for presence makes a repeated death harmless: `presentCount` falls once and one
// `Leave` is reported. While leaving, our own departure passes here instead of being refuted.
void Protocol::TakeDeath(const Claim& claim, Instant now) {
  Member* member = Find(claim.Name);
  if (member == nullptr || claim.Incarnation < member->Incarnation || !member->IsPresent()) {
    return;
  }
  if (member == self && !isLeaving) {
    return Refute(claim.Incarnation);
  }
  *member = {.Node = member->Node, .Standing = claim.Standing, .Incarnation = claim.Incarnation, .Since = now};
  --presentCount;
  Spread(claim);
  events.push_back({Event::Kind::Leave, member->Node});
}

void Protocol::Refute(int64_t incarnation) {
  // The result beats both sides: with ours at 3 and a claim at 5 it becomes 6.
  self->Incarnation = std::max(self->Incarnation, incarnation) + 1;
  self->Node.Meta = delegate.NodeMeta(MaxMetaSize);
  Spread(AliveClaim(self->Node, self->Incarnation));
  // Being suspected hints that we answer too slowly, so we become more patient with others.
  AdjustHealthScore(+1);
}

void Protocol::Leave(Instant now) {
  // Must be set first, or `TakeDeath` would refute our own departure.
  isLeaving = true;
  TakeDeath({.Standing = Standing::Left, .Name = self->Node.Name, .Incarnation = self->Incarnation}, now);
}

bool Protocol::IsDepartureSent() const {
  // Once we are absent, `presentCount` holds only others; at zero nobody is left to tell, and the
  // queue need not run empty.
  return isLeaving && (presentCount == 0 || !claims.Holds(self->Node.Name));
}

std::optional<Protocol::Event> Protocol::TakeEvent() {
  if (events.empty()) {
    return std::nullopt;
  }
  Event first = std::move(events.front());
  events.pop_front();
  return first;
}

std::vector<Node> Protocol::Members() const {
  std::vector<Node> present;
  for (const auto& [name, member] : members) {
    if (member->IsPresent()) {
      present.push_back(member->Node);
    }
  }
  return present;
}

void Protocol::BeginProbe(Instant now) {
  // With an interval of 1 s, a score of 0 gives 1 s until the probe is judged, and 7 gives 8 s.
  nextProbe = now + timing.ProbeInterval * (1 + healthScore);
  if (isLeaving) {
    return;
  }
  const Member* target = NextToProbe();
  if (target == nullptr) {
    return;
  }
  probe = {.Sequence = ++lastSequence, .Name = target->Node.Name, .Sent = now, .Deadline = now + timing.ProbeTimeout};
  Packet ping{.Kind = PacketKind::Ping, .Sequence = probe->Sequence, .Target = probe->Name};
  // The suspicion travels with the ping even if the queue no longer spreads it, so that the target
  // learns of it and can refute.
  if (target->Standing == Standing::Suspect) {
    ping.Claims.push_back({MUST(protobuf::Marshal(Claim{.Standing = Standing::Suspect,
                                                        .Name = probe->Name,
                                                        .Incarnation = target->Incarnation,
                                                        .Accuser = self->Node.Name}))});
  }
  Send(std::move(ping), target->Node.Addr);
}

// Each round has its own order, and reaches everybody once.
const Protocol::Member* Protocol::NextToProbe() {
  // The first pass uses up the old order, which may hold only names that are gone or our own. The
  // second starts on a fresh shuffle and fails only if nobody else is present.
  for (int round = 0; round < 2; ++round) {
    while (!probeOrder.empty()) {
      const Member* member = Find(probeOrder.back());
      probeOrder.pop_back();
      if (member != nullptr && member != self && member->IsPresent()) {
        return member;
      }
    }
    for (const Member* member : Pick(members.size(), &Member::IsPresent)) {
      probeOrder.push_back(member->Node.Name);
    }
  }
  return nullptr;
}

void Protocol::AskOthers() {
  // Keeps `Advance` from asking again; the probe stays open until `EndProbe`.
  probe->Deadline = Never;
  const Member* target = Find(probe->Name);
  if (target == nullptr) {
    return;
  }
  const auto helpers =
      Pick(IndirectProbes, [&](const Member& one) { return &one != target && one.Standing == Standing::Alive; });
  for (const Member* helper : helpers) {
    Send({.Kind = PacketKind::PingRequest,
          .Sequence = probe->Sequence,
          .Target = probe->Name,
          .Host = HostBytes(target->Node.Addr),
          .Port = target->Node.Addr.Port},
         helper->Node.Addr);
  }
  work.PingStream = {target->Node, probe->Sequence};
  probe->HasHelpers = !helpers.empty();
  probe->NacksDue = int(helpers.size());
}

// A probe still open here got no answer. Of three helpers, one `Nack` leaves two silent and raises
// the score by 2; three leave it unchanged. Without helpers it rises by 1.
void Protocol::EndProbe(Instant now) {
  if (!probe) {
    return;
  }
  // Helpers that don't answer either are a sign that the trouble is ours.
  AdjustHealthScore(probe->HasHelpers ? probe->NacksDue : 1);
  if (const Member* silent = Find(probe->Name)) {
    TakeSuspicion({.Standing = Standing::Suspect,
                   .Name = probe->Name,
                   .Incarnation = silent->Incarnation,
                   .Accuser = self->Node.Name},
                  now);
  }
  probe.reset();
}

void Protocol::ExpireSuspicions(Instant now) {
  // `TakeDeath` changes entries but removes none, so the loop stays valid.
  for (const auto& [name, member] : members) {
    if (member->Standing == Standing::Suspect && now >= member->Since + SuspicionTime(member->Accusers.size())) {
      TakeDeath(
          {.Standing = Standing::Dead, .Name = name, .Incarnation = member->Incarnation, .Accuser = self->Node.Name},
          now);
    }
  }
}

// With a probe interval of 1 s and ten members, the shortest time is 4 s. One accuser gives 24 s,
// two about 11.4 s and three 4 s; a hundred members double all of these. A suspect has at least
// one accuser, which the logarithm needs.
Duration Protocol::SuspicionTime(size_t accusers) const {
  const Duration shortest = std::chrono::duration_cast<Duration>(timing.ProbeInterval * SuspicionMultiplier *
                                                                 std::max(1.0, std::log10(double(presentCount))));
  // Where there is nobody to confirm a suspicion, it is not worth waiting for that.
  constexpr size_t Confirmations = SuspicionMultiplier - 2;
  if (presentCount < Confirmations + 2) {
    return shortest;
  }
  const double certainty = std::min(1.0, std::log(double(accusers)) / std::log(double(Confirmations + 1)));
  return std::chrono::duration_cast<Duration>(shortest * (LongestSuspicion - certainty * (LongestSuspicion - 1)));
}

// With the entry goes the memory of its incarnation, and any valid claim of life may then enter
// the member anew. `self` must stay, as the pointer is used everywhere.
void Protocol::ForgetTheDead(Instant now) {
  std::erase_if(members, [&](const auto& entry) {
    const Member& member = *entry.second;
    return &member != self && !member.IsPresent() && now >= member.Since + DeadRetention;
  });
}

void Protocol::Gossip(Instant now) {
  const auto listeners = Pick(size_t(timing.GossipNodes), [&](const Member& one) {
    return one.IsPresent() || (one.Standing == Standing::Dead && now < one.Since + DeadRetention);
  });
  for (const Member* listener : listeners) {
    Send({}, listener->Node.Addr, PacketsPerRound);
  }
}

void Protocol::Spread(const Claim& claim) {
  claims.Queue(MUST(protobuf::Marshal(claim)), claim.Name);
}

// Claims have first call on the space, and the delegate's messages get the rest. With 1000 bytes,
// a head of 40 and a `count` of 8, they may take up to 7 * 960 bytes beyond what the first packet
// has left.
void Protocol::Send(Packet packet, const net::Address& to, size_t count) {
  const size_t headSize = MUST(protobuf::Marshal(packet)).size();
  const size_t room = maxPacketSize - std::min(headSize, maxPacketSize);
  size_t free = room;
  for (std::string& claim : claims.Take(MessageOverhead, free)) {
    free -= claim.size() + MessageOverhead;
    packet.Claims.push_back({std::move(claim)});
  }
  for (std::string& message : delegate.GetBroadcasts(MessageOverhead, free + (count - 1) * room)) {
    const size_t size = message.size() + MessageOverhead;
    if (size > free) {
      // The full packet goes out and an empty one takes its place, so a ping or answer is sent
      // only once, in the first.
      work.Datagrams.push_back({to, MUST(protobuf::Marshal(std::exchange(packet, {})))});
      free = maxPacketSize;
    }
    // A message larger than a whole packet still goes out; the minimum keeps `free` from wrapping
    // below zero.
    free -= std::min(size, free);
    packet.Broadcasts.push_back({std::move(message)});
  }
  // Gossip with nothing to tell is dropped, but pings and answers go out even when bare.
  if (packet.Kind != PacketKind::Gossip || !packet.Claims.empty() || !packet.Broadcasts.empty()) {
    work.Datagrams.push_back({to, MUST(protobuf::Marshal(packet))});
  }
}

void Protocol::AdjustHealthScore(int change) {
  healthScore = std::clamp(healthScore + change, 0, MaxHealthScore);
}

Protocol::Member* Protocol::Find(std::string_view name) const {
  const auto found = members.find(name);
  return found != members.end() ? found->second.get() : nullptr;
}

std::vector<const Protocol::Member*> Protocol::Pick(size_t count, const std::function<bool(const Member&)>& suits) {
  std::vector<const Member*> candidates;
  for (const auto& [name, member] : members) {
    if (member.get() != self && suits(*member)) {
      candidates.push_back(member.get());
    }
  }
  count = std::min(count, candidates.size());
  // Shuffles only the first `count` places, each drawn from those not yet fixed. The bound is at
  // least 1, because `i` stays below the number of candidates.
  for (size_t i = 0; i < count; ++i) {
    std::swap(candidates[i], candidates[i + random(candidates.size() - i)]);
  }
  candidates.resize(count);
  return candidates;
}

Duration Protocol::RandomPart(Duration whole) const {
  // The added one makes the whole duration possible and keeps the bound above zero for an empty
  // one.
  return Duration(static_cast<Duration::rep>(random(static_cast<uint64_t>(whole.count()) + 1)));
}

}  // namespace lumeris::gossip
