/*
 * Queues the creation of plugin_setting with its unique index, then a version column, then the
 * charset change for the text columns. The table description keeps the shape used at creation, so
 * plugin_version appears only in the steps after it.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddAppSettingsMigration(Migrator& mg) {
  // A plugin has at most one row per org. Rows whose org_id is NULL are not held to that, since
  // unique indexes treat NULLs as distinct.
  const Table setting{
      .Name = "plugin_setting",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt).Null(),
              Column("plugin_id", NVarchar(190)),
              Column("enabled", Bool),
              Column("pinned", Bool),
              Column("json_data", Text).Null(),
              Column("secure_json_data", Text).Null(),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
      .Indices = {UniqueIndex({"org_id", "plugin_id"})},
  };
  mg.AddMigration("create plugin_setting table", AddTableMigration(setting));
  AddTableIndicesMigrations(mg, "v1", setting);
  mg.AddMigration("Add column plugin_version to plugin_settings",
                  AddColumnMigration(setting, Column("plugin_version", NVarchar(50)).Null()));
  // Includes plugin_version, so the charset step must stay behind the one that adds that column.
  const std::vector<Column> textColumns{
      Column("plugin_id", NVarchar(190)),
      Column("json_data", Text).Null(),
      Column("secure_json_data", Text).Null(),
      Column("plugin_version", NVarchar(50)).Null(),
  };
  mg.AddMigration("Update plugin_setting table charset", TableCharsetMigration("plugin_setting", textColumns));
}

}  // namespace lumeris::migrations
