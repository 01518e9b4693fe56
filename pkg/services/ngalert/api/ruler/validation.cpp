#include "pkg/services/ngalert/api/ruler/validation.h"

#include "pkg/services/ngalert/definitions/rule_groups.h"
#include "pkg/setting/alerting.h"

namespace lumeris::ngalert::api {
namespace {

using definitions::PostableExtendedRuleNode;
using definitions::PostableZephrinRule;
using models::AlertRule;

constexpr size_t MaxNameLength = 190;

Result<> ValidateTitle(const PostableZephrinRule& posted) {
  if (posted.UID.empty() && posted.Title.empty()) {
    return errors::New("alert rule title cannot be empty");
  }
  if (posted.Title.size() > MaxNameLength) {
    return errors::Format("alert rule title is too long. Max length is %d", MaxNameLength);
  }
  return {};
}

/// The state that was posted. Without one a new rule gets the default, and any other keeps what it has.
template <class State>
Result<State> StateOf(const State& posted, Result<State> (*fromText)(std::string_view), bool isNew,
                      const State& byDefault) {
  if (posted.String().empty()) {
    return isNew ? byDefault : State();
  }
  return fromText(posted.String());
}

Result<> ValidateQueries(const PostableZephrinRule& posted, const ConditionCheck& check) {
  if (!posted.Data.empty()) {
    TRY_OR(check({posted.Condition, posted.Data}, posted.UID),
           errors::Format("failed to validate condition of alert rule %s: %w", posted.Title, error));
  } else if (posted.UID.empty()) {
    return errors::Format("%w: no queries or expressions are found", models::ErrAlertRuleInvalid);
  } else if (!posted.Condition.empty()) {
    return errors::Format(
        "%w: query is not specified by condition is. You must specify both query and condition to update existing "
        "alert rule",
        models::ErrAlertRuleInvalid);
  }
  return {};
}

/// The posted rule, without the fields that its group gives it.
Result<AlertRule> ValidateRuleNode(const PostableExtendedRuleNode& node, const ConditionCheck& check) {
  if (!node.ZephrinManagedAlert) {
    return errors::New("not Lumeris managed alert rule");
  }
  const PostableZephrinRule& posted = *node.ZephrinManagedAlert;
  const bool isNew = posted.UID.empty();
  TRY(ValidateTitle(posted));
  AlertRule rule{.Title = posted.Title,
                 .Condition = posted.Condition,
                 .Data = posted.Data,
                 .UID = posted.UID,
                 .For = isNew ? 0ns : -1ns};
  rule.NoDataState = TRY(StateOf(posted.NoDataState, models::NoDataStateFromString, isNew, models::NoDataStateNoData));
  rule.ExecErrState =
      TRY(StateOf(posted.ExecErrState, models::ErrStateFromString, isNew, models::ExecutionErrorStateAlerting));
  TRY(ValidateQueries(posted, check));
  if (node.ApiRuleNode) {
    rule.For = node.ApiRuleNode->For.value_or(rule.For);
    rule.Labels = node.ApiRuleNode->Labels;
    rule.Annotations = node.ApiRuleNode->Annotations;
    TRY(rule.SetDashboardAndPanelFromAnnotations());
  }
  return rule;
}

}  // namespace

Result<std::vector<AlertRule>> ValidateRuleGroup(const definitions::PostableRuleGroupConfig& group, int64_t orgID,
                                                 std::string_view folderUID, const ConditionCheck& check,
                                                 const setting::UnifiedAlertingSettings& cfg) {
  if (group.Name.empty()) {
    return errors::New("rule group name cannot be empty");
  }
  if (group.Name.size() > MaxNameLength) {
    return errors::Format("rule group name is too long. Max length is %d", MaxNameLength);
  }
  const Duration posted = group.Interval;
  const int64_t interval = (posted == 0s ? cfg.DefaultRuleEvaluationInterval : posted) / 1s;
  const int64_t baseInterval = cfg.BaseInterval / 1s;
  if (interval <= 0 || interval % baseInterval != 0) {
    return errors::Format(
        "rule evaluation interval (%d second) should be positive number that is multiple of the base interval of %d "
        "seconds",
        interval, baseInterval);
  }

  std::vector<AlertRule> rules;
  std::map<std::string_view, size_t> indexes;
  for (const PostableExtendedRuleNode& node : group.Rules) {
    const size_t index = rules.size();
    AlertRule rule = TRY_OR(ValidateRuleNode(node, check),
                            errors::Format("invalid rule specification at index [%d]: %w", index, error));
    if (!rule.UID.empty()) {
      const auto [earlier, isFirst] = indexes.emplace(node.ZephrinManagedAlert->UID, index);
      if (!isFirst) {
        return errors::Format("rule [%d] has UID %s that is already assigned to another rule at index %d", index,
                              rule.UID, earlier->second);
      }
    }
    rule.OrgID = orgID;
    rule.IntervalSeconds = interval;
    rule.NamespaceUID = folderUID;
    rule.RuleGroup = group.Name;
    rule.RuleGroupIndex = index + 1;
    rules.push_back(std::move(rule));
  }
  return rules;
}

}  // namespace lumeris::ngalert::api
