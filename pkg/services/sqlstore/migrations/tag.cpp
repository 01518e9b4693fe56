/*
 * Queues the tag table of key and value pairs, then its unique index.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddTagMigration(Migrator& mg) {
  const Table tag{
      .Name = "tag",
      .Columns =
          {
              IdColumn(),
              Column("key", NVarchar(100)),
              Column("value", NVarchar(100)),
          },
  };
  mg.AddMigration("create tag table", AddTableMigration(tag));
  // Only the pair is unique, so one key can appear with several values, but each combination is
  // stored once.
  mg.AddMigration("add index tag.key_value", AddIndexMigration(tag, UniqueIndex({"key", "value"})));
}

}  // namespace lumeris::migrations
