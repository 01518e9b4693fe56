#pragma once

#include <string>
#include <string_view>

#include "pkg/services/sqlstore/migrator/migration.h"

namespace lumeris::ualert {

/// Both passes of the upgrade. This version cannot upgrade legacy alerts, and an id that is logged never runs again,
/// so it succeeds only where there is nothing to upgrade.
class RequireNothingToUpgrade final : public migrator::CodeMigration {
 public:
  Result<> Exec(brelko::Session& session, migrator::Migrator& mg) override;
};

/// The roll-back: deletes the rules, configurations, states and silences of unified alerting, and the folders that
/// migrations made for it.
class RmMigration final : public migrator::CodeMigration {
 public:
  Result<> Exec(brelko::Session& session, migrator::Migrator& mg) override;
  bool SkipMigrationLog() const override { return true; }
};

/// Takes another migration out of the log, so that it runs again at the next start that registers it.
class ClearMigrationEntry final : public migrator::CodeMigration {
 public:
  explicit ClearMigrationEntry(std::string_view migrationID) : migrationID(migrationID) {}

  std::string SQL(const migrator::Dialect&) const override { return "clear migration entry code migration"; }
  Result<> Exec(brelko::Session& session, migrator::Migrator& mg) override;
  bool SkipMigrationLog() const override { return true; }

 private:
  std::string migrationID;
};

/// Fills the columns dashboard_uid and panel_id of every rule from its annotations.
class UpdateDashboardUIDPanelIDMigration final : public migrator::CodeMigration {
 public:
  std::string SQL(const migrator::Dialect&) const override { return "set dashboard_uid and panel_id migration"; }
  Result<> Exec(brelko::Session& session, migrator::Migrator& mg) override;
};

/// Rules live in folders, so every organisation that has alerting and no folder gets one.
class CreateDefaultFolders final : public migrator::CodeMigration {
 public:
  Result<> Exec(brelko::Session& session, migrator::Migrator& mg) override;
};

/// Numbers the rules of each group from 1, in the order of their ids. A rule whose number changes gets a new version.
class UpdateRulesOrderInGroup final : public migrator::CodeMigration {
 public:
  Result<> Exec(brelko::Session& session, migrator::Migrator& mg) override;
};

}  // namespace lumeris::ualert
