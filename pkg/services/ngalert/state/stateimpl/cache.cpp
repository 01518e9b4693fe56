#include "pkg/services/ngalert/state/stateimpl/cache.h"

#include <algorithm>
#include <array>

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/metrics/metrics.h"

namespace lumeris::ngalert::state {

Cache::States Cache::GetAll(int64_t orgID) const {
  const std::lock_guard lock(mutex);
  States all;
  for (auto rule = rules.lower_bound({orgID, ""}); rule != rules.end() && rule->first.OrgID == orgID; ++rule) {
    all.insert(all.end(), rule->second.begin(), rule->second.end());
  }
  return all;
}

Cache::States Cache::GetAll() const {
  const std::lock_guard lock(mutex);
  States all;
  for (const auto& [key, states] : rules) {
    all.insert(all.end(), states.begin(), states.end());
  }
  return all;
}

Cache::States Cache::GetStatesForRuleUID(const models::AlertRuleKey& key) const {
  const std::lock_guard lock(mutex);
  const auto rule = rules.find(key);
  return rule != rules.end() ? rule->second : States();
}

void Cache::Replace(const models::AlertRuleKey& key, States states) {
  const std::lock_guard lock(mutex);
  rules[key].swap(states);
}

void Cache::Set(const StatePtr& state) {
  const std::lock_guard lock(mutex);
  States& states = rules[state->GetRuleKey()];
  const auto place = std::ranges::lower_bound(states, state->CacheID, {},
                                              [](const StatePtr& held) -> const auto& { return held->CacheID; });
  if (place != states.end() && (*place)->CacheID == state->CacheID) {
    *place = state;
  } else {
    states.insert(place, state);
  }
}

Cache::States Cache::RemoveByRuleUID(const models::AlertRuleKey& key) {
  const std::lock_guard lock(mutex);
  const auto rule = rules.extract(key);
  return rule ? std::move(rule.mapped()) : States();
}

void Cache::Reset() {
  const std::lock_guard lock(mutex);
  rules.clear();
}

void Cache::RecordMetrics(metrics::State& metrics) const {
  std::array<int64_t, 5> byState{};
  std::map<int64_t, int64_t> rulesByOrg;
  {
    const std::lock_guard lock(mutex);
    for (const auto& [key, states] : rules) {
      ++rulesByOrg[key.OrgID];
      for (const StatePtr& state : states) {
        ++byState[static_cast<size_t>(state->State)];
      }
    }
  }
  for (const auto& [orgID, count] : rulesByOrg) {
    metrics.GroupRules.With({text::FormatInt(orgID)}).Set(static_cast<double>(count));
  }
  for (size_t i = 0; i < byState.size(); ++i) {
    const std::string name = text::AsciiLower(eval::String(static_cast<eval::State>(i)));
    metrics.AlertState.With({name}).Set(static_cast<double>(byState[i]));
  }
}

}  // namespace lumeris::ngalert::state
