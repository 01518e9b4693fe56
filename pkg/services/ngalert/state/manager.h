#pragma once

#include <functional>
#include <map>
#include <vector>

#include "pkg/services/ngalert/state/prepared_rule.h"
#include "pkg/services/ngalert/state/state.h"

namespace lumeris::ngalert::state {

struct RestoredRule {
  models::AlertRulePtr Rule;  ///< If it has been deleted, only its ids are set.
  /// First the states that have ended because their series was gone or the rule was changed. A later one may be of the
  /// same alert, as after the rule's move to another folder, and then it counts.
  std::vector<StatePtr> States;
};

/// Makes states of the results of evaluations, and keeps them over restarts. No call fails: a state that can't be
/// stored is logged. It is tried again when the server stops, and with the rule's next evaluations while its alert is
/// there, unless these have a newer state for the same labels.
///
/// The calls for one rule come one after the other, from whoever evaluates it; different rules never wait for each
/// other but to save, which many do at once.
class Manager : public AlertInstanceManager {
 public:
  /// Restores the states that were stored, and returns them by organisation. Called once, before any rule is evaluated.
  virtual std::map<int64_t, std::vector<RestoredRule>> Warm(const Context& ctx) = 0;

  using SendStates = std::function<void(const std::vector<StatePtr>&)>;

  /// Updates the rule's states. Passes those that the results name to `sendStates`, in the order of the results, then
  /// others that may have to be sent: if the evaluation failed, those that go on all the same, and otherwise those of
  /// alerts that are resolved because their series is gone. Only then saves them: a database that hangs must delay no
  /// alert.
  ///
  /// Returns whether the evaluation failed here while other servers may still find out more: then `FollowOthers` is to
  /// be called soon.
  virtual bool ProcessEvalResults(const Context& ctx, const Time& evaluatedAt, const PreparedRule& rule,
                                  const eval::Results& results, const SendStates& sendStates) = 0;

  /// Updates the rule's states with what other servers have stored since its last evaluation, which was at
  /// `evaluatedAt` and failed here. Passes the states that this changes to `sendStates`. It is no evaluation, and saves
  /// nothing. Returns the same as `ProcessEvalResults`.
  virtual bool FollowOthers(const Context& ctx, const Time& evaluatedAt, const PreparedRule& rule,
                            const SendStates& sendStates) = 0;

  /// Forgets the rule's states, the stored ones too, and returns them. Only the ends of recent alerts stay stored, for
  /// a while. `ctx` must not be that of a rule that has been stopped.
  virtual std::vector<StatePtr> ResetStateByRuleUID(const Context& ctx, const models::AlertRuleKey& key) = 0;

  /// Stores what evaluations couldn't or didn't, until `ctx` ends. No evaluation comes after it.
  virtual void SaveUnsaved(const Context& ctx) = 0;

  /// Each of `states` replaces its rule's state with the same `CacheID`. Saves nothing.
  virtual void Put(const std::vector<StatePtr>& states) = 0;
};

}  // namespace lumeris::ngalert::state
