#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/services/ngalert/models/alert_instance.h"
#include "pkg/services/ngalert/state/state.h"

namespace lumeris::ngalert::state {

/// The states of one rule by `CacheID`.
using StatesByID = std::map<std::string, StatePtr, std::less<>>;

/// Whether the state is there because an evaluation failed, and not in spite of that.
bool IsMadeByError(const State& state, const models::AlertRule& rule);

/// Of each rule that can't be evaluated now, the last evaluation that didn't fail. Safe to use from any thread.
class LastSuccesses {
 public:
  /// `states` are the rule's before an evaluation that failed; after a restart, those that were stored. When there are
  /// none, returns `evaluatedAt`: what other servers have stored so far counts as seen, for it may be of an earlier
  /// version of the rule. The result stays the same until an evaluation of the rule doesn't fail.
  Time Find(const models::AlertRuleKey& key, const Time& evaluatedAt, const StatesByID& states);

  /// Called when the rule can be evaluated again, or starts anew. Returns nothing if its last evaluation didn't fail.
  std::optional<Time> Forget(const models::AlertRuleKey& key);

 private:
  std::mutex mutex;
  std::map<models::AlertRuleKey, Time> successes;
};

/// What other servers know of a rule whose evaluation fails here: the states that they have stored since the last one
/// that didn't fail. Errors don't count: other servers that can't reach the data source store them, too.
class PeerStates {
 public:
  /// There are none.
  PeerStates() = default;

  /// `states` are all that are stored of the rule. The first evaluation that doesn't fail again needs them, too, for
  /// other servers may have seen an alert pending for longer.
  PeerStates(models::AlertRulePtr rule, const Time& evaluatedAt, bool fails, const Time& lastSuccess,
             std::vector<models::AlertInstance> states);

  /// Whether another server still reaches the data source.
  bool CanQuery() const { return canQuery; }

  /// Whether another server has stored what it found out at the time of this evaluation. Until the next one, there will
  /// be nothing newer.
  bool HaveFinished() const { return haveFinished; }

  using Restore = std::function<StatePtr(const models::AlertInstance&)>;

  /// Begins and ends alerts in `states` as other servers have done. Returns those that are resolved by this.
  std::vector<StatePtr> ApplyTo(StatesByID& states, const Restore& restore);

  /// Whether `ApplyTo` has decided the state of the alert, so that the failed evaluation doesn't change it.
  bool HaveSettled(std::string_view cacheID) const { return settled.contains(cacheID); }

  /// Whether the state of the alert was stored so lately that none which was made by an error may replace it.
  bool HaveStored(std::string_view cacheID) const;

 private:
  enum class Decision : uint8_t {
    Own,     ///< Other servers say nothing of the alert.
    Theirs,  ///< It is in the state that they have stored.
    Ended,
  };

  bool IsNews(const models::AlertInstance& instance) const;
  /// Whether `evaluation` was the rule's last one before this or a later one, on whatever server.
  bool IsRecent(const Time& evaluation) const;

  // A null pointer stands for an alert that is not there, or not stored.

  const models::AlertInstance* Find(std::string_view cacheID) const;
  Decision Decide(const State* own, const models::AlertInstance* instance) const;
  StatePtr Join(const State* own, const models::AlertInstance& instance, const Restore& restore) const;
  StatePtr End(const State& own, const models::AlertInstance* instance) const;

  models::AlertRulePtr rule;
  Time evaluatedAt;
  bool fails = false;
  Time lastSuccess;
  std::map<std::string, models::AlertInstance, std::less<>> stored;  ///< By `CacheID`.
  bool canQuery = false;
  bool haveFinished = false;
  std::set<std::string, std::less<>> settled;
};

}  // namespace lumeris::ngalert::state
