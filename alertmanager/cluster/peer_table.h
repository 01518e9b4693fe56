#pragma once

#include <map>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <vector>

#include "alertmanager/cluster/metrics.h"
#include "base/gossip/node.h"
#include "base/time/duration.h"

namespace lumeris::logging {
class Logger;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::alertmanager::cluster {

/// The instances that this one has met or was told of, by address, and which of them are gone. Safe to use from any
/// thread.
class PeerTable {
 public:
  /// What is given by reference must outlive it.
  PeerTable(const logging::Logger& logger, tasks::Clock& clock, prom::Registry& registry);

  /// Those of the addresses that hold an IP address, and aren't this instance's own, count as failed until they join.
  void SetInitialFailed(const std::vector<std::string>& addresses, std::string_view myAddress);

  void PeerJoin(const gossip::Node& node);
  void PeerLeave(const gossip::Node& node);
  void PeerUpdate(const gossip::Node& node);

  /// In the order in which they failed.
  std::vector<gossip::Node> Failed() const;
  /// Forgets the peers that failed at least `timeout` ago.
  void RemoveFailedPeers(Duration timeout);

 private:
  enum class PeerStatus { None, Alive, Failed };
  struct Peer {
    PeerStatus Status = PeerStatus::None;
    Instant LeaveTime{};
    gossip::Node Node;
  };

  const logging::Logger& logger;
  tasks::Clock& clock;

  mutable std::shared_mutex mutex;
  std::map<std::string, Peer, std::less<>> peers;
  std::vector<Peer> failedPeers;

  Metrics metrics;
  prom::Counter& left;
  prom::Counter& updated;
  prom::Counter& joined;
};

}  // namespace lumeris::alertmanager::cluster
