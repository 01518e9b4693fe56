#pragma once

#include "pkg/services/sqlstore/migrator/migration.h"

/// The migrations that turn team memberships and dashboard permission entries into managed roles, and those that
/// correct what the earlier ones wrote.
namespace lumeris::migrations::accesscontrol {

/// Gives every member of a team his permissions on it. Administrators of a team whose role in the organisation does
/// not allow that become plain members.
class TeamPermissionMigrator final : public migrator::CodeMigration {
 public:
  explicit TeamPermissionMigrator(bool editorsCanAdmin) : editorsCanAdmin(editorsCanAdmin) {}
  Result<> Exec(brelko::Session& session, migrator::Migrator& mg) override;

 private:
  bool editorsCanAdmin;
};

/// Gives the managed role of each basic role what those of the lower basic roles hold.
class ManagedPermissionMigrator final : public migrator::CodeMigration {
 public:
  Result<> Exec(brelko::Session& session, migrator::Migrator& mg) override;
};

/// Registers the move of the permission entries of dashboards and folders, and the two steps that finish it.
void AddDashboardPermissionsMigrator(migrator::Migrator& mg);

/// Gives managed roles the actions on alert rules that go with their access to a folder. It adds only what is missing,
/// so it can be registered under several ids.
class ManagedFolderAlertActionsMigrator final : public migrator::CodeMigration {
 public:
  Result<> Exec(brelko::Session& session, migrator::Migrator& mg) override;
};

/// Takes viewers and editors off the dashboards and folders whose list of permission entries has been emptied.
class AdminOnlyMigrator final : public migrator::CodeMigration {
 public:
  Result<> Exec(brelko::Session& session, migrator::Migrator& mg) override;
};

/// Folds the three old actions on notification channels into "alert.notifications:write".
class AlertingMigrator final : public migrator::CodeMigration {
 public:
  Result<> Exec(brelko::Session& session, migrator::Migrator& mg) override;
};

/// Gives the actions that have been renamed their new names.
class ActionNameMigrator final : public migrator::CodeMigration {
 public:
  Result<> Exec(brelko::Session& session, migrator::Migrator& mg) override;
};

}  // namespace lumeris::migrations::accesscontrol
