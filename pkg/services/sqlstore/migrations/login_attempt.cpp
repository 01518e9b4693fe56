/*
 * Creates login_attempt and then replaces it with a second shape in which created is an integer
 * instead of a date. Both shapes list the same index, because the replacement drops the indexes of
 * the one and creates those of the other.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddLoginAttemptMigrations(Migrator& mg) {
  const Index byUsername = PlainIndex({"username"});
  const Table attemptV1{
      .Name = "login_attempt",
      .Columns =
          {
              IdColumn(),
              Column("username", NVarchar(190)),
              Column("ip_address", NVarchar(30)),
              Column("created", DateTime),
          },
      .Indices = {byUsername},
  };
  mg.AddMigration("create login attempt table", AddTableMigration(attemptV1));
  mg.AddMigration("add index login_attempt.username", AddIndexMigration(attemptV1, byUsername));

  const Table attempt{
      .Name = "login_attempt",
      .Columns =
          {
              IdColumn(),
              Column("username", NVarchar(190)),
              Column("ip_address", NVarchar(30)),
              Column("created", Int).WithDefault("0"),
          },
      .Indices = {byUsername},
  };
  // The created column is left out of the copy, so old attempts get the default 0, while their ids
  // are kept.
  AddTableReplaceMigrations(mg, attemptV1, attempt, 2, {"id", "username", "ip_address"});
}

}  // namespace lumeris::migrations
