/*
 * Runs one evaluation or follow-up of a rule and passes the resulting alerts to the sender. The
 * runner keeps nothing between calls: the caller holds the prepared rule and hands it in each
 * time, and the state manager keeps the states. An evaluation goes from the evaluator through the
 * state manager, which gets a callback that turns states into alerts and sends them. A follow-up
 * skips the evaluator and uses the same callback. Clearing a rule takes its states out of the
 * manager and sends them as stopped alerts.
 */
#include "pkg/services/ngalert/schedule/scheduleimpl/rule_runner.h"

#include "base/tasks/clock.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/services/ngalert/schedule/alerts.h"
#include "pkg/services/ngalert/schedule/schedule.h"
#include "pkg/services/ngalert/state/manager.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::ngalert::schedule {
namespace {

/// Rules are evaluated as a caller who may query every data source of the organisation, and do nothing else.
user::SignedInUser SchedulerUser(int64_t orgID) {
  static const user::PermissionSet permissions{
      {std::string(datasources::ActionQuery), {datasources::Scopes.GetResourceAllScope()}}};
  return {.UserID = -1,
          .OrgID = orgID,
          .OrgRole = roletype::RoleAdmin,
          .Login = "zephrin_scheduler",
          .IsServiceAccount = true,
          .Permissions = {{orgID, permissions}}};
}

/// For the log.
std::vector<std::string> Summary(const eval::Results& results) {
  std::vector<std::string> lines;
  for (const eval::Result& result : results) {
    lines.push_back(text::Format("%v {%v} %v", result.State, result.Instance, result.Error));
  }
  return lines;
}

}  // namespace

// Keeps the prepared rule while both the rule object and the extra labels are the same. The labels
// are compared too because a folder's title can change while the rule does not.
void RuleRunner::Prepare(const Evaluation& evaluation, std::shared_ptr<const state::PreparedRule>& prepared) const {
  const models::AlertRule& rule = *evaluation.Rule;
  data::Labels extraLabels{{std::string(models::NamespaceUIDLabel), rule.NamespaceUID},
                           {"alertname", rule.Title},
                           {std::string(models::RuleUIDLabel), rule.UID}};
  if (!dependencies.DisableZephrinFolder) {
    // An unknown title gives a label with an empty value. Once the title is known, the labels
    // differ and the rule is prepared again.
    extraLabels.emplace(models::FolderTitleLabel, evaluation.FolderTitle);
  }
  // Compares pointers, not contents. This works because the scheduler's Hold keeps the same object
  // for an unchanged version.
  if (!prepared || prepared->Rule != evaluation.Rule || prepared->ExtraLabels != extraLabels) {
    prepared = std::make_shared<const state::PreparedRule>(evaluation.Rule, std::move(extraLabels));
  }
}

bool RuleRunner::Evaluate(const Context& ctx, const Evaluation& evaluation,
                          std::shared_ptr<const state::PreparedRule>& prepared) const {
  Prepare(evaluation, prepared);
  const models::AlertRuleKey key = evaluation.Rule->GetKey();
  const auto sendStates = [&](const std::vector<state::StatePtr>& states) {
    const Duration lifetime = state::LifetimeOf(*evaluation.Rule) + dependencies.EvaluationTimeout;
    const definitions::PostableAlerts alerts =
        FromAlertStateToPostableAlerts(states, lifetime, dependencies.StateManager,
                                       dependencies.AppURL ? &*dependencies.AppURL : nullptr, dependencies.Clock);
    if (!alerts.PostableAlerts.empty()) {
      dependencies.AlertsSender.Send(ctx, key, alerts);
    }
  };
  // Returns before the metrics, so follow-ups don't count as evaluations. On true the scheduler
  // may plan another, with delays of 2s, 8s, 32s and so on.
  if (evaluation.FollowUpAfter > 0s) {
    return dependencies.StateManager.FollowOthers(ctx, evaluation.ScheduledAt, *prepared, sendStates);
  }

  const std::string org = std::to_string(key.OrgID);
  metrics::Scheduler& metrics = dependencies.Metrics;

  const eval::Results results =
      dependencies.Evaluator.ConditionEval(ctx, SchedulerUser(key.OrgID), prepared->Condition, evaluation.ScheduledAt);
  // Needs at least one result, even from a failed evaluation.
  const Duration duration = results.front().EvaluationDuration;
  metrics.EvalTotal.With({org}).Inc();
  metrics.EvalDuration.With({org}).Observe(std::chrono::duration<double>(duration).count());

  // Deleting the rule cancels this context. Going on could store states again for a rule that is
  // being cleared. Such an evaluation is in the total and the duration, but not in the failures.
  if (ctx.IsDone()) {
    logger.Debug("skip updating the state because the context has been cancelled", "rule_uid", key.UID, "org_id",
                 key.OrgID, "version", evaluation.Rule->Version, "now", evaluation.ScheduledAt);
    return false;
  }
  const bool failed = results.HasErrors();
  if (failed) {
    metrics.EvalFailures.With({org}).Inc();
  }
  // The level is checked first so that the summary of all results is built only if it is logged.
  if (const log::Level level = failed ? log::Level::Error : log::Level::Debug; logger.Enabled(level)) {
    logger.Log(level, failed ? "failed to evaluate alert rule" : "alert rule evaluated", "rule_uid", key.UID, "org_id",
               key.OrgID, "version", evaluation.Rule->Version, "now", evaluation.ScheduledAt, "results",
               Summary(results), "duration", duration);
  }

  return dependencies.StateManager.ProcessEvalResults(ctx, evaluation.ScheduledAt, *prepared, results, sendStates);
}

void RuleRunner::ClearState(const Context& ctx, const models::AlertRuleKey& key) const {
  // The reset hands back the states it removes, and the stopped alerts are made from these.
  const std::vector<state::StatePtr> states = dependencies.StateManager.ResetStateByRuleUID(ctx, key);
  const definitions::PostableAlerts alerts =
      FromAlertsStateToStoppedAlert(states, dependencies.AppURL ? &*dependencies.AppURL : nullptr, dependencies.Clock);
  if (!alerts.PostableAlerts.empty()) {
    dependencies.AlertsSender.Send(ctx, key, alerts);
  }
}

}  // namespace lumeris::ngalert::schedule
