/*
 * Acts on a finished evaluation: counts it, stores and annotates a change of state, and passes it
 * to the notifier. The store comes before the notifier because it returns the `StateChanges` that
 * the notifier's claims carry. If the alert is paused, or the store has the state already,
 * handling ends there, without annotation or message. Other failures to store, annotate or send
 * are logged and don't stop the steps that follow.
 */
#include "pkg/services/alerting/engineimpl/result_handler.h"

#include "base/json/json.h"
#include "base/tasks/clock.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/models/errors.h"
#include "pkg/services/alerting/alert_store.h"
#include "pkg/services/annotations/annotations.h"

namespace lumeris::alerting {
namespace {

/// What is kept of an evaluation, for the list of alerts and the annotation.
Result<simplejson::Json> EvalDataOf(const EvalContext& evaluation) {
  // Stays an empty object when there is nothing to tell. An error hides missing data: an
  // evaluation with both gets "error" and no "noData".
  json::Value data = json::Value::Object();
  if (!evaluation.EvalMatches.empty()) {
    data.Set("evalMatches", TRY(json::ToValue(evaluation.EvalMatches)));
  }
  if (evaluation.Error) {
    data.Set("error", evaluation.Error->Text());
  } else if (evaluation.NoDataFound) {
    data.Set("noData", true);
  }
  return simplejson::Json(std::move(data));
}

}  // namespace

Result<> ResultHandler::Handle(const Context& ctx, EvalContext& evaluation) const {
  Rule& rule = evaluation.Rule;
  // Counts each evaluation under its state, whether or not that has changed.
  dependencies.Metrics.AlertingResult.With({rule.State.String()}).Inc();
  if (rule.State != evaluation.PrevAlertState) {
    logger.Info("New state change", "ruleId", rule.ID, "newState", rule.State, "prev state", evaluation.PrevAlertState);
    const simplejson::Json data = TRY(EvalDataOf(evaluation));
    // Set even if another server stores the change, or nobody can: the time that a rule is pending begins now.
    rule.LastStateChange = dependencies.Clock.Now();
    const Result<models::Alert> stored =
        dependencies.Alerts.SetAlertState(ctx, {.AlertId = rule.ID,
                                                .State = rule.State,
                                                .Error = std::string(evaluation.Error ? evaluation.Error->Text() : ""),
                                                .EvalData = data});
    if (stored) {
      // Has to be taken over before `SendIfNeeded`, which hands it to the store with each claim.
      rule.StateChanges = stored->StateChanges;
    } else if (stored.Err().Is(models::ErrCannotChangeStateOnPausedAlert)) {
      logger.Error("Cannot change state on alert that's paused", "error", stored.Err());
      return stored.Err();
    } else if (stored.Err().Is(models::ErrRequiresNewState)) {
      logger.Info("Alert already updated");
      // Whoever stored the state first also sees to the annotation and the messages. Going on
      // would double them.
      return {};
    } else {
      // Goes on regardless: people are still told of the change when it can't be stored.
      // `StateChanges` then keeps its old value.
      logger.Error("Failed to save state", "error", stored.Err());
    }
    Annotate(ctx, evaluation, data);
  }

  // Reached for unchanged states too, as it is up to each notifier whether to send. A failure is
  // only logged, so `Handle` still succeeds. Running out of time or being cancelled is logged at
  // debug level.
  if (const Result<> sent = notifier.SendIfNeeded(ctx, evaluation); !sent) {
    if (sent.Err().Is(ErrCanceled)) {
      logger.Debug("handler.notifier.SendIfNeeded returned context.Canceled");
    } else if (sent.Err().Is(ErrDeadlineExceeded)) {
      logger.Debug("handler.notifier.SendIfNeeded returned context.DeadlineExceeded");
    } else {
      logger.Error("handler.notifier.SendIfNeeded failed", "err", sent.Err());
    }
  }
  return {};
}

// Returns nothing, because a lost annotation must not keep the messages from being sent.
void ResultHandler::Annotate(const Context& ctx, const EvalContext& evaluation, const simplejson::Json& data) const {
  const Rule& rule = evaluation.Rule;
  const Result<annotations::Item> saved =
      dependencies.Annotations.Save(ctx, {.OrgId = rule.OrgID,
                                          .DashboardId = rule.DashboardID,
                                          .PanelId = rule.PanelID,
                                          .AlertId = rule.ID,
                                          .PrevState = evaluation.PrevAlertState.String(),
                                          .NewState = rule.State.String(),
                                          .Epoch = dependencies.Clock.Now().UnixMilli(),
                                          .Data = data});
  if (!saved) {
    logger.Error("Failed to save annotation for new alert state", "error", saved.Err());
  }
}

}  // namespace lumeris::alerting
