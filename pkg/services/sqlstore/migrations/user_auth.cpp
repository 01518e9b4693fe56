/*
 * Registers the steps that create the user_auth table and then bring it to its current shape. The
 * descriptor holds only the first shape; the wider auth_id and the token columns arrive through
 * later steps, which need the table to exist. Those steps take just the table's name from the
 * descriptor, so it does not have to list the columns they add.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddUserAuthMigrations(Migrator& mg) {
  const Table userAuth{
      .Name = "user_auth",
      .Columns =
          {
              IdColumn(),
              Column("user_id", BigInt),
              Column("auth_module", NVarchar(190)),
              Column("auth_id", NVarchar(100)),
              Column("created", DateTime),
          },
      .Indices = {PlainIndex({"auth_module", "auth_id"})},
  };
  mg.AddMigration("create user auth table", AddTableMigration(userAuth));
  AddTableIndicesMigrations(mg, "v1", userAuth);
  // SQLite has no text here, so it gets the no-op statement: its NVarchar columns are plain TEXT
  // and have no length to widen.
  mg.AddMigration("alter user_auth.auth_id to length 190",
                  RawSQLMigration()
                      .Postgres("ALTER TABLE user_auth ALTER COLUMN auth_id TYPE VARCHAR(190);")
                      .Mysql("ALTER TABLE user_auth MODIFY auth_id VARCHAR(190);"));
  // Null() is required, since AddColumnMigration throws for a column that has neither NULL nor a
  // default.
  mg.AddMigration("Add OAuth access token to user_auth",
                  AddColumnMigration(userAuth, Column("o_auth_access_token", Text).Null()));
  mg.AddMigration("Add OAuth refresh token to user_auth",
                  AddColumnMigration(userAuth, Column("o_auth_refresh_token", Text).Null()));
  mg.AddMigration("Add OAuth token type to user_auth",
                  AddColumnMigration(userAuth, Column("o_auth_token_type", Text).Null()));
  mg.AddMigration("Add OAuth expiry to user_auth",
                  AddColumnMigration(userAuth, Column("o_auth_expiry", DateTime).Null()));
  mg.AddMigration("Add index to user_id column in user_auth", AddIndexMigration(userAuth, PlainIndex({"user_id"})));
  mg.AddMigration("Add OAuth ID token to user_auth",
                  AddColumnMigration(userAuth, Column("o_auth_id_token", Text).Null()));
}

}  // namespace lumeris::migrations
