#pragma once

#include <cstdint>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/ngalert/notifier/alertmanagers.h"

namespace lumeris::ngalert::models {
struct AlertRuleKey;
}

namespace lumeris::ngalert::schedule {

/// Takes the alerts of a rule on their way to the alert managers.
class AlertsSender {
 public:
  virtual ~AlertsSender() = default;

  /// Called by the evaluations of many rules at once. What can't be delivered is logged.
  virtual void Send(const Context& ctx, const models::AlertRuleKey& key, const definitions::PostableAlerts& alerts) = 0;

  /// Gives the organisation's own alert manager the alerts from before a restart. If alerts go to external ones only,
  /// it gets those of which it has notified, so that it also notifies of their end. Called once after a start, before
  /// anything is sent.
  virtual void RestoreAlerts(int64_t orgID, const notifier::FormerAlerts& alerts) = 0;
};

/// Evaluates every rule at its interval. Safe to use from any thread.
class ScheduleService {
 public:
  virtual ~ScheduleService() = default;

  /// Goes on until the context ends, and returns when no evaluation is left.
  virtual Result<> Run(const Context& ctx) = 0;

  // Called by those who change rules, once the change is committed. Neither call waits for an evaluation.

  /// Resolves the rule's alerts and starts it afresh, unless it runs with that version or a later one. Not to be called
  /// for a version that only regroups the rule, which is found at the next tick.
  virtual void UpdateAlertRule(const models::AlertRuleKey& key, int64_t lastVersion) = 0;

  /// Resolves the rules' alerts, and evaluates the rules no more.
  virtual void DeleteAlertRule(const std::vector<models::AlertRuleKey>& keys) = 0;
};

}  // namespace lumeris::ngalert::schedule
