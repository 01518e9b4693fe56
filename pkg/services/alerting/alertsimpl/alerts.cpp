/*
 * Stores and queries alerts in the SQL database behind the AlertStore interface. Reads run in a
 * plain session and changes in a transaction. The list query is put together piece by piece, with
 * each value added beside its placeholder, while a state change locks the row, checks it and
 * writes it back. An empty error is stored as a blank, which the list query turns back into an
 * empty text.
 */
#include "pkg/services/alerting/alertsimpl/alerts.h"

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/models/errors.h"
#include "pkg/services/alerting/alert_store.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/sqlstore/sql_builder.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::alerting {
namespace {

using brelko::builder::Placeholders;
using db::DBSession;
using models::Alert;
using models::AlertListItemDTO;
using models::AlertStateInfoDTO;
using sqlstore::SQLBuilder;

/// What is stored in place of an empty text, because an update skips those.
constexpr std::string_view NoExecutionError = " ";

// The inner join leaves out alerts whose dashboard no longer exists. The text ends inside the
// WHERE clause, so each filter added to it has to begin with " AND".
constexpr std::string_view SelectListItems =
    "SELECT alert.id, alert.dashboard_id, alert.panel_id, alert.name, alert.state, alert.new_state_date,"
    " alert.eval_data, alert.eval_date, alert.execution_error,"
    " dashboard.uid AS dashboard_uid, dashboard.slug AS dashboard_slug"
    " FROM alert INNER JOIN dashboard ON dashboard.id = alert.dashboard_id"
    " WHERE alert.org_id = ?";

// Adds nothing for an empty list or when "all" comes first; "all" further back is compared like a
// state. The states "ok" and "paused" give " AND (state = ? OR state = ?)". The brackets keep the
// OR from undoing the filters before it.
void WriteInAnyState(const std::vector<std::string>& states, SQLBuilder& statement) {
  if (states.empty() || states.front() == "all") {
    return;
  }
  std::string_view separator = " AND (";
  for (std::string_view state : states) {
    // Also strips the prefix from the state, so "not_ok" binds "ok" to "state <> ?".
    const bool isExcluded = text::ConsumePrefix(state, "not_");
    statement.Write(text::Concat(separator, isExcluded ? "state <> ?" : "state = ?"), state);
    separator = " OR ";
  }
  statement.Write(")");
}

class SqlStore final : public AlertStore {
 public:
  SqlStore(db::DB& db, const setting::Cfg& cfg, const tasks::Clock& clock) : db(db), cfg(cfg), clock(clock) {}

  Result<Alert> GetAlertById(const Context& ctx, int64_t id) override {
    std::optional<Alert> found =
        TRY(db.FromSession(ctx, [&](DBSession& session) { return session.Get<Alert>("id = ?", id); }));
    if (!found) {
      return ErrAlertNotFound;
    }
    return std::move(*found);
  }

  Result<std::vector<Alert>> GetAllAlertQueryHandler(const Context& ctx) override {
    return db.FromSession(ctx, [&](DBSession& session) { return session.Asc("id").Find<Alert>(); });
  }

  Result<std::vector<AlertListItemDTO>> HandleAlertsQuery(const Context& ctx, const GetAlertsQuery& query) override {
    const migrator::Dialect& dialect = db.GetDialect();
    SQLBuilder statement(cfg, dialect);
    statement.Write(SelectListItems, query.OrgId);
    // Trimming only decides whether there is a filter. The pattern takes the text as it was given,
    // so spaces around it count in the match.
    if (!text::TrimSpace(query.Query).empty()) {
      statement.Write(text::Format(" AND alert.name %s ?", dialect.LikeStr()),
                      dialect.SearchPattern("%" + query.Query + "%"));
    }
    if (!query.DashboardIDs.empty()) {
      statement.Write(text::Format(" AND alert.dashboard_id IN (%s)", Placeholders(query.DashboardIDs.size())),
                      query.DashboardIDs);
    }
    if (query.PanelId != 0) {
      statement.Write(" AND alert.panel_id = ?", query.PanelId);
    }
    WriteInAnyState(query.State, statement);
    // Admins of the organisation skip the permission filter and see the alerts of all its
    // dashboards.
    if (query.User->OrgRole != roletype::RoleAdmin) {
      statement.WriteDashboardPermissionFilter(*query.User, models::PermissionType::View);
    }
    // The order and the limit must follow the last filter, since the text is built from left to
    // right.
    statement.Write(" ORDER BY name ASC");
    if (query.Limit > 0) {
      statement.Write(dialect.Limit(query.Limit));
    }
    auto alerts = TRY(db.FromSession(ctx, [&](DBSession& session) {
      return session.SQL(statement.Text(), statement.Args()).Find<AlertListItemDTO>();
    }));
    for (AlertListItemDTO& alert : alerts) {
      if (alert.ExecutionError == NoExecutionError) {
        alert.ExecutionError.clear();
      }
    }
    return alerts;
  }

  Result<std::vector<AlertStateInfoDTO>> GetAlertStatesForDashboard(
      const Context& ctx, const GetAlertStatesForDashboardQuery& query) override {
    // Both values always filter, unlike in HandleAlertsQuery: a dashboard id of 0 matches only
    // alerts stored with 0. The table is named because the result type is not the alert record
    // itself.
    return db.FromSession(ctx, [&](DBSession& session) {
      return session.Table("alert")
          .Where("org_id = ? AND dashboard_id = ?", query.OrgId, query.DashboardId)
          .Find<AlertStateInfoDTO>();
    });
  }

  Result<Alert> SetAlertState(const Context& ctx, const SetAlertStateCommand& command) override {
    return db.FromTransaction(ctx, [&](DBSession& session) -> Result<Alert> {
      // Locked, so that of two servers that come to the same state only one changes it.
      std::optional<Alert> alert = TRY(session.ForUpdate().Get<Alert>("id = ?", command.AlertId));
      if (!alert) {
        return ErrAlertNotFound;
      }
      // Checked before the comparison below, so setting a paused alert to paused also gives
      // ErrCannotChangeStateOnPausedAlert.
      if (alert->State == models::AlertStatePaused) {
        return models::ErrCannotChangeStateOnPausedAlert;
      }
      if (alert->State == command.State) {
        return models::ErrRequiresNewState;
      }
      alert->State = command.State;
      // Counted from the value read under the lock, so changes made at the same time don't lose a
      // count.
      alert->StateChanges++;
      alert->NewStateDate = clock.Now();
      alert->ExecutionError = command.Error.empty() ? NoExecutionError : command.Error;
      if (!command.EvalData.IsZero()) {
        alert->EvalData = command.EvalData;
      }
      TRY(session.ID(alert->Id).Update(*alert));
      return std::move(*alert);
    });
  }

  Result<int64_t> PauseAlert(const Context& ctx, const PauseAlertCommand& command) override {
    // Refused before a transaction is opened, so a command without ids is an error and not a count
    // of 0.
    if (command.AlertIds.empty()) {
      return errors::New("command contains no alertids");
    }
    return db.FromTransaction(ctx, [&](DBSession& session) {
      return session.In("id", command.AlertIds).Update(PausedOrResumed(command.Paused));
    });
  }

  Result<int64_t> PauseAllAlerts(const Context& ctx, bool paused) override {
    // No condition is set, so each alert row gets the same state and date, whatever state it had.
    return db.FromTransaction(ctx, [&](DBSession& session) { return session.Update(PausedOrResumed(paused)); });
  }

 private:
  // An alert with only the fields to change. The others keep their defaults, which the update
  // skips, so names and settings stay as stored. Resuming gives the unknown state and not the one
  // from before the pause.
  Alert PausedOrResumed(bool paused) const {
    return {.State = paused ? models::AlertStatePaused : models::AlertStateUnknown, .NewStateDate = clock.Now()};
  }

  // Held by reference: the database, the configuration and the clock must outlive the store.
  db::DB& db;
  const setting::Cfg& cfg;
  const tasks::Clock& clock;
};

}  // namespace

std::unique_ptr<AlertStore> ProvideAlertStore(db::DB& db, const setting::Cfg& cfg, const tasks::Clock& clock) {
  return std::make_unique<SqlStore>(db, cfg, clock);
}

}  // namespace lumeris::alerting
