#pragma once

#include "base/errors/result.h"

namespace lumeris::migrator {
class Migrator;
}

/// The data migrations of unified alerting. Which of them are registered depends on whether it is switched on, and on
/// the migration log; those that read the log fail when they cannot.
namespace lumeris::ualert {

/// The upgrade from legacy alerting or, once that is logged and unified alerting is switched off, its roll-back. The
/// roll-back deletes rules, so without force_migration this fails instead. Each of the two takes the other out of the
/// log, which lets them alternate.
Result<> AddDashAlertMigration(migrator::Migrator& mg);

/// The second pass of the upgrade, for configurations that belong to no organisation.
Result<> RerunDashAlertMigration(migrator::Migrator& mg);

/// Links rules to their panels. Switching unified alerting off takes it out of the log, so it follows each upgrade.
Result<> AddDashboardUIDPanelIDMigration(migrator::Migrator& mg);

void CreateDefaultFoldersForAlertingMigration(migrator::Migrator& mg);
void UpdateRuleGroupIndexMigration(migrator::Migrator& mg);

}  // namespace lumeris::ualert
