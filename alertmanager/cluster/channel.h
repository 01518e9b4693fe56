#pragma once

#include <functional>
#include <string>
#include <vector>

#include "alertmanager/cluster/cluster_peer.h"
#include "alertmanager/cluster/metrics.h"
#include "base/gossip/node.h"
#include "base/tasks/queue.h"
#include "base/tasks/sleeper.h"

namespace lumeris::logging {
class Logger;
}

namespace lumeris::alertmanager::cluster {

/// Carries the changes of one state: small ones by gossip, large ones one after the other, each to all members at once.
class Channel : public ClusterChannel {
 public:
  struct Callbacks {
    std::function<void(std::string message)> Send;     ///< By gossip. May be called under any lock.
    std::function<std::vector<gossip::Node>()> Peers;  ///< Without this instance.
    std::function<Result<>(const Context& ctx, const gossip::Node& to, const std::string& message)> SendOversize;
  };

  /// Once `stop` has ended, large changes are no longer sent. What is given by reference must outlive it.
  Channel(std::string key, Callbacks callbacks, const logging::Logger& logger, const Context& stop, tasks::Clock& clock,
          prom::Registry& registry);

  void Broadcast(std::string change) override;

 private:
  void SendOversized(const Context& ctx);
  void SendTo(const Context& ctx, const gossip::Node& peer, const std::string& message);

  const std::string key;
  const Callbacks callbacks;
  const logging::Logger& logger;
  const Context stop;
  tasks::Clock& clock;

  Metrics metrics;
  prom::Histogram& duration;
  prom::Counter& failed;
  prom::Counter& dropped;
  prom::Counter& sent;

  tasks::Queue<std::string> oversized;
  tasks::Sleeper sending;
};

}  // namespace lumeris::alertmanager::cluster
