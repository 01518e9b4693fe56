/*
 * Puts the rules of each group in a gapless order and keeps a record of what changed. The rules
 * are read in the order of their ids, those whose index is wrong are picked out with the right
 * one, and these are updated before their new versions are inserted. A rule with the right index
 * is left alone, so a second run over unchanged rules writes nothing.
 */
#include <map>
#include <tuple>
#include <utility>
#include <vector>

#include "brelko/session.h"
#include "pkg/services/sqlstore/migrations/ualert/alert_rule.h"
#include "pkg/services/sqlstore/migrations/ualert/migrations.h"
#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::ualert {
namespace {

/// The rules whose index changes, with the new one. `rules` must be in the order of their ids.
std::vector<AlertRule> Renumbered(std::vector<AlertRule> rules) {
  std::map<std::tuple<int64_t, std::string, std::string>, int64_t> groupSizes;
  std::vector<AlertRule> changed;
  for (AlertRule& rule : rules) {
    // A new key starts at 0, so the first rule of a group gets 1. If the rules 5, 7 and 9 of one
    // group have the indexes 1, 2 and 1, they get 1, 2 and 3, and only rule 9 is returned.
    const int64_t position = ++groupSizes[{rule.OrgID, rule.NamespaceUID, rule.RuleGroup}];
    if (rule.RuleGroupIndex != position) {
      rule.RuleGroupIndex = position;
      changed.push_back(std::move(rule));
    }
  }
  return changed;
}

Result<> SaveAsNewVersions(brelko::Session& session, const migrator::Migrator& mg, std::vector<AlertRule> rules) {
  const Time now = mg.Now();
  std::vector<AlertRuleVersion> versions;
  for (AlertRule& rule : rules) {
    // The new index is already in the rule, so the version records it. The reference holds only
    // until the next `emplace_back`.
    AlertRuleVersion& version = versions.emplace_back(rule.MakeVersion(now));
    // Must come before the increment: a rule at version 4 gets a version 5 whose parent is 4.
    version.ParentVersion = rule.Version;
    version.Version = ++rule.Version;
    rule.Updated = now;
    if (const auto updated = session.ID(rule.ID).Cols("version", "updated", "rule_group_idx").Update(rule); !updated) {
      mg.Logger().Error("failed to update alert rule", "uid", rule.UID, "err", updated.Err());
      return updated.Err();
    }
    mg.Logger().Debug("updated group index for alert rule", "rule_uid", rule.UID);
  }
  for (AlertRuleVersion& version : versions) {
    if (const auto inserted = session.Insert(version); !inserted) {
      mg.Logger().Error("failed to insert changes to alert_rule_version", "err", inserted.Err());
      return inserted.Err();
    }
  }
  return {};
}

}  // namespace

Result<> UpdateRulesOrderInGroup::Exec(brelko::Session& session, migrator::Migrator& mg) {
  auto rules =
      TRY_OR(session.Asc("id").Find<AlertRule>(), errors::Format("failed to read the list of alert rules: %w", error));
  if (rules.empty()) {
    mg.Logger().Debug("No rules to migrate.");
    return {};
  }
  std::vector<AlertRule> changed = Renumbered(std::move(rules));
  if (changed.empty()) {
    mg.Logger().Debug("No rules to upgrade group index");
    return {};
  }
  TRY_OR(SaveAsNewVersions(session, mg, std::move(changed)),
         errors::Format("unable to update alert rules with group index: %w", error));
  return {};
}

}  // namespace lumeris::ualert
