#pragma once

#include <optional>
#include <string>

#include "base/context/context.h"
#include "base/time/time.h"
#include "base/url/url.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/models/alert_rule.h"

// clang-format off
namespace lumeris::ngalert {
namespace eval { class Evaluator; }
namespace metrics { struct Scheduler; }
namespace state { class Manager; struct PreparedRule; }
}  // namespace lumeris::ngalert
// clang-format on

namespace lumeris::ngalert::schedule {

class AlertsSender;

/// An evaluation of a rule for one tick, or a follow-up to it.
struct Evaluation {
  Time ScheduledAt;
  models::AlertRulePtr Rule;
  std::string FolderTitle;  ///< Empty if unknown.
  /// 0 for the evaluation itself. If that failed, follow-ups come after this delay: they evaluate nothing, but only
  /// take over what other servers have found out.
  Duration FollowUpAfter{};
};

/// Evaluates rules and sends their alerts. The calls for one rule come one after the other; they block, and different
/// rules never wait for each other.
class RuleRunner {
 public:
  struct Dependencies {
    eval::Evaluator& Evaluator;
    state::Manager& StateManager;
    schedule::AlertsSender& AlertsSender;
    metrics::Scheduler& Metrics;
    tasks::Clock& Clock;
    Duration EvaluationTimeout;
    std::optional<url::URL> AppURL;
    bool DisableZephrinFolder = false;  ///< Alerts don't tell the folder of their rule.
  };

  explicit RuleRunner(const Dependencies& dependencies) : dependencies(dependencies) {}

  /// Changes and sends nothing once the context has ended. `prepared` is what the last evaluation of the rule left.
  /// Returns whether other servers are to be asked later, because it has failed and they may still find out more.
  bool Evaluate(const Context& ctx, const Evaluation& evaluation,
                std::shared_ptr<const state::PreparedRule>& prepared) const;

  /// Resolves the rule's alerts and forgets its states.
  void ClearState(const Context& ctx, const models::AlertRuleKey& key) const;

 private:
  void Prepare(const Evaluation& evaluation, std::shared_ptr<const state::PreparedRule>& prepared) const;

  const Dependencies dependencies;
  const log::Logger logger = log::New("ngalert");
};

}  // namespace lumeris::ngalert::schedule
