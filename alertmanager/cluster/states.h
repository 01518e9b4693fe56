#pragma once

#include <map>
#include <memory>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <vector>

#include "alertmanager/cluster/cluster_peer.h"

namespace lumeris::alertmanager::cluster {

/// A state that the cluster shares, for as long as its owner lets it.
class SharedState {
 public:
  SharedState(std::string_view key, State& state) : Key(key), state(&state) {}

  const std::string Key;

  /// After `TakeAway` these two do nothing and succeed; `MarshalBinary` then returns `std::nullopt`.
  Result<std::optional<std::string>> MarshalBinary() const;
  Result<> Merge(std::string_view bytes) const;

  /// Waits until nobody uses the state any more.
  void TakeAway();

 private:
  mutable std::shared_mutex mutex;
  State* state;
};

/// The states by their keys. Safe to use from any thread; its lock is never held while a state is at work.
class States {
 public:
  /// Takes the place of an earlier state under the same key.
  std::shared_ptr<SharedState> Add(std::string_view key, State& state);
  /// Leaves a later state under the same key alone.
  void Remove(const std::shared_ptr<SharedState>& state);

  /// Null when there is none.
  std::shared_ptr<SharedState> Find(std::string_view key) const;
  std::vector<std::shared_ptr<SharedState>> All() const;

 private:
  mutable std::shared_mutex mutex;
  std::map<std::string, std::shared_ptr<SharedState>, std::less<>> states;
};

}  // namespace lumeris::alertmanager::cluster
