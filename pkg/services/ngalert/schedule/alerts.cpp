#include "pkg/services/ngalert/schedule/alerts.h"

#include <algorithm>

#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/path.h"
#include "base/text/utf8.h"
#include "base/url/url.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"
#include "pkg/services/ngalert/models/image.h"
#include "pkg/services/ngalert/state/manager.h"
#include "pkg/setting/alerting.h"

namespace lumeris::ngalert::schedule {
namespace {

using alertmanager::models::LabelSet;
using alertmanager::models::PostableAlert;
using state::State;
using state::StatePtr;

std::string GeneratorURL(const State& state, const url::URL* appURL) {
  if (appURL == nullptr) {
    return "";
  }
  const std::string_view ruleUID = state.Labels.Get(models::RuleUIDLabel);
  if (ruleUID.empty()) {
    return appURL->String();
  }
  url::URL view = *appURL;
  view.Path = path::Join(view.Path, "/alerting/zephrin", ruleUID, "view");
  return view.String();
}

constexpr std::string_view NoDataName = "DatasourceNoData";
constexpr std::string_view ErrorName = "DatasourceError";

/// Alerts about the evaluation itself have names of their own, by which they can be routed.
void Rename(LabelSet& labels, std::string_view name) {
  std::string& alertName = labels["alertname"];
  if (!alertName.empty()) {
    labels["rulename"] = alertName;
  }
  alertName = name;
}

LabelSet LabelsOf(const State& state) {
  LabelSet labels(state.Labels.begin(), state.Labels.end());
  if (state.State == eval::State::NoData) {
    Rename(labels, NoDataName);
  } else if (state.State == eval::State::Error) {
    Rename(labels, ErrorName);
  }
  return labels;
}

PostableAlert ToPostableAlert(const State& state, LabelSet labels, const Time& endsAt, const Time& now,
                              const url::URL* appURL) {
  LabelSet annotations(state.Annotations.begin(), state.Annotations.end());
  // The token opens any picture, and everybody can read the tokens of others' alerts.
  annotations.erase(std::string(models::ImageTokenAnnotation));
  const auto annotate = [&](std::string_view name, std::string value) {
    if (!value.empty()) {
      annotations.insert_or_assign(std::string(name), std::move(value));
    }
  };
  annotate(models::ValuesAnnotation, text::ToValidUtf8(state.LastEvaluationString));  // It has the labels as they came.
  annotate(models::ImageTokenAnnotation, state.Image ? state.Image->Token : "");
  annotate("zephrin_state_reason", state.StateReason);
  annotate("__orgId__", state.OrgID != 0 ? text::FormatInt(state.OrgID) : "");
  return {.Annotations = std::move(annotations),
          .EndsAt = endsAt,
          .StartsAt = std::min({state.StartsAt, endsAt, now}),  // A state starts later only if the clock was set back.
          .Alert = {.GeneratorURL = GeneratorURL(state, appURL), .Labels = std::move(labels)}};
}

/// Whether only a change of the rule resolved the alert, after the last evaluation: the next one may find it firing.
bool MayGoOn(const State& state) {
  return state.StateReason == state::ReasonMissingSeries && state.EndsAt > state.LastEvaluationTime;
}

/// The latest time at which an alert can have been resolved, if only a later state of it is known.
Time LatestEnd(const State& later) {
  const bool isResolved = !later.EndsAt.IsZero() && later.EndsAt <= later.LastEvaluationTime;
  return isResolved ? later.EndsAt : later.LastEvaluationTime;
}

}  // namespace

definitions::PostableAlerts FromAlertStateToPostableAlerts(const std::vector<StatePtr>& states, Duration lifetime,
                                                           state::Manager& manager, const url::URL* appURL,
                                                           const tasks::Clock& clock) {
  const Time now = clock.Now();
  definitions::PostableAlerts alerts;
  std::vector<StatePtr> sent;
  for (const StatePtr& state : states) {
    if (!state->NeedsSending(now)) {
      continue;
    }
    const Time endsAt = state->Fires() ? now + lifetime : std::min(state->EndsAt, now);
    alerts.PostableAlerts.push_back(ToPostableAlert(*state, LabelsOf(*state), endsAt, now, appURL));
    if (state->StateReason != state::ReasonMissingSeries) {  // Else the manager has forgotten it.
      State noted = *state;
      noted.LastSentAt = now;
      sent.push_back(std::make_shared<const State>(std::move(noted)));
    }
  }
  manager.Put(sent);
  return alerts;
}

definitions::PostableAlerts FromAlertsStateToStoppedAlert(const std::vector<StatePtr>& states, const url::URL* appURL,
                                                          const tasks::Clock& clock) {
  const Time now = clock.Now();
  definitions::PostableAlerts alerts;
  for (const StatePtr& state : states) {
    if (state->Fires()) {
      alerts.PostableAlerts.push_back(ToPostableAlert(*state, LabelsOf(*state), now, now, appURL));
    }
  }
  return alerts;
}

definitions::PostableAlerts FromRestoredStates(const std::vector<state::RestoredRule>& rules,
                                               const notifier::IsNotifiedAsFiring& isNotifiedAsFiring,
                                               const setting::UnifiedAlertingSettings& cfg, const url::URL* appURL,
                                               const tasks::Clock& clock) {
  const Time now = clock.Now();
  definitions::PostableAlerts alerts;
  for (const auto& [rule, states] : rules) {
    const Duration lifetime = std::max(state::LifetimeOf(*rule), 3 * cfg.MinInterval) + cfg.EvaluationTimeout;
    for (const StatePtr& state : states) {
      const auto add = [&](eval::State kind, const LabelSet& labels) {
        const bool isAlert = kind == eval::State::Alerting;
        // Missing data don't resolve an alert. If they stay away, it expires.
        const bool goesOn = state->State == kind || (isAlert && state->State == eval::State::NoData) || MayGoOn(*state);
        if ((isAlert && state->State == kind) || isNotifiedAsFiring(labels)) {
          const Time endsAt = goesOn ? now + lifetime : std::min(LatestEnd(*state), now);
          alerts.PostableAlerts.push_back(ToPostableAlert(*state, labels, endsAt, now, appURL));
        }
      };
      LabelSet labels(state->Labels.begin(), state->Labels.end());
      add(eval::State::Alerting, labels);
      Rename(labels, NoDataName);
      add(eval::State::NoData, labels);
      labels["alertname"] = ErrorName;
      add(eval::State::Error, labels);
      for (const models::AlertQuery& query : rule->Data) {  // Which of them had failed isn't stored.
        labels["ref_id"] = query.RefID;
        labels["datasource_uid"] = query.DatasourceUID;
        add(eval::State::Error, labels);
      }
    }
  }
  return alerts;
}

}  // namespace lumeris::ngalert::schedule
