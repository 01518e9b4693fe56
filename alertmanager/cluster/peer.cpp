/*
 * Runs this instance's membership in the gossip cluster. Create resolves the known peers, settles
 * on an address to advertise and starts the membership; Join contacts the peers and arms the
 * periodic tasks that reconnect, forget and refresh them. Settle then polls the cluster size until
 * it is steady, after which BecomeReady fetches the state of another member and releases the
 * waiters. States added by AddState are found by the delegate under their key, and their channels
 * send through the delegate's queue or directly to a member. Leave cancels `stop`, which the tasks
 * and channels share.
 */
#include "alertmanager/cluster/peer.h"

#include <algorithm>

#include "alertmanager/cluster/addresses.h"
#include "alertmanager/cluster/channel.h"
#include "base/crypto/ulid.h"
#include "base/logging/logger.h"
#include "base/net/resolver.h"
#include "base/net/shown_address.h"
#include "base/text/strings.h"
#include "base/time/time.h"

namespace lumeris::alertmanager::cluster {
namespace {

constexpr int LeastRetransmit = 3;
constexpr Duration RemovalInterval = 5min;
constexpr Duration RefreshInterval = 15s;
// Counts unchanged sizes in a row, not polls in total.
constexpr int SteadyPolls = 3;
constexpr size_t MaxPacketSize = 2 * MaxGossipPacketSize;

struct HostAndPort {
  std::string Host;
  uint16_t Port = 0;
};

Result<HostAndPort> Split(const std::string& address, std::string_view failure) {
  const net::HostPort parts = TRY_OR(net::SplitHostPort(address), errors::Format("%s: %w", failure, error));
  const Result<uint16_t> port = parts.Port.empty() ? errors::New("no port") : net::ParsePort(parts.Port);
  if (!port.Ok()) {
    return errors::Format("address %s: invalid port", net::ShownAddress(address));
  }
  return HostAndPort{parts.Host, *port};
}

Result<std::vector<net::IP>> Lookup(const Context& ctx, const std::string& host) {
  return net::LookupIP(ctx, host);
}

// Warns unconditionally; the caller has already made the check.
void WarnIfUnroutable(const logging::Logger& logger, const std::string& address) {
  logger.Warn("this node advertises itself on an unroutable address", "addr", address);
  logger.Warn("this node will be unreachable in the cluster");
  logger.Warn("provide --cluster.advertise-address as a routable IP address or hostname");
}

}  // namespace

/// Takes its state away from the cluster when it is destroyed.
class Peer::StateChannel final : public Channel {
 public:
  // The base is initialized before the members, so `state->Key` is read before `state` is moved
  // from.
  StateChannel(Peer& peer, std::shared_ptr<SharedState> state, Callbacks callbacks, prom::Registry& registry)
      : Channel(state->Key, std::move(callbacks), peer.logger, peer.stop, peer.clock, registry),
        states(peer.states),
        state(std::move(state)) {}
  // Runs before the base class is destroyed. Later messages for the key no longer reach the State,
  // so its owner may then destroy it.
  ~StateChannel() override { states.Remove(state); }

 private:
  States& states;
  const std::shared_ptr<SharedState> state;
};

// Nothing is started until the last step, so a failure on the way just destroys what was built so
// far.
Result<std::unique_ptr<Peer>> Peer::Create(const Context& ctx, const logging::Logger& logger, tasks::Clock& clock,
                                           prom::Registry& registry, const PeerOptions& options) {
  const HostAndPort bind = TRY(Split(options.BindAddr, "invalid listen address"));
  // Stays empty, with port 0, unless an address is given or one is deduced below.
  HostAndPort advertise;
  if (!options.AdvertiseAddr.empty()) {
    advertise = TRY(Split(options.AdvertiseAddr, "invalid advertise address"));
  }
  std::vector<std::string> resolved =
      TRY_OR(ResolvePeers(ctx, options.KnownPeers, options.AdvertiseAddr, Lookup, options.WaitIfEmpty, clock),
             errors::Format("resolve peers: %w", error));
  logger.Debug("resolved peers to following addresses", "peers", text::Join(resolved, ","));

  const Result<net::IP> own = CalculateAdvertiseAddress(bind.Host, advertise.Host, options.AllowPublicAddress);
  // Not fatal: the membership is then created with the advertise address as configured, possibly
  // empty.
  if (!own) {
    logger.Warn("couldn't deduce an advertise address: " + std::string(own.Err().Text()));
  } else if (HasNonlocal(resolved) && IsUnroutable(own->String())) {
    WarnIfUnroutable(logger, own->String());
  } else if (IsAny(options.BindAddr) && advertise.Host.empty()) {
    advertise = {own->String(), bind.Port};
    logger.Info("setting advertise address explicitly", "addr", advertise.Host, "port", advertise.Port);
  }

  // Up to 7 known peers give 3, 8 give 4 and 20 give 10. The number serves both as the queue's
  // retransmit multiplier and as the count of nodes to gossip to.
  const int retransmit = std::max(LeastRetransmit, int(options.KnownPeers.size()) / 2);
  // The name is new at each start. ULIDs begin with their time of creation, so in an order by name
  // instances that started earlier come first, which Position relies on for its meaning.
  const std::string name = crypto::NewUlid(clock.Now());
  // The constructor is private, so `std::make_unique` can't be used.
  std::unique_ptr<Peer> peer(new Peer(logger, clock, registry, options, name, retransmit));
  peer->resolvedPeers = std::move(resolved);
  // Each known peer counts as failed until it joins, so Reconnect also tries those that were never
  // reached. The second argument keeps this node's own address out of that list.
  peer->peers.SetInitialFailed(peer->resolvedPeers, advertise.Host.empty()
                                                        ? options.BindAddr
                                                        : advertise.Host + ":" + std::to_string(advertise.Port));

  constexpr std::string_view Failure = "create cluster membership: %w";
  std::unique_ptr<gossip::Transport> transport;
  if (options.TLSTransportConfig) {
    logger.Info("using TLS for gossip");
    transport = TRY_OR(NewTLSTransport(ctx, logger, clock, registry, bind.Host, bind.Port, *options.TLSTransportConfig),
                       errors::Format("tls transport: %w", error));
  } else {
    transport = TRY_OR(gossip::ListenOnSockets(ctx, bind.Host, bind.Port), errors::Format(Failure, error));
  }
  // The delegate's size callback dereferences `members`, so nothing may ask it for the cluster
  // size before this assignment.
  peer->members = TRY_OR(gossip::Membership::Create({.Name = name,
                                                     .AdvertiseHost = advertise.Host,
                                                     .AdvertisePort = advertise.Port,
                                                     .Key = options.Key,
                                                     .Timing = {.GossipInterval = options.GossipInterval,
                                                                .ProbeInterval = options.ProbeInterval,
                                                                .ProbeTimeout = options.ProbeTimeout,
                                                                .PushPullInterval = options.PushPullInterval,
                                                                .GossipNodes = retransmit},
                                                     .TCPTimeout = options.TCPTimeout,
                                                     .MaxPacketSize = MaxPacketSize},
                                                    std::move(transport), peer->delegate, logger, clock),
                         errors::Format(Failure, error));
  // Added only now because the gauges read `members`, and a scrape of the registry may come at any
  // time.
  peer->AddGauges(registry);
  peer->members->Start();
  return peer;
}

Peer::Peer(const logging::Logger& logger, tasks::Clock& clock, prom::Registry& registry, const PeerOptions& options,
           const std::string& name, int retransmit)
    : logger(logger),
      clock(clock),
      knownPeers(options.KnownPeers),
      advertiseAddr(options.AdvertiseAddr),
      peers(logger, clock, registry),
      metrics(registry),
      failedReconnections(metrics.Add<prom::Counter>(
          {.Name = "alertmanager_cluster_reconnections_failed_total",
           .Help = "A counter of the number of failed cluster peer reconnection attempts."})),
      reconnections(metrics.Add<prom::Counter>({.Name = "alertmanager_cluster_reconnections_total",
                                                .Help = "A counter of the number of cluster peer reconnections."})),
      failedRefreshes(metrics.Add<prom::Counter>(
          {.Name = "alertmanager_cluster_refresh_join_failed_total",
           .Help = "A counter of the number of failed cluster peer joined attempts via refresh."})),
      refreshes(metrics.Add<prom::Counter>({.Name = "alertmanager_cluster_refresh_join_total",
                                            .Help = "A counter of the number of cluster peer joined via refresh."})),
      delegate(
          logger, clock, registry, states, peers, [this] { return members->NumMembers(); }, retransmit, stop),
      reconnecting(
          clock,
          [this](const Context& ctx) {
            // Arming before the work counts the interval from the start of a run, not from its
            // end.
            reconnecting.WakeAfter(reconnectInterval);
            Reconnect(ctx);
          },
          stop),
      removing(
          clock,
          [this](const Context&) {
            // Since the check runs every 5 minutes, a failed peer can stay listed for up to about
            // that much longer than `reconnectTimeout`.
            removing.WakeAfter(RemovalInterval);
            peers.RemoveFailedPeers(reconnectTimeout);
          },
          stop),
      refreshing(
          clock,
          [this](const Context& ctx) {
            refreshing.WakeAfter(RefreshInterval);
            Refresh(ctx);
          },
          stop),
      settling(clock, [this](const Context& ctx) { Poll(ctx); }, stop) {
  metrics
      .Add<prom::Gauge>({.Name = "alertmanager_cluster_peer_info",
                         .Help = "A metric with a constant '1' value labeled by peer name.",
                         .ConstLabels = {{"peer", name}}})
      .Set(1);
}

// Members are destroyed in reverse order of declaration: first the tasks, then the gauges, then
// `members`, and only then the delegate, the peer table and the states that these use.
Peer::~Peer() = default;

void Peer::AddGauges(prom::Registry& registry) {
  gauges.emplace(registry);
  gauges->AddCallbackGauge(
      {.Name = "alertmanager_cluster_members", .Help = "Number indicating current number of members in cluster."},
      [this] { return double(ClusterSize()); });
  gauges->AddCallbackGauge({.Name = "alertmanager_peer_position",
                            .Help = "Position the Alertmanager instance believes it's in. The position determines a "
                                    "peer's behavior in the cluster."},
                           [this] { return double(Position()); });
  gauges->AddCallbackGauge({.Name = "alertmanager_cluster_health_score",
                            .Help = "Health score of the cluster. Lower values are better and zero means 'totally "
                                    "healthy'."},
                           [this] { return double(members->HealthScore()); });
}

// A failed first attempt is reported to the caller, but the tasks are armed all the same, so the
// node can still find the cluster later.
Result<> Peer::Join(const Context& ctx, Duration interval, Duration timeout) {
  const Result<int> joined = members->Join(ctx, resolvedPeers);
  if (joined) {
    logger.Debug("joined cluster", "peers", *joined);
  } else {
    logger.Warn("failed to join cluster", "err", joined.Err());
    if (interval > 0s) {
      logger.Info(text::Format("will retry joining cluster every %v", interval));
    }
  }
  // Set before the tasks are armed, because their callbacks read both values.
  reconnectInterval = interval;
  reconnectTimeout = timeout;
  if (interval > 0s) {
    reconnecting.WakeAfter(interval);
  }
  // With 0 the task never runs, and failed peers stay listed until they come back.
  if (timeout > 0s) {
    removing.WakeAfter(RemovalInterval);
  }
  // Independent of `interval`: even with reconnecting switched off, known peers that are missing
  // are looked for.
  refreshing.WakeAfter(RefreshInterval);
  return joined.Status();
}

void Peer::Reconnect(const Context& ctx) {
  // Joins one address at a time, so that each peer gets its own result in the counters. An entry
  // isn't removed here; that happens when the delegate hears of the join and tells `peers`.
  for (const gossip::Node& peer : peers.Failed()) {
    const std::string address = peer.Address();
    if (const Result<int> joined = members->Join(ctx, {address}); !joined) {
      failedReconnections.Inc();
      logger.Debug("reconnect", "result", "failure", "peer", peer.Name, "addr", address, "err", joined.Err());
    } else {
      reconnections.Inc();
      logger.Debug("reconnect", "result", "success", "peer", peer.Name, "addr", address);
    }
  }
}

// Resolves the configured names anew, and so finds a peer whose name now leads to another address,
// which Reconnect wouldn't try.
void Peer::Refresh(const Context& ctx) {
  // The `false` means not to wait for names that yield no address yet; the next run asks again
  // anyway.
  const auto resolved = ResolvePeers(ctx, knownPeers, advertiseAddr, Lookup, false, clock);
  if (!resolved) {
    logger.Debug("refresh", "peers", text::Join(knownPeers, ","), "err", resolved.Err());
    return;
  }
  std::set<std::string> present;
  for (const gossip::Node& member : Peers()) {
    present.insert(member.Address());
  }
  for (const std::string& address : *resolved) {
    // Compares addresses, not names, since the name of a peer isn't known before it has joined.
    if (present.contains(address)) {
      continue;
    }
    if (const Result<int> joined = members->Join(ctx, {address}); !joined) {
      failedRefreshes.Inc();
      logger.Warn("refresh", "result", "failure", "addr", address, "err", joined.Err());
    } else {
      refreshes.Inc();
      logger.Debug("refresh", "result", "success", "addr", address);
    }
  }
}

void Peer::Settle(const Context& ctx, Duration interval) {
  logger.Info("Waiting for gossip to settle...", "interval", interval);
  settleLimit = ctx;
  settleInterval = interval;
  settleStart = clock.Monotonic();
  settling.WakeAfter(interval);
  // Registered last, so that a wake-up by the ending context finds the fields above already set.
  settleEnd = ctx.OnDone([this] { settling.Wake(); });
}

// A steady cluster of 3 takes five polls. The first sees 3 after the initial 0 and resets the
// count, the next three raise it to 3, and the fifth finds it full and finishes. A change of size
// in between starts the count again.
void Peer::Poll(const Context& ctx) {
  // Also ends the polling: the wake-up armed by the last poll, or a context that ends later, finds
  // the node ready and arms nothing more.
  if (Ready()) {
    return;
  }
  settling.WakeAfter(settleInterval);
  const Duration elapsed = clock.Since(settleStart);
  // Tested before the sizes, so the end of the context finishes the wait however unsteady the
  // cluster is.
  if (settleLimit.IsDone()) {
    logger.Info("gossip not settled but continuing anyway", "polls", polls, "elapsed", elapsed);
    // Passes on the task's own context, as `settleLimit` is already over and would be of no use
    // for the join.
    return BecomeReady(ctx);
  }
  const size_t size = ClusterSize();
  if (steadyPolls == SteadyPolls) {
    logger.Info("gossip settled; proceeding", "elapsed", elapsed);
    return BecomeReady(ctx);
  }
  if (size == lastSize) {
    ++steadyPolls;
    logger.Debug("gossip looks settled", "elapsed", elapsed);
  } else {
    steadyPolls = 0;
    logger.Info("gossip not settled", "polls", polls, "before", lastSize, "now", size, "elapsed", elapsed);
  }
  lastSize = size;
  ++polls;
}

void Peer::BecomeReady(const Context& ctx) {
  for (const gossip::Node& other : Others()) {
    // Joining a current member again exchanges full states with it, which fills the states added
    // since the first join. One success is enough.
    if (members->Join(ctx, {other.Address()}).Ok()) {
      break;
    }
  }
  // Reached even if there is no other member or none answers, so that waiters aren't held up for
  // ever.
  ready.Set();
}

Result<> Peer::Leave(const Context& ctx, Duration timeout) {
  // Must come first: otherwise Reconnect or Refresh could join members again while this node is
  // leaving.
  stop.Cancel();
  logger.Debug("leaving cluster");
  return members->Leave(ctx, timeout);
}

// The index in the list ordered by name: among A, B and C, node B has position 1. If the node
// isn't in the list, the result is the length of the list.
int Peer::Position() const {
  const std::string self = Self().Name;
  const std::vector<gossip::Node> all = Peers();
  return int(std::ranges::find(all, self, &gossip::Node::Name) - all.begin());
}

std::vector<gossip::Node> Peer::Others() const {
  std::vector<gossip::Node> others = Peers();
  std::erase_if(others, [self = Self().Name](const gossip::Node& node) { return node.Name == self; });
  return others;
}

// The callbacks capture `this`, and `state` is used by reference until the channel is destroyed.
// `Send` queues a message for gossip to the cluster, while `SendOversize` goes to one member
// directly, bypassing the queue and its counters.
std::unique_ptr<ClusterChannel> Peer::AddState(std::string_view key, State& state, prom::Registry& registry) {
  Channel::Callbacks callbacks{
      .Send = [this](std::string message) { delegate.Broadcasts().Queue(std::move(message)); },
      .Peers = [this] { return Others(); },
      .SendOversize = [this](const Context& ctx, const gossip::Node& to,
                             const std::string& message) { return members->SendReliable(ctx, to, message); }};
  return std::make_unique<StateChannel>(*this, states.Add(key, state), std::move(callbacks), registry);
}

}  // namespace lumeris::alertmanager::cluster
