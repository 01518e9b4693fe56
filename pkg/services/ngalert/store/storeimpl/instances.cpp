/*
 * Keeps the states of alert series in alert_instance, by organisation, rule and hash of the
 * labels. Saves are validated, sorted by key, freed of outdated late rows and written as upserts;
 * those of whole evaluations go through a batcher first, as do reads by rule. When rules end,
 * EndInstances marks the states it doesn't delete as those of missing series.
 * DeleteVanishedAlertInstances removes such rows once the lifetime computed in IsNeedlessAt is
 * over.
 */
#include <algorithm>
#include <bit>
#include <set>

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/state/state.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"
#include "pkg/services/ngalert/store/storeimpl/instance_row.h"
#include "pkg/services/sqlstore/batch.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::ngalert::store {
namespace {

using db::DBSession;
using models::AlertInstance;
using models::SaveAlertInstanceCommand;

// Covers the whole of SaveAlertInstances: the wait for the batch and both fallbacks share these 30
// seconds.
constexpr Duration BatchedSaveTimeout = 30s;
constexpr Duration BatchedReadTimeout = 5s;

/// So many are deleted at once. After an update of the server there may be half a million.
constexpr int64_t DeletionSize = 5000;

// Checks what the key and the state column need. It runs before rows are gathered, so that one bad
// command can't make a shared transaction fail.
Result<> ValidateAlertInstance(const SaveAlertInstanceCommand& instance) {
  if (instance.RuleOrgID == 0) {
    return errors::New("alert instance is invalid due to missing alert rule organisation");
  }
  if (instance.RuleUID.empty()) {
    return errors::New("alert instance is invalid due to missing alert rule uid");
  }
  if (!instance.State.IsValid()) {
    return errors::Format("alert instance is invalid because the state '%v' is invalid", instance.State);
  }
  return {};
}

/// Three batch sizes only, because connections cache prepared statements by their text.
Result<> Upsert(DBSession& session, std::span<const InstanceRow* const> rows) {
  static const migrator::Dialect::Names keyColumns{"rule_org_id", "rule_uid", "labels_hash"};
  static const migrator::Dialect::Names columns{
      "rule_org_id",         "rule_uid",          "labels",         "labels_hash", "current_state", "current_reason",
      "current_state_since", "current_state_end", "last_eval_time", "annotations"};
  // Goes from large to small, each size taking what the one before has left. 300 rows become 2
  // statements of 128, 2 of 16 and 12 of 1. As the last size is 1, no row remains.
  for (const size_t count : {size_t{128}, size_t{16}, size_t{1}}) {
    if (rows.size() < count) {
      continue;
    }
    const std::string statement =
        TRY(session.GetDialect().UpsertMultipleSQL("alert_instance", keyColumns, columns, static_cast<int>(count)));
    for (; rows.size() >= count; rows = rows.subspan(count)) {
      sql::Values values;
      for (const InstanceRow* row : rows.first(count)) {
        const SaveAlertInstanceCommand& instance = row->Command;
        // The order has to be that of `columns` above, since the values are bound by position.
        // Times are stored in whole seconds, and empty annotations as NULL.
        values.insert(values.end(), {instance.RuleOrgID, instance.RuleUID, row->Labels.Text, row->Labels.Hash,
                                     instance.State.String(), instance.StateReason, instance.CurrentStateSince.Unix(),
                                     instance.CurrentStateEnd.Unix(), instance.LastEvalTime.Unix(),
                                     instance.Annotations.empty() ? sql::Value() : sql::Value(instance.Annotations)});
      }
      TRY(session.Exec(statement, values));
    }
  }
  return {};
}

using RowsByKey = std::map<InstanceRow::KeyColumns, const InstanceRow*>;

/// The late rows for whose labels something as new is stored, and the unchanged ones whose stored state is another.
Result<std::set<const InstanceRow*>> FindOutdated(DBSession& session, const RowsByKey& rows) {
  std::map<int64_t, std::vector<InstanceRow::KeyColumns>> lateByOrg;
  std::set<const InstanceRow*> outdated;
  // Only late rows are looked up. A row that is late and unchanged counts as outdated from the
  // start, and is saved only if the table holds an older row with the same state and reason. If
  // nothing is stored for it, it is dropped.
  for (const auto& [key, row] : rows) {
    if (row->Command.IsLate) {
      lateByOrg[row->Command.RuleOrgID].push_back(key);
    }
    if (row->Command.IsUnchanged) {
      outdated.insert(row);  // Unless it is found.
    }
  }
  for (const auto& [orgID, late] : lateByOrg) {
    TRY(sqlstore::Batch(late, [&, orgID = orgID](const std::vector<InstanceRow::KeyColumns>& batch) -> Result<> {
      // The query combines every rule of the batch with every hash of it. For the late rows (A, x)
      // and (B, y) it may also return (A, y) and (B, x).
      std::set<std::string> ruleUIDs;
      std::vector<std::string> hashes;
      for (const auto& [org, ruleUID, hash] : batch) {
        ruleUIDs.emplace(ruleUID);
        hashes.emplace_back(hash);
      }
      const auto stored = TRY(
          session.Cols("rule_org_id", "rule_uid", "labels_hash", "current_state", "current_reason", "last_eval_time")
              .Where("rule_org_id = ?", orgID)
              .In("rule_uid", std::vector(ruleUIDs.begin(), ruleUIDs.end()))
              .In("labels_hash", hashes)
              .Find<AlertInstance>());
      for (const AlertInstance& instance : stored) {
        // Skips combinations that the query has returned but nobody wants to save.
        const auto row = rows.find({instance.RuleOrgID, instance.RuleUID, instance.LabelsHash});
        if (row == rows.end()) {
          continue;
        }
        const SaveAlertInstanceCommand& command = row->second->Command;
        // Compared in seconds, as the column holds no more. A late state from 10.9 s is outdated
        // if one from 10 s is stored, because both count as 10.
        if (command.LastEvalTime.Unix() <= instance.LastEvalTime.Unix()) {
          outdated.insert(row->second);
        } else if (instance.CurrentState == command.State && instance.CurrentReason == command.StateReason) {
          outdated.erase(row->second);
        }
      }
      return {};
    }));
  }
  // Rows that aren't late are to be saved in any case. They may be in the set because they are
  // unchanged, or because a combination of the query happened to match them.
  std::erase_if(outdated, [](const InstanceRow* row) { return !row->Command.IsLate; });
  return outdated;
}

// Iterating over the map yields the rows by organisation, rule and hash, and filtering keeps that
// order, so concurrent transactions lock rows in the same sequence. The map has one row for each
// key, so no upsert names a key twice.
Result<> SaveRows(DBSession& session, const RowsByKey& rows) {
  const std::set<const InstanceRow*> outdated = TRY(FindOutdated(session, rows));
  std::vector<const InstanceRow*> inOrder;
  for (const auto& [key, row] : rows) {
    if (!outdated.contains(row)) {
      inOrder.push_back(row);
    }
  }
  return Upsert(session, inOrder);
}

/// The condition for states of vanished series that have been kept for long enough: see `state::MaxVanishedLifetime`.
std::string IsNeedlessAt(const Time& now) {
  constexpr int64_t Shortest = state::MinVanishedLifetime / 1s;
  constexpr int64_t Longest = state::MaxVanishedLifetime / 1s;
  // A series is kept 60 times as long as its last state lasted, within the two limits: after 10
  // minutes for 10 hours, if the limits allow that.
  constexpr int64_t PerSecond = 1h / 1min;
  constexpr std::string_view Lasted = "(current_state_end - current_state_since)";
  // A duration of zero or less says nothing about the series, so it gets the longest lifetime.
  // Comparing the duration with a limit divided by 60, not its product with the limit, means that
  // the multiplication is only reached for small values.
  const std::string lifetime =
      text::Format("CASE WHEN %s <= 0 OR %s >= %d THEN %d WHEN %s <= %d THEN %d ELSE %d * %s END", Lasted, Lasted,
                   Longest / PerSecond, Longest, Lasted, Shortest / PerSecond, Shortest, PerSecond, Lasted);
  // No condition on the state, or databases use its index even where the labels lead to the row.
  return text::Format("current_reason = '%s' AND last_eval_time + %s < %d AND current_state_end + %s < %d",
                      state::ReasonMissingSeries, lifetime, now.Unix(), lifetime, now.Unix());
}

}  // namespace

Result<> DBstore::SaveInstanceRows(const Context& ctx, const std::vector<std::vector<InstanceRow>*>& evaluations) {
  // Servers that share a database would block each other if each had an order of its own.
  RowsByKey byKey;
  for (const std::vector<InstanceRow>* evaluation : evaluations) {
    for (const InstanceRow& row : *evaluation) {
      // If two evaluations have the same key, the later one in the list wins. The keys are views
      // into the rows and their commands, which therefore have to stay in place until the
      // transaction is over.
      byKey[row.Key()] = &row;
    }
  }
  return db.WithTransactionalDbSession(ctx, [&](DBSession& session) { return SaveRows(session, byKey); });
}

Result<> DBstore::SaveAlertInstance(const Context& ctx, const SaveAlertInstanceCommand& command) {
  TRY(ValidateAlertInstance(command));
  const InstanceRow row{command, command.Labels.StringAndHash()};
  // A single row takes the same path as a batch, including the check for late states, but in a
  // plain session.
  return db.WithDbSession(ctx, [&](DBSession& session) { return SaveRows(session, {{row.Key(), &row}}); });
}

std::vector<Result<>> DBstore::SaveAlertInstances(const std::vector<SaveAlertInstanceCommand>& commands,
                                                  const Context& limit) {
  std::vector<Result<>> outcomes;
  std::vector<InstanceRow> rows;
  for (const SaveAlertInstanceCommand& command : commands) {
    // Adds an outcome for every command, valid or not, so that the indexes of both lists agree in
    // the loop below.
    if (outcomes.emplace_back(ValidateAlertInstance(command))) {
      // The row refers to the command and doesn't copy it, so `commands` has to stay unchanged
      // until this method returns.
      rows.push_back({command, command.Labels.StringAndHash()});
    }
  }
  const CancelScope own = limit.WithTimeout(BatchedSaveTimeout);
  // Tries the cheapest way first. If the batcher fails or yields false, the rows are saved in a
  // transaction of their own, which can still work if the trouble came from another evaluation in
  // the batch. With no valid command there is nothing to do.
  if (rows.empty() || saveBatcher.Add(own, rows).Or(false) || SaveInstanceRows(own, {&rows})) {
    return outcomes;
  }
  for (size_t i = 0; i < commands.size(); ++i) {
    if (outcomes[i]) {
      // The last resort is to save one by one, so that a row the database refuses costs only
      // itself. Invalid commands are skipped and keep their first error.
      outcomes[i] = SaveAlertInstance(own, commands[i]);
    }
  }
  return outcomes;
}

Result<AlertInstance> DBstore::GetAlertInstance(const Context& ctx, const models::GetAlertInstanceQuery& query) {
  // The key contains the hash and not the labels, so it has to be computed in the same way as for
  // saving.
  const std::string hash = query.Labels.StringAndHash().Hash;
  Result<std::optional<AlertInstance>> found = db.FromSession(ctx, [&](DBSession& session) {
    return session.Get<AlertInstance>("rule_org_id = ? AND rule_uid = ? AND labels_hash = ?", query.RuleOrgID,
                                      query.RuleUID, hash);
  });
  if (!found.Ok() || !*found) {
    const std::map<std::string, std::string, std::less<>>& labels = query.Labels;
    return errors::Format("instance not found for labels %v (hash: %v), alert rule %v (org %v)", labels, hash,
                          query.RuleUID, query.RuleOrgID);
  }
  return std::move(**found);
}

Result<std::vector<AlertInstance>> DBstore::ListAlertInstances(const Context& ctx,
                                                               const models::ListAlertInstancesQuery& query) {
  return db.FromSession(ctx, [&](DBSession& session) {
    session.Where("rule_org_id = ?", query.RuleOrgID);
    if (!query.RuleUID.empty()) {
      session.Where("rule_uid = ?", query.RuleUID);
    }
    if (!query.State.Empty()) {
      session.Where("current_state = ?", query.State.String());
    }
    if (!query.StateReason.empty()) {
      session.Where("current_reason = ?", query.StateReason);
    }
    // A zero time turns this filter off, and needless rows that haven't been deleted yet are
    // listed as well.
    if (!query.NeededAt.IsZero()) {
      // The reason of an old row may be NULL, and so would be whether it is needless.
      session.Where(text::Format("CASE WHEN %s THEN 0 ELSE 1 END = 1", IsNeedlessAt(query.NeededAt)));
    }
    return session.Find<AlertInstance>();
  });
}

void DBstore::ReadInstances(const Context& ctx, const std::vector<InstancesOfRule*>& rules) {
  // Rules that can't be evaluated have mostly begun to fail together, so this has few entries.
  std::map<std::pair<int64_t, int64_t>, std::vector<InstancesOfRule*>> byOrgAndTime;
  for (InstancesOfRule* rule : rules) {
    // A query has one organisation and one time, so rules that agree in both can share it. Times
    // within the same second count as equal.
    byOrgAndTime[{rule->Key.OrgID, rule->EndedSince.Unix()}].push_back(rule);
  }
  for (const auto& [orgAndTime, wanted] : byOrgAndTime) {
    const int64_t orgID = orgAndTime.first;
    const int64_t endedSince = orgAndTime.second;
    std::vector<std::string> uids;
    for (const InstancesOfRule* rule : wanted) {
      uids.push_back(rule->Key.UID);
    }
    std::map<std::string, std::vector<AlertInstance>> found;
    const Result<> outcome = sqlstore::Batch(uids, [&](std::vector<std::string>& batch) -> Result<> {
      // For example, 5 UIDs become 8 by repeating the last one. Repetitions within an IN list
      // don't change what is found.
      batch.resize(std::bit_ceil(batch.size()), batch.back());  // Few sizes only: statements are cached by text.
      auto instances = TRY(db.FromSession(ctx, [&](DBSession& session) {
        // Keeps states whose series still exist, and of the vanished ones those evaluated or ended
        // since the given time. COALESCE is needed because comparing a NULL reason would yield
        // NULL and could lose the row.
        return session.Where("rule_org_id = ?", orgID)
            .In("rule_uid", batch)
            .Where("(COALESCE(current_reason, '') <> ? OR last_eval_time >= ? OR current_state_end >= ?)",
                   state::ReasonMissingSeries, endedSince, endedSince)
            .Find<AlertInstance>();
      }));
      for (AlertInstance& instance : instances) {
        found[instance.RuleUID].push_back(std::move(instance));
      }
      return {};
    });
    // Errors are handed to each rule here, as this method returns none. If one batch fails, all
    // rules of this group get its error, but other groups keep their results.
    for (InstancesOfRule* rule : wanted) {
      if (outcome) {
        // Copied and not moved, as two callers may want the same rule. A rule without states gets
        // an empty list, which is a success.
        rule->Found = found[rule->Key.UID];
      } else {
        rule->Found = outcome.Err();
      }
    }
  }
}

Result<std::vector<AlertInstance>> DBstore::ListAlertInstancesByRule(const models::AlertRuleKey& key,
                                                                     const Time& endedSince) {
  const CancelScope own = Context().WithTimeout(BatchedReadTimeout);
  // `Found` starts out as an error, so a caller whose request was never answered doesn't take it
  // for a rule without states.
  InstancesOfRule wanted{key, endedSince};
  TRY(readBatcher.Add(own, wanted));
  return std::move(wanted.Found);
}

Result<Time> DBstore::LastEvaluation(const Context& ctx, const Time& until) {
  const std::optional<int64_t> last = TRY(db.FromSession(ctx, [&](DBSession& session) {
    // MAX over no rows is NULL, which COALESCE replaces by `until`. The first parameter is that
    // replacement and the second the upper limit.
    return session
        .SQL("SELECT COALESCE(MAX(last_eval_time), ?) FROM alert_instance WHERE last_eval_time <= ?", until.Unix(),
             until.Unix())
        .Get<int64_t>();
  }));
  return last ? Time::FromUnix(*last) : until;
}

Result<std::vector<int64_t>> DBstore::FetchOrgIds(const Context& ctx) {
  return db.FromSession(ctx, [](DBSession& session) {
    return session.SQL("SELECT DISTINCT rule_org_id FROM alert_instance").Find<int64_t>();
  });
}

Result<> DBstore::DeleteAlertInstances(const Context& ctx, const models::AlertRuleKey& key,
                                       const std::vector<std::string>& labelsHashes) {
  // The transaction spans all batches, so a failure in a later one also restores what the earlier
  // ones have deleted.
  return db.WithTransactionalDbSession(ctx, [&](DBSession& session) {
    return sqlstore::Batch(labelsHashes, [&](const std::vector<std::string>& batch) {
      const std::string statement =
          text::Concat("DELETE FROM alert_instance WHERE rule_org_id = ? AND rule_uid = ? AND labels_hash IN (",
                       brelko::builder::Placeholders(batch.size()), ")");
      return session.Exec(statement, key.OrgID, key.UID, batch).Status();
    });
  });
}

Result<int64_t> DBstore::EndInstances(DBSession& session, int64_t orgID, const std::vector<std::string>& ruleUIDs,
                                      const std::optional<Time>& until) const {
  // Used in two roles below, since SQL writes a comparison and an assignment alike: as a condition
  // and, in the SET list, to make the state normal.
  const std::string isNormal = text::Format("current_state = '%s'", models::InstanceStateNormal);
  const int64_t now = clock.Now().Unix();
  const int64_t longAgo = (clock.Now() - state::MaxVanishedLifetime).Unix();
  int64_t deleted = 0;
  TRY(sqlstore::Batch(ruleUIDs, [&](const std::vector<std::string>& batch) -> Result<> {
    // Shared by both statements, so they agree on which rows are meant. Its parameters are the
    // organisation followed by the UIDs of the batch.
    const std::string ofRules =
        text::Concat(" WHERE rule_org_id = ? AND rule_uid IN (", brelko::builder::Placeholders(batch.size()), ")",
                     until ? text::Format(" AND last_eval_time <= %d", until->Unix()) : "");
    const std::string endedLongAgo =
        text::Concat("DELETE FROM alert_instance", ofRules, " AND ", isNormal, " AND current_state_end <= ?");
    // Goes first, so that the update needn't touch rows that are about to disappear. Alerts that
    // aren't normal stay, however old, and are ended below.
    deleted += TRY(session.Exec(endedLongAgo, orgID, batch, longAgo)).RowsAffected;
    // The end comes first, for MySQL computes with what it has just set.
    const std::string others =
        text::Concat("UPDATE alert_instance SET current_state_end = CASE WHEN ", isNormal,
                     " AND current_state_end < ? THEN current_state_end ELSE ? END, ", isNormal,
                     text::Format(", current_reason = '%s'", state::ReasonMissingSeries), ofRules);
    // The first `now` is for the comparison, the second is the new end. At 1000, a normal state
    // that ended at 900 keeps its 900, whereas a normal one lasting until 1300 and any other state
    // end at 1000.
    return session.Exec(others, now, now, orgID, batch).Status();
  }));
  return deleted;
}

Result<> DBstore::EndAlertInstances(const Context& ctx, int64_t orgID, const std::vector<std::string>& ruleUIDs,
                                    const std::optional<Time>& until) {
  // Deletion and update of all batches take effect together. The count of deleted rows is dropped.
  return db.WithTransactionalDbSession(
      ctx, [&](DBSession& session) { return EndInstances(session, orgID, ruleUIDs, until).Status(); });
}

Result<> DBstore::DeleteVanishedAlertInstances(const Context& ctx, const Time& now) {
  // Built once, so that every round judges by the same `now` and rows that become needless
  // meanwhile wait for the next call.
  const std::string isNeedless = IsNeedlessAt(now);
  for (bool isMore = true; isMore;) {
    const auto needless = TRY(db.FromSession(ctx, [&](DBSession& session) {
      return session.Cols("rule_org_id", "rule_uid", "labels_hash")
          .Where(isNeedless)
          .Limit(DeletionSize)
          .Find<AlertInstance>();
    }));
    if (needless.empty()) {
      return {};
    }
    // MySQL locks whatever a deletion looks at, and evaluations save all the time: so it is told where to look.
    std::map<models::AlertRuleKey, std::vector<std::string>> hashes;
    for (const AlertInstance& instance : needless) {
      hashes[{instance.RuleOrgID, instance.RuleUID}].push_back(instance.LabelsHash);
    }
    // Each round has its own transaction, which keeps locks short and the amount to roll back
    // small.
    const int64_t deleted = TRY(db.FromTransaction(ctx, [&](DBSession& session) -> Result<int64_t> {
      int64_t count = 0;
      for (const auto& [rule, ofRule] : hashes) {
        TRY(sqlstore::Batch(ofRule, [&, &rule = rule](const std::vector<std::string>& batch) -> Result<> {
          // The condition is repeated because the keys were read before this transaction: if a
          // series has come back since then, its new state must stay.
          const std::string statement =
              text::Concat("DELETE FROM alert_instance WHERE rule_org_id = ? AND rule_uid = ? AND labels_hash IN (",
                           brelko::builder::Placeholders(batch.size()), ") AND ", isNeedless);
          count += TRY(session.Exec(statement, rule.OrgID, rule.UID, batch)).RowsAffected;
          return {};
        }));
      }
      return count;
    }));
    // A full round suggests that there is more: 12000 rows take rounds of 5000, 5000 and 2000, and
    // the last one ends the loop. It also ends if nothing was deleted, or the same rows might be
    // read again and again.
    isMore = deleted > 0 && std::ssize(needless) == DeletionSize;
  }
  return {};
}

// Reads the table of organisations itself, so it includes those without any alert state.
Result<std::vector<int64_t>> DBstore::GetOrgs(const Context& ctx) {
  return db.FromSession(ctx, [](DBSession& session) { return session.SQL("SELECT id FROM org").Find<int64_t>(); });
}

}  // namespace lumeris::ngalert::store
