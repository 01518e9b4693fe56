/*
 * Stores Alertmanager configurations as a history: a save inserts a new row, and the row with the
 * highest ID is the current one of its organisation. Both ways to save run in one transaction that
 * takes the lock, inserts and then prunes old rows. The update also compares hashes before it
 * inserts, which is only reliable because the lock is held by then.
 */
#include "base/crypto/hash.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::ngalert::store {
namespace {

using db::DBSession;
using models::AlertConfiguration;
using models::SaveAlertmanagerConfigurationCmd;

constexpr int64_t KeptConfigurations = 100;

/// The newest row of an organisation. Nobody else can add a newer one until the transaction ends. The lock is on the
/// organisation: on MySQL, those who lock the newest of its rows also keep each other from adding the next.
Result<std::optional<AlertConfiguration>> LockLatest(DBSession& session, int64_t orgID) {
  // Only the lock matters, so the ID that comes back is dropped. It also covers an organisation
  // that has no configuration yet, for which the query below finds no row to lock.
  TRY(session.Table("org").Cols("id").Where("id = ?", orgID).ForUpdate().Find<int64_t>());
  // Only these two columns are loaded, so the result serves for comparing hashes but not as a
  // complete configuration.
  session.Cols("id", "configuration_hash").Desc("id").ForUpdate();
  return session.Get<AlertConfiguration>("org_id = ?", orgID);
}

// The hash is computed from the very text that is stored, so that a later update can be checked
// against it.
Result<> Insert(DBSession& session, const SaveAlertmanagerConfigurationCmd& command) {
  AlertConfiguration row{
      .AlertmanagerConfiguration = command.AlertmanagerConfiguration,
      .ConfigurationHash = crypto::Md5Hex(command.AlertmanagerConfiguration),
      .ConfigurationVersion = command.ConfigurationVersion,
      .Default = command.Default,
      .OrgID = command.OrgID,
  };
  return session.Insert(row).Status();
}

/// Returns how many it has deleted.
Result<int64_t> DeleteOldConfigurations(DBSession& session, int64_t orgID) {
  int64_t oldestKept = 0;
  session.Table("alert_configuration").Cols("id").Where("org_id = ?", orgID);
  // Skips the 99 newest and takes the ID of the 100th. With fewer rows there is none, and nothing
  // is deleted. If an organisation has the IDs 1 to 150, this gives 51, and the statement below
  // deletes those under 50.
  if (!TRY(session.Desc("id").Limit(1, KeptConfigurations - 1).Get(oldestKept))) {
    return 0;
  }
  // The one just before it stays too, if it is the organisation's.
  return TRY(session.Exec("DELETE FROM alert_configuration WHERE org_id = ? AND id < ?", orgID, oldestKept - 1))
      .RowsAffected;
}

/// A failure leaves the old versions for the next save.
void Prune(DBSession& session, int64_t orgID, const log::Logger& logger) {
  int64_t deleted = 0;
  // Without the savepoint, a failed deletion could take the new configuration with it: PostgreSQL,
  // for one, accepts no further statements in a transaction after an error. This way only the
  // deletion is undone.
  const Result<> pruned = session.InSavepoint([&]() -> Result<> {
    deleted = TRY(DeleteOldConfigurations(session, orgID));
    return {};
  });
  if (!pruned) {
    logger.Warn("failed to delete old am configs", "org", orgID, "err", pruned.Err());
  } else if (deleted > 0) {
    logger.Info("deleted old alert_configuration(s)", "org", orgID, "limit", KeptConfigurations, "delete_count",
                deleted);
  }
}

}  // namespace

Result<AlertConfiguration> DBstore::GetLatestAlertmanagerConfiguration(const Context& ctx, int64_t orgID) {
  std::optional<AlertConfiguration> latest = TRY(db.FromSession(
      ctx, [&](DBSession& session) { return session.Desc("id").Get<AlertConfiguration>("org_id = ?", orgID); }));
  return latest ? Result<AlertConfiguration>(std::move(*latest)) : ErrAlertmanagerConfigurationNotFound;
}

Result<std::vector<AlertConfiguration>> DBstore::GetAllLatestAlertmanagerConfiguration(const Context& ctx) {
  return db.FromSession(ctx, [](DBSession& session) {
    // The highest ID of an organisation is its newest version. Organisations without a
    // configuration have no entry in the result.
    return session.Where("id IN (SELECT MAX(id) FROM alert_configuration GROUP BY org_id)").Find<AlertConfiguration>();
  });
}

Result<> DBstore::SaveAlertmanagerConfigurationWithCallback(const Context& ctx,
                                                            const SaveAlertmanagerConfigurationCmd& command,
                                                            const SaveCallback& callback) {
  return db.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    TRY(LockLatest(session, command.OrgID));
    TRY(Insert(session, command));
    Prune(session, command.OrgID, logger);
    // The callback runs last and inside the transaction, so if it fails, the new row and the
    // pruning are rolled back and the caller gets its error.
    return callback ? callback() : Result<>();
  });
}

Result<> DBstore::UpdateAlertmanagerConfiguration(const Context& ctx, const SaveAlertmanagerConfigurationCmd& command) {
  return db.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    const std::optional<AlertConfiguration> latest = TRY(LockLatest(session, command.OrgID));
    // Having no configuration counts as a mismatch too, so the first one can't be saved this way.
    // If two updates have fetched the same hash, the second waits for the lock and then finds the
    // hash of the first one's text here, which differs unless the text is the same.
    if (!latest || latest->ConfigurationHash != command.FetchedConfigurationHash) {
      return ErrConfigurationHashMismatch;
    }
    TRY(Insert(session, command));
    Prune(session, command.OrgID, logger);
    return {};
  });
}

}  // namespace lumeris::ngalert::store
