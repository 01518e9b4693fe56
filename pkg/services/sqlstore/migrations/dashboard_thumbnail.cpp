/*
 * Creates the dashboard_thumbnail table, which stores rendered images of dashboards along with
 * their state and type, and later adds a nullable ds_uids column.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddDashboardThumbsMigrations(Migrator& mg) {
  const Table thumbnail{
      .Name = "dashboard_thumbnail",
      .Columns =
          {
              IdColumn(),
              Column("dashboard_id", BigInt),
              Column("dashboard_version", Int),
              Column("state", NVarchar(10)),
              Column("panel_id", SmallInt).WithDefault("0"),
              Column("image", MediumBlob),
              Column("mime_type", NVarchar(255)),
              Column("kind", NVarchar(8)),
              Column("theme", NVarchar(8)),
              Column("updated", DateTime),
          },
  };
  mg.AddMigration("create dashboard_thumbnail table", AddTableMigration(thumbnail));
  // Permits one image per dashboard, panel, kind and theme: a light and a dark image of one panel
  // are two rows. The dashboard_version column is not part of the key, so an image of a newer
  // version has to replace the old row.
  mg.AddMigration("add unique indexes for dashboard_thumbnail",
                  AddIndexMigration(thumbnail, UniqueIndex({"dashboard_id", "panel_id", "kind", "theme"})));
  mg.AddMigration("Add ds_uids column to dashboard_thumbnail table",
                  AddColumnMigration(thumbnail, Column("ds_uids", Text).Null()));
}

}  // namespace lumeris::migrations
