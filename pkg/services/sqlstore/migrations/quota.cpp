/*
 * Queues the quota table, its unique index and the charset change for target, its only text
 * column.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddQuotaMigration(Migrator& mg) {
  // Uniqueness binds only rows where both ids are set. With a NULL in org_id or user_id the index
  // sees each row as distinct.
  const Table quota{
      .Name = "quota",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt).Null(),
              Column("user_id", BigInt).Null(),
              Column("target", NVarchar(190)),
              Column("limit", BigInt),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
      .Indices = {UniqueIndex({"org_id", "user_id", "target"})},
  };
  mg.AddMigration("create quota table v1", AddTableMigration(quota));
  AddTableIndicesMigrations(mg, "v1", quota);
  mg.AddMigration("Update quota table charset", TableCharsetMigration("quota", {Column("target", NVarchar(190))}));
}

}  // namespace lumeris::migrations
