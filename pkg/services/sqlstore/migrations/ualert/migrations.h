#pragma once

#include <string>
#include <string_view>

#include "pkg/services/sqlstore/migrations/ualert/registration.h"
#include "pkg/services/sqlstore/migrator/migration.h"

namespace lumeris::ualert {

inline constexpr std::string_view DashAlertMigrationID = "move dashboard alerts to unified alerting";

/// The upgrade: makes rules, folders, contact points, routes and silences of all legacy alerts and their notification
/// channels, which stay as they are.
class DashAlertMigration final : public migrator::CodeMigration {
 public:
  explicit DashAlertMigration(ContactPointFactories factories) : factories(factories) {}

  Result<> Exec(brelko::Session& session, migrator::Migrator& mg) override;

 private:
  ContactPointFactories factories;
};

/// Gives the configurations and the alert manager's files from before organisations had alert managers of their own to
/// the only organisation. Where there are several, each gets the default configuration.
class UpgradeNgAlerting final : public migrator::CodeMigration {
 public:
  Result<> Exec(brelko::Session& session, migrator::Migrator& mg) override;
};

/// The roll-back: deletes the rules, configurations, states and silences of unified alerting, and the folders that
/// migrations made for it. It takes the upgrade out of the log, so that this can run again.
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

/// Gives each contact point a uid of its own. The upgrade used to make copies of the default channels that had the uids
/// of the originals.
class SeparateContactPoints final : public migrator::CodeMigration {
 public:
  Result<> Exec(brelko::Session& session, migrator::Migrator& mg) override;
};

}  // namespace lumeris::ualert
