/*
 * Loads legacy alerts with their settings parsed, and the uids of data sources and dashboards. The
 * descriptions tie the fields of the records to JSON keys and table columns. Dashboards are joined
 * in memory: one query reads their uids into a lookup, and each alert then finds its own there by
 * organisation and id.
 */
#include "pkg/services/sqlstore/migrations/ualert/legacy_alert.h"

#include "base/json/json.h"
#include "base/text/format.h"
#include "brelko/session.h"

namespace lumeris::ualert {
namespace {

struct UIDRow {
  int64_t OrgID = 0;
  int64_t ID = 0;
  std::string UID;
};
DESCRIBE(UIDRow, FIELD(OrgID, .orm = "org_id"), FIELD(ID, .orm = "id"), FIELD(UID, .orm = "uid"));

// The query must yield org_id, id and uid, as described for `UIDRow`. No rows give an empty
// lookup, not an error.
Result<UIDLookup> ReadUIDs(brelko::Session& session, std::string_view query) {
  UIDLookup uids;
  for (UIDRow& row : TRY(session.SQL(query).Find<UIDRow>())) {
    uids[{row.OrgID, row.ID}] = std::move(row.UID);
  }
  return uids;
}

}  // namespace

DESCRIBE(TypeJSON, FIELD(Type, .json = "type"));

DESCRIBE(ConditionEvalJSON, FIELD(Params, .json = "params"), FIELD(Type, .json = "type"));

DESCRIBE(DashAlertQuery, FIELD(Params, .json = "params"), FIELD(DatasourceID, .json = "datasourceId"),
         FIELD(Model, .json = "model"));

DESCRIBE(DashAlertCondition, FIELD(Evaluator, .json = "evaluator"), FIELD(Operator, .json = "operator"),
         FIELD(Query, .json = "query"), FIELD(Reducer, .json = "reducer"));

DESCRIBE(DashAlertNot, FIELD(UID, .json = "uid"), FIELD(ID, .json = "id"));

DESCRIBE(DashAlertSettings, FIELD(NoDataState, .json = "noDataState"),
         FIELD(ExecutionErrorState, .json = "executionErrorState"), FIELD(Conditions, .json = "conditions"),
         FIELD(AlertRuleTags, .json = "alertRuleTags"), FIELD(Notifications, .json = "notifications"));

// The fields marked "-" are no columns; `SlurpDashAlerts` fills them after the query.
DESCRIBE(DashAlert, FIELD(Id), FIELD(OrgId), FIELD(DashboardId), FIELD(PanelId), FIELD(Name), FIELD(Message),
         FIELD(Frequency), FIELD(For), FIELD(State), FIELD(Settings), FIELD(ParsedSettings, .orm = "-"),
         FIELD(DashboardUID, .orm = "-"));

std::string MigrationError::Text() const {
  return text::Format("failed to migrate alert %d: %s", AlertId, Err);
}

Result<UIDLookup> SlurpDSIDs(brelko::Session& session) {
  return ReadUIDs(session, "SELECT org_id, id, uid FROM data_source");
}

Result<std::vector<DashAlert>> SlurpDashAlerts(brelko::Session& session) {
  // The subqueries leave out alerts whose organisation or dashboard is gone. FOR is a reserved
  // word in MySQL, hence the quotes around that column. The order by id also settles which of
  // several unreadable alerts is reported.
  auto alerts = TRY(session
                        .SQL("SELECT id, org_id, dashboard_id, panel_id, name, message, frequency, `for`, state, "
                             "settings FROM alert WHERE org_id IN (SELECT id from org) "
                             "AND dashboard_id IN (SELECT id from dashboard) ORDER BY id")
                        .Find<DashAlert>());
  const UIDLookup dashboardUIDs = TRY(ReadUIDs(session, "SELECT org_id, id, uid FROM dashboard"));
  for (DashAlert& alert : alerts) {
    // The first alert with unreadable settings ends the whole read, and the error carries its id.
    TRY_OR(json::Unmarshal(alert.Settings, alert.ParsedSettings), errors::Of(MigrationError{alert.Id, error}));
    // The query checks only that the dashboard exists, not whose it is. An alert of organisation 1
    // on dashboard 5 of organisation 2 looks for {1, 5}, finds nothing and gets an empty uid.
    const auto dashboardUID = dashboardUIDs.find({alert.OrgId, alert.DashboardId});
    alert.DashboardUID = dashboardUID != dashboardUIDs.end() ? dashboardUID->second : "";
  }
  return alerts;
}

}  // namespace lumeris::ualert
