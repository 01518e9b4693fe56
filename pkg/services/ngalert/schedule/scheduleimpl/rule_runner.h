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

/// What a tick asks of a rule.
struct Evaluation {
  Time ScheduledAt;
  models::AlertRulePtr Rule;
  std::string FolderTitle;  ///< Empty if unknown.
  /// 0 for the evaluation itself. When that has failed, the same again with a time here only asks, so much later, what
  /// other servers have found out.
  Duration FollowUpAfter{};
};

/// Leads rules from their queries to the alerts that are sent. The calls for one rule come one after the other; they
/// block, and different rules never wait for each other.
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

  /// Ends the rule's alerts and forgets its states.
  void ClearState(const Context& ctx, const models::AlertRuleKey& key) const;

 private:
  void Prepare(const Evaluation& evaluation, std::shared_ptr<const state::PreparedRule>& prepared) const;

  const Dependencies dependencies;
  const log::Logger logger = log::New("ngalert");
};

}  // namespace lumeris::ngalert::schedule
