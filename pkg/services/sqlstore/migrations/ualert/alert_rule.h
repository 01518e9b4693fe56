#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "base/records/records.h"
#include "base/time/time.h"

/// The migrations' own records of rules. They describe the tables as they were at that point of their history, and do
/// not follow the records of the alerting service.
namespace lumeris::ualert {

/// A row of the table "alert_rule_version".
struct AlertRuleVersion {
  int64_t RuleOrgID = 0;
  std::string RuleUID;
  std::string RuleNamespaceUID;
  std::string RuleGroup;
  int64_t RuleGroupIndex = 0;
  int64_t ParentVersion = 0;
  int64_t RestoredFrom = 0;
  int64_t Version = 0;
  Time Created;
  std::string Title;
  std::string Condition;
  std::string Data;
  int64_t IntervalSeconds = 0;
  std::string NoDataState;
  std::string ExecErrState;
  Duration For{};
  std::map<std::string, std::string> Annotations;
  std::map<std::string, std::string> Labels;
};
RECORD(AlertRuleVersion);

/// A row of the table "alert_rule".
struct AlertRule {
  int64_t ID = 0;
  int64_t OrgID = 0;
  std::string Title;
  std::string Condition;
  std::string Data;  ///< The queries, as the JSON text that is stored.
  int64_t IntervalSeconds = 0;
  int64_t Version = 0;
  std::string UID;
  std::string NamespaceUID;  ///< The uid of its folder.
  std::string RuleGroup;
  int64_t RuleGroupIndex = 0;
  std::string NoDataState;
  std::string ExecErrState;
  Duration For{};
  Time Updated;
  std::map<std::string, std::string> Annotations;
  std::map<std::string, std::string> Labels;

  /// The rule as its version 1, which carries no labels.
  AlertRuleVersion MakeVersion(Time now) const;
};
RECORD(AlertRule);

}  // namespace lumeris::ualert
