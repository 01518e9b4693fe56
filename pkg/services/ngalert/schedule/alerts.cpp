#include "pkg/services/ngalert/schedule/alerts.h"

#include <algorithm>

#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/path.h"
#include "base/url/url.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"
#include "pkg/services/ngalert/models/image.h"
#include "pkg/services/ngalert/state/manager.h"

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

/// Alerts about the evaluation itself have names of their own, by which they can be routed.
void Rename(LabelSet& labels, std::string_view name) {
  std::string& alertName = labels["alertname"];
  if (!alertName.empty()) {
    labels["rulename"] = alertName;
  }
  alertName = name;
}

PostableAlert StateToPostableAlert(const State& state, const Time& endsAt, const Time& now, const url::URL* appURL) {
  LabelSet labels(state.Labels.begin(), state.Labels.end());
  LabelSet annotations(state.Annotations.begin(), state.Annotations.end());
  const auto annotate = [&](std::string_view name, std::string value) {
    if (!value.empty()) {
      annotations.insert_or_assign(std::string(name), std::move(value));
    }
  };
  annotate("__value_string__", state.LastEvaluationString);
  annotate(models::ImageTokenAnnotation, state.Image ? state.Image->Token : "");
  annotate("zephrin_state_reason", state.StateReason);
  annotate("__orgId__", state.OrgID != 0 ? text::FormatInt(state.OrgID) : "");
  if (state.State == eval::State::NoData) {
    Rename(labels, "DatasourceNoData");
  } else if (state.State == eval::State::Error) {
    Rename(labels, "DatasourceError");
  }
  return {.Annotations = std::move(annotations),
          .EndsAt = endsAt,
          .StartsAt = std::min({state.StartsAt, endsAt, now}),  // Later only when the clock was set back.
          .Alert = {.GeneratorURL = GeneratorURL(state, appURL), .Labels = std::move(labels)}};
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
    alerts.PostableAlerts.push_back(StateToPostableAlert(*state, endsAt, now, appURL));
    if (state->StateReason != state::ReasonMissingSeries) {  // Those the manager has forgotten.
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
      alerts.PostableAlerts.push_back(StateToPostableAlert(*state, now, now, appURL));
    }
  }
  return alerts;
}

}  // namespace lumeris::ngalert::schedule
