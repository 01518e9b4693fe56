/*
 * Reads and changes alert rules along with their provenance, the record of who owns them. Updating
 * or deleting a rule and replacing a group are refused if `MayChange` doesn't let the given
 * provenance take over from the recorded one. Writes run in a transaction, so an error that is
 * found after a write, such as an exceeded quota, takes the write back. A group is replaced in
 * stages: `RulesOf` completes the new rules, `Replace` compares them with the stored ones and
 * checks the owners, and `Save` updates, inserts and deletes.
 */
#include "pkg/services/ngalert/provisioning/alert_rules.h"

#include "pkg/services/ngalert/provisioning/errors.h"
#include "pkg/services/ngalert/store/deltas.h"
#include "pkg/services/ngalert/store/provenances.h"
#include "pkg/services/ngalert/store/rules.h"
#include "pkg/services/quota/quota.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/setting/alerting.h"

namespace lumeris::ngalert::provisioning {
namespace {

using models::AlertRule;
using models::AlertRuleGroupKey;
using models::AlertRulePtr;
using models::Provenance;
using models::RulesGroup;

}  // namespace

Result<ProvisionedRule> AlertRuleService::GetAlertRule(const Context& ctx, int64_t orgID, std::string_view uid) const {
  const AlertRulePtr rule = TRY(services.Rules.GetAlertRuleByUID(ctx, {.UID = std::string(uid), .OrgID = orgID}));
  Provenance provenance = TRY(services.Provenances.GetProvenance(ctx, *rule, orgID));
  return ProvisionedRule{*rule, std::move(provenance)};
}

Result<AlertRule> AlertRuleService::CreateAlertRule(const Context& ctx, const AlertRule& rule,
                                                    const Provenance& provenance, int64_t userID) const {
  // The inner `ctx` carries the transaction and hides the outer one. Calls in the lambda must use
  // it to take part in the transaction.
  return services.DB.FromSharedTransaction(ctx, [&](const Context& ctx) -> Result<AlertRule> {
    AlertRule created = rule;
    const Result<int64_t> interval =
        services.Rules.GetRuleGroupInterval(ctx, rule.OrgID, rule.NamespaceUID, rule.RuleGroup);
    // The interval belongs to the group, so whatever the given rule says is overwritten. A rule
    // that opens a new group gets the default in whole seconds: 1m becomes 60. Errors other than a
    // missing group are returned.
    created.IntervalSeconds =
        interval.Is(store::ErrRuleGroupMissing) ? services.Cfg.DefaultRuleEvaluationInterval / 1s : TRY(interval);
    // Puts the rule at the end of its group: after a last index of 3 it gets 4, and in a new group
    // 0 + 1 = 1.
    created.RuleGroupIndex = TRY(LastIndex(ctx, rule.GetGroupKey())) + 1;
    TRY(created.SetDashboardAndPanelFromAnnotations());
    const std::map<std::string, int64_t> ids = TRY(services.Rules.InsertAlertRules(ctx, {std::move(created)}));
    // Comes after the insertion so that the new rule is counted, too.
    TRY(CheckLimits(ctx, rule.OrgID, userID));
    // Just one rule was inserted, so the first entry is its own. The uid comes from the store's
    // answer because the given rule may have none.
    const AlertRulePtr stored =
        TRY(services.Rules.GetAlertRuleByUID(ctx, {.UID = ids.begin()->first, .OrgID = rule.OrgID}));
    TRY(services.Provenances.SetProvenance(ctx, *stored, rule.OrgID, provenance));
    return *stored;
  });
}

Result<AlertRule> AlertRuleService::UpdateAlertRule(const Context& ctx, const AlertRule& rule,
                                                    const Provenance& provenance) const {
  return services.DB.FromSharedTransaction(ctx, [&](const Context& ctx) -> Result<AlertRule> {
    const models::GetAlertRuleByUIDQuery query{.UID = rule.UID, .OrgID = rule.OrgID};
    const AlertRulePtr existing = TRY(services.Rules.GetAlertRuleByUID(ctx, query));
    const Provenance owner = TRY(services.Provenances.GetProvenance(ctx, rule, rule.OrgID));
    if (!MayChange(owner, provenance)) {
      return errors::Format("cannot changed provenance from '%s' to '%s'", owner, provenance);
    }
    AlertRule changed = rule;
    // Interval and position aren't the caller's to change here: the stored values replace the
    // given ones.
    changed.IntervalSeconds = existing->IntervalSeconds;
    // A rule that stays in its group keeps its place. One that moves goes to the end of the other
    // group: behind a last index of 5 it gets 6.
    changed.RuleGroupIndex = rule.GetGroupKey() == existing->GetGroupKey()
                                 ? existing->RuleGroupIndex
                                 : TRY(LastIndex(ctx, rule.GetGroupKey())) + 1;
    TRY(changed.SetDashboardAndPanelFromAnnotations());
    // A rule without a relevant difference isn't written again, but its provenance is still
    // recorded below.
    if (!existing->Diff(changed, store::RuleFieldsSkippedInDiff).empty()) {
      TRY(services.Rules.UpdateAlertRules(ctx, {{existing, std::move(changed)}}));
    }
    TRY(services.Provenances.SetProvenance(ctx, rule, rule.OrgID, provenance));
    return *TRY(services.Rules.GetAlertRuleByUID(ctx, query));
  });
}

// Lets rules trade titles: if A is to become B and B to become A, neither update meets the other's
// old title. `update` must use the context it gets and give all these rules their final titles, or
// the temporary ones are committed. If it fails, the old titles come back with the transaction.
Result<> AlertRuleService::WithTemporaryTitles(const Context& ctx,
                                               const std::vector<models::AlertRuleKeyWithVersion>& stored,
                                               const std::function<Result<>(const Context&)>& update) const {
  return services.DB.InTransaction(ctx, [&](const Context& ctx) -> Result<> {
    TRY(services.Rules.SetTemporaryTitles(ctx, stored));
    return update(ctx);
  });
}

Result<> AlertRuleService::DeleteAlertRule(const Context& ctx, int64_t orgID, std::string_view uid,
                                           const Provenance& provenance) const {
  return services.DB.InTransaction(ctx, [&](const Context& ctx) -> Result<> {
    // The uid is enough to look up a provenance, so the rule itself isn't loaded.
    const AlertRule named{.UID = std::string(uid)};
    const Provenance owner = TRY(services.Provenances.GetProvenance(ctx, named, orgID));
    if (!MayChange(owner, provenance)) {
      return errors::Format("cannot delete with provided provenance '%s', needs '%s'", provenance, owner);
    }
    return DeleteRules(ctx, orgID, {named.UID});
  });
}

Result<models::AlertRuleGroup> AlertRuleService::GetRuleGroup(const Context& ctx, int64_t orgID,
                                                              std::string_view folderUID,
                                                              std::string_view title) const {
  const RulesGroup rules = TRY(StoredGroup(ctx, {orgID, std::string(folderUID), std::string(title)}));
  // An empty title ends here as well, since `StoredGroup` finds no rules for it.
  if (rules.empty()) {
    return store::ErrRuleGroupMissing;
  }
  // The rules of a group share one interval, so the first can speak for all.
  const AlertRule& first = *rules.front();
  models::AlertRuleGroup group{
      .Title = first.RuleGroup, .FolderUID = first.NamespaceUID, .Interval = first.IntervalSeconds};
  for (const AlertRulePtr& rule : rules) {
    group.Rules.push_back(*rule);
  }
  return group;
}

Result<> AlertRuleService::UpdateRuleGroup(const Context& ctx, int64_t orgID, std::string_view folderUID,
                                           std::string_view title, int64_t interval) const {
  TRY(models::ValidateRuleGroupInterval(interval, services.Cfg.BaseInterval / 1s));
  return services.DB.InTransaction(ctx, [&](const Context& ctx) -> Result<> {
    std::vector<store::UpdateRule> updates;
    for (const AlertRulePtr& rule : TRY(StoredGroup(ctx, {orgID, std::string(folderUID), std::string(title)}))) {
      // Only rules with another interval are written. If there are none, or the group doesn't
      // exist, the call succeeds without a write.
      if (rule->IntervalSeconds != interval) {
        updates.push_back({rule, *rule});
        updates.back().New.IntervalSeconds = interval;
      }
    }
    return updates.empty() ? Result<>() : services.Rules.UpdateAlertRules(ctx, std::move(updates));
  });
}

Result<> AlertRuleService::ReplaceRuleGroup(const Context& ctx, int64_t orgID, const models::AlertRuleGroup& group,
                                            int64_t userID, const Provenance& provenance) const {
  TRY(models::ValidateRuleGroupInterval(group.Interval, services.Cfg.BaseInterval / 1s));
  // `StoredGroup` finds nothing under an empty title, so stored rules could not be compared with
  // the new ones.
  if (group.Title.empty()) {
    return errors::Format("%w: rule group name cannot be empty", models::ErrAlertRuleInvalid);
  }
  return services.DB.InTransaction(ctx, [&](const Context& ctx) -> Result<> {
    const std::vector<AlertRule> rules = TRY(RulesOf(ctx, orgID, group));
    return Replace(ctx, {orgID, group.FolderUID, group.Title}, rules, userID, provenance);
  });
}

/// The group's new rules as they are to be stored.
Result<std::vector<AlertRule>> AlertRuleService::RulesOf(const Context& ctx, int64_t orgID,
                                                         const models::AlertRuleGroup& group) const {
  std::vector<AlertRule> rules = group.Rules;
  // A group that is posted without rules keeps its stored ones and passes on its interval to them.
  // It can't be emptied this way.
  if (rules.empty()) {
    for (const AlertRulePtr& rule : TRY(StoredGroup(ctx, {orgID, group.FolderUID, group.Title}))) {
      rules.push_back(*rule);
    }
  }
  int64_t index = 0;
  for (AlertRule& rule : rules) {
    rule.IntervalSeconds = group.Interval;
    rule.RuleGroup = group.Title;
    // The order of the list becomes the order in the group, counted from 1: three rules get 1, 2
    // and 3, whatever indexes they came with.
    rule.RuleGroupIndex = ++index;
    rule.NamespaceUID = group.FolderUID;
    rule.OrgID = orgID;
    TRY(rule.SetDashboardAndPanelFromAnnotations());
  }
  return rules;
}

Result<> AlertRuleService::Replace(const Context& ctx, const AlertRuleGroupKey& key,
                                   const std::vector<AlertRule>& rules, int64_t userID,
                                   const Provenance& provenance) const {
  store::GroupDelta change = TRY_OR(store::CalculateChanges(ctx, services.Rules, key, rules),
                                    errors::Format("failed to calculate diff for alert rules: %w", error));
  // Without a change to the rules, their provenance stays as it was, too, even if another one was
  // given.
  if (change.IsEmpty()) {
    return {};
  }
  // Read before anything is saved, so `ownerOf` still gives the former owners after `Save`.
  const std::map<std::string, Provenance> owners =
      TRY(services.Provenances.GetProvenances(ctx, key.OrgID, AlertRule::ResourceType()));
  const auto ownerOf = [&](const AlertRule& rule) {
    const auto owner = owners.find(rule.UID);
    return owner != owners.end() ? owner->second : models::ProvenanceNone;
  };
  // Checks all rules of the affected groups, not just those that change. A single rule whose owner
  // doesn't give way blocks the whole replacement.
  for (const auto& [affected, group] : change.AffectedGroups) {
    for (const AlertRulePtr& rule : group) {
      if (!MayChange(ownerOf(*rule), provenance)) {
        return errors::Format("cannot update with provided provenance '%s', needs '%s'", provenance, ownerOf(*rule));
      }
    }
  }
  TRY(Save(ctx, store::UpdateCalculatedRuleFields(std::move(change)), userID, provenance));
  // Only these: the rules of a group that one of them has left keep their provenance.
  for (const AlertRule& rule : rules) {
    // A rule without a uid is new, and `Save` has recorded its provenance under the uid it got on
    // insertion.
    if (!rule.UID.empty() && ownerOf(rule) != provenance) {
      TRY(services.Provenances.SetProvenance(ctx, rule, key.OrgID, provenance));
    }
  }
  return {};
}

Result<> AlertRuleService::Save(const Context& ctx, const store::GroupDelta& change, int64_t userID,
                                const Provenance& provenance) const {
  const int64_t orgID = change.GroupKey.OrgID;
  std::vector<store::UpdateRule> updates;
  for (const store::RuleDelta& update : change.Update) {
    updates.push_back({update.Existing, update.New});
  }
  TRY_OR(services.Rules.UpdateAlertRules(ctx, std::move(updates)),
         errors::Format("failed to update alert rules: %w", error));
  // After the updates, since a new rule may have the title that another one gives up.
  if (!change.New.empty()) {
    const auto ids = TRY_OR(services.Rules.InsertAlertRules(ctx, change.New),
                            errors::Format("failed to insert alert rules: %w", error));
    for (const auto& [uid, id] : ids) {
      // Goes by the uids that the insertion returned, as the rules may have been posted without
      // one.
      TRY(services.Provenances.SetProvenance(ctx, AlertRule{.UID = uid}, orgID, provenance));
    }
  }
  std::vector<std::string> deleted;
  for (const AlertRulePtr& rule : change.Delete) {
    deleted.push_back(rule->UID);
  }
  TRY(DeleteRules(ctx, orgID, deleted));
  // Only new rules can raise the count. Checked after the deletions, so that swapping one rule for
  // another at the limit passes: 10 rules become 11 for a moment, then 10 again.
  return change.New.empty() ? Result<>() : CheckLimits(ctx, orgID, userID);
}

Result<RulesGroup> AlertRuleService::StoredGroup(const Context& ctx, const AlertRuleGroupKey& key) const {
  if (key.RuleGroup.empty()) {
    return RulesGroup();  // An empty name would list all groups of the folder.
  }
  return TRY_OR(services.Rules.ListAlertRules(
                    ctx, {.OrgID = key.OrgID, .NamespaceUIDs = {key.NamespaceUID}, .RuleGroup = key.RuleGroup}),
                errors::Format("failed to list alert rules: %w", error));
}

Result<int64_t> AlertRuleService::LastIndex(const Context& ctx, const AlertRuleGroupKey& key) const {
  const RulesGroup group = TRY(StoredGroup(ctx, key));
  // Relies on the list being in the order of the group, with the highest index last. The 0 for an
  // empty group makes the callers start at 1, as `RulesOf` does.
  return group.empty() ? 0 : group.back()->RuleGroupIndex;
}

// Must be called within a transaction, since the one that the context carries is used below
// without a check.
Result<> AlertRuleService::DeleteRules(const Context& ctx, int64_t orgID, const std::vector<std::string>& uids) const {
  TRY(services.Rules.DeleteAlertRulesByUID(ctx, orgID, uids));
  for (const std::string& uid : uids) {
    // The savepoint confines a failure to this one record: what the failed statement did is
    // undone, the rules stay deleted, and the transaction can go on. The failure is only logged.
    const Result<> forgotten = db::CarriedTransaction(ctx)->InSavepoint(
        [&] { return services.Provenances.DeleteProvenance(ctx, AlertRule{.UID = uid}, orgID); });
    if (!forgotten) {
      logger.Warn("failed to delete provenance record for rule", "uid", uid, "error", forgotten.Err());
    }
  }
  return {};
}

Result<> AlertRuleService::CheckLimits(const Context& ctx, int64_t orgID, int64_t userID) const {
  // Asks for the organisation and the user together. The callers insert first, so the answer takes
  // their new rules into account.
  const bool isExceeded = TRY_OR(services.Quotas.CheckQuotaExceeded(ctx, "alert_rule", {{orgID, userID}}),
                                 errors::Format("failed to check alert rule quota: %w", error));
  return isExceeded ? models::ErrQuotaExceeded : Result<>();
}

}  // namespace lumeris::ngalert::provisioning
