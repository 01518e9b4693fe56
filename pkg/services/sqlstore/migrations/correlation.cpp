/*
 * Creates the correlation table, whose rows link a source to an optional target, and indexes it by
 * uid and by source_uid. The primary key spans both of those columns, so a uid may repeat as long
 * as its source_uid differs.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddCorrelationsMigrations(Migrator& mg) {
  const Table correlation{
      .Name = "correlation",
      .Columns =
          {
              Column("uid", NVarchar(40)).PrimaryKey(),
              Column("source_uid", NVarchar(40)).PrimaryKey(),
              Column("target_uid", NVarchar(40)).Null(),
              Column("label", Text),
              Column("description", Text),
          },
  };
  mg.AddMigration("create correlation table v1", AddTableMigration(correlation));
  mg.AddMigration("add index correlations.uid", AddIndexMigration(correlation, PlainIndex({"uid"})));
  mg.AddMigration("add index correlations.source_uid", AddIndexMigration(correlation, PlainIndex({"source_uid"})));
}

}  // namespace lumeris::migrations
