#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/tasks/then.h"

namespace lumeris::prom {
class Registry;
}

namespace lumeris::alertmanager::cluster {

/// A change that fits into this many bytes goes from peer to peer by gossip; a larger one is sent to each of them. So
/// a state passes on what it received, if that was new to it, only up to this size.
inline constexpr size_t MaxGossipPacketSize = 700;

/// Something that all instances of a cluster keep alike: the silences and the notification log of an organisation.
/// Called from the cluster's threads, with none of its locks held.
class State {
 public:
  virtual ~State() = default;

  /// The whole state, for an instance that joins.
  virtual Result<std::string> MarshalBinary() const = 0;

  /// Takes in another instance's whole state, or a change of it. If it fails, nothing has changed.
  virtual Result<> Merge(std::string_view bytes) = 0;
};

/// Carries the changes of one state to the other instances. Destroying it takes the state away from the cluster: after
/// that the state is not called any more.
class ClusterChannel {
 public:
  virtual ~ClusterChannel() = default;

  /// Never waits, and never calls back, so it may be called under the state's own lock. Whether a change arrives is
  /// not told; what was lost comes with the next exchange of whole states.
  virtual void Broadcast(std::string change) = 0;
};

/// This instance among those that share the work. Without a cluster it is the first and only one.
class ClusterPeer {
 public:
  virtual ~ClusterPeer() = default;

  /// Whether the cluster has settled after the start.
  virtual bool Ready() const = 0;

  /// Calls `then` once the cluster has settled after the start, or with a failure when the context ends first.
  virtual void WaitReady(const Context& ctx, tasks::Then then) const = 0;

  /// This instance's place among all, from 0.
  virtual int Position() const = 0;

  /// Shares a state under a key that is the same on all instances. A later state under the same key takes its place.
  /// Both `state` and `registry` must outlive the channel.
  virtual std::unique_ptr<ClusterChannel> AddState(std::string_view key, State& state, prom::Registry& registry) = 0;
};

}  // namespace lumeris::alertmanager::cluster
