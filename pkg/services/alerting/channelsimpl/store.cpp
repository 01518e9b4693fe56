/*
 * Keeps the notification channels and, for an alert on a channel, how far its last notification
 * has come. Plain reads run in a session, while work that checks before it writes runs in a
 * transaction and locks rows first. Sending follows a fixed order:
 * GetOrCreateAlertNotificationState gives a version, SetAlertNotificationStateToPending claims
 * with it and returns the next, and SetAlertNotificationStateToComplete takes that one. From a new
 * record the version goes 0, 1, 2. Secrets pass through here encrypted.
 */
#include "pkg/services/alerting/channelsimpl/store.h"

#include "base/tasks/clock.h"
#include "base/time/duration_text.h"
#include "pkg/models/errors.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/util/shortid.h"

namespace lumeris::alerting {
namespace {

using db::DBSession;
using encryption::SecureJsonData;
using models::AlertNotification;
using FoundChannel = ChannelStore::FoundChannel;

// How often a random uid may turn out to be taken before creation gives up.
constexpr int UidAttempts = 3;

/// Names are unique within an organisation, though no index says so: whoever gives one holds this lock.
Result<> LockNames(DBSession& session, int64_t orgID) {
  // The organisation's row stands for all its names. The lock lasts until the transaction ends, so
  // call this inside one and before looking a name up. Of two calls that create "a" at once, the
  // second waits and then finds the first one's row.
  return session.Table("org").Cols("id").Where("id = ?", orgID).ForUpdate().Find<int64_t>().Status();
}

// The organisation is part of the key: another organisation may have a channel with the same uid.
Result<FoundChannel> FindByUid(DBSession& session, int64_t orgID, const std::string& uid) {
  return session.Get<AlertNotification>("org_id = ? AND uid = ?", orgID, uid);
}

Result<FoundChannel> FindByName(DBSession& session, int64_t orgID, const std::string& name) {
  return session.Get<AlertNotification>("org_id = ? AND name = ?", orgID, name);
}

Result<std::string> GenerateNewAlertNotificationUid(DBSession& session, int64_t orgID) {
  for (int attempt = 0; attempt < UidAttempts; attempt++) {
    std::string uid = util::GenerateShortUID();
    // An empty result means that the uid is free.
    if (!TRY(FindByUid(session, orgID, uid))) {
      return uid;
    }
  }
  return models::ErrChannelUIDGeneration;
}

/// What creating and updating set alike. An update skips what is empty: the interval stays while there are no
/// reminders, and the secure settings unless there are new ones.
template <class Command>
Result<> Apply(const Command& command, const SecureJsonData& encrypted, const Time& now, AlertNotification& channel) {
  channel.Name = command.Name;
  channel.Type = command.Type;
  channel.SendReminder = command.SendReminder;
  channel.DisableResolveMessage = command.DisableResolveMessage;
  channel.IsDefault = command.IsDefault;
  channel.Settings = command.Settings;
  // Empty when the command brings no secrets. A new channel then has none, and an update leaves
  // the column as it is.
  channel.SecureSettings = encrypted;
  channel.Updated = now;
  // Without reminders the frequency is not even read, so a missing or malformed one does no harm.
  // With them it is required, and a text that cannot be parsed fails the whole command.
  if (command.SendReminder) {
    if (command.Frequency.empty()) {
      return models::ErrChannelFrequencyMissing;
    }
    channel.Frequency = TRY(ParsePlainDuration(command.Frequency));
  }
  return {};
}

}  // namespace

Result<std::vector<AlertNotification>> ChannelStore::GetAll(const Context& ctx, int64_t orgID) const {
  return db.FromSession(ctx, [&](DBSession& session) {
    return session.Where("org_id = ?", orgID).Asc("name").Find<AlertNotification>();
  });
}

// Combines the conditions that are given. With a name and an id both must fit; with neither, any
// channel of the organisation may be returned.
Result<FoundChannel> ChannelStore::Get(const Context& ctx, int64_t orgID, int64_t id, const std::string& name) const {
  return db.FromSession(ctx, [&](DBSession& session) {
    // Conditions collect on the session, and the Get at the end uses them all.
    session.Where("org_id = ?", orgID);
    if (!name.empty()) {
      session.And("name = ?", name);
    }
    if (id != 0) {
      session.And("id = ?", id);
    }
    return session.Get<AlertNotification>();
  });
}

Result<FoundChannel> ChannelStore::GetByUid(const Context& ctx, int64_t orgID, const std::string& uid) const {
  return db.FromSession(ctx, [&](DBSession& session) { return FindByUid(session, orgID, uid); });
}

Result<AlertNotification> ChannelStore::Create(const Context& ctx,
                                               const models::CreateAlertNotificationCommand& command,
                                               const SecureJsonData& encrypted) const {
  return db.FromTransaction(ctx, [&](DBSession& session) -> Result<AlertNotification> {
    // Has to come before the lookups below, or two callers could both find the name free and both
    // insert it.
    TRY(LockNames(session, command.OrgId));
    // The clock is read once, so a new channel has the same time for its creation and its last
    // update.
    AlertNotification created{.Uid = command.Uid, .OrgId = command.OrgId, .Created = clock.Now()};
    if (created.Uid.empty()) {
      created.Uid = TRY(GenerateNewAlertNotificationUid(session, command.OrgId));
    } else if (TRY(FindByUid(session, command.OrgId, command.Uid))) {
      return models::ErrAlertNotificationWithSameUIDExists;
    }
    if (TRY(FindByName(session, command.OrgId, command.Name))) {
      return models::ErrAlertNotificationWithSameNameExists;
    }
    TRY(Apply(command, encrypted, created.Created, created));
    // Fills in the id, which callers read from the returned channel.
    TRY(session.Insert(created));
    return created;
  });
}

Result<> ChannelStore::Update(const Context& ctx, const models::UpdateAlertNotificationCommand& command,
                              const SecureJsonData& encrypted) const {
  return db.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    // Taken before the channel's row, so that two updates in one organisation queue here and
    // renaming cannot race with a creation.
    TRY(LockNames(session, command.OrgId));
    // Loads the whole channel, so that fields the command does not set keep their values when it
    // is written back.
    FoundChannel channel =
        TRY(session.ForUpdate().Get<AlertNotification>("org_id = ? AND id = ?", command.OrgId, command.Id));
    if (!channel) {
      return models::ErrAlertNotificationNotFound;
    }
    const FoundChannel namesake = TRY(FindByName(session, command.OrgId, command.Name));
    // A channel may keep its own name. If channel 7 is saved as "a" again, the lookup finds 7
    // itself and goes on; if "a" belongs to 9, the update is refused.
    if (namesake && namesake->Id != command.Id) {
      return errors::Format("alert notification name %q already exists", command.Name);
    }
    if (!command.Uid.empty()) {
      channel->Uid = command.Uid;
    }
    // Changes the loaded copy. The update skips empty values, and false is one of them, so the
    // three flags are named as columns that must be written; otherwise a reminder could not be
    // switched off.
    TRY(Apply(command, encrypted, clock.Now(), *channel));
    // How many rows have changed says nothing: on MySQL none has when the same is written twice within a second.
    return session.ID(channel->Id)
        .MustCols("is_default", "send_reminder", "disable_resolve_message")
        .Update(*channel)
        .Status();
  });
}

Result<> ChannelStore::Delete(const Context& ctx, int64_t orgID, int64_t id) const {
  return db.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    // Also fails for a channel of another organisation, and then the states below are not touched.
    if (TRY(session.Exec("DELETE FROM alert_notification WHERE org_id = ? AND id = ?", orgID, id)).RowsAffected == 0) {
      return models::ErrAlertNotificationNotFound;
    }
    // Runs in the same transaction, so a channel does not disappear while its notification states
    // stay behind.
    return session.Exec("DELETE FROM alert_notification_state WHERE org_id = ? AND notifier_id = ?", orgID, id)
        .Status();
  });
}

Result<std::set<int64_t>> ChannelStore::GetAlertNotificationIDs(const Context& ctx, int64_t orgID) {
  const auto ids = TRY(db.FromSession(ctx, [&](DBSession& session) {
    return session.Table("alert_notification").Cols("id").Where("org_id = ?", orgID).Find<int64_t>();
  }));
  return std::set<int64_t>(ids.begin(), ids.end());
}

Result<std::vector<AlertNotification>> ChannelStore::GetAlertNotificationsToSend(const Context& ctx, int64_t orgID,
                                                                                 const std::vector<std::string>& uids,
                                                                                 const std::vector<int64_t>& ids) {
  return db.FromSession(ctx, [&](DBSession& session) {
    using namespace brelko::builder;
    // The organisation applies to all three alternatives, so a foreign id in the list finds
    // nothing. A default channel that is also listed by uid and by id is still a single row, and
    // so comes back once.
    return session.Where("org_id = ?", orgID)
        .And(Or({Eq("is_default", true), In("uid", uids), In("id", ids)}))
        .Find<AlertNotification>();
  });
}

Result<AlertNotificationState> ChannelStore::GetOrCreateAlertNotificationState(
    const Context& ctx, const GetOrCreateNotificationStateQuery& query) {
  // Used twice: first outside a transaction, for the usual case that the record exists, then again
  // inside one.
  const auto find = [&](DBSession& session) {
    return session.Get<AlertNotificationState>("org_id = ? AND alert_id = ? AND notifier_id = ?", query.OrgID,
                                               query.AlertID, query.NotifierID);
  };
  // Every evaluation asks. On SQLite a transaction would wait until all others that want to write have had their turn.
  if (std::optional<AlertNotificationState> stored = TRY(db.FromSession(ctx, find))) {
    return std::move(*stored);
  }
  // When another server adds the record first, the store runs this again, and then it is found.
  return db.FromTransaction(ctx, [&](DBSession& session) -> Result<AlertNotificationState> {
    // Another caller may have added the record since the first look.
    if (std::optional<AlertNotificationState> stored = TRY(find(session))) {
      return std::move(*stored);
    }
    // The version starts at 0, which is what the first claim must pass.
    AlertNotificationState created{.OrgId = query.OrgID,
                                   .AlertId = query.AlertID,
                                   .NotifierId = query.NotifierID,
                                   .State = std::string(AlertNotificationStateUnknown),
                                   .UpdatedAt = clock.Now().Unix()};
    TRY(session.Insert(created));
    return created;
  });
}

Result<int64_t> ChannelStore::SetAlertNotificationStateToPending(
    const Context& ctx, const SetAlertNotificationStateToPendingCommand& command) {
  // Based on the version the caller read, not on the one in the row.
  const int64_t version = command.Version + 1;
  // This one statement is the claim: whoever changes the row has it.
  const sql::ExecResult claimed = TRY(db.FromSession(ctx, [&](DBSession& session) {
    // Suppose two servers read version 4 for rule state 2. The first writes 5; for the second
    // neither 5 = 4 nor 2 < 2 holds, so it changes nothing. Had the rule changed state meanwhile
    // and the second came with 3, then 2 < 3 would let it claim despite the old version, because a
    // new state deserves its own notification.
    return session.Exec(
        "UPDATE alert_notification_state"
        " SET state = ?, version = ?, updated_at = ?, alert_rule_state_updated_version = ?"
        " WHERE id = ? AND (version = ? OR alert_rule_state_updated_version < ?)",
        AlertNotificationStatePending, version, clock.Now().Unix(), command.AlertRuleStateUpdatedVersion, command.ID,
        command.Version, command.AlertRuleStateUpdatedVersion);
  }));
  // An id without a row ends here as well, as a conflict.
  if (claimed.RowsAffected == 0) {
    return models::ErrChannelStateVersionConflict;
  }
  // The caller must pass this on when it completes the notification.
  return version;
}

Result<> ChannelStore::SetAlertNotificationStateToComplete(const Context& ctx,
                                                           const SetAlertNotificationStateToCompleteCommand& command) {
  return db.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    // Locked, so that the version compared below is the one being overwritten and no claim slips
    // in between.
    const auto stored = TRY(session.ForUpdate().Get<AlertNotificationState>("id = ?", command.ID));
    // Has no condition on the version. A claim that returned 5 is completed as 6, whatever the row
    // holds by now.
    TRY(session.Exec("UPDATE alert_notification_state SET state = ?, version = ?, updated_at = ? WHERE id = ?",
                     AlertNotificationStateCompleted, command.Version + 1, clock.Now().Unix(), command.ID));
    // A mismatch means that the row was changed after the claim. It is logged but not returned, as
    // the record has been marked complete all the same. Without a row there is nothing to compare,
    // and the call succeeds without a change.
    if (stored && stored->Version != command.Version) {
      logger.Error(
          "notification state out of sync. the notification is marked as complete but has been modified between set as "
          "pending and completion.",
          "notifierId", stored->NotifierId);
    }
    return {};
  });
}

}  // namespace lumeris::alerting
