/*
 * Registers the steps that build the tables alert_configuration and ngalert_configuration. The
 * steps of a table build on one another: it is created first, then gets further columns, and an
 * index on a column comes after the column.
 */
#include "pkg/services/sqlstore/migrations/ualert/tables.h"
#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::ualert {

using namespace migrator;

void AddAlertmanagerConfigMigrations(Migrator& mg) {
  // Describes the table as the first step creates it. The columns default, org_id and
  // configuration_hash are missing here because later steps add them.
  const Table configuration{
      .Name = "alert_configuration",
      .Columns =
          {
              IdColumn(),
              Column("alertmanager_configuration", Text),
              Column("configuration_version", NVarchar(3)),
              Column("created_at", Int),
          },
  };
  mg.AddMigration("create_alert_configuration_table", AddTableMigration(configuration));
  mg.AddMigration("Add column default in alert_configuration",
                  AddColumnMigration(configuration, Column("default", Bool).WithDefault("0")));
  // In MySQL a TEXT holds at most 65,535 bytes, a MEDIUMTEXT about 16 million. No statement is
  // given for other databases.
  mg.AddMigration(
      "alert alert_configuration alertmanager_configuration column from TEXT to MEDIUMTEXT if mysql",
      RawSQLMigration().Mysql("ALTER TABLE alert_configuration MODIFY alertmanager_configuration MEDIUMTEXT;"));
  // Existing rows get 0, the value by which UpdateAlertConfigurations finds the rows that still
  // need an organisation.
  mg.AddMigration("add column org_id in alert_configuration",
                  AddColumnMigration(configuration, Column("org_id", BigInt).WithDefault("0")));
  mg.AddMigration("add index in alert_configuration table on org_id column",
                  AddIndexMigration(configuration, PlainIndex({"org_id"})));
  // The default carries its own single quotes, as it is a text in SQL. Its 18 characters fit the
  // 32 of the column.
  mg.AddMigration(
      "add configuration_hash column to alert_configuration",
      AddColumnMigration(configuration, Column("configuration_hash", Varchar(32)).WithDefault("'not-yet-calculated'")));
}

void AddAlertAdminConfigMigrations(Migrator& mg) {
  const Table configuration{
      .Name = "ngalert_configuration",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("alertmanagers", Text).Null(),
              Column("created_at", Int),
              Column("updated_at", Int),
          },
  };
  mg.AddMigration("create_ngalert_configuration_table", AddTableMigration(configuration));
  // Unique, so an organisation has at most one row here, while the plain index on
  // alert_configuration allows several.
  mg.AddMigration("add index in ngalert_configuration on org_id column",
                  AddIndexMigration(configuration, UniqueIndex({"org_id"})));
  mg.AddMigration("add column send_alerts_to in ngalert_configuration",
                  AddColumnMigration(configuration, Column("send_alerts_to", SmallInt).WithDefault("0")));
}

}  // namespace lumeris::ualert
