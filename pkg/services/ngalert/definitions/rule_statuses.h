#pragma once

#include <string>
#include <vector>

#include "base/time/time.h"
#include "pkg/services/ngalert/models/alert_rule.h"

// The states of alerts and rules as Prometheus answers them.
namespace lumeris::ngalert::definitions {

struct DiscoveryBase {
  std::string Status;  ///< "success" or "error".
  std::string ErrorType;
  std::string Error;
};
RECORD(DiscoveryBase);

struct Alert {
  models::LabelMap Labels;
  models::LabelMap Annotations;
  std::string State;
  Time ActiveAt;
  std::string Value;
};
RECORD(Alert);

struct AlertDiscovery {
  std::vector<Alert> Alerts;
};
RECORD(AlertDiscovery);

struct AlertResponse : DiscoveryBase {
  AlertDiscovery Data;
};
RECORD(AlertResponse);

/// Durations are in seconds.
struct AlertingRule {
  std::string State;  ///< "inactive", "pending" or "firing".
  std::string Name;
  std::string Query;
  double Duration = 0;  ///< For how long the condition must hold.
  models::LabelMap Annotations;
  std::vector<Alert> Alerts;
  models::LabelMap Labels;
  std::string Health;  ///< Ours: "ok", "nodata" or "error".
  std::string LastError;
  std::string Type;
  Time LastEvaluation;
  double EvaluationTime = 0;
};
RECORD(AlertingRule);

/// Durations are in seconds.
struct RuleGroup {
  std::string Name;
  std::string File;  ///< Ours: the folder's title.
  std::vector<AlertingRule> Rules;
  double Interval = 0;
  Time LastEvaluation;
  double EvaluationTime = 0;
};
RECORD(RuleGroup);

struct RuleDiscovery {
  std::vector<RuleGroup> RuleGroups;
};
RECORD(RuleDiscovery);

struct RuleResponse : DiscoveryBase {
  RuleDiscovery Data;
};
RECORD(RuleResponse);

}  // namespace lumeris::ngalert::definitions
