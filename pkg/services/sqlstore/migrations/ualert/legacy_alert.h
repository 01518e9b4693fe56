#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "base/json/value.h"
#include "base/records/records.h"
#include "base/time/duration.h"

namespace lumeris::brelko {
class Session;
}

/// What the upgrade reads of legacy alerts.
namespace lumeris::ualert {

/// An object of which only the type counts.
struct TypeJSON {
  std::string Type;
};
RECORD(TypeJSON);

struct ConditionEvalJSON {
  std::vector<double> Params;
  std::string Type;
};
RECORD(ConditionEvalJSON);

struct DashAlertQuery {
  std::vector<std::string> Params;  ///< The reference id, and the start and end of the time range.
  int64_t DatasourceID = 0;
  json::Value Model;
};
RECORD(DashAlertQuery);

struct DashAlertCondition {
  ConditionEvalJSON Evaluator;
  TypeJSON Operator;
  DashAlertQuery Query;
  TypeJSON Reducer;
};
RECORD(DashAlertCondition);

/// The channel that an alert notifies, by its uid or, in old alerts, by its id.
struct DashAlertNot {
  std::string UID;
  int64_t ID = 0;
};
RECORD(DashAlertNot);

struct DashAlertSettings {
  std::string NoDataState;
  std::string ExecutionErrorState;
  std::vector<DashAlertCondition> Conditions;
  json::Value AlertRuleTags;
  std::vector<DashAlertNot> Notifications;
};
RECORD(DashAlertSettings);

/// A row of the table "alert".
struct DashAlert {
  int64_t Id = 0;
  int64_t OrgId = 0;
  int64_t DashboardId = 0;
  int64_t PanelId = 0;
  std::string Name;
  std::string Message;
  int64_t Frequency = 0;  ///< In seconds.
  Duration For{};
  std::string State;
  std::string Settings;

  // Not in the table.
  DashAlertSettings ParsedSettings;
  std::string DashboardUID;  ///< Empty when the dashboard belongs to another organisation.
};
RECORD(DashAlert);

/// The uids of a table's rows by their organisation and id.
using UIDLookup = std::map<std::pair<int64_t, int64_t>, std::string>;

/// The uids of the data sources.
Result<UIDLookup> SlurpDSIDs(brelko::Session& session);

/// The alerts whose organisation and dashboard exist. Settings that can't be read are a `MigrationError`.
Result<std::vector<DashAlert>> SlurpDashAlerts(brelko::Session& session);

/// One alert that can't be moved, which ends the upgrade.
struct MigrationError {
  int64_t AlertId = 0;
  Error Err;

  std::string Text() const;
  Error Cause() const { return Err; }
};

}  // namespace lumeris::ualert
