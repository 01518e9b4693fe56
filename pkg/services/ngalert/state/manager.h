#pragma once

#include <functional>
#include <map>
#include <vector>

#include "pkg/services/ngalert/state/prepared_rule.h"
#include "pkg/services/ngalert/state/state.h"

namespace lumeris::ngalert::state {

struct RestoredRule {
  models::AlertRulePtr Rule;  ///< Of one that has been deleted, only the ids.
  /// First those that have ended because their series was gone or the rule was changed. The others may be of the same
  /// alerts, as after a move to another folder, and then they hold.
  std::vector<StatePtr> States;
};

/// Makes the states of what evaluations find, and keeps them over restarts. No call fails: what can't be stored is
/// logged, and tried again with the rule's next evaluations while the alert is there, unless they have something newer
/// for the same labels, and when the server stops.
///
/// The calls for one rule come one after the other, from whoever evaluates it; different rules never wait for each
/// other but to save, which many do at once.
class Manager : public AlertInstanceManager {
 public:
  /// Restores the states that were stored, and returns them by organisation. Called once, before any rule is evaluated.
  virtual std::map<int64_t, std::vector<RestoredRule>> Warm(const Context& ctx) = 0;

  using Tell = std::function<void(const std::vector<StatePtr>&)>;

  /// Moves the rule's states on. Hands those that the results name to `tell`, in the order of the results, then others
  /// that may have to be sent: when the evaluation failed, those that go on all the same, and otherwise those that
  /// ended because their series is gone. Only then does it save them, for a database that hangs must hold up no alert.
  ///
  /// Returns whether the evaluation failed here while other servers may still find out more: then `FollowOthers` is to
  /// be called soon.
  virtual bool ProcessEvalResults(const Context& ctx, const Time& evaluatedAt, const PreparedRule& rule,
                                  const eval::Results& results, const Tell& tell) = 0;

  /// Moves the rule's states on to what other servers have stored since the evaluation at `evaluatedAt`, the rule's
  /// last, which failed here. Hands those that this changes to `tell`. It is no evaluation, and saves nothing. Answers
  /// what `ProcessEvalResults` does.
  virtual bool FollowOthers(const Context& ctx, const Time& evaluatedAt, const PreparedRule& rule,
                            const Tell& tell) = 0;

  /// Forgets the rule's states, the stored ones too, and returns them. `ctx` must not be that of a rule that has been
  /// stopped. Only that alerts have ended stays stored for a while.
  virtual std::vector<StatePtr> ResetStateByRuleUID(const Context& ctx, const models::AlertRuleKey& key) = 0;

  /// Tries for the last time to store what evaluations couldn't, until `ctx` ends. No evaluation comes after it.
  virtual void SaveUnsaved(const Context& ctx) = 0;

  /// Puts states in the place of those that they were made from. It saves nothing.
  virtual void Put(const std::vector<StatePtr>& states) = 0;
};

}  // namespace lumeris::ngalert::state
