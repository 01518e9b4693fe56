/*
 * Reads and writes the rows of data_source through sessions that the database handle gives out.
 * Lookups by id, name or uid go through Find, which builds its condition from whichever of them
 * are set. Adding, updating and deleting each run in a transaction, so that the row and what hangs
 * on its uid change together, and adding and deleting queue an event for after the commit. An
 * update relies on the record that GetForUpdate has read and locked earlier in the same
 * transaction.
 */
#include "pkg/services/datasources/service/store.h"

#include "base/logging/throttle.h"
#include "base/tasks/clock.h"
#include "pkg/events/events.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/services/accesscontrol/grants.h"
#include "pkg/services/correlations/data_source_uid.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/sqlstore/unique_index.h"
#include "pkg/util/shortid.h"

namespace lumeris::datasources::service {
namespace {

using db::DBSession;

constexpr int UidAttempts = 3;

// Draws short uids until one is free in the organisation, and gives up after three that are taken.
// A failed lookup ends the search at once instead of using up an attempt. The check reserves
// nothing: a uid that somebody takes before the insert is caught there by WriteError.
Result<std::string> GenerateNewDatasourceUid(DBSession& session, int64_t orgID) {
  for (int attempt = 0; attempt < UidAttempts; attempt++) {
    std::string uid = util::GenerateShortUID();
    if (!TRY(session.Where("org_id = ? AND uid = ?", orgID, uid).Exist(DataSource{}))) {
      return uid;
    }
  }
  return DataSourceUidGenerationError;
}

/// An organisation has one default.
Result<> UpdateIsDefaultFlag(DBSession& session, const DataSource& written) {
  // If data source 3 is the default and 5 is now written as the default, this clears the flag of 3
  // and spares 5. A record that is not the default changes nothing, so an organisation may also be
  // left with none.
  if (written.IsDefault) {
    TRY(session.Exec("UPDATE data_source SET is_default=? WHERE org_id=? AND id <> ?", false, written.OrgId,
                     written.Id));
  }
  return {};
}

/// The failure to write a data source whose name or uid is taken, in plain words.
Error WriteError(const DBSession& session, const Error& error) {
  // Databases report a broken unique index differently, hence the dialect. An error of another
  // kind is passed on unchanged.
  const migrator::Dialect& dialect = session.GetDialect();
  if (sqlstore::IsTaken(dialect, error, "uid")) {
    return DataSourceUidExistsError;
  }
  return sqlstore::IsTaken(dialect, error, "name") ? DataSourceNameExistsError : error;
}

/// Moves grants, history and correlations to the new uid, or the next data source with the old one would get them.
Result<> FollowNewUid(DBSession& session, const DataSource& stored, const DataSource& changes) {
  // Each step is confined to the stored organisation, because another one may use the same uid.
  TRY(accesscontrol::MoveGrants(session, stored.OrgId, Scopes.GetResourceScopeUID(stored.Uid),
                                Scopes.GetResourceScopeUID(changes.Uid), changes.Updated));
  TRY(session.Exec("UPDATE query_history SET datasource_uid=? WHERE org_id=? AND datasource_uid=?", changes.Uid,
                   stored.OrgId, stored.Uid));
  return correlations::FollowDataSource(session, stored.OrgId, stored.Uid, changes.Uid);
}

/// The document itself, or an empty one in place of none.
simplejson::Json PresentJson(const simplejson::Json& document) {
  return document.IsZero() ? simplejson::New() : document;
}

/// What the commands that add and update a data source set alike.
template <class Command>
DataSource RecordOf(const Command& command, const encryption::SecureJsonData& encrypted) {
  // Id, Version, Created and Updated are left to the caller, since adding and updating derive them
  // differently. Uid may be empty here: AddDataSource then generates one, and UpdateDataSource
  // takes it to mean that the uid stays.
  return {.OrgId = command.OrgId,
          .Name = command.Name,
          .Type = command.Type,
          .Access = command.Access,
          .Url = command.Url,
          .User = command.User,
          .Database = command.Database,
          .BasicAuth = command.BasicAuth,
          .BasicAuthUser = command.BasicAuthUser,
          .WithCredentials = command.WithCredentials,
          .IsDefault = command.IsDefault,
          .JsonData = PresentJson(command.JsonData),
          .SecureJsonData = encrypted,
          .ReadOnly = command.ReadOnly,
          .Uid = command.Uid};
}

}  // namespace

SqlStore::SqlStore(db::DB& db, const tasks::Clock& clock, metrics::Catalogue& metrics)
    : db(db), clock(clock), metrics(metrics) {}

Result<DataSource> SqlStore::GetDataSource(const Context& ctx, const GetDataSourceQuery& query) const {
  return db.FromSession(ctx, [&](DBSession& session) { return Find(session, query); });
}

Result<DataSource> SqlStore::Find(DBSession& session, const GetDataSourceQuery& query) const {
  // Counts the lookups of GetForUpdate and DeleteDataSource too, and those refused just below.
  metrics.DbDatasourceQueryById.Inc();
  // An organisation alone is not enough, for the query would then match an arbitrary one of its
  // data sources.
  if (query.OrgId == 0 || (query.Id == 0 && query.Name.empty() && query.Uid.empty())) {
    return DataSourceIdentifierMissingError;
  }
  // The identifiers that are set are joined with AND: id 7 together with the name "logs" finds
  // nothing if data source 7 is called something else.
  session.Where("org_id = ?", query.OrgId);
  if (query.Id != 0) {
    session.And("id = ?", query.Id);
  }
  if (!query.Name.empty()) {
    session.And("name = ?", query.Name);
  }
  if (!query.Uid.empty()) {
    session.And("uid = ?", query.Uid);
  }
  Result<std::optional<DataSource>> found = session.Get<DataSource>();
  if (!found) {
    // While the database is away, thousands of alert rules ask. Static, for the store is moved.
    static logging::Throttle throttle;
    if (!found.Is(ErrCanceled) && throttle.Admits()) {  // That a client has left is not worth a line.
      logger.Error("Failed getting data source", "err", found.Err(), "uid", query.Uid, "id", query.Id, "name",
                   query.Name, "orgId", query.OrgId);
    }
    return found.Err();
  }
  // The outer result tells whether the query ran, the optional inside it whether a row was met.
  if (!*found) {
    return DataSourceNotFoundError;
  }
  return std::move(**found);
}

Result<std::vector<DataSource>> SqlStore::GetDataSources(const Context& ctx, const GetDataSourcesQuery& query) const {
  return db.FromSession(ctx, [&](DBSession& session) {
    // A limit of zero or less means no limit.
    if (query.DataSourceLimit > 0) {
      session.Limit(query.DataSourceLimit);
    }
    return session.Where("org_id = ?", query.OrgId).Asc("name").Find<DataSource>();
  });
}

Result<std::vector<DataSource>> SqlStore::GetAllDataSources(const Context& ctx) const {
  return db.FromSession(ctx, [](DBSession& session) { return session.Asc("name").Find<DataSource>(); });
}

Result<std::vector<DataSource>> SqlStore::GetDataSourcesByType(const Context& ctx,
                                                               const GetDataSourcesByTypeQuery& query) const {
  if (query.Type.empty()) {
    return errors::New("datasource type cannot be empty");
  }
  return db.FromSession(ctx, [&](DBSession& session) {
    session.Where("type = ?", query.Type);
    // Without an organisation, the data sources of this type are returned for all of them.
    if (query.OrgId > 0) {
      session.And("org_id = ?", query.OrgId);
    }
    return session.Asc("id").Find<DataSource>();
  });
}

Result<DataSource> SqlStore::GetDefaultDataSource(const Context& ctx, int64_t orgID) const {
  std::optional<DataSource> found = TRY(db.FromSession(
      ctx, [&](DBSession& session) { return session.Get<DataSource>("org_id = ? AND is_default = ?", orgID, true); }));
  if (!found) {
    return DataSourceNotFoundError;
  }
  return std::move(*found);
}

Result<bool> SqlStore::IsUnchanged(const Context& ctx, const DataSource& record, bool awaitChanges) const {
  const auto look = [&](DBSession& session) -> Result<bool> {
    if (awaitChanges) {
      session.ForUpdate();
    }
    session.Table("data_source").Cols("updated").Where("id = ? AND org_id = ?", record.Id, record.OrgId);
    const std::vector<Time> updated = TRY(session.Find<Time>());
    // Whole seconds are compared because the column keeps no fractions: a record stamped at 100.7
    // s still matches a stored 100 s. A row that is gone counts as changed.
    return !updated.empty() && updated[0].Unix() == record.Updated.Unix();
  };
  // A row lock lasts until its transaction ends, so waiting needs a transaction, while a plain
  // look gets by with a session.
  return awaitChanges ? db.FromTransaction(ctx, look) : db.FromSession(ctx, look);
}

// Locks the row of the organisation rather than a data source, which works even where no default
// exists yet. The lock ends with its transaction, so the context has to carry the one in which the
// default is saved.
Result<> SqlStore::LockDefault(const Context& ctx, int64_t orgID) const {
  return db.WithTransactionalDbSession(ctx, [&](DBSession& session) {
    return session.Table("org").Cols("id").Where("id = ?", orgID).ForUpdate().Find<int64_t>().Status();
  });
}

Result<DataSource> SqlStore::AddDataSource(const Context& ctx, const AddDataSourceCommand& command,
                                           const encryption::SecureJsonData& encrypted) const {
  return db.FromTransaction(ctx, [&](DBSession& session) -> Result<DataSource> {
    // Finds a taken name before anything is written. Two callers may both get past this, and then
    // the insert fails for one of them and WriteError gives the same answer.
    if (TRY(session.Where("org_id = ? AND name = ?", command.OrgId, command.Name).Exist(DataSource{}))) {
      return DataSourceNameExistsError;
    }
    DataSource added = RecordOf(command, encrypted);
    if (added.Uid.empty()) {
      added.Uid = TRY_OR(GenerateNewDatasourceUid(session, command.OrgId),
                         errors::Format("failed to generate UID for datasource %q: %w", command.Name, error));
    }
    const Time now = clock.Now();
    added.Version = 1;
    added.Created = now;
    added.Updated = now;
    TRY_OR(session.Insert(added), WriteError(session, error));
    // Whatever still hangs on this uid belonged to an earlier data source, and the new one must
    // not inherit it.
    TRY(accesscontrol::DeleteGrants(session, added.OrgId, Scopes.GetResourceScopeUID(added.Uid)));
    TRY(correlations::DeleteLeftovers(session, added.OrgId, added.Uid));
    // Has to follow the insert, for the statement spares the new row by its id.
    TRY(UpdateIsDefaultFlag(session, added));
    // Held back until the commit, so that nobody hears of a data source that was rolled back.
    session.PublishAfterCommit(events::DataSourceCreated{
        .Timestamp = now, .Name = added.Name, .ID = added.Id, .UID = added.Uid, .OrgID = added.OrgId});
    return added;
  });
}

Result<DataSource> SqlStore::GetForUpdate(const Context& ctx, int64_t orgID, int64_t id) const {
  return db.FromTransaction(ctx, [&](DBSession& session) {
    // Set before Find builds its query, so that the statement that reads the row also locks it.
    session.ForUpdate();
    return Find(session, {.Id = id, .OrgId = orgID});
  });
}

// Two saves within one second still get different timestamps: with 100 s stored and the clock at
// 100.4 s, Updated becomes 101 s. IsUnchanged and the cached transports depend on that difference.
Result<DataSource> SqlStore::UpdateDataSource(const Context& ctx, const DataSource& stored,
                                              const UpdateDataSourceCommand& command,
                                              const encryption::SecureJsonData& encrypted) const {
  return db.FromTransaction(ctx, [&](DBSession& session) -> Result<DataSource> {
    // A command made from version 4 is refused once version 5 is stored, while version 0 skips
    // that comparison. The largest int64 is refused because adding one to it below would overflow.
    if (command.Version != 0 && (stored.Version > command.Version || command.Version == INT64_MAX)) {
      return DataSourceOldVersionError;
    }
    DataSource changes = RecordOf(command, encrypted);
    changes.Id = stored.Id;
    changes.OrgId = stored.OrgId;
    changes.Version = command.Version + 1;
    // The column has whole seconds, and what is cached for a record is renewed only when this differs.
    changes.Updated = std::max(clock.Now(), stored.Updated + 1s);
    // Names the columns in which false or empty is a real change, such as a default that is
    // switched off.
    session.MustCols("is_default", "basic_auth", "with_credentials", "read_only", "password", "basic_auth_password",
                     "user", "secure_json_data");
    if (TRY_OR(session.Where("id = ? AND org_id = ?", stored.Id, stored.OrgId).Update(changes),
               WriteError(session, error)) == 0) {
      return DataSourceOldVersionError;
    }
    // Comes after the update, where a uid that is already taken has failed, so that no grants are
    // moved to somebody else's data source.
    if (!changes.Uid.empty() && changes.Uid != stored.Uid) {
      TRY(FollowNewUid(session, stored, changes));
    }
    TRY(UpdateIsDefaultFlag(session, changes));
    return changes;
  });
}

Result<int64_t> SqlStore::DeleteDataSource(const Context& ctx, const DeleteDataSourceCommand& command) const {
  return db.FromTransaction(ctx, [&](DBSession& session) -> Result<int64_t> {
    // The record is read first because the grants and the event need its uid and name, and the
    // command may identify it by id alone.
    const Result<DataSource> found =
        Find(session, {.Id = command.ID, .Uid = command.UID, .Name = command.Name, .OrgId = command.OrgID});
    if (!found) {
      // Deleting what is not there succeeds with a count of zero. Other failures, such as a
      // command without any identifier, are passed on.
      return found.Err().Is(DataSourceNotFoundError) ? Result<int64_t>(0) : found.Err();
    }
    const DataSource& dataSource = *found;
    const int64_t deleted =
        TRY(session.Exec("DELETE FROM data_source WHERE org_id=? AND id=?", dataSource.OrgId, dataSource.Id))
            .RowsAffected;
    TRY(accesscontrol::DeleteGrants(session, dataSource.OrgId, Scopes.GetResourceScopeUID(dataSource.Uid)));
    // The lookup took no lock, so another transaction may have deleted the row in the meantime,
    // and then no event is due from here.
    if (deleted > 0) {
      session.PublishAfterCommit(events::DataSourceDeleted{.Timestamp = clock.Now(),
                                                           .Name = dataSource.Name,
                                                           .ID = dataSource.Id,
                                                           .UID = dataSource.Uid,
                                                           .OrgID = dataSource.OrgId});
    }
    return deleted;
  });
}

}  // namespace lumeris::datasources::service
