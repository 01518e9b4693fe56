/*
 * Deletes what the upgrade to unified alerting stored, first in the database and then on disk. The
 * upgrade's entry leaves the migration log as well, through the same ClearMigrationEntry that can
 * run as a migration by itself. Folders are recognised by their creator alone, so whatever is
 * looked up through them has to go before they do. A failing statement ends the roll-back with its
 * error, whereas a silence file that can't be removed is only logged.
 */
#include <map>
#include <string>
#include <vector>

#include "base/os/file.h"
#include "brelko/session.h"
#include "pkg/services/accesscontrol/scope.h"
#include "pkg/services/sqlstore/batch.h"
#include "pkg/services/sqlstore/migrations/ualert/folder_helper.h"
#include "pkg/services/sqlstore/migrations/ualert/migrations.h"
#include "pkg/services/sqlstore/migrations/ualert/silences.h"
#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::ualert {
namespace {

/// Managed roles know the folders that migrations made by their scopes alone.
Result<> RemoveFolderPermissions(brelko::Session& session) {
  // Later migrations create the tables "permission" and, after it, "role".
  if (!TRY(session.IsTableExist("role"))) {
    // "role" is the later of the two tables, so past this check the delete below can rely on both.
    return {};
  }
  // Keyed by organisation, because each delete is limited to the roles of one.
  std::map<int64_t, std::vector<std::string>> scopes;
  session.Cols("org_id, uid").Where("created_by = ?", FolderCreatedBy);
  for (const models::Dashboard& folder : TRY(session.Find<models::Dashboard>())) {
    scopes[folder.OrgId].push_back(accesscontrol::Scope({"folders", "uid", folder.Uid}));
  }
  for (const auto& [orgID, ofOrg] : scopes) {
    // The placeholders follow the batch: three scopes give three of them, after the one for the
    // organisation.
    TRY(sqlstore::Batch(ofOrg, [&, org = orgID](const std::vector<std::string>& batch) {
      return session
          .Exec("DELETE FROM permission WHERE role_id IN (SELECT id FROM role WHERE org_id = ?) AND scope IN (" +
                    brelko::builder::Placeholders(batch.size()) + ")",
                org, batch)
          .Status();
    }));
  }
  return {};
}

}  // namespace

Result<> RmMigration::Exec(brelko::Session& session, migrator::Migrator& mg) {
  TRY(ClearMigrationEntry(DashAlertMigrationID).Exec(session, mg));
  TRY(session.Exec("delete from alert_rule"));
  TRY(session.Exec("delete from alert_rule_version"));
  // This and the next step find the folders by their rows in "dashboard", so they come before
  // those rows are deleted.
  TRY(session.Exec("delete from dashboard_acl where dashboard_id IN (select id from dashboard where created_by = ?)",
                   FolderCreatedBy));
  TRY(RemoveFolderPermissions(session));
  TRY(session.Exec("delete from dashboard where created_by = ?", FolderCreatedBy));
  TRY(session.Exec("delete from alert_configuration"));
  TRY(session.Exec("delete from ngalert_configuration"));
  TRY(session.Exec("delete from alert_instance"));
  // A later migration creates that table.
  if (TRY(session.IsTableExist("kv_store"))) {
    TRY(session.Exec("delete from kv_store where namespace = ?", "alertmanager"));
  }

  // Files are no part of the database session and can't be restored by it, so they go last, once
  // each statement has succeeded.
  for (const std::string& file : GetSilenceFileNamesForAllOrgs(mg.Cfg())) {
    if (const Result<> removed = os::Remove(file); !removed) {
      mg.Logger().Error("alert migration error: failed to remove silence file", "file", file, "err", removed.Err());
    }
  }
  return {};
}

Result<> ClearMigrationEntry::Exec(brelko::Session& session, migrator::Migrator&) {
  // Deleting an entry that isn't in the log matches no row, which is no error.
  TRY_OR(session.Exec("DELETE from migration_log where migration_id = ?", migrationID),
         errors::Format("failed to clear migration entry %v: %w", migrationID, error));
  return {};
}

}  // namespace lumeris::ualert
