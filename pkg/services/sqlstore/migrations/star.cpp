/*
 * Queues the star table, which links users to dashboards, and then its unique index.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddStarMigrations(Migrator& mg) {
  const Table star{
      .Name = "star",
      .Columns =
          {
              IdColumn(),
              Column("user_id", BigInt),
              Column("dashboard_id", BigInt),
          },
  };
  mg.AddMigration("create star table", AddTableMigration(star));
  // Stops a user from starring the same dashboard twice, and also serves lookups by user_id alone.
  mg.AddMigration("add unique index star.user_id_dashboard_id",
                  AddIndexMigration(star, UniqueIndex({"user_id", "dashboard_id"})));
}

}  // namespace lumeris::migrations
