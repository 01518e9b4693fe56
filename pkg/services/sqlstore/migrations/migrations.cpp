/*
 * Puts all groups of migrations on one Migrator in their running order, with a few single
 * migrations between them. The table that logs the work comes first, and a group that changes a
 * table comes after the one that creates it. Feature toggles decide whether two of the optional
 * parts are registered at all. What has already run is known by id, so a part that appears later
 * in the life of a database still runs, even if it stands in the middle of the list.
 */
#include "pkg/services/sqlstore/migrations/migrations.h"

#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/migrations.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/tables.h"
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/ualert/migrations.h"
#include "pkg/services/sqlstore/migrations/ualert/tables.h"
#include "pkg/services/sqlstore/migrator/migrator.h"
#include "pkg/setting/cfg.h"

namespace lumeris::migrations {

using namespace migrator;

// TRY hands the first error back to the caller at once, so on failure the Migrator holds only the
// part of the list registered up to that point.
Result<> OSSMigrations::AddMigration(Migrator& mg) const {
  const setting::Cfg& cfg = mg.Cfg();
  // The toggle function may be unset, which counts as every toggle being off; calling it unchecked
  // would fail then.
  const auto isOn = [&](std::string_view toggle) {
    return cfg.IsFeatureToggleEnabled && cfg.IsFeatureToggleEnabled(toggle);
  };

  // Has to stay first: the other migrations are recorded in the table it creates.
  AddMigrationLogMigrations(mg);
  AddUserMigrations(mg);
  AddTempUserMigrations(mg);
  AddStarMigrations(mg);
  AddOrgMigrations(mg);
  AddDashboardMigration(mg);
  AddDataSourceMigration(mg);
  AddApiKeyMigrations(mg);
  AddDashboardSnapshotMigrations(mg);
  AddQuotaMigration(mg);
  AddAppSettingsMigration(mg);
  AddSessionMigration(mg);
  AddPlaylistMigrations(mg);
  AddPreferencesMigrations(mg);
  AddAlertMigrations(mg);
  AddAnnotationMig(mg);
  AddTestDataMigrations(mg);
  AddDashboardVersionMigration(mg);
  AddTeamMigrations(mg);
  AddDashboardACLMigrations(mg);
  AddTagMigration(mg);
  AddLoginAttemptMigrations(mg);
  AddUserAuthMigrations(mg);
  AddServerlockMigrations(mg);
  AddUserAuthTokenMigrations(mg);
  AddCacheMigration(mg);
  AddShortURLMigrations(mg);
  ualert::AddTablesMigrations(mg);
  TRY(ualert::AddDashAlertMigration(mg, contactPoints));
  AddLibraryElementsMigrations(mg);
  if (isOn(featuremgmt::FlagDashboardPreviews)) {
    AddDashboardThumbsMigrations(mg);
  }
  TRY(ualert::RerunDashAlertMigration(mg));
  AddSecretsMigration(mg);
  AddKVStoreMigrations(mg);
  TRY(ualert::AddDashboardUIDPanelIDMigration(mg));
  accesscontrol::AddMigration(mg);
  AddQueryHistoryMigrations(mg);
  mg.AddMigration("teams permissions migration", accesscontrol::TeamPermissionMigrator(cfg.EditorsCanAdmin));
  accesscontrol::AddDashboardPermissionsMigrator(mg);
  mg.AddMigration("alerting notification permissions", accesscontrol::AlertingMigrator());
  AddQueryHistoryStarMigrations(mg);
  AddCorrelationsMigrations(mg);
  // Either toggle brings both tables. Switching on the second toggle later registers the same ids,
  // so nothing runs twice.
  if (isOn(featuremgmt::FlagDashboardComments) || isOn(featuremgmt::FlagAnnotationComments)) {
    AddCommentGroupMigrations(mg);
    AddCommentMigrations(mg);
  }
  AddEntityEventsTableMigration(mg);
  AddPublicDashboardMigration(mg);
  ualert::CreateDefaultFoldersForAlertingMigration(mg);
  AddDbFileStorageMigration(mg);
  mg.AddMigration("managed permissions migration", accesscontrol::ManagedPermissionMigrator());
  mg.AddMigration("managed folder permissions alert actions migration",
                  accesscontrol::ManagedFolderAlertActionsMigrator());
  mg.AddMigration("RBAC action name migrator", accesscontrol::ActionNameMigrator());
  AddPlaylistUIDMigration(mg);
  ualert::UpdateRuleGroupIndexMigration(mg);
  // The same migrator is registered under three ids. A database that has logged the earlier id
  // runs it again for the new one, which an unchanged id could not achieve.
  mg.AddMigration("managed folder permissions alert actions repeated migration",
                  accesscontrol::ManagedFolderAlertActionsMigrator());
  mg.AddMigration("admin only folder/dashboard permission", accesscontrol::AdminOnlyMigrator());
  mg.AddMigration("managed folder permissions alert actions repeated fixed migration",
                  accesscontrol::ManagedFolderAlertActionsMigrator());
  // Names tables without describing them, so it must follow the groups that create them, such as
  // the one for library_element_connection.
  AddLookupIndexMigrations(mg);
  // An Admin whose deletion broke off halfway would go on counting as one.
  mg.AddMigration("delete memberships of deleted users",
                  RawSQLMigration("DELETE FROM org_user WHERE user_id NOT IN (SELECT id FROM " +
                                  mg.GetDialect().Quote("user") + ")"));
  mg.AddMigration("separate contact points with the same uid", ualert::SeparateContactPoints());
  return {};
}

// The migration_id column holds 255 characters, which is the limit for the length of any id.
void AddMigrationLogMigrations(Migrator& mg) {
  const Table migrationLog{
      .Name = "migration_log",
      .Columns =
          {
              IdColumn(),
              Column("migration_id", NVarchar(255)),
              Column("sql", Text),
              Column("success", Bool),
              Column("error", Text),
              Column("timestamp", DateTime),
          },
  };
  mg.AddMigration("create migration_log table", AddTableMigration(migrationLog));
}

}  // namespace lumeris::migrations
