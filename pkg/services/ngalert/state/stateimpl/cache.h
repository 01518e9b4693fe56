#pragma once

#include <map>
#include <mutex>
#include <string_view>
#include <vector>

#include "pkg/services/ngalert/state/state.h"

namespace lumeris::ngalert::metrics {
struct State;
}

namespace lumeris::ngalert::state {

/// The present states of all alerts. Nobody holds its lock for longer than it takes to copy a list of pointers.
class Cache {
 public:
  /// The states of one rule, by `CacheID`.
  using States = std::vector<StatePtr>;

  States GetAll(int64_t orgID) const;
  /// Of all organisations.
  States GetAll() const;
  /// Empty for a rule without states.
  States GetStatesForRuleUID(const models::AlertRuleKey& key) const;

  /// All states of a rule.
  void Replace(const models::AlertRuleKey& key, States states);
  /// One state of its rule.
  void Set(const StatePtr& state);
  /// Forgets the rule, and returns its states.
  States RemoveByRuleUID(const models::AlertRuleKey& key);
  void Reset();

  void RecordMetrics(metrics::State& metrics) const;

 private:
  mutable std::mutex mutex;
  std::map<models::AlertRuleKey, States> rules;
};

}  // namespace lumeris::ngalert::state
