/*
 * Queues the short_url table, its unique index and a wider created_by, which the description still
 * declares as Int because that is the type used at creation.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddShortURLMigrations(Migrator& mg) {
  const Table shortURL{
      .Name = "short_url",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("uid", NVarchar(40)),
              Column("path", Text),
              Column("created_by", Int),
              Column("created_at", Int),
              Column("last_seen_at", Int).Null(),
          },
  };
  mg.AddMigration("create short_url table v1", AddTableMigration(shortURL));
  // A uid has to be unique only within its org, so 'abc' may exist in both org 1 and org 2.
  mg.AddMigration("add index short_url.org_id-uid", AddIndexMigration(shortURL, UniqueIndex({"org_id", "uid"})));
  // SQLite has no entry, since its integer storage is not bound by the declared width.
  mg.AddMigration("alter table short_url alter column created_by type to bigint",
                  RawSQLMigration()
                      .Mysql("ALTER TABLE short_url MODIFY created_by BIGINT;")
                      .Postgres("ALTER TABLE short_url ALTER COLUMN created_by TYPE BIGINT;"));
}

}  // namespace lumeris::migrations
