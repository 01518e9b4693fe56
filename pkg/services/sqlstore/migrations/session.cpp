/*
 * Queues the creation of the session table, whose primary key is the 16-character session key
 * itself, so there is no separate id column.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddSessionMigration(Migrator& mg) {
  const Table session{
      .Name = "session",
      .Columns =
          {
              Column("key", Char(16)).PrimaryKey(),
              Column("data", Blob),
              Column("expiry", Integer(255)),
          },
  };
  mg.AddMigration("create session table", AddTableMigration(session));
}

}  // namespace lumeris::migrations
