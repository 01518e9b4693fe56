#include "pkg/services/ngalert/store/deltas.h"

#include <algorithm>
#include <set>

#include "pkg/services/ngalert/store/rules.h"

namespace lumeris::ngalert::store {
namespace {

using models::AlertRule;
using models::AlertRulePtr;
using models::RulesGroup;

RuleDelta Change(AlertRulePtr existing, AlertRule changed) {
  cmputil::DiffReport diff = existing->Diff(changed, RuleFieldsSkippedInDiff);
  return {std::move(existing), std::move(changed), std::move(diff)};
}

/// Finds the stored counterparts of submitted rules.
class Counterparts {
 public:
  Counterparts(const Context& ctx, RuleReader& reader, GroupDelta& delta) : ctx(ctx), reader(reader), delta(delta) {
    const auto own = delta.AffectedGroups.find(delta.GroupKey);
    if (own != delta.AffectedGroups.end()) {
      for (const AlertRulePtr& rule : own->second) {
        unmatched[rule->UID] = rule;
      }
    }
  }

  /// Null for a rule without a uid.
  Result<AlertRulePtr> Take(const std::string& uid) {
    if (uid.empty()) {
      return nullptr;
    }
    if (const auto own = unmatched.extract(uid)) {
      return own.mapped();
    }
    if (const auto loaded = others.find(uid); loaded != others.end()) {
      return loaded->second;
    }
    const RulesGroup group =
        TRY_OR(reader.GetAlertRulesGroupByRuleUID(ctx, {.UID = uid, .OrgID = delta.GroupKey.OrgID}),
               errors::Format("failed to query database for a group of alert rules: %w", error));
    for (const AlertRulePtr& rule : group) {
      others[rule->UID] = rule;
    }
    const auto found = others.find(uid);
    if (found == others.end()) {
      return errors::Format("failed to update rule with UID %s because %w", uid, models::ErrAlertRuleMissing);
    }
    delta.AffectedGroups[found->second->GetGroupKey()] = group;
    return found->second;
  }

  bool IsUnmatched(const std::string& uid) const { return unmatched.contains(uid); }

 private:
  const Context& ctx;
  RuleReader& reader;
  GroupDelta& delta;
  std::map<std::string, AlertRulePtr> unmatched;  ///< Of the group itself.
  std::map<std::string, AlertRulePtr> others;
};

}  // namespace

bool IsRegrouping(const AlertRule& existing, const AlertRule& changed) {
  std::vector<std::string_view> ignored = RuleFieldsSkippedInDiff;
  ignored.insert(ignored.end(), {"RuleGroup", "RuleGroupIndex"});
  return existing.Diff(changed, ignored).empty();
}

Result<GroupDelta> CalculateChanges(const Context& ctx, RuleReader& reader, const models::AlertRuleGroupKey& groupKey,
                                    std::vector<AlertRule> submitted) {
  GroupDelta delta{.GroupKey = groupKey};
  const RulesGroup stored = TRY_OR(
      reader.ListAlertRules(
          ctx, {.OrgID = groupKey.OrgID, .NamespaceUIDs = {groupKey.NamespaceUID}, .RuleGroup = groupKey.RuleGroup}),
      errors::Format("failed to query database for rules in the group %s: %w", groupKey, error));
  if (!stored.empty()) {
    delta.AffectedGroups[groupKey] = stored;
  }

  // The numbers of a group may have gaps, where rules were deleted. That is no reason to save the others anew.
  const bool isInOrder = std::ranges::equal(
      submitted, stored, [](const AlertRule& rule, const AlertRulePtr& existing) { return rule.UID == existing->UID; });
  Counterparts counterparts(ctx, reader, delta);
  for (AlertRule& rule : submitted) {
    AlertRulePtr existing = TRY(counterparts.Take(rule.UID));
    if (existing == nullptr) {
      delta.New.push_back(std::move(rule));
      continue;
    }
    models::PatchPartialAlertRule(*existing, rule);
    if (isInOrder) {
      rule.RuleGroupIndex = existing->RuleGroupIndex;
    }
    RuleDelta change = Change(std::move(existing), std::move(rule));
    if (!change.Diff.empty()) {
      delta.Update.push_back(std::move(change));
    }
  }
  for (const AlertRulePtr& rule : stored) {
    if (counterparts.IsUnmatched(rule->UID)) {
      delta.Delete.push_back(rule);
    }
  }
  return delta;
}

GroupDelta UpdateCalculatedRuleFields(GroupDelta delta) {
  std::set<models::AlertRuleKey> handled;
  for (const RuleDelta& update : delta.Update) {
    handled.insert(update.Existing->GetKey());
  }
  for (const AlertRulePtr& rule : delta.Delete) {
    handled.insert(rule->GetKey());
  }
  for (const auto& [key, affected] : delta.AffectedGroups) {
    const bool losesRules = key != delta.GroupKey;
    RulesGroup group = affected;
    if (losesRules) {
      group.SortByGroupIndex();
    }
    int64_t index = 0;
    for (const AlertRulePtr& rule : group) {
      if (handled.contains(rule->GetKey())) {
        continue;
      }
      AlertRule changed = *rule;
      if (losesRules) {
        changed.RuleGroupIndex = ++index;
      }
      delta.Update.push_back(Change(rule, std::move(changed)));
    }
  }
  return delta;
}

}  // namespace lumeris::ngalert::store
