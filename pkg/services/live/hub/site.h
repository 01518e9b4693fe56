#pragma once

#include <mutex>
#include <shared_mutex>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "base/prom/registry.h"
#include "base/tasks/group.h"
#include "pkg/services/live/hub/channel.h"
#include "pkg/services/live/hub/cluster.h"
#include "pkg/services/live/hub/node.h"
#include "pkg/services/live/hub/notice.h"

namespace lumeris::hub {

class Session;

/// The clients and channels of this server. Safe to use from any thread.
class Site {
 public:
  explicit Site(Node::Options options);
  ~Site();

  tasks::Clock& Clock() const { return options.Clock; }
  const logging::Logger& Log() const { return options.Log; }

  Result<> Join(const std::string& redisAddress);
  /// The other servers; null when there are none.
  hub::Cluster* Cluster() const { return cluster.get(); }

  /// Returns how many clients there are with this one; 0 once nobody is let in.
  int64_t Enter(const std::shared_ptr<Session>& session);
  void Forget(const std::shared_ptr<Session>& session);
  void DisconnectAll(const CloseReason& reason);

  /// Runs a client's job on a thread of its own; the end of the site waits for it. False when the system has no thread.
  bool StartTask(std::move_only_function<void()> job);

  std::shared_ptr<Subscription> Subscribe(std::shared_ptr<Session> session, const std::string& channel);
  void Unsubscribe(const Subscription& subscription);
  /// Null when the channel has no subscribers here.
  std::shared_ptr<Channel> Find(const std::string& channel) const;

  /// To the subscribers on this server.
  void Deliver(const std::string& channel, const Notice& notice);
  /// To those on all servers.
  Result<> Publish(const std::string& channel, const Notice& notice);

  Statistics Count() const;

  prom::Counter& MessagesSent;
  prom::Counter& SlowClients;

 private:
  const Node::Options options;

  mutable std::shared_mutex mutex;
  bool isClosed = false;
  std::unordered_set<std::shared_ptr<Session>> sessions;
  std::unordered_map<std::string, std::shared_ptr<Channel>> channels;
  std::atomic<int64_t> subscriptions = 0;

  std::unique_ptr<hub::Cluster> cluster;

  const prom::CallbackGauge& clientsGauge;
  const prom::CallbackGauge& subscriptionsGauge;

  tasks::Group jobs{{}, tasks::Group::OnFailure::KeepGoing};
};

}  // namespace lumeris::hub
