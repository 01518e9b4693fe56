#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "pkg/services/ngalert/models/alert_rule.h"

namespace lumeris::ngalert::definitions {
struct PostableRuleGroupConfig;
}
namespace lumeris::setting {
struct UnifiedAlertingSettings;
}

namespace lumeris::ngalert::api {

/// Whether a rule may be saved with the condition. `uid` is the rule's, empty for a new one.
using ConditionCheck = std::function<Result<>(const models::Condition& condition, const std::string& uid)>;

/// The rules of a posted group of ours, in their order, or what is wrong with the first bad one. What a rule with a uid
/// leaves out stays empty (`For` is then -1 ns), so that the stored rule can fill it.
Result<std::vector<models::AlertRule>> ValidateRuleGroup(const definitions::PostableRuleGroupConfig& group,
                                                         int64_t orgID, std::string_view folderUID,
                                                         const ConditionCheck& check,
                                                         const setting::UnifiedAlertingSettings& cfg);

}  // namespace lumeris::ngalert::api
