/*
 * Tracks the cluster's peers in a map by address and keeps copies of the failed ones in a list, in
 * the order of their failure. Join and leave events change both: a join takes an address off the
 * list, a leave appends it. The failed-peers gauge and Failed read the list alone, so both
 * containers must change under the same exclusive lock. A failed peer stays in both until it joins
 * again or RemoveFailedPeers drops it.
 */
#include "alertmanager/cluster/peer_table.h"

#include <mutex>

#include "base/logging/logger.h"
#include "base/tasks/clock.h"

namespace lumeris::alertmanager::cluster {

PeerTable::PeerTable(const logging::Logger& logger, tasks::Clock& clock, prom::Registry& registry)
    : logger(logger),
      clock(clock),
      metrics(registry),
      left(metrics.Add<prom::Counter>({.Name = "alertmanager_cluster_peers_left_total",
                                       .Help = "A counter of the number of peers that have left."})),
      updated(metrics.Add<prom::Counter>({.Name = "alertmanager_cluster_peers_update_total",
                                          .Help = "A counter of the number of peers that have updated metadata."})),
      joined(metrics.Add<prom::Counter>({.Name = "alertmanager_cluster_peers_joined_total",
                                         .Help = "A counter of the number of peers that have joined."})) {
  metrics.AddCallbackGauge({.Name = "alertmanager_cluster_failed_peers",
                            .Help = "Number indicating the current number of failed peers in the cluster."},
                           [this] {
                             const std::shared_lock lock(mutex);
                             return double(failedPeers.size());
                           });
}

void PeerTable::SetInitialFailed(const std::vector<std::string>& addresses, std::string_view myAddress) {
  const std::lock_guard lock(mutex);
  const Instant now = clock.Monotonic();
  for (const std::string& address : addresses) {
    const Result<net::HostPort> parts = net::SplitHostPort(address);
    const std::optional<net::IP> host = parts ? net::ParseIP(parts->Host) : std::nullopt;
    const Result<uint16_t> port = parts && !parts->Port.empty() ? net::ParsePort(parts->Port) : errors::New("no port");
    if (address == myAddress || !host || !port.Ok()) {
      continue;
    }
    // With the current time as its leave time, an address that never joins times out like a peer
    // that left.
    const Peer peer{PeerStatus::Failed, now, {.Name = "", .Addr = {.Host = *host, .Port = *port}, .Meta = ""}};
    failedPeers.push_back(peer);
    peers[address] = peer;
  }
}

void PeerTable::PeerJoin(const gossip::Node& node) {
  const std::lock_guard lock(mutex);
  // An unknown address gets a new entry with status None here, so it doesn't count as a rejoin
  // below.
  Peer& peer = peers[node.Address()];
  const bool wasFailed = peer.Status == PeerStatus::Failed;
  peer = {PeerStatus::Alive, {}, node};
  joined.Inc();
  if (wasFailed) {
    logger.Debug("peer rejoined", "peer", node.Name);
    // Matching by address also removes an entry from SetInitialFailed, which has no name yet.
    std::erase_if(failedPeers, [&](const Peer& one) { return one.Node.Address() == node.Address(); });
  }
}

void PeerTable::PeerLeave(const gossip::Node& node) {
  const std::lock_guard lock(mutex);
  const auto found = peers.find(node.Address());
  // A restarted instance has its old address and a new name. Its former self may be reported gone after it joined.
  if (found == peers.end() || found->second.Node.Name != node.Name) {
    return;
  }
  Peer& peer = found->second;
  peer.Status = PeerStatus::Failed;
  peer.LeaveTime = clock.Monotonic();
  // The list takes a copy, so the status and the leave time must be set before this.
  failedPeers.push_back(peer);
  left.Inc();
  logger.Debug("peer left", "peer", peer.Node.Name);
}

void PeerTable::PeerUpdate(const gossip::Node& node) {
  const std::lock_guard lock(mutex);
  const auto found = peers.find(node.Address());
  if (found == peers.end()) {
    return;
  }
  // Only the node is replaced; status and leave time stay as they were.
  found->second.Node = node;
  updated.Inc();
  logger.Debug("peer updated", "peer", node.Name);
}

std::vector<gossip::Node> PeerTable::Failed() const {
  const std::shared_lock lock(mutex);
  std::vector<gossip::Node> nodes;
  for (const Peer& peer : failedPeers) {
    nodes.push_back(peer.Node);
  }
  return nodes;
}

void PeerTable::RemoveFailedPeers(Duration timeout) {
  const std::lock_guard lock(mutex);
  const Instant now = clock.Monotonic();
  std::erase_if(failedPeers, [&](const Peer& peer) {
    // With a timeout of 5s, a peer that left at 10s is kept at 14s and dropped at 15s.
    if (peer.LeaveTime + timeout > now) {
      return false;
    }
    logger.Debug("failed peer has timed out", "peer", peer.Node.Name, "addr", peer.Node.Address());
    // The map entry goes too, so a later join from this address starts from status None.
    peers.erase(peer.Node.Address());
    return true;
  });
}

}  // namespace lumeris::alertmanager::cluster
