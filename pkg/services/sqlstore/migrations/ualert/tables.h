#pragma once

#include <cstdint>

namespace lumeris::migrator {
class Migrator;
}

/// The tables of unified alerting. They exist whether it is switched on or not.
namespace lumeris::ualert {

/// All the groups below, in their order.
void AddTablesMigrations(migrator::Migrator& mg);

/// The forerunners of rules and their versions; each group ends by dropping its table.
void AddAlertDefinitionMigrations(migrator::Migrator& mg, int64_t defaultIntervalSeconds);
void AddAlertDefinitionVersionMigrations(migrator::Migrator& mg);

void AlertInstanceMigration(migrator::Migrator& mg);
void AddAlertRuleMigrations(migrator::Migrator& mg, int64_t defaultIntervalSeconds);
void AddAlertRuleVersionMigrations(migrator::Migrator& mg);
void AddAlertmanagerConfigMigrations(migrator::Migrator& mg);
void AddAlertAdminConfigMigrations(migrator::Migrator& mg);
void AddProvisioningMigrations(migrator::Migrator& mg);
void AddAlertImageMigrations(migrator::Migrator& mg);

}  // namespace lumeris::ualert
