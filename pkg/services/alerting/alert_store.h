#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/context/context.h"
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

struct SetAlertStateCommand {
  int64_t AlertId = 0;
  models::AlertStateType State;
  std::string Error;
  simplejson::Json EvalData;  ///< What is stored stays when this is empty.
};

/// Pauses alerts, or resumes them.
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

  /// Those of all organisations, in the order of their ids.
  virtual Result<std::vector<models::Alert>> GetAllAlertQueryHandler(const Context& ctx) = 0;

  /// By name, and only those whose dashboards the user may view. Zero and empty fields don't filter.
  virtual Result<std::vector<models::AlertListItemDTO>> HandleAlertsQuery(const Context& ctx,
                                                                          const GetAlertsQuery& query) = 0;

  virtual Result<std::vector<models::AlertStateInfoDTO>> GetAlertStatesForDashboard(
      const Context& ctx, const GetAlertStatesForDashboardQuery& query) = 0;

  /// Returns the changed alert. `models::ErrCannotChangeStateOnPausedAlert`, or `models::ErrRequiresNewState` when the
  /// alert already has the state: of several servers that see a change, one stores it.
  virtual Result<models::Alert> SetAlertState(const Context& ctx, const SetAlertStateCommand& command) = 0;

  /// Returns how many alerts were changed.
  virtual Result<int64_t> PauseAlert(const Context& ctx, const PauseAlertCommand& command) = 0;
  /// Of all organisations. Returns how many alerts were changed.
  virtual Result<int64_t> PauseAllAlerts(const Context& ctx, bool paused) = 0;
};

}  // namespace lumeris::alerting
