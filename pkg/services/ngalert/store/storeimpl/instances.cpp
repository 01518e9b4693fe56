#include <algorithm>
#include <bit>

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

constexpr Duration JointSaveTimeout = 30s;
constexpr Duration JointReadTimeout = 5s;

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

/// Rows go in few different numbers, because connections keep the texts that they have prepared.
Result<> Upsert(DBSession& session, std::span<const InstanceRow* const> rows) {
  static const migrator::Dialect::Names keyColumns{"rule_org_id", "rule_uid", "labels_hash"};
  static const migrator::Dialect::Names columns{"rule_org_id",         "rule_uid",          "labels",
                                                "labels_hash",         "current_state",     "current_reason",
                                                "current_state_since", "current_state_end", "last_eval_time"};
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
        values.insert(values.end(), {instance.RuleOrgID, instance.RuleUID, row->Labels.Text, row->Labels.Hash,
                                     instance.State.String(), instance.StateReason, instance.CurrentStateSince.Unix(),
                                     instance.CurrentStateEnd.Unix(), instance.LastEvalTime.Unix()});
      }
      TRY(session.Exec(statement, values));
    }
  }
  return {};
}

}  // namespace

Result<> DBstore::SaveInstanceRows(const Context& ctx, const std::vector<std::vector<InstanceRow>*>& evaluations) {
  // Servers that share a database would block each other if each had an order of its own.
  std::map<InstanceRow::KeyColumns, const InstanceRow*> byKey;
  for (const std::vector<InstanceRow>* evaluation : evaluations) {
    for (const InstanceRow& row : *evaluation) {
      byKey[row.Key()] = &row;
    }
  }
  std::vector<const InstanceRow*> rows;
  for (const auto& [key, row] : byKey) {
    rows.push_back(row);
  }
  return db.WithTransactionalDbSession(ctx, [&](DBSession& session) { return Upsert(session, rows); });
}

Result<> DBstore::SaveAlertInstance(const Context& ctx, const SaveAlertInstanceCommand& command) {
  TRY(ValidateAlertInstance(command));
  const InstanceRow row{command, command.Labels.StringAndHash()};
  return db.WithDbSession(ctx, [&](DBSession& session) { return Upsert(session, std::array{&row}); });
}

std::vector<Result<>> DBstore::SaveAlertInstances(const std::vector<SaveAlertInstanceCommand>& commands) {
  std::vector<Result<>> outcomes;
  std::vector<InstanceRow> rows;
  for (const SaveAlertInstanceCommand& command : commands) {
    if (outcomes.emplace_back(ValidateAlertInstance(command))) {
      rows.push_back({command, command.Labels.StringAndHash()});
    }
  }
  const CancelScope own = Context().WithTimeout(JointSaveTimeout);
  if (rows.empty() || jointSaves.Save(own, rows).Or(false) || SaveInstanceRows(own, {&rows})) {
    return outcomes;
  }
  for (size_t i = 0; i < commands.size(); ++i) {
    if (outcomes[i]) {
      outcomes[i] = SaveAlertInstance(own, commands[i]);
    }
  }
  return outcomes;
}

Result<AlertInstance> DBstore::GetAlertInstance(const Context& ctx, const models::GetAlertInstanceQuery& query) {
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
    return session.Find<AlertInstance>();
  });
}

void DBstore::ReadInstances(const Context& ctx, const std::vector<InstancesOfRule*>& rules) {
  std::map<int64_t, std::vector<std::string>> uidsByOrg;
  for (const InstancesOfRule* rule : rules) {
    uidsByOrg[rule->Key.OrgID].push_back(rule->Key.UID);
  }
  std::map<models::AlertRuleKey, std::vector<AlertInstance>> found;
  Result<> outcome;
  for (const auto& [orgID, uids] : uidsByOrg) {
    const auto read = [&, orgID = orgID](std::vector<std::string>& batch) -> Result<> {
      batch.resize(std::bit_ceil(batch.size()), batch.back());  // Connections keep the texts that they have prepared.
      auto instances = TRY(db.FromSession(ctx, [&](DBSession& session) {
        return session.Where("rule_org_id = ?", orgID).In("rule_uid", batch).Find<AlertInstance>();
      }));
      for (AlertInstance& instance : instances) {
        found[{instance.RuleOrgID, instance.RuleUID}].push_back(std::move(instance));
      }
      return {};
    };
    outcome = outcome ? sqlstore::Batch(uids, read) : outcome;
  }
  for (InstancesOfRule* rule : rules) {
    if (outcome) {
      rule->Found = found[rule->Key];
    } else {
      rule->Found = outcome.Err();
    }
  }
}

Result<std::vector<AlertInstance>> DBstore::ListAlertInstancesByRule(const models::AlertRuleKey& key) {
  const CancelScope own = Context().WithTimeout(JointReadTimeout);
  InstancesOfRule wanted{key};
  TRY(jointReads.Save(own, wanted));
  return std::move(wanted.Found);
}

Result<std::vector<int64_t>> DBstore::FetchOrgIds(const Context& ctx) {
  return db.FromSession(ctx, [](DBSession& session) {
    return session.SQL("SELECT DISTINCT rule_org_id FROM alert_instance").Find<int64_t>();
  });
}

Result<> DBstore::DeleteAlertInstances(const Context& ctx, const models::AlertRuleKey& key,
                                       const std::vector<std::string>& labelsHashes) {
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
  const std::string isNormal = text::Format("current_state = '%s'", models::InstanceStateNormal);
  const int64_t now = clock.Now().Unix();
  const int64_t longAgo = (clock.Now() - state::VanishedLifetime).Unix();
  int64_t deleted = 0;
  TRY(sqlstore::Batch(ruleUIDs, [&](const std::vector<std::string>& batch) -> Result<> {
    const std::string ofRules =
        text::Concat(" WHERE rule_org_id = ? AND rule_uid IN (", brelko::builder::Placeholders(batch.size()), ")",
                     until ? text::Format(" AND last_eval_time <= %d", until->Unix()) : "");
    const std::string endedLongAgo =
        text::Concat("DELETE FROM alert_instance", ofRules, " AND ", isNormal, " AND current_state_end <= ?");
    deleted += TRY(session.Exec(endedLongAgo, orgID, batch, longAgo)).RowsAffected;
    // The end comes first, for MySQL computes with what it has just set.
    const std::string others =
        text::Concat("UPDATE alert_instance SET current_state_end = CASE WHEN ", isNormal,
                     " AND current_state_end < ? THEN current_state_end ELSE ? END, ", isNormal,
                     text::Format(", current_reason = '%s'", state::ReasonMissingSeries), ofRules);
    return session.Exec(others, now, now, orgID, batch).Status();
  }));
  return deleted;
}

Result<> DBstore::EndAlertInstances(const Context& ctx, int64_t orgID, const std::vector<std::string>& ruleUIDs,
                                    const std::optional<Time>& until) {
  return db.WithTransactionalDbSession(
      ctx, [&](DBSession& session) { return EndInstances(session, orgID, ruleUIDs, until).Status(); });
}

Result<> DBstore::DeleteVanishedAlertInstances(const Context& ctx, const Time& since) {
  const std::string vanished =
      text::Format("current_state = '%s' AND current_reason = '%s' AND last_eval_time < %d AND current_state_end < %d",
                   models::InstanceStateNormal.String(), state::ReasonMissingSeries, since.Unix(), since.Unix());
  // MySQL locks whatever a deletion looks at, and evaluations save all the time: so it is told where to look.
  const auto rules = TRY(db.FromSession(ctx, [&](DBSession& session) {
    return session
        .SQL(text::Concat("SELECT DISTINCT rule_org_id AS org_id, rule_uid AS uid FROM alert_instance WHERE ", vanished,
                          " ORDER BY rule_org_id, rule_uid"))
        .Find<models::AlertRuleKey>();
  }));
  if (rules.empty()) {
    return {};
  }
  return db.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    const std::string statement =
        text::Concat("DELETE FROM alert_instance WHERE rule_org_id = ? AND rule_uid = ? AND ", vanished);
    for (const models::AlertRuleKey& rule : rules) {
      TRY(session.Exec(statement, rule.OrgID, rule.UID));
    }
    return {};
  });
}

Result<std::vector<int64_t>> DBstore::GetOrgs(const Context& ctx) {
  return db.FromSession(ctx, [](DBSession& session) { return session.SQL("SELECT id FROM org").Find<int64_t>(); });
}

}  // namespace lumeris::ngalert::store
