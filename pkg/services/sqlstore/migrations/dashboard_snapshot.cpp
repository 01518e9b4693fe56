/*
 * Creates the dashboard_snapshot table, drops it again and creates it in a wider shape with its
 * own delete key, owner and external address. Rows of the first shape are not kept. Later steps
 * enlarge the columns that hold dashboard content and add two nullable ones, so snapshots taken
 * earlier remain valid without values for them.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddDashboardSnapshotMigrations(Migrator& mg) {
  const Table snapshotV4{
      .Name = "dashboard_snapshot",
      .Columns =
          {
              IdColumn(),
              Column("name", NVarchar(255)),
              Column("key", NVarchar(190)),
              Column("dashboard", Text),
              Column("expires", DateTime),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
  };
  mg.AddMigration("create dashboard_snapshot table v4", AddTableMigration(snapshotV4));
  // Must precede the second creation, as both definitions use the same table name.
  mg.AddMigration("drop table dashboard_snapshot_v4 #1", DropTableMigration("dashboard_snapshot"));

  // Key and delete_key are each unique, so either one alone identifies a single snapshot.
  const Table snapshot{
      .Name = "dashboard_snapshot",
      .Columns =
          {
              IdColumn(),
              Column("name", NVarchar(255)),
              Column("key", NVarchar(190)),
              Column("delete_key", NVarchar(190)),
              Column("org_id", BigInt),
              Column("user_id", BigInt),
              Column("external", Bool),
              Column("external_url", NVarchar(255)),
              Column("dashboard", Text),
              Column("expires", DateTime),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
      .Indices = {UniqueIndex({"key"}), UniqueIndex({"delete_key"}), PlainIndex({"user_id"})},
  };
  mg.AddMigration("create dashboard_snapshot table v5 #2", AddTableMigration(snapshot));
  AddTableIndicesMigrations(mg, "v5", snapshot);
  // MySQL's TEXT stops at 65,535 bytes while MEDIUMTEXT reaches about 16 MB. The other databases
  // need no statement.
  mg.AddMigration("alter dashboard_snapshot to mediumtext v2",
                  RawSQLMigration().Mysql("ALTER TABLE dashboard_snapshot MODIFY dashboard MEDIUMTEXT;"));
  // Lists dashboard as MediumText to match the step above, not as the Text of the table
  // definition.
  const std::vector<Column> textColumns{
      Column("name", NVarchar(255)),         Column("key", NVarchar(190)),    Column("delete_key", NVarchar(190)),
      Column("external_url", NVarchar(255)), Column("dashboard", MediumText),
  };
  mg.AddMigration("Update dashboard_snapshot table charset", TableCharsetMigration("dashboard_snapshot", textColumns));
  mg.AddMigration("Add column external_delete_url to dashboard_snapshots table",
                  AddColumnMigration(snapshot, Column("external_delete_url", NVarchar(255)).Null()));
  mg.AddMigration("Add encrypted dashboard json column",
                  AddColumnMigration(snapshot, Column("dashboard_encrypted", Blob).Null()));
  // The same limit applies to BLOB on MySQL, so the encrypted form gets the room that the plain
  // text has.
  mg.AddMigration("Change dashboard_encrypted column to MEDIUMBLOB",
                  RawSQLMigration().Mysql("ALTER TABLE dashboard_snapshot MODIFY dashboard_encrypted MEDIUMBLOB;"));
}

}  // namespace lumeris::migrations
