/*
 * Queues the query_history_star table, which links users to queries, then its unique index, an org
 * column and a wider user_id.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddQueryHistoryStarMigrations(Migrator& mg) {
  const Table star{
      .Name = "query_history_star",
      .Columns =
          {
              IdColumn(),
              Column("query_uid", NVarchar(40)),
              Column("user_id", Int),
          },
  };
  mg.AddMigration("create query_history_star table v1", AddTableMigration(star));
  // A user can star a given query once; a second row with the same pair is refused.
  mg.AddMigration("add index query_history.user_id-query_uid",
                  AddIndexMigration(star, UniqueIndex({"user_id", "query_uid"})));
  // Rows that exist before this step are assigned to org 1 by the default. The unique index still
  // covers only user_id and query_uid.
  mg.AddMigration("add column org_id in query_history_star",
                  AddColumnMigration(star, Column("org_id", BigInt).WithDefault("1")));
  // SQLite is left out because its integers already take 64 bits.
  mg.AddMigration("alter table query_history_star_mig column user_id type to bigint",
                  RawSQLMigration()
                      .Mysql("ALTER TABLE query_history_star MODIFY user_id BIGINT;")
                      .Postgres("ALTER TABLE query_history_star ALTER COLUMN user_id TYPE BIGINT;"));
}

}  // namespace lumeris::migrations
