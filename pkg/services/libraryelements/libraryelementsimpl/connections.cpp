/*
 * Lists the dashboards that use an element and keeps the stored connections of a dashboard in step
 * with the elements it names. A listing resolves the uid first and then reads the connections with
 * their dashboards and creators in one query. A save runs in one transaction: it locks the
 * dashboard and the elements, compares them with what is stored, checks the folders of the new
 * ones, and only then deletes and inserts. Deletions read the ids of the rows first and go by id.
 */
#include <set>

#include "base/tasks/clock.h"
#include "pkg/services/libraryelements/libraryelementsimpl/element_service.h"
#include "pkg/services/sqlstore/batch.h"
#include "pkg/services/sqlstore/sql_builder.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::libraryelements {
namespace {

// A row as GetConnections selects it. The extra fields are filled from the aliases connection_uid,
// created_by_name and created_by_email, so the query and this type have to change together.
struct LibraryElementConnectionWithMeta : LibraryElementConnection {
  std::string ConnectionUID;
  std::string CreatedByName;
  std::string CreatedByEmail;
};
DESCRIBE(LibraryElementConnectionWithMeta, EMBEDDED(LibraryElementConnection),
         FIELD(ConnectionUID, .orm = "connection_uid"), FIELD(CreatedByName), FIELD(CreatedByEmail));

Result<> DeleteConnections(DBSession& session, const std::vector<int64_t>& ids) {
  return sqlstore::Batch(ids, [&](const std::vector<int64_t>& batch) {
    return session.In("id", batch).Delete(LibraryElementConnection{}).Status();
  });
}

}  // namespace

DESCRIBE(LibraryElementConnection, FIELD(ID, .orm = "pk autoincr 'id'"), FIELD(ElementID, .orm = "element_id"),
         FIELD(Kind), FIELD(ConnectionID, .orm = "connection_id"), FIELD(Created), FIELD(CreatedBy));

// The condition goes into the WHERE clause and needs exactly one placeholder, which takes the
// value.
Result<> DeleteConnections(DBSession& session, std::string_view condition, int64_t value) {
  std::vector<int64_t> ids;
  TRY(session.Table("library_element_connection").Cols("id").Where(condition, value).Find(ids));
  // One by one, since MySQL locks all rows that it has to look at.
  return DeleteConnections(session, ids);
}

Result<std::vector<LibraryElementConnectionDTO>> LibraryElementService::GetConnections(const Context& ctx,
                                                                                       const user::SignedInUser& user,
                                                                                       std::string_view uid) {
  const migrator::Dialect& dialect = services.DB.GetDialect();
  sqlstore::SQLBuilder statement(services.Cfg, dialect);
  // The LEFT JOIN keeps a connection whose creator no longer exists, while the INNER JOIN drops
  // one whose dashboard is gone. The text ends in an open comparison that the callback below
  // completes.
  statement.Write(
      text::Format("SELECT lec.id, lec.element_id, lec.kind, lec.connection_id, lec.created, lec.created_by,"
                   " u1.login AS created_by_name, u1.email AS created_by_email,"
                   " dashboard.uid AS connection_uid"
                   " FROM library_element_connection AS lec"
                   " LEFT JOIN %s AS u1 ON lec.created_by = u1.id"
                   " INNER JOIN dashboard AS dashboard ON lec.connection_id = dashboard.id"
                   " WHERE lec.element_id = ",
                   dialect.Quote("user")));
  const auto find = [&](DBSession& session) -> Result<std::vector<LibraryElementConnectionWithMeta>> {
    // An unknown uid, or one of another organisation, ends here with ErrElementNotFound, before
    // any connection is read.
    const LibraryElement element = TRY(GetLibraryElement(session, uid, user.OrgID));
    statement.Write("?", element.ID);
    // Admins get the connections to all dashboards, others only those to dashboards that they may
    // view.
    if (user.OrgRole != roletype::RoleAdmin) {
      statement.WriteDashboardPermissionFilter(user, models::PermissionType::View);
    }
    statement.Write(" ORDER BY lec.id");
    return session.SQL(statement.Text(), statement.Args()).Find<LibraryElementConnectionWithMeta>();
  };
  std::vector<LibraryElementConnectionDTO> connections;
  for (const LibraryElementConnectionWithMeta& row : TRY(services.DB.FromSession(ctx, find))) {
    connections.push_back({.ID = row.ID,
                           .Kind = row.Kind,
                           .ElementID = row.ElementID,
                           .ConnectionID = row.ConnectionID,
                           .ConnectionUID = row.ConnectionUID,
                           .Created = row.Created,
                           .CreatedBy = UserOf(row.CreatedBy, row.CreatedByName, row.CreatedByEmail)});
  }
  return connections;
}

// The uids are the whole new set, not an addition: stored connections to other elements are
// deleted, and an empty list removes them all.
Result<> LibraryElementService::ConnectElementsToDashboard(const Context& ctx, const user::SignedInUser& user,
                                                           const std::vector<std::string>& uids, int64_t dashboardID) {
  return services.DB.InTransaction(ctx, [&](const Context& transaction) -> Result<> {
    DBSession& session = *db::CarriedTransaction(transaction);
    // Simultaneous saves of this dashboard follow each other, so that none finds half of another's connections.
    TRY(session.Table("dashboard").Cols("id").Where("id = ?", dashboardID).ForUpdate().Find<int64_t>());
    std::map<int64_t, int64_t> folderOf;  // By element.
    // In one order, so that simultaneous saves don't wait for each other in a circle.
    for (const std::string& uid : std::set(uids.begin(), uids.end())) {
      const Result<LibraryElementKey> found = LockLibraryElement(session, uid, user.OrgID);
      // A uid without an element is skipped, so a dashboard that still names a deleted element can
      // be saved. Any other error ends the transaction through TRY.
      if (!found.Is(ErrElementNotFound)) {
        const LibraryElementKey element = TRY(found);
        folderOf.emplace(element.ID, element.FolderID);
      }
    }

    // Read after the locks: on MySQL the first ordinary read fixes what the transaction sees, and
    // an earlier one could miss the connections of a save that has just finished.
    std::vector<LibraryElementConnection> stored;
    TRY(session.Where("kind = 1 AND connection_id = ?", dashboardID).Find(stored));
    std::vector<int64_t> unused;
    for (const LibraryElementConnection& connection : stored) {
      // With elements 5 and 7 stored and 7 and 9 wanted, 7 is erased and its row stays, the row of
      // 5 becomes unused, and 9 is left over to be inserted. A second row for 7 finds nothing to
      // erase and goes too.
      if (folderOf.erase(connection.ElementID) == 0) {
        unused.push_back(connection.ID);
      }
    }
    std::set<int64_t> folderIDs;
    std::vector<LibraryElementConnection> connections;
    for (const auto& [elementID, folderID] : folderOf) {
      // Each folder is checked once, and only for new connections; those already stored need no
      // permission. A refusal returns before anything is deleted or inserted.
      if (folderIDs.insert(folderID).second) {
        TRY(RequireViewPermissionsOnFolder(transaction, user, folderID));
      }
      connections.push_back({.ElementID = elementID,
                             .Kind = LibraryElementConnection::ToDashboard,
                             .ConnectionID = dashboardID,
                             .Created = services.Clock.Now(),
                             .CreatedBy = user.UserID});
    }
    TRY(DeleteConnections(session, unused));
    return session.InsertMulti(connections).Status();
  });
}

// Removes only the connections, not the elements, and asks for no permission.
Result<> LibraryElementService::DisconnectElementsFromDashboard(const Context& ctx, int64_t dashboardID) {
  return services.DB.WithTransactionalDbSession(ctx, [&](DBSession& session) {
    return DeleteConnections(session, "kind = 1 AND connection_id = ?", dashboardID);
  });
}

std::unique_ptr<Service> ProvideService(const Dependencies& dependencies) {
  return std::make_unique<LibraryElementService>(dependencies);
}

}  // namespace lumeris::libraryelements
