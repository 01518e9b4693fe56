/*
 * Creates the table of public dashboard settings, rebuilds it twice and finally renames it to
 * dashboard_public. None of the rebuilds copies rows, so whatever the table held before is lost.
 * The steps before the rename work on the name dashboard_public_config, and later changes have to
 * use the new name.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddPublicDashboardMigration(Migrator& mg) {
  const Table configV1{
      .Name = "dashboard_public_config",
      .Columns =
          {
              Column("uid", NVarchar(40)).PrimaryKey(),
              Column("dashboard_uid", NVarchar(40)),
              Column("org_id", BigInt),
              Column("time_settings", Text),
              Column("refresh_rate", Int).WithDefault("30"),
              Column("template_variables", MediumText).Null(),
          },
      .Indices = {UniqueIndex({"uid"}), PlainIndex({"org_id", "dashboard_uid"})},
  };
  mg.AddMigration("create dashboard public config v1", AddTableMigration(configV1));
  AddDropAllIndicesMigrations(mg, "v1", configV1);
  // The table is dropped and made again from the same definition, this time followed by its
  // indexes.
  mg.AddMigration("Drop old dashboard public config table", DropTableMigration("dashboard_public_config"));
  mg.AddMigration("recreate dashboard public config v1", AddTableMigration(configV1));
  AddTableIndicesMigrations(mg, "v1", configV1);

  // Compared with configV1, this drops refresh_rate, lets time_settings be null and adds the
  // access token, authorship, timestamps and the enabled flag. The table starts out empty, so
  // required columns such as access_token need no default.
  const Table config{
      .Name = "dashboard_public_config",
      .Columns =
          {
              Column("uid", NVarchar(40)).PrimaryKey(),
              Column("dashboard_uid", NVarchar(40)),
              Column("org_id", BigInt),
              Column("time_settings", Text).Null(),
              Column("template_variables", MediumText).Null(),
              Column("access_token", NVarchar(32)),
              Column("created_by", Int),
              Column("updated_by", Int).Null(),
              Column("created_at", DateTime),
              Column("updated_at", DateTime).Null(),
              Column("is_enabled", Bool).WithDefault("0"),
          },
      .Indices = {UniqueIndex({"uid"}), PlainIndex({"org_id", "dashboard_uid"}), UniqueIndex({"access_token"})},
  };
  // Still takes configV1, because that is the shape whose indexes exist at this point. The tag
  // differs from the first call, which removed the indexes of the same definition.
  AddDropAllIndicesMigrations(mg, "v2", configV1);
  mg.AddMigration("Drop public config table", DropTableMigration("dashboard_public_config"));
  mg.AddMigration("Recreate dashboard public config v2", AddTableMigration(config));
  AddTableIndicesMigrations(mg, "v2", config);
  // The indexes keep the table's earlier name in theirs.
  AddTableRenameMigration(mg, "dashboard_public_config", "dashboard_public", "v2");
}

}  // namespace lumeris::migrations
