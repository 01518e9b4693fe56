#pragma once

#include <optional>
#include <string>
#include <vector>

#include "alertmanager/cluster/cluster_peer.h"
#include "alertmanager/cluster/delegate.h"
#include "alertmanager/cluster/peer_table.h"
#include "alertmanager/cluster/states.h"
#include "alertmanager/cluster/tls_transport.h"
#include "base/gossip/membership.h"
#include "base/tasks/signal.h"

namespace lumeris::alertmanager::cluster {

struct PeerOptions {
  std::string BindAddr;                 ///< "host:port".
  std::string AdvertiseAddr;            ///< Where the others reach this instance. Found out when empty.
  std::vector<std::string> KnownPeers;  ///< "host:port" each.
  /// Shared by all instances: 32 bytes.
  std::string Key;
  bool WaitIfEmpty = false;         ///< For a known peer whose name yields no address yet.
  bool AllowPublicAddress = false;  ///< To advertise one when there is no private one.
  Duration PushPullInterval = 1min;
  Duration GossipInterval = 200ms;
  Duration TCPTimeout = 10s;
  Duration ProbeTimeout = 500ms;
  Duration ProbeInterval = 1s;
  std::optional<cluster::TLSTransportConfig> TLSTransportConfig{};
};

/// This instance's membership in the cluster. `Create`, `Join`, `Settle` and `Leave` are called once each, in this
/// order.
class Peer final : public ClusterPeer {
 public:
  /// What is given by reference must outlive it.
  static Result<std::unique_ptr<Peer>> Create(const Context& ctx, const logging::Logger& logger, tasks::Clock& clock,
                                              prom::Registry& registry, const PeerOptions& options);
  /// All channels must be gone.
  ~Peer() override;

  /// Joins the known peers, and from then on looks for missing ones: every `reconnectInterval` (0: never) for those
  /// that failed, until they have been gone for `reconnectTimeout` (0: for ever). Fails if no peer could be reached;
  /// the search goes on all the same.
  Result<> Join(const Context& ctx, Duration reconnectInterval, Duration reconnectTimeout);

  /// Returns at once. The cluster has settled when its size hasn't changed for some intervals, or when the context
  /// ends. Then this instance takes in the states of another one, since its own were added after it had joined.
  void Settle(const Context& ctx, Duration interval);
  bool Ready() const override { return ready.IsSet(); }
  /// "ready" or "settling".
  std::string_view Status() const { return Ready() ? "ready" : "settling"; }

  /// Tells the others that this instance goes.
  Result<> Leave(const Context& ctx, Duration timeout);

  /// This instance and all members, by name.
  gossip::Node Self() const { return members->LocalNode(); }
  std::vector<gossip::Node> Peers() const { return members->Members(); }
  size_t ClusterSize() const { return members->NumMembers(); }

  void WaitReady(const Context& ctx, tasks::Then then) const override { tasks::WaitThen(ctx, ready, std::move(then)); }
  int Position() const override;
  std::unique_ptr<ClusterChannel> AddState(std::string_view key, State& state, prom::Registry& registry) override;

 private:
  class StateChannel;

  Peer(const logging::Logger& logger, tasks::Clock& clock, prom::Registry& registry, const PeerOptions& options,
       const std::string& name, int retransmit);
  void AddGauges(prom::Registry& registry);
  std::vector<gossip::Node> Others() const;

  void Reconnect(const Context& ctx);
  void Refresh(const Context& ctx);
  void Poll(const Context& ctx);
  void BecomeReady(const Context& ctx);

  const logging::Logger& logger;
  tasks::Clock& clock;
  const std::vector<std::string> knownPeers;
  const std::string advertiseAddr;
  std::vector<std::string> resolvedPeers;

  const CancelScope stop = Context::Background().WithCancel();
  tasks::Signal ready;
  States states;
  PeerTable peers;

  Metrics metrics;
  prom::Counter& failedReconnections;
  prom::Counter& reconnections;
  prom::Counter& failedRefreshes;
  prom::Counter& refreshes;

  Delegate delegate;
  std::unique_ptr<gossip::Membership> members;
  std::optional<Metrics> gauges;  ///< Destroyed before `members`, which they read.

  // For the periodic work.
  Duration reconnectInterval{};
  Duration reconnectTimeout{};
  tasks::Sleeper reconnecting;
  tasks::Sleeper removing;
  tasks::Sleeper refreshing;

  // For settling. After its start only the task `settling` touches these.
  Context settleLimit;
  Duration settleInterval{};
  Instant settleStart{};
  size_t lastSize = 0;
  int steadyPolls = 0;
  int polls = 0;
  tasks::Sleeper settling;
  Subscription settleEnd;
};

}  // namespace lumeris::alertmanager::cluster
