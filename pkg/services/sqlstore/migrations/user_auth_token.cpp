/*
 * Registers the creation of the user_auth_token table, then its indexes, then the later revoked_at
 * column. Creation must come first, because the other steps alter that table. Each of those
 * carries a condition on the index or column name, which tells whether the step is still needed.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddUserAuthTokenMigrations(Migrator& mg) {
  const Table token{
      .Name = "user_auth_token",
      .Columns =
          {
              IdColumn(),
              Column("user_id", BigInt),
              Column("auth_token", NVarchar(100)),
              Column("prev_auth_token", NVarchar(100)),
              Column("user_agent", NVarchar(255)),
              Column("client_ip", NVarchar(255)),
              Column("auth_token_seen", Bool),
              Column("seen_at", Int).Null(),
              Column("rotated_at", Int),
              Column("created_at", Int),
              Column("updated_at", Int),
          },
  };
  mg.AddMigration("create user auth token table", AddTableMigration(token));
  mg.AddMigration("add unique index user_auth_token.auth_token", AddIndexMigration(token, UniqueIndex({"auth_token"})));
  // The column takes no NULL, so two rows cannot share even an empty previous token.
  mg.AddMigration("add unique index user_auth_token.prev_auth_token",
                  AddIndexMigration(token, UniqueIndex({"prev_auth_token"})));
  mg.AddMigration("add index user_auth_token.user_id", AddIndexMigration(token, PlainIndex({"user_id"})));
  // Rows that exist before this step hold NULL here afterwards.
  mg.AddMigration("Add revoked_at to the user auth token", AddColumnMigration(token, Column("revoked_at", Int).Null()));
}

}  // namespace lumeris::migrations
