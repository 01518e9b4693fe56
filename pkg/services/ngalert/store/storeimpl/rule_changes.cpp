/*
 * Writes changes of alert rules, with a history row for every insert and update made here. The
 * methods work in a transaction: those that change existing rules lock them first, and inserts and
 * updates validate each rule before writing it and add the history at the end. The version guards
 * against lost changes, since an update applies only to the version its caller has read and
 * otherwise undoes the whole transaction. Titles are unique in the database, so renaming several
 * rules at once goes through temporary ones.
 */
#include <algorithm>

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/store/deltas.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"
#include "pkg/services/sqlstore/batch.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/setting/alerting.h"
#include "pkg/util/shortid.h"

namespace lumeris::ngalert::store {
namespace {

using db::DBSession;
using models::AlertRule;
using models::AlertRuleKeyWithVersion;
using models::ErrAlertRuleInvalid;

// Both limits are compared with size(), so they count bytes: a letter such as é takes two in
// UTF-8.
constexpr size_t MaxNameLength = 190;
constexpr size_t MaxUIDLength = 40;

/// A row of the history: a rule as it was saved.
struct AlertRuleVersion {
  int64_t ID = 0;
  int64_t RuleOrgID = 0;
  std::string RuleUID;
  std::string RuleNamespaceUID;
  std::string RuleGroup;
  int64_t RuleGroupIndex = 0;
  // The version that this one replaced, 0 for a newly inserted rule.
  int64_t ParentVersion = 0;
  int64_t RestoredFrom = 0;
  int64_t Version = 0;
  // Taken from the rule's Updated time, so it tells when this version was saved and not when the
  // rule was first created.
  Time Created;
  std::string Title;
  std::string Condition;
  std::vector<models::AlertQuery> Data;
  int64_t IntervalSeconds = 0;
  models::NoDataState NoDataState;
  models::ExecutionErrorState ExecErrState;
  Duration For{};
  models::LabelMap Annotations;
  models::LabelMap Labels;

  static std::string_view TableName() { return "alert_rule_version"; }
};
DESCRIBE(AlertRuleVersion, FIELD(ID, .orm = "pk autoincr 'id'"), FIELD(RuleOrgID, .orm = "'rule_org_id'"),
         FIELD(RuleUID, .orm = "'rule_uid'"), FIELD(RuleNamespaceUID, .orm = "'rule_namespace_uid'"), FIELD(RuleGroup),
         FIELD(RuleGroupIndex, .orm = "'rule_group_idx'"), FIELD(ParentVersion), FIELD(RestoredFrom), FIELD(Version),
         FIELD(Created), FIELD(Title), FIELD(Condition), FIELD(Data), FIELD(IntervalSeconds), FIELD(NoDataState),
         FIELD(ExecErrState), FIELD(For), FIELD(Annotations), FIELD(Labels));

// The rule's own Version is ignored: an update of version 4 is recorded with parent 4 and version
// 5. Call it after PreSave, so that the copied fields are those that are stored. RestoredFrom
// stays 0.
AlertRuleVersion VersionOf(const AlertRule& rule, int64_t parentVersion) {
  return {
      .RuleOrgID = rule.OrgID,
      .RuleUID = rule.UID,
      .RuleNamespaceUID = rule.NamespaceUID,
      .RuleGroup = rule.RuleGroup,
      .RuleGroupIndex = rule.RuleGroupIndex,
      .ParentVersion = parentVersion,
      .Version = parentVersion + 1,
      .Created = rule.Updated,
      .Title = rule.Title,
      .Condition = rule.Condition,
      .Data = rule.Data,
      .IntervalSeconds = rule.IntervalSeconds,
      .NoDataState = rule.NoDataState,
      .ExecErrState = rule.ExecErrState,
      .For = rule.For,
      .Annotations = rule.Annotations,
      .Labels = rule.Labels,
  };
}

Result<> InsertVersions(DBSession& session, const std::vector<AlertRuleVersion>& versions) {
  TRY_OR(sqlstore::Batch(versions,
                         [&](std::vector<AlertRuleVersion>& batch) { return session.InsertMulti(batch).Status(); }),
         errors::Format("failed to create new rule versions: %w", error));
  return {};
}

// Stops at the first rule that is broken, so one error is reported even if several apply. Errors
// formatted here wrap ErrAlertRuleInvalid, by which a caller can recognise them.
Result<> ValidateAlertRule(const AlertRule& rule, Duration baseInterval) {
  if (rule.Data.empty()) {
    return errors::Format("%w: no queries or expressions are found", ErrAlertRuleInvalid);
  }
  if (rule.Title.empty()) {
    return errors::Format("%w: title is empty", ErrAlertRuleInvalid);
  }
  // The base interval is turned into whole seconds, the unit of IntervalSeconds.
  TRY(models::ValidateRuleGroupInterval(rule.IntervalSeconds, baseInterval / 1s));
  // The texts are views into the rule, which outlives them. A missing dashboard UID becomes an
  // empty view and passes. The limit itself is allowed: a title of 190 bytes passes and one of 191
  // fails.
  const std::tuple<std::string_view, std::string_view, size_t> limits[] = {
      {"name", rule.Title, MaxNameLength},
      {"rule group name", rule.RuleGroup, MaxNameLength},
      {"condition", rule.Condition, MaxNameLength},
      {"UID", rule.UID, MaxUIDLength},
      {"folder UID", rule.NamespaceUID, MaxUIDLength},
      {"dashboard UID", rule.DashboardUID ? *rule.DashboardUID : std::string_view(), MaxUIDLength},
  };
  for (const auto& [what, text, limit] : limits) {
    if (text.size() > limit) {
      return errors::Format("%w: %s length should not be greater than %d", ErrAlertRuleInvalid, what, limit);
    }
  }
  if (rule.OrgID == 0) {
    return errors::Format("%w: no organisation is found", ErrAlertRuleInvalid);
  }
  // A panel is found through its dashboard. The reverse, a dashboard without a panel, is accepted.
  if (!rule.DashboardUID && rule.PanelID) {
    return errors::Format("%w: cannot have Panel ID without a Dashboard UID", ErrAlertRuleInvalid);
  }
  // Parsing the state's own text is the check: a value that the parser does not know fails here,
  // and the parsed result is not needed.
  TRY(models::ErrStateFromString(rule.ExecErrState.String()));
  TRY(models::NoDataStateFromString(rule.NoDataState.String()));
  if (rule.For < 0s) {
    return errors::Format("%w: field `for` cannot be negative", ErrAlertRuleInvalid);
  }
  return {};
}

/// Takes the rules that the session's conditions name, in an order that is the same for everybody. Two who change some
/// of the same rules, each in an order of its own, would wait for each other.
Result<> LockRules(brelko::Session& session) {
  // The ids found are dropped, as the query is made for its row locks, which last until the
  // transaction ends. It must therefore run in the same session as the changes that follow.
  return session.Table("alert_rule").Cols("id").Asc("id").ForUpdate().Find<int64_t>().Status();
}

Result<> LockRules(DBSession& session, std::vector<int64_t> ids) {
  // The query orders ids just within its batch, so the whole list is sorted first. With batches of
  // two, 7, 3, 5 would be locked as 3, 7, 5; sorted, it is 3, 5, 7. The list is a copy, so the
  // caller's order stays.
  std::ranges::sort(ids);
  return sqlstore::Batch(ids, [&](const std::vector<int64_t>& batch) { return LockRules(session.In("id", batch)); });
}

Error VersionConflict(std::string_view uid, int64_t version) {
  return errors::Format("%w: alert rule UID %s version %d", ErrVersionConflict, uid, version);
}

// Frees the titles of rules that are about to be renamed. If A becomes B and B becomes A, the
// first update would meet a title still in use; with random titles in between, neither does. The
// version is compared but not raised, so the real update can still name the version its caller has
// read.
Result<> RenameTemporarily(DBSession& session, const std::vector<AlertRuleKeyWithVersion>& rules) {
  for (const AlertRuleKeyWithVersion& rule : rules) {
    const sql::ExecResult renamed = TRY(session.Exec("UPDATE alert_rule SET title = ? WHERE id = ? AND version = ?",
                                                     util::GenerateShortUID(), rule.ID, rule.Version));
    if (renamed.RowsAffected == 0) {
      // No row matched, so the rule is gone or has another version. The error makes the
      // transaction undo the titles already replaced.
      return VersionConflict(rule.UID, rule.Version);
    }
  }
  return {};
}

// Tries up to three random UIDs and returns the first that no stored rule of the organisation has.
// If all are taken, the caller gets an error and not a duplicate.
Result<std::string> GenerateNewAlertRuleUID(DBSession& session, int64_t orgID) {
  constexpr int Attempts = 3;
  for (int attempt = 0; attempt < Attempts; ++attempt) {
    std::string uid = util::GenerateShortUID();
    if (!TRY(session.Where("org_id=? AND uid=?", orgID, uid).Exist(AlertRule{}))) {
      return uid;
    }
  }
  return models::ErrAlertRuleUIDGeneration;
}

}  // namespace

Result<std::map<std::string, int64_t>> DBstore::InsertAlertRules(const Context& ctx, std::vector<AlertRule> submitted) {
  return db.FromTransaction(ctx, [&](DBSession& session) -> Result<std::map<std::string, int64_t>> {
    // The lambda changes its own copy, so running it again would start from the rules as
    // submitted.
    std::vector<AlertRule> rules = submitted;
    std::vector<AlertRuleVersion> versions;
    for (AlertRule& rule : rules) {
      rule.ID = 0;  // Who copies a rule sends the id of the original too.
      if (rule.UID.empty()) {
        rule.UID = TRY_OR(GenerateNewAlertRuleUID(session, rule.OrgID),
                          errors::Format("failed to generate UID for alert rule %q: %w", rule.Title, error));
      }
      // Has to agree with VersionOf(rule, 0) below, which records version 0 + 1 in the history.
      rule.Version = 1;
      rule.Regroupings = 0;
      TRY(ValidateAlertRule(rule, cfg.BaseInterval));
      TRY(rule.PreSave(clock));
      versions.push_back(VersionOf(rule, 0));
      // The first history row carries index 0, while the rule itself keeps its index in
      // alert_rule.
      versions.back().RuleGroupIndex = 0;
    }

    std::map<std::string, int64_t> ids;
    // Rules are inserted one by one, since the id that the database assigns to each is needed for
    // the result.
    for (AlertRule& rule : rules) {
      // A broken unique constraint is reported as a title conflict, which a caller can tell from
      // other failures.
      TRY_OR(session.Insert(rule), session.GetDialect().IsUniqueConstraintViolation(error)
                                       ? Error(models::ErrAlertRuleTitleConflict)
                                       : errors::Format("failed to create new rules: %w", error));
      ids[rule.UID] = rule.ID;
    }
    TRY(InsertVersions(session, versions));
    return ids;
  });
}

// Existing must point to the rule as the caller read it: its id and version decide which row may
// be changed. A conflict or an invalid rule undoes all updates of the call.
Result<> DBstore::UpdateAlertRules(const Context& ctx, std::vector<UpdateRule> updates) {
  std::vector<int64_t> ids;
  std::vector<AlertRuleKeyWithVersion> renamed;
  for (const auto& [existing, changed] : updates) {
    ids.push_back(existing->ID);
    // A move to another folder counts as a renaming too, since the title then has to be free among
    // the rules there.
    if (changed.Title != existing->Title || changed.NamespaceUID != existing->NamespaceUID) {
      renamed.push_back({existing->GetKey(), existing->Version, existing->ID});
    }
  }
  return db.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    TRY(LockRules(session, ids));
    // A single renamed rule cannot clash with another renaming in this call, so it needs no
    // temporary title. If its new title is taken, that is a true conflict.
    if (renamed.size() > 1) {
      TRY(RenameTemporarily(session, renamed));
    }
    std::vector<AlertRuleVersion> versions;
    for (const UpdateRule& update : updates) {
      const AlertRule& existing = *update.Existing;
      AlertRule rule = update.New;
      // Id, version and the count of regroupings come from the stored rule, whatever the submitted
      // one holds. The update compares the version, so it has to be the one that was read.
      rule.ID = existing.ID;
      rule.Version = existing.Version;
      rule.Regroupings = existing.Regroupings + (IsRegrouping(existing, rule) ? 1 : 0);
      TRY(ValidateAlertRule(rule, cfg.BaseInterval));
      TRY(rule.PreSave(clock));
      // AllCols writes empty and zero values as well. Without it, a cleared label map or a For set
      // back to 0 could be left out of the update.
      const int64_t changed =
          TRY_OR(session.ID(existing.ID).AllCols().Update(rule),
                 session.GetDialect().IsUniqueConstraintViolation(error)
                     ? Error(models::ErrAlertRuleTitleConflict)
                     : errors::Format("failed to update rule [%s] %s: %w", rule.UID, rule.Title, error));
      // The row no longer has the version that was read, so someone else has changed or deleted
      // the rule in between.
      if (changed == 0) {
        return VersionConflict(rule.UID, existing.Version);
      }
      versions.push_back(VersionOf(rule, existing.Version));
    }
    return InsertVersions(session, versions);
  });
}

// Does the first half of a renaming in a transaction of its own. The rules keep random titles
// until a later update names them, and as their versions stay the same, that update can still use
// the versions given here.
Result<> DBstore::SetTemporaryTitles(const Context& ctx, const std::vector<AlertRuleKeyWithVersion>& rules) {
  std::vector<int64_t> ids;
  for (const AlertRuleKeyWithVersion& rule : rules) {
    ids.push_back(rule.ID);
  }
  return db.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    TRY(LockRules(session, ids));
    return RenameTemporarily(session, rules);
  });
}

Result<> DBstore::DeleteAlertRulesByUID(const Context& ctx, int64_t orgID, const std::vector<std::string>& uids) {
  const log::Logger deletions = logger.New("org_id", orgID, "rule_uids", uids);
  return db.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    // The rules are locked before anything is deleted, so a concurrent change to one of them waits
    // for this transaction or is waited for.
    TRY(sqlstore::Batch(uids, [&](const std::vector<std::string>& batch) {
      return LockRules(session.Where("org_id = ?", orgID).In("uid", batch));
    }));
    // Runs one deletion in batches and logs the total. Table and column names are joined into the
    // statement and come from the literals below, while the organisation and UIDs are bound as
    // values. UIDs that match nothing just do not count.
    const auto deleteFrom = [&](std::string_view table, std::string_view orgColumn, std::string_view uidColumn,
                                std::string_view message) -> Result<> {
      int64_t count = 0;
      TRY(sqlstore::Batch(uids, [&](const std::vector<std::string>& batch) -> Result<> {
        // The number of placeholders follows the batch, as the last one may be shorter than the
        // others.
        const std::string statement = text::Concat("DELETE FROM ", table, " WHERE ", orgColumn, " = ? AND ", uidColumn,
                                                   " IN (", brelko::builder::Placeholders(batch.size()), ")");
        count += TRY(session.Exec(statement, orgID, batch)).RowsAffected;
        return {};
      }));
      deletions.Debug(message, "count", count);
      return {};
    };
    TRY(deleteFrom("alert_rule", "org_id", "uid", "deleted alert rules"));
    TRY(deleteFrom("alert_rule_version", "rule_org_id", "rule_uid", "deleted alert rule versions"));
    // States are ended and not simply deleted: those that fired lately stay for a while as normal
    // with the reason MissingSeries. This shares the transaction, so they do not end if the rules
    // stay.
    deletions.Debug("deleted alert instances", "count", TRY(EndInstances(session, orgID, uids, {})));
    return {};
  });
}

// Raises the version of every rule in a folder without changing its content, and writes no history
// row. Someone who has read version 4 then gets a version conflict, as the row has 5; the next
// update records parent 5 and version 6.
Result<std::vector<models::AlertRuleKeyWithVersion>> DBstore::IncreaseVersionForAllRulesInNamespace(
    const Context& ctx, int64_t orgID, std::string_view namespaceUID) {
  return db.FromTransaction(ctx, [&](DBSession& session) -> Result<std::vector<models::AlertRuleKeyWithVersion>> {
    // The update would take its rows in an order of its own, so they are locked by id beforehand,
    // as in the other changes.
    TRY(LockRules(session.Where("namespace_uid = ? AND org_id = ?", namespaceUID, orgID)));
    TRY(session.Exec("UPDATE alert_rule SET version = version + 1, updated = ? WHERE namespace_uid = ? AND org_id = ?",
                     clock.Now(), namespaceUID, orgID));
    // Read after the update and in the same transaction, so the keys carry the raised versions. A
    // folder without rules gives an empty list.
    return session.Table("alert_rule")
        .Where("namespace_uid = ? AND org_id = ?", namespaceUID, orgID)
        .Find<models::AlertRuleKeyWithVersion>();
  });
}

}  // namespace lumeris::ngalert::store
