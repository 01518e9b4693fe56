#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "alertmanager/config/values.h"
#include "pkg/services/ngalert/definitions/backend.h"
#include "pkg/services/ngalert/models/alert_rule.h"

// The rule groups of the ruler's routes, for our rules and for those of external rulers, which are in the Prometheus
// style. No group has both. Reading any of these records from JSON also checks its structure.
namespace lumeris::ngalert::definitions {

/// A rule in the Prometheus style. With a rule of ours it holds only `For`, the labels and the annotations.
struct ApiRuleNode {
  std::string Record;
  std::string Alert;
  std::string Expr;
  std::optional<alertmanager::config::MetricsDuration> For;
  models::LabelMap Labels;
  models::LabelMap Annotations;
};
RECORD(ApiRuleNode);

struct PostableZephrinRule {
  std::string Title;
  std::string Condition;
  std::vector<models::AlertQuery> Data;
  std::string UID;  ///< Empty for a new rule.
  models::NoDataState NoDataState;
  models::ExecutionErrorState ExecErrState;
};
RECORD(PostableZephrinRule);

struct GettableZephrinRule {
  int64_t ID = 0;
  int64_t OrgID = 0;
  std::string Title;
  std::string Condition;
  std::vector<models::AlertQuery> Data;
  Time Updated;
  int64_t IntervalSeconds = 0;
  int64_t Version = 0;
  std::string UID;
  std::string NamespaceUID;
  int64_t NamespaceID = 0;
  std::string RuleGroup;
  models::NoDataState NoDataState;
  models::ExecutionErrorState ExecErrState;
  models::Provenance Provenance;
};
RECORD(GettableZephrinRule);

struct PostableExtendedRuleNode {
  std::optional<definitions::ApiRuleNode> ApiRuleNode;  ///< Its keys stand at the node's own level.
  std::optional<PostableZephrinRule> ZephrinManagedAlert;

  Result<> ReadJSON(json::Reader& reader);
};
RECORD(PostableExtendedRuleNode);

struct GettableExtendedRuleNode {
  std::optional<definitions::ApiRuleNode> ApiRuleNode;  ///< Its keys stand at the node's own level.
  std::optional<GettableZephrinRule> ZephrinManagedAlert;

  Result<> ReadJSON(json::Reader& reader);
};
RECORD(GettableExtendedRuleNode);

struct PostableRuleGroupConfig {
  std::string Name;
  alertmanager::config::MetricsDuration Interval;  ///< Zero when it isn't given.
  std::vector<PostableExtendedRuleNode> Rules;

  /// Whose rules these are; without any, ours.
  Backend Type() const;

  Result<> ReadJSON(json::Reader& reader);
};
RECORD(PostableRuleGroupConfig);

struct GettableRuleGroupConfig {
  std::string Name;
  alertmanager::config::MetricsDuration Interval;
  std::vector<std::string> SourceTenants;  ///< Only external rulers have them.
  std::vector<GettableExtendedRuleNode> Rules;

  Result<> ReadJSON(json::Reader& reader);
};
RECORD(GettableRuleGroupConfig);

/// Groups by the titles of their folders.
using NamespaceConfigResponse = std::map<std::string, std::vector<GettableRuleGroupConfig>>;

/// Queries and expressions to be tried out.
struct EvalQueriesPayload {
  std::vector<models::AlertQuery> Data;
  Time Now;
};
RECORD(EvalQueriesPayload);

struct EvalAlertConditionCommand {
  std::string Condition;
  std::vector<models::AlertQuery> Data;
  Time Now;

  Result<> ReadJSON(json::Reader& reader);
};
RECORD(EvalAlertConditionCommand);

/// A rule to be tried out: an expression of an external ruler, or a condition of ours.
struct TestRulePayload {
  std::string Expr;
  std::optional<EvalAlertConditionCommand> ZephrinManagedCondition;

  Backend Type() const { return Expr.empty() ? Backend::Zephrin : Backend::Vindra; }

  Result<> ReadJSON(json::Reader& reader);
};
RECORD(TestRulePayload);

}  // namespace lumeris::ngalert::definitions
