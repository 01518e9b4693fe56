#include "pkg/services/ngalert/state/stateimpl/unsaved.h"

#include <algorithm>
#include <iterator>

namespace lumeris::ngalert::state {

void Unsaved::Keep(const models::AlertRuleKey& key, States states) {
  if (!states.empty()) {
    const std::lock_guard lock(mutex);
    rules.insert_or_assign(key, std::move(states));
  }
}

Unsaved::States Unsaved::Take(const models::AlertRuleKey& key) {
  const std::lock_guard lock(mutex);
  auto found = rules.extract(key);
  return found ? std::move(found.mapped()) : States();
}

Unsaved::States Unsaved::TakeAll() {
  const std::lock_guard lock(mutex);
  States all;
  for (auto& [key, states] : rules) {
    std::ranges::move(states, std::back_inserter(all));
  }
  rules.clear();
  return all;
}

}  // namespace lumeris::ngalert::state
