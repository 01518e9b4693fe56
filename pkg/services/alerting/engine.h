#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "pkg/components/null/float.h"
#include "pkg/models/alert.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::alerting {

inline constexpr errors::Named ErrAlertNotFound{"could not find alert"};

struct GetAlertsQuery {
  int64_t OrgId = 0;
  std::vector<std::string> State;  ///< "all" as the first matches all; "not_ok" excludes "ok".
  std::vector<int64_t> DashboardIDs;
  int64_t PanelId = 0;
  int64_t Limit = 0;
  std::string Query;                         ///< A part of the name.
  const user::SignedInUser* User = nullptr;  ///< Never null; outlives the call.
};

struct GetAlertStatesForDashboardQuery {
  int64_t OrgId = 0;
  int64_t DashboardId = 0;
};

/// Or resume.
struct PauseAlertCommand {
  int64_t OrgId = 0;
  std::vector<int64_t> AlertIds;
  bool Paused = false;
};

/// The alerts that were found in the saved dashboards. Safe to use from any thread.
class AlertStore {
 public:
  virtual ~AlertStore() = default;

  /// Of any organisation; `ErrAlertNotFound` when there is none.
  virtual Result<models::Alert> GetAlertById(const Context& ctx, int64_t id) = 0;

  /// By name, and only those whose dashboards the user may view. What is 0 or empty is no condition.
  virtual Result<std::vector<models::AlertListItemDTO>> HandleAlertsQuery(const Context& ctx,
                                                                          const GetAlertsQuery& query) = 0;

  virtual Result<std::vector<models::AlertStateInfoDTO>> GetAlertStatesForDashboard(
      const Context& ctx, const GetAlertStatesForDashboardQuery& query) = 0;

  /// Both answer how many alerts were changed.
  virtual Result<int64_t> PauseAlert(const Context& ctx, const PauseAlertCommand& command) = 0;
  /// Of all organisations.
  virtual Result<int64_t> PauseAllAlerts(const Context& ctx, bool paused) = 0;
};

struct EvalMatch {
  std::string Metric;
  null::Float Value;
};

struct ResultLogEntry {
  std::string Message;
  json::Value Data;
};

/// What came of one evaluation of an alert's rule.
struct EvalContext {
  bool Firing = false;
  models::AlertStateType State;  ///< The one that the rule would get.
  std::string ConditionEvals;
  std::optional<lumeris::Error> Error;
  std::vector<EvalMatch> EvalMatches;
  std::vector<ResultLogEntry> Logs;
  Time StartTime;
  Time EndTime;
};

/// Safe to use from any thread.
class AlertEngine {
 public:
  virtual ~AlertEngine() = default;

  /// Evaluates the alert of one panel of a dashboard that need not be stored like this, and changes nothing. Fails with
  /// a `ValidationError` for a faulty alert, and with `datasources::DataSourceAccessDeniedError`.
  virtual Result<EvalContext> AlertTest(const Context& ctx, int64_t orgID, const simplejson::Json& dashboard,
                                        int64_t panelID, const user::SignedInUser& user) = 0;
};

}  // namespace lumeris::alerting
