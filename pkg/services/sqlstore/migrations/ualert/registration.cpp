/*
 * Decides from the configuration and the migration log which alerting migrations to register;
 * nothing is run here. With unified alerting on, these are the upgrade and its follow-ups. With it
 * off, they are the roll-back, which needs legacy alerting and force_migration, and the removal of
 * the log entry for the panel links. Without a readable log, the functions that depend on it
 * return the error and register nothing.
 */
#include "pkg/services/sqlstore/migrations/ualert/registration.h"

#include "pkg/services/sqlstore/migrations/ualert/migrations.h"
#include "pkg/services/sqlstore/migrator/migrator.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ualert {
namespace {

using migrator::Migrator;

constexpr const char* RollBackID = "remove unified alerting data";
// Ids are what the log is searched for, so a changed text would make upgraded installations run
// the migration again.
constexpr const char* PanelLinksID = "update dashboard_uid and panel_id from existing annotations";

constexpr const char* RollBackRefusal =
    "Lumeris has already been migrated to Unified Alerting.\n"
    "Any alert rules created while using Unified Alerting will be deleted by rolling back.\n"
    "\n"
    "Set force_migration=true in your zephrin.ini and restart Lumeris to roll back and delete Unified Alerting "
    "configuration data.";

bool IsUnifiedAlertingOn(const Migrator& mg) {
  return mg.Cfg().UnifiedAlerting.IsEnabled();
}

Result<bool> IsLogged(const Migrator& mg, std::string_view id) {
  const auto logged = mg.GetMigrationLog();
  if (!logged) {
    mg.Logger().Error("alert migration failure: could not get migration log", "error", logged.Err());
    return logged.Err();
  }
  return logged->contains(std::string(id));
}

}  // namespace

Result<> AddDashAlertMigration(Migrator& mg, ContactPointFactories factories) {
  const bool upgraded = TRY(IsLogged(mg, DashAlertMigrationID));
  if (IsUnifiedAlertingOn(mg)) {
    if (!upgraded) {
      // Registered ahead of the upgrade, so that no old entry of the roll-back can keep it from
      // running later.
      mg.AddMigration(text::Format("clear migration entry %q", RollBackID), ClearMigrationEntry(RollBackID));
      mg.AddMigration(std::string(DashAlertMigrationID), DashAlertMigration(factories));
    }
    return {};
  }

  // With both kinds of alerting off there is nothing to go back to, and the data can stay.
  if (!upgraded || !mg.Cfg().LegacyAlerting.Enabled.value_or(true)) {
    return {};
  }
  if (!mg.Cfg().ForceMigration) {
    // Returned as an error, so the caller learns that the switch needs a decision, and no
    // roll-back is registered.
    return errors::New(RollBackRefusal);
  }
  mg.AddMigration(RollBackID, RmMigration());
  return {};
}

Result<> RerunDashAlertMigration(Migrator& mg) {
  // An entry separate from the upgrade's, "clone move dashboard alerts to unified alerting". The
  // two are looked up independently, so one can be logged without the other.
  const std::string id = text::Format("clone %s", DashAlertMigrationID);
  const bool done = TRY(IsLogged(mg, id));
  if (IsUnifiedAlertingOn(mg) && !done) {
    mg.AddMigration(id, UpgradeNgAlerting());
  }
  return {};
}

Result<> AddDashboardUIDPanelIDMigration(Migrator& mg) {
  const bool done = TRY(IsLogged(mg, PanelLinksID));
  if (IsUnifiedAlertingOn(mg) && !done) {
    mg.AddMigration(PanelLinksID, UpdateDashboardUIDPanelIDMigration());
  } else if (!IsUnifiedAlertingOn(mg) && done) {
    // Rules made after a later return to unified alerting need their links too. With the entry
    // gone, `done` is false then and the migration is registered again.
    mg.AddMigration(text::Format("undo %s", PanelLinksID), ClearMigrationEntry(PanelLinksID));
  }
  return {};
}

// Looks at the configuration alone, unlike the functions above, and so can't fail.
void CreateDefaultFoldersForAlertingMigration(Migrator& mg) {
  if (IsUnifiedAlertingOn(mg)) {
    mg.AddMigration("create default alerting folders", CreateDefaultFolders());
  }
}

void UpdateRuleGroupIndexMigration(Migrator& mg) {
  if (IsUnifiedAlertingOn(mg)) {
    mg.AddMigration("update group index for alert rules", UpdateRulesOrderInGroup());
  }
}

}  // namespace lumeris::ualert
