#pragma once

#include <functional>

#include "alertmanager/cluster/metrics.h"
#include "base/gossip/broadcast_queue.h"
#include "base/gossip/delegate.h"
#include "base/tasks/sleeper.h"

namespace lumeris::logging {
class Logger;
}

namespace lumeris::alertmanager::cluster {

class PeerTable;
class States;

/// Hands messages from the other instances to the states, and news of members to the table of peers. Queues the changes
/// that are to go out by gossip.
class Delegate final : public gossip::Delegate {
 public:
  /// `clusterSize` takes no lock. What is given by reference must outlive it.
  Delegate(const logging::Logger& logger, tasks::Clock& clock, prom::Registry& registry, States& states,
           PeerTable& peers, std::function<size_t()> clusterSize, int retransmitMultiplier, const Context& stop);

  gossip::BroadcastQueue& Broadcasts() { return broadcasts; }

  std::string NodeMeta(size_t limit) override;
  std::vector<std::string> GetBroadcasts(size_t overhead, size_t limit) override;
  Result<> NotifyAlive(const gossip::Node& node) override;
  void NotifyMsg(std::string_view message) override;
  std::string LocalState(bool isJoin) override;
  void MergeRemoteState(std::string_view state, bool isJoin) override;
  void NotifyJoin(const gossip::Node& node) override;
  void NotifyLeave(const gossip::Node& node) override;
  void NotifyUpdate(const gossip::Node& node) override;
  std::string AckPayload() override;
  void NotifyPingComplete(const gossip::Node& node, Duration latency, std::string_view payload) override;

 private:
  void HandleQueueDepth();

  const logging::Logger& logger;
  States& states;
  PeerTable& peers;
  gossip::BroadcastQueue broadcasts;

  Metrics metrics;
  prom::CounterVec& messagesReceived;
  prom::CounterVec& messagesReceivedSize;
  prom::CounterVec& messagesSent;
  prom::CounterVec& messagesSentSize;
  prom::Counter& messagesPruned;
  prom::CounterVec& nodeAlive;
  prom::HistogramVec& nodePingDuration;

  tasks::Sleeper pruning;
};

}  // namespace lumeris::alertmanager::cluster
