/*
 * Registers the migrations for the tables of unified alerting with the given migrator, group by
 * group, and gives definitions and rules the same default interval of 60 seconds.
 */
#include "pkg/services/sqlstore/migrations/ualert/tables.h"

namespace lumeris::ualert {

void AddTablesMigrations(migrator::Migrator& mg) {
  constexpr int64_t DefaultIntervalSeconds = 60;
  AddAlertDefinitionMigrations(mg, DefaultIntervalSeconds);
  AddAlertDefinitionVersionMigrations(mg);
  AlertInstanceMigration(mg);
  AddAlertRuleMigrations(mg, DefaultIntervalSeconds);
  AddAlertRuleVersionMigrations(mg);
  AddAlertmanagerConfigMigrations(mg);
  AddAlertAdminConfigMigrations(mg);
  AddProvisioningMigrations(mg);
  AddAlertImageMigrations(mg);
}

}  // namespace lumeris::ualert
