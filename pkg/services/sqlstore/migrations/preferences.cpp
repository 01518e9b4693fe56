/*
 * Drops and recreates the preferences table, then extends it column by column. The description
 * keeps the shape used at creation; team_id, week_start and json_data exist only through the add
 * steps, which is why those come after the create step.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddPreferencesMigrations(Migrator& mg) {
  // The create step below reuses the table name, so the old table must be gone by then;
  // preferences stored in it are not kept.
  mg.AddMigration("drop preferences table v2", DropTableMigration("preferences"));
  mg.AddMigration("drop preferences table v3", DropTableMigration("preferences"));

  const Table preferences{
      .Name = "preferences",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("user_id", BigInt),
              Column("version", Int),
              Column("home_dashboard_id", BigInt),
              Column("timezone", NVarchar(50)),
              Column("theme", NVarchar(20)),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
  };
  mg.AddMigration("create preferences table v3", AddTableMigration(preferences));
  mg.AddMigration(
      "Update preferences table charset",
      TableCharsetMigration("preferences", {Column("timezone", NVarchar(50)), Column("theme", NVarchar(20))}));
  mg.AddMigration("Add column team_id in preferences",
                  AddColumnMigration(preferences, Column("team_id", BigInt).Null()));
  // Rows that existed before the column was added hold NULL, which a test such as team_id=0 would
  // not match. The column itself stays nullable, so this changes only the rows present when it
  // runs.
  mg.AddMigration("Update team_id column values in preferences",
                  RawSQLMigration("UPDATE preferences SET team_id=0 WHERE team_id IS NULL;"));
  mg.AddMigration("Add column week_start in preferences",
                  AddColumnMigration(preferences, Column("week_start", NVarchar(10)).Null()));
  mg.AddMigration("Add column preferences.json_data",
                  AddColumnMigration(preferences, Column("json_data", Text).Null()));
  // Only MySQL gets a statement: its TEXT type ends at 65,535 bytes, a limit that text columns in
  // SQLite and Postgres do not have.
  mg.AddMigration("alter preferences.json_data to mediumtext v1",
                  RawSQLMigration().Mysql("ALTER TABLE preferences MODIFY json_data MEDIUMTEXT;"));
}

}  // namespace lumeris::migrations
