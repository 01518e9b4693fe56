/*
 * Wraps states that others own, so that users may hold on to a wrapper after the owner has
 * withdrawn the state. Each call into a state holds the wrapper's shared lock, and TakeAway needs
 * it exclusively, so it returns only when running calls are done.
 */
#include "alertmanager/cluster/states.h"

#include <mutex>
#include <ranges>

namespace lumeris::alertmanager::cluster {

Result<std::optional<std::string>> SharedState::MarshalBinary() const {
  const std::shared_lock lock(mutex);
  if (state == nullptr) {
    return std::nullopt;
  }
  return TRY(state->MarshalBinary());
}

Result<> SharedState::Merge(std::string_view bytes) const {
  const std::shared_lock lock(mutex);
  return state != nullptr ? state->Merge(bytes) : Result<>();
}

void SharedState::TakeAway() {
  const std::lock_guard lock(mutex);
  state = nullptr;
}

std::shared_ptr<SharedState> States::Add(std::string_view key, State& state) {
  auto shared = std::make_shared<SharedState>(key, state);
  const std::lock_guard lock(mutex);
  states[shared->Key] = shared;
  return shared;
}

void States::Remove(const std::shared_ptr<SharedState>& state) {
  {
    const std::lock_guard lock(mutex);
    // The pointer is compared too, since the key may by now belong to a newer state.
    if (const auto held = states.find(state->Key); held != states.end() && held->second == state) {
      states.erase(held);
    }
  }
  // Outside the map's lock, because this may wait for a long merge while others call Find.
  state->TakeAway();
}

std::shared_ptr<SharedState> States::Find(std::string_view key) const {
  const std::shared_lock lock(mutex);
  const auto found = states.find(key);
  return found != states.end() ? found->second : nullptr;
}

std::vector<std::shared_ptr<SharedState>> States::All() const {
  const std::shared_lock lock(mutex);
  const auto all = std::views::values(states);
  return {all.begin(), all.end()};
}

}  // namespace lumeris::alertmanager::cluster
