/*
 * Queues the server_lock table and its unique index.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddServerlockMigrations(Migrator& mg) {
  const Table lock{
      .Name = "server_lock",
      .Columns =
          {
              IdColumn(),
              Column("operation_uid", NVarchar(100)),
              Column("version", BigInt),
              Column("last_execution", BigInt),
          },
  };
  mg.AddMigration("create server_lock table", AddTableMigration(lock));
  // Keeps one row per operation, so a second insert for the same operation_uid fails instead of
  // creating a rival row.
  mg.AddMigration("add index server_lock.operation_uid", AddIndexMigration(lock, UniqueIndex({"operation_uid"})));
}

}  // namespace lumeris::migrations
