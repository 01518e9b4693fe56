#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/components/null/float.h"
#include "pkg/services/alerting/rule.h"

namespace lumeris::dashboards {
class DashboardService;
struct DashboardRef;
}  // namespace lumeris::dashboards

namespace lumeris::alerting {

/// A series as a condition saw it.
struct EvalMatch {
  null::Float Value;
  std::string Metric;                       ///< The series' name.
  std::map<std::string, std::string> Tags;  ///< In JSON null when there are none.
};
RECORD(EvalMatch);

struct ResultLogEntry {
  std::string Message;
  json::Value Data;
};

/// `text` with each "${tag}" filled in for which there is a value. Filled-in values stay as they are, even when one
/// looks like a placeholder.
std::string EvaluateTemplate(std::string_view text, const std::map<std::string, std::string>& values);

/// How notifications show a state.
struct StateDescription {
  std::string_view Color;  ///< Such as "#D63232".
  std::string_view Text;
};

/// One evaluation of a rule: what went in, what came out, and what notifications tell of it. For one task at a time, or
/// for several while none of them changes it.
struct EvalContext {
  /// `appURL` is the console's address with a slash at its end. `dashboards` outlives this, and may be null for a test
  /// run.
  EvalContext(alerting::Rule rule, const Time& now, std::string appURL, dashboards::DashboardService* dashboards);

  /// How the state of `Rule` is shown. Fails for "pending", "paused" and whatever is no state.
  Result<StateDescription> GetStateModel() const;

  /// Such as "[Alerting] CPU high". Fails like `GetStateModel`.
  Result<std::string> GetNotificationTitle() const;

  double GetDurationMs() const;

  /// Of the rule's dashboard. Asks the dashboard service until a call has succeeded.
  Result<dashboards::DashboardRef> GetDashboardUID(const Context& ctx);

  /// The address of the rule's panel; in a test run that of the console. Asks the dashboard service itself unless
  /// `GetDashboardUID` has succeeded.
  Result<std::string> GetRuleURL(const Context& ctx) const;

  /// This evaluation's own copy. Until the evaluation has ended, its `State` is `PrevAlertState`.
  alerting::Rule Rule;
  models::AlertStateType PrevAlertState;
  /// The rule's name as it was written: for notifications, the one in `Rule` is filled in with the tags of all series.
  std::string RuleName;

  bool IsTestRun = false;  ///< Nothing is stored, and the conditions write into `Logs`.
  bool IsDebug = false;    ///< The conditions also write their queries there.

  bool Firing = false;
  bool NoDataFound = false;
  std::vector<EvalMatch> EvalMatches;  ///< The series that fired.
  std::vector<EvalMatch> AllMatches;
  /// When the alert is resolved, the series that fired in the evaluation before. None after a restart.
  std::vector<EvalMatch> ResolvedMatches;
  std::vector<ResultLogEntry> Logs;
  std::optional<lumeris::Error> Error;  ///< Of the first condition that failed.
  std::string ConditionEvals;           ///< Such as "[true AND false] = false".
  Time StartTime;
  Time EndTime;

  // The image of the panel; each empty when there is none.
  std::string ImagePublicURL;
  std::string ImageOnDiskPath;

 private:
  std::string appURL;
  dashboards::DashboardService* dashboards;
  std::shared_ptr<const dashboards::DashboardRef> dashboardRef;
};

}  // namespace lumeris::alerting
