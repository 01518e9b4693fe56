/*
 * Registers a single migration that creates the entity_event table without any index. The id says
 * entity_events, and because databases store ids, that spelling has to stay.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddEntityEventsTableMigration(Migrator& mg) {
  const Table event{
      .Name = "entity_event",
      .Columns =
          {
              IdColumn(),
              Column("entity_id", NVarchar(1024)),
              Column("event_type", NVarchar(8)),
              Column("created", BigInt),
          },
  };
  mg.AddMigration("create entity_events table", AddTableMigration(event));
}

}  // namespace lumeris::migrations
