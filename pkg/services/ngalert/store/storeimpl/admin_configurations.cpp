/*
 * Reads and writes admin configurations, which are looked up by organisation. Saving first checks
 * whether the organisation has a row and then updates or inserts it, both in one transaction,
 * while the reads and the deletion are single statements.
 */
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::ngalert::store {

using db::DBSession;
using models::AdminConfiguration;

Result<AdminConfiguration> DBstore::GetAdminConfiguration(const Context& ctx, int64_t orgID) {
  std::optional<AdminConfiguration> found = TRY(
      db.FromSession(ctx, [&](DBSession& session) { return session.Get<AdminConfiguration>("org_id = ?", orgID); }));
  return found ? Result<AdminConfiguration>(std::move(*found)) : ErrAdminConfigurationMissing;
}

Result<std::vector<AdminConfiguration>> DBstore::GetAdminConfigurations(const Context& ctx) {
  return db.FromSession(ctx, [&](DBSession& session) { return session.Find<AdminConfiguration>(); });
}

Result<> DBstore::UpdateAdminConfiguration(const Context& ctx, const AdminConfiguration& configuration) {
  return db.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    AdminConfiguration row = configuration;
    if (TRY(session.Where("org_id = ?", row.OrgID).Exist(AdminConfiguration{}))) {
      // The row is found by its organisation, whatever ID the caller has passed. AllCols also
      // writes fields that are empty or zero, so a setting can be cleared.
      return session.Where("org_id = ?", row.OrgID).AllCols().Update(row).Status();
    }
    // Without the caller's ID, the database numbers the new row itself.
    row.ID = 0;
    return session.Insert(row).Status();
  });
}

Result<> DBstore::DeleteAdminConfiguration(const Context& ctx, int64_t orgID) {
  return db.WithDbSession(ctx, [&](DBSession& session) {
    return session.Exec("DELETE FROM ngalert_configuration WHERE org_id = ?", orgID).Status();
  });
}

}  // namespace lumeris::ngalert::store
