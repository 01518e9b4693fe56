/*
 * Holds what one evaluation tells to notifications: the title, the duration and the link to the
 * panel, along with the filling in of tags. The title and the link read the context's own copy of
 * the rule. The link uses the dashboard that `GetDashboardUID` has kept, if there is one.
 */
#include "pkg/services/alerting/eval_context.h"

#include "base/text/strings.h"
#include "pkg/services/dashboards/dashboard_service.h"

namespace lumeris::alerting {

DESCRIBE(EvalMatch, FIELD(Value, .json = "value"), FIELD(Metric, .json = "metric"),
         FIELD(Tags, .json = "tags", .emptyAsNull = true));

std::string EvaluateTemplate(std::string_view text, const std::map<std::string, std::string>& values) {
  std::string filled;
  while (!text.empty()) {
    // Without another placeholder this is the rest of the text, and what remains is empty.
    const size_t start = std::min(text.find("${"), text.size());
    filled += text.substr(0, start);
    text.remove_prefix(start);
    const size_t end = text.find('}');
    const auto value = end == std::string_view::npos ? values.end() : values.find(std::string(text.substr(2, end - 2)));
    if (value != values.end()) {
      filled += value->second;
      text.remove_prefix(end + 1);
    } else {
      // Copies just the "${" and goes on right behind it, so a placeholder further in is still
      // found: with "a" for host, "${x${host}" becomes "${xa".
      filled += text.substr(0, 2);
      // The text may be empty here, and removing more than there is would be undefined.
      text.remove_prefix(std::min<size_t>(2, text.size()));
    }
  }
  return filled;
}

// `PrevAlertState` and `RuleName` read the member, as the parameter has been moved from by then.
// This relies on `Rule` being declared before them.
EvalContext::EvalContext(alerting::Rule rule, const Time& now, std::string appURL,
                         dashboards::DashboardService* dashboards)
    : Rule(std::move(rule)),
      PrevAlertState(Rule.State),
      RuleName(Rule.Name),
      StartTime(now),
      appURL(std::move(appURL)),
      dashboards(dashboards) {}

Result<StateDescription> EvalContext::GetStateModel() const {
  static const std::pair<models::AlertStateType, StateDescription> models[] = {
      {models::AlertStateOK, {"#36a64f", "OK"}},
      {models::AlertStateNoData, {"#888888", "No Data"}},
      {models::AlertStateUnknown, {"#888888", "Unknown"}},
      {models::AlertStateAlerting, {"#D63232", "Alerting"}},
  };
  for (const auto& [state, model] : models) {
    if (state == Rule.State) {
      return model;
    }
  }
  return errors::Format("Unknown rule state for alert %s", Rule.State);
}

Result<std::string> EvalContext::GetNotificationTitle() const {
  const StateDescription model = TRY(GetStateModel());
  // Uses the name with the tags filled in, not `RuleName`.
  return text::Concat("[", model.Text, "] ", Rule.Name);
}

double EvalContext::GetDurationMs() const {
  // Needs `EndTime` to be set; fractions of a millisecond are kept.
  return std::chrono::duration<double, std::milli>(EndTime - StartTime).count();
}

Result<dashboards::DashboardRef> EvalContext::GetDashboardUID(const Context& ctx) {
  if (dashboardRef == nullptr) {
    dashboardRef =
        std::make_shared<const dashboards::DashboardRef>(TRY(dashboards->GetDashboardUIDById(ctx, Rule.DashboardID)));
  }
  return *dashboardRef;
}

Result<std::string> EvalContext::GetRuleURL(const Context& ctx) const {
  // Must come first, since a test run may have no dashboard service.
  if (IsTestRun) {
    return appURL;
  }
  const dashboards::DashboardRef dashboard =
      dashboardRef != nullptr ? *dashboardRef : TRY(dashboards->GetDashboardUIDById(ctx, Rule.DashboardID));
  // `appURL` brings its own slash, so what follows is such as
  // "d/abc/cpu?tab=alert&viewPanel=2&orgId=1".
  return text::Format("%sd/%s/%s?tab=alert&viewPanel=%d&orgId=%d", appURL, dashboard.Uid, dashboard.Slug, Rule.PanelID,
                      Rule.OrgID);
}

}  // namespace lumeris::alerting
