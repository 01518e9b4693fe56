/*
 * Reads alert rules from the alert_rule table for listing, for single lookups, for rule groups and
 * for the scheduler. Each method builds its query in a session of db, and TRY hands a failed query
 * back to the caller. Where a group is asked for by name, the database narrows the rows and
 * KeepOnly then compares the names again in memory, byte for byte. The scheduler's reads instead
 * append the fragment of EnabledOrgs to their SQL and sort the result by key.
 */
#include <algorithm>

#include "base/text/strings.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/setting/alerting.h"

namespace lumeris::ngalert::store {
namespace {

using brelko::builder::Fragment;
using db::DBSession;
using models::AlertRule;

// One row of the folder query in GetAlertRulesForScheduling. Its fields line up with the selected
// columns org_id, uid and title.
struct FolderTitle {
  int64_t OrgID = 0;
  std::string UID;
  std::string Title;
};
DESCRIBE(FolderTitle, FIELD(OrgID, .orm = "'org_id'"), FIELD(UID, .orm = "'uid'"), FIELD(Title));

/// The rules of a query.
Result<models::RulesGroup> FindRules(brelko::Session& session) {
  // Only the pointers are copied into the group; the rules themselves stay where the session put
  // them.
  const auto rules = TRY(session.Find<std::shared_ptr<AlertRule>>());
  return models::RulesGroup(rules.begin(), rules.end());
}

/// For MySQL, names that differ only in letter case or trailing spaces are equal. Who replaces a group must not get,
/// and then delete, the rules of another.
void KeepOnly(models::RulesGroup& rules, std::string_view ruleGroup) {
  std::erase_if(rules, [&](const models::AlertRulePtr& rule) { return rule->RuleGroup != ruleGroup; });
}

/// A condition that leaves out the organisations in which unified alerting is switched off.
Fragment EnabledOrgs(const setting::UnifiedAlertingSettings& cfg, std::string_view keyword) {
  // With nothing switched off there must be no condition at all, as an empty NOT IN list is not
  // valid SQL everywhere.
  if (cfg.DisabledOrgs.empty()) {
    return {};
  }
  // The leading space matters because callers append the text straight to their statement. The
  // keyword is WHERE, or AND if the statement already has a condition. Two disabled organisations
  // give two placeholders and two arguments, in the same order.
  return {text::Concat(" ", keyword, " org_id NOT IN(", brelko::builder::Placeholders(cfg.DisabledOrgs.size()), ")"),
          sql::Values(cfg.DisabledOrgs.begin(), cfg.DisabledOrgs.end())};
}

}  // namespace

Result<models::RulesGroup> DBstore::ListAlertRules(const Context& ctx, const models::ListAlertRulesQuery& query) {
  return db.FromSession(ctx, [&](DBSession& session) -> Result<models::RulesGroup> {
    // A negative OrgID lists the rules of all organisations, while 0 is still used as a filter.
    if (query.OrgID >= 0) {
      session.Where("org_id = ?", query.OrgID);
    }
    if (!query.DashboardUID.empty()) {
      session.Where("dashboard_uid = ?", query.DashboardUID);
      // The panel counts only together with a dashboard; without one, PanelID is ignored.
      if (query.PanelID != 0) {
        session.Where("panel_id = ?", query.PanelID);
      }
    }
    if (!query.NamespaceUIDs.empty()) {
      session.In("namespace_uid", query.NamespaceUIDs);
    }
    if (!query.RuleGroup.empty()) {
      session.Where("rule_group = ?", query.RuleGroup);
    }
    // Rules of one group come out next to each other and in their order within it; the id settles
    // equal indexes.
    models::RulesGroup rules = TRY(FindRules(session.Asc("namespace_uid", "rule_group", "rule_group_idx", "id")));
    // An empty name means no filter here, so KeepOnly must be skipped or it would drop the rules
    // of every named group.
    if (!query.RuleGroup.empty()) {
      KeepOnly(rules, query.RuleGroup);
    }
    return rules;
  });
}

Result<models::RulesGroup> DBstore::GetAlertRulesGroupByRuleUID(const Context& ctx,
                                                                const models::GetAlertRulesGroupByRuleUIDQuery& query) {
  // b is the rule with the given UID and a runs over the rules that share its organisation, folder
  // and group, the rule itself included. There is no ORDER BY, so callers can't rely on an order.
  constexpr std::string_view Group =
      "SELECT a.* FROM alert_rule AS a INNER JOIN alert_rule AS b ON a.org_id = b.org_id AND "
      "a.namespace_uid = b.namespace_uid AND a.rule_group = b.rule_group AND b.uid = ? WHERE a.org_id = ?";
  models::RulesGroup group = TRY(
      db.FromSession(ctx, [&](DBSession& session) { return FindRules(session.SQL(Group, query.UID, query.OrgID)); }));
  // The join may also return groups whose names the database takes for equal, so the exact name is
  // read from the rule that was asked for.
  const auto named = std::ranges::find(group, query.UID, [](const models::AlertRulePtr& rule) { return rule->UID; });
  if (named == group.end()) {
    return models::RulesGroup();
  }
  // The name is copied because KeepOnly moves the pointers that named refers to.
  KeepOnly(group, std::string((*named)->RuleGroup));
  return group;
}

Result<models::AlertRulePtr> DBstore::GetAlertRuleByUID(const Context& ctx,
                                                        const models::GetAlertRuleByUIDQuery& query) {
  // TRY passes on a failed query, so ErrAlertRuleMissing below means that the query worked and
  // found no row.
  std::optional<AlertRule> found = TRY(db.FromSession(ctx, [&](DBSession& session) {
    return session.Get<AlertRule>("org_id = ? AND uid = ?", query.OrgID, query.UID);
  }));
  if (!found) {
    return models::ErrAlertRuleMissing;
  }
  return std::make_shared<const AlertRule>(std::move(*found));
}

Result<int64_t> DBstore::GetRuleGroupInterval(const Context& ctx, int64_t orgID, std::string_view namespaceUID,
                                              std::string_view ruleGroup) {
  models::RulesGroup rules = TRY(ListAlertRules(
      ctx, {.OrgID = orgID, .NamespaceUIDs = {std::string(namespaceUID)}, .RuleGroup = std::string(ruleGroup)}));
  KeepOnly(rules, ruleGroup);  // An empty name asks for all groups.
  // The first rule speaks for the whole group, which relies on all its rules having the same
  // interval.
  return rules.empty() ? ErrRuleGroupMissing : Result<int64_t>(rules.front()->IntervalSeconds);
}

Result<std::vector<std::string>> DBstore::GetRuleGroups(const Context& ctx) {
  return db.FromSession(
      ctx, [&](DBSession& session) { return session.Table("alert_rule").Distinct("rule_group").Find<std::string>(); });
}

Result<std::vector<models::AlertRuleKeyWithVersion>> DBstore::GetAlertRulesKeysForScheduling(const Context& ctx) {
  const Fragment enabled = EnabledOrgs(cfg, "WHERE");
  auto keys = TRY(db.FromSession(ctx, [&](DBSession& session) {
    return session.SQL(text::Concat("SELECT id, org_id, uid, version FROM alert_rule", enabled.Text), enabled.Args)
        .Find<models::AlertRuleKeyWithVersion>();
  }));
  std::ranges::sort(keys);
  return keys;
}

Result<schedule::SchedulableRules> DBstore::GetAlertRulesForScheduling(const Context& ctx, bool populateFolders) {
  // The rules and the folder titles are read in the same transaction.
  return db.FromReadTransaction(ctx, [&](DBSession& session) -> Result<schedule::SchedulableRules> {
    schedule::SchedulableRules schedulable;
    const Fragment enabled = EnabledOrgs(cfg, "WHERE");
    schedulable.Rules = TRY_OR(FindRules(session.SQL("SELECT * FROM alert_rule" + enabled.Text, enabled.Args)),
                               errors::Format("failed to fetch alert rules: %w", error));
    std::ranges::sort(schedulable.Rules, {}, [](const models::AlertRulePtr& rule) { return rule->GetKey(); });
    if (!populateFolders) {
      return schedulable;
    }

    constexpr std::string_view Folders =
        "SELECT D.org_id, D.uid, D.title FROM dashboard AS D WHERE is_folder IS TRUE AND EXISTS "
        "(SELECT 1 FROM alert_rule AS A WHERE D.org_id = A.org_id AND D.uid = A.namespace_uid)";
    // Folders already has a WHERE, hence AND. The condition lands outside the subquery, so its
    // org_id is that of the dashboard row.
    const Fragment enabledFolders = EnabledOrgs(cfg, "AND");
    const auto folders =
        TRY_OR(session.SQL(text::Concat(Folders, enabledFolders.Text), enabledFolders.Args).Find<FolderTitle>(),
               errors::Format("failed to fetch a list of folders that contain alert rules: %w", error));
    // The organisation belongs in the key because two organisations can have folders with the same
    // UID.
    for (const FolderTitle& folder : folders) {
      schedulable.FolderTitles[{folder.OrgID, folder.UID}] = folder.Title;
    }
    return schedulable;
  });
}

}  // namespace lumeris::ngalert::store
