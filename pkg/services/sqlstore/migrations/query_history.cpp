/*
 * Queues the query_history table, one index over it and a widening of created_by. The description
 * keeps created_by at its first type, Int, and the last step brings it to 64 bits.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddQueryHistoryMigrations(Migrator& mg) {
  const Table history{
      .Name = "query_history",
      .Columns =
          {
              IdColumn(),
              Column("uid", NVarchar(40)),
              Column("org_id", BigInt),
              Column("datasource_uid", NVarchar(40)),
              Column("created_by", Int),
              Column("created_at", Int),
              Column("comment", Text),
              Column("queries", Text),
          },
  };
  mg.AddMigration("create query_history table v1", AddTableMigration(history));
  // The column order serves filters by org, by org and creator, or by all three, but not by
  // datasource_uid alone.
  mg.AddMigration("add index query_history.org_id-created_by-datasource_uid",
                  AddIndexMigration(history, PlainIndex({"org_id", "created_by", "datasource_uid"})));
  // SQLite needs no statement, as its integer columns hold 64-bit values whatever width is
  // declared.
  mg.AddMigration("alter table query_history alter column created_by type to bigint",
                  RawSQLMigration()
                      .Mysql("ALTER TABLE query_history MODIFY created_by BIGINT;")
                      .Postgres("ALTER TABLE query_history ALTER COLUMN created_by TYPE BIGINT;"));
}

}  // namespace lumeris::migrations
