#pragma once

#include <map>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "pkg/util/cmputil/reporter.h"

namespace lumeris::ngalert::store {

class RuleReader;

/// The fields in which a rule may differ from its stored form and still count as unchanged.
inline const std::vector<std::string_view> RuleFieldsSkippedInDiff{"ID", "Version", "Regroupings", "Updated"};

/// Whether `changed` gives a stored rule another group, another place there, or nothing new at all. Its alerts go on
/// then, and nobody tells the scheduler.
bool IsRegrouping(const models::AlertRule& existing, const models::AlertRule& changed);

struct RuleDelta {
  models::AlertRulePtr Existing;
  models::AlertRule New;
  cmputil::DiffReport Diff;  ///< From the existing to the new one; empty for a rule that is only written again.
};

/// What it takes to give a group of rules new content.
struct GroupDelta {
  models::AlertRuleGroupKey GroupKey;
  /// As they are stored: the group itself, if it exists, and those from which it takes rules.
  std::map<models::AlertRuleGroupKey, models::RulesGroup> AffectedGroups;
  std::vector<models::AlertRule> New;
  std::vector<RuleDelta> Update;
  models::RulesGroup Delete;

  bool IsEmpty() const { return New.empty() && Update.empty() && Delete.empty(); }
};

/// Compares a group's complete new content with what is stored. A submitted rule with the uid of a stored one, also of
/// another group of the organisation, changes the stored rule, except where it leaves fields empty. Fails with
/// `models::ErrAlertRuleMissing` for a uid that no rule has. Call it in the transaction that makes the changes.
Result<GroupDelta> CalculateChanges(const Context& ctx, RuleReader& reader, const models::AlertRuleGroupKey& groupKey,
                                    std::vector<models::AlertRule> submitted);

/// Adds the other rules of all affected groups to the updates, so that each gets a new version. Groups that lose rules
/// are numbered anew.
GroupDelta UpdateCalculatedRuleFields(GroupDelta delta);

}  // namespace lumeris::ngalert::store
