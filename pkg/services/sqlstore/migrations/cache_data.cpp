/*
 * Creates the cache_data table, which holds a blob under a text key together with its expiry and
 * creation times as integers. The key is the primary key, so a second row with the same key is
 * refused.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddCacheMigration(Migrator& mg) {
  const Table cache{
      .Name = "cache_data",
      .Columns =
          {
              Column("cache_key", NVarchar(168)).PrimaryKey(),
              Column("data", Blob),
              Column("expires", Integer(255)),
              Column("created_at", Integer(255)),
          },
  };
  mg.AddMigration("create cache_data table", AddTableMigration(cache));
  mg.AddMigration("add unique index cache_data.cache_key", AddIndexMigration(cache, UniqueIndex({"cache_key"})));
}

}  // namespace lumeris::migrations
