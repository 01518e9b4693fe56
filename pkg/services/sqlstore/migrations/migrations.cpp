#include "pkg/services/sqlstore/migrations/migrations.h"

#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::migrations {

using namespace migrator;

Result<> OSSMigrations::AddMigration(Migrator& mg) const {
  AddMigrationLogMigrations(mg);
  return {};
}

void AddMigrationLogMigrations(Migrator& mg) {
  const Table migrationLog{
      .Name = "migration_log",
      .Columns =
          {
              IdColumn(),
              Column("migration_id", NVarchar(255)),
              Column("sql", Text),
              Column("success", Bool),
              Column("error", Text),
              Column("timestamp", DateTime),
          },
  };
  mg.AddMigration("create migration_log table", AddTableMigration(migrationLog));
}

}  // namespace lumeris::migrations
