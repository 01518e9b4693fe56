/*
 * Registers the whole life of the tables alert_definition and alert_definition_version: both are
 * dropped, created anew, altered and finally dropped again. After a complete run neither table is
 * left. The steps depend on their order, as each alteration expects the table in the state that
 * the earlier steps gave it.
 */
#include "pkg/services/sqlstore/migrations/ualert/tables.h"
#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::ualert {

using namespace migrator;

// The interval becomes the default of a column, written as text: 60 turns into "60".
void AddAlertDefinitionMigrations(Migrator& mg, int64_t defaultIntervalSeconds) {
  const Table definition{
      .Name = "alert_definition",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("title", NVarchar(190)),
              Column("condition", NVarchar(190)),
              Column("data", Text),
              Column("updated", DateTime),
              Column("interval_seconds", BigInt).WithDefault(std::to_string(defaultIntervalSeconds)),
              Column("version", Int).WithDefault("0"),
              Column("uid", NVarchar(40)).WithDefault("0"),
          },
  };
  // These two descriptions serve both to add the plain indexes and to drop them later, so that
  // both steps mean the same index.
  const Index byTitle = PlainIndex({"org_id", "title"});
  const Index byUID = PlainIndex({"org_id", "uid"});
  // Clears away a table of this name that may have other columns, so that the next step starts
  // from the description above. The last step drops the table too, but under an id of its own.
  mg.AddMigration("delete alert_definition table", DropTableMigration("alert_definition"));
  mg.AddMigration("recreate alert_definition table", AddTableMigration(definition));
  mg.AddMigration("add index in alert_definition on org_id and title columns", AddIndexMigration(definition, byTitle));
  mg.AddMigration("add index in alert_definition on org_id and uid columns", AddIndexMigration(definition, byUID));
  // Raises the limit for the queries' JSON from MySQL's 65,535 bytes for TEXT. Only MySQL gets a
  // statement.
  mg.AddMigration("alter alert_definition table data column to mediumtext in mysql",
                  RawSQLMigration().Mysql("ALTER TABLE alert_definition MODIFY data MEDIUMTEXT;"));
  // From here on the plain indexes give way to unique ones on the same columns.
  mg.AddMigration("drop index in alert_definition on org_id and title columns",
                  DropIndexMigration(definition, byTitle));
  mg.AddMigration("drop index in alert_definition on org_id and uid columns", DropIndexMigration(definition, byUID));
  // A title may occur once in an organisation: (1, "CPU") and (2, "CPU") can both exist, a second
  // (1, "CPU") is refused.
  mg.AddMigration("add unique index in alert_definition on org_id and title columns",
                  AddIndexMigration(definition, UniqueIndex({"org_id", "title"})));
  // The uid column has the default "0", so an organisation can hold just one row that leaves the
  // uid out.
  mg.AddMigration("add unique index in alert_definition on org_id and uid columns",
                  AddIndexMigration(definition, UniqueIndex({"org_id", "uid"})));
  // The default leaves definitions that already exist unpaused.
  mg.AddMigration("Add column paused in alert_definition",
                  AddColumnMigration(definition, Column("paused", Bool).WithDefault("0")));
  // Ends the table's history. Steps that need alert_definition have to be registered before this
  // one.
  mg.AddMigration("drop alert_definition table", DropTableMigration("alert_definition"));
}

void AddAlertDefinitionVersionMigrations(Migrator& mg) {
  const Table version{
      .Name = "alert_definition_version",
      .Columns =
          {
              IdColumn(),
              Column("alert_definition_id", BigInt),
              Column("alert_definition_uid", NVarchar(40)).WithDefault("0"),
              Column("parent_version", Int),
              Column("restored_from", Int),
              Column("version", Int),
              Column("created", DateTime),
              Column("title", NVarchar(190)),
              Column("condition", NVarchar(190)),
              Column("data", Text),
              Column("interval_seconds", BigInt),
          },
  };
  // Follows the pattern of alert_definition: drop what may be there, then create the table from
  // the description.
  mg.AddMigration("delete alert_definition_version table", DropTableMigration("alert_definition_version"));
  mg.AddMigration("recreate alert_definition_version table", AddTableMigration(version));
  // A definition has one row for a version: (7, 1) and (7, 2) go together, a second (7, 2) is
  // refused.
  mg.AddMigration("add index in alert_definition_version table on alert_definition_id and version columns",
                  AddIndexMigration(version, UniqueIndex({"alert_definition_id", "version"})));
  // The index has no org_id, so a pair of uid and version is unique over all organisations,
  // including pairs with the default uid "0".
  mg.AddMigration("add index in alert_definition_version table on alert_definition_uid and version columns",
                  AddIndexMigration(version, UniqueIndex({"alert_definition_uid", "version"})));
  mg.AddMigration("alter alert_definition_version table data column to mediumtext in mysql",
                  RawSQLMigration().Mysql("ALTER TABLE alert_definition_version MODIFY data MEDIUMTEXT;"));
  mg.AddMigration("drop alert_definition_version table", DropTableMigration("alert_definition_version"));
}

}  // namespace lumeris::ualert
