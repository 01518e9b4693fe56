#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "pkg/components/null/float.h"
#include "pkg/models/alert.h"
#include "pkg/models/alert_notification.h"

/// The records that the API reads from requests and writes as answers.
namespace lumeris::dtos {

/// A notification channel of legacy alerting as the API shows it.
struct AlertNotification {
  int64_t Id = 0;
  std::string Uid;
  std::string Name;
  std::string Type;
  bool IsDefault = false;
  bool SendReminder = false;
  bool DisableResolveMessage = false;
  std::string Frequency;  ///< Such as "1h30m"; empty below one second.
  Time Created;
  Time Updated;
  simplejson::Json Settings;
  /// Which secure settings are set. Their values never leave the server.
  std::map<std::string, bool> SecureFields;
};
RECORD(AlertNotification);

AlertNotification NewAlertNotification(const models::AlertNotification& channel);

struct AlertNotificationLookup {
  int64_t Id = 0;
  std::string Uid;
  std::string Name;
  std::string Type;
  bool IsDefault = false;
};
RECORD(AlertNotificationLookup);

/// A channel that need not be stored, for a test notification.
struct NotificationTestCommand {
  int64_t ID = 0;
  std::string Name;
  std::string Type;
  bool SendReminder = false;
  bool DisableResolveMessage = false;
  std::string Frequency;
  simplejson::Json Settings;
  std::map<std::string, std::string> SecureSettings;
};
RECORD(NotificationTestCommand);

struct AlertTestCommand {
  simplejson::Json Dashboard;
  int64_t PanelId = 0;
};
RECORD(AlertTestCommand);

struct EvalMatch {
  std::map<std::string, std::string> Tags;
  std::string Metric;
  null::Float Value;
};
RECORD(EvalMatch);

struct AlertTestResultLog {
  std::string Message;
  json::Value Data;
};
RECORD(AlertTestResultLog);

struct AlertTestResult {
  bool Firing = false;
  models::AlertStateType State;
  std::string ConditionEvals;
  std::string TimeMs;  ///< Such as "12.345ms".
  std::string Error;
  std::vector<EvalMatch> EvalMatches;
  std::vector<AlertTestResultLog> Logs;
};
RECORD(AlertTestResult);

struct PauseAlertCommand {
  int64_t AlertId = 0;  ///< Not read: the path names the alert.
  bool Paused = false;
};
RECORD(PauseAlertCommand);

struct PauseAllAlertsCommand {
  bool Paused = false;
};
RECORD(PauseAllAlertsCommand);

}  // namespace lumeris::dtos
