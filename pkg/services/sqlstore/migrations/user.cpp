/*
 * Registers the migrations of the user table in the order in which they must run. The first form
 * of the table is replaced by a second one, with org_id in place of account_id, by renaming the
 * old table, creating the new one, copying the rows and dropping the old; later steps add columns,
 * an index and missing random values. Databases know a finished step by its id, so a changed id
 * would make it run again.
 */
#include "base/text/format.h"
#include "brelko/session.h"
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"
#include "pkg/util/encoding.h"

namespace lumeris::migrations {

using namespace migrator;

namespace {

// Holds just the columns that the query below selects, so reading it does not depend on the rest
// of the user table.
struct TempUserDTO {
  int64_t Id = 0;
  std::string Login;
};
DESCRIBE(TempUserDTO, FIELD(Id), FIELD(Login));

class AddMissingUserSaltAndRandsMigration final : public CodeMigration {
 public:
  Result<> Exec(brelko::Session& session, Migrator& mg) override {
    constexpr size_t Length = 10;
    // In Postgres user is a reserved word, so the name must be quoted in the way of the database
    // at hand.
    const std::string table = mg.GetDialect().Quote("user");
    const auto users =
        TRY(session.SQL(text::Format("SELECT id, login from %s WHERE rands = ''", table)).Find<TempUserDTO>());
    // Each call draws anew, so salt and rands are independent of each other. A user who has been
    // served no longer has empty rands, so a repeated run passes over the user.
    for (const TempUserDTO& user : users) {
      TRY(session.Exec("UPDATE " + table + " SET salt = ?, rands = ? WHERE id = ?", util::GetRandomString(Length),
                       util::GetRandomString(Length), user.Id));
    }
    return {};
  }
};

}  // namespace

void AddUserMigrations(Migrator& mg) {
  // Columns with an index have 190 characters because in MySQL's utf8mb4 these take up to 760
  // bytes, which fits the limit of 767 bytes for an index in older InnoDB tables.
  const Table userV1{
      .Name = "user",
      .Columns =
          {
              IdColumn(),
              Column("version", Int),
              Column("login", NVarchar(190)),
              Column("email", NVarchar(190)),
              Column("name", NVarchar(255)).Null(),
              Column("password", NVarchar(255)).Null(),
              Column("salt", NVarchar(50)).Null(),
              Column("rands", NVarchar(50)).Null(),
              Column("company", NVarchar(255)).Null(),
              Column("account_id", BigInt),
              Column("is_admin", Bool),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
      .Indices = {UniqueIndex({"login"}), UniqueIndex({"email"})},
  };
  mg.AddMigration("create user table", AddTableMigration(userV1));
  mg.AddMigration("add unique index user.login", AddIndexMigration(userV1, UniqueIndex({"login"})));
  mg.AddMigration("add unique index user.email", AddIndexMigration(userV1, UniqueIndex({"email"})));

  // Besides org_id this form adds email_verified and theme. Both may be null, since the copy from
  // the old table has no values for them.
  const Table user{
      .Name = "user",
      .Columns =
          {
              IdColumn(),
              Column("version", Int),
              Column("login", NVarchar(190)),
              Column("email", NVarchar(190)),
              Column("name", NVarchar(255)).Null(),
              Column("password", NVarchar(255)).Null(),
              Column("salt", NVarchar(50)).Null(),
              Column("rands", NVarchar(50)).Null(),
              Column("company", NVarchar(255)).Null(),
              Column("org_id", BigInt),
              Column("is_admin", Bool),
              Column("email_verified", Bool).Null(),
              Column("theme", NVarchar(255)).Null(),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
      .Indices = {UniqueIndex({"login"}), UniqueIndex({"email"})},
  };
  // The old indices go first: a renamed table keeps them, and in SQLite and Postgres their names
  // would then clash with those of the new table.
  AddDropAllIndicesMigrations(mg, "v1", userV1);
  AddTableRenameMigration(mg, "user", "user_v1", "v1");
  mg.AddMigration("create user table v2", AddTableMigration(user));
  AddTableIndicesMigrations(mg, "v2", user);
  // A pair has the new name first and the old one second, so org_id is filled from account_id. A
  // plain name is the same in both tables.
  const std::vector<CopiedColumn> copied{
      "id",       "version", "login",   "email",   "name",
      "password", "salt",    "rands",   "company", {"org_id", "account_id"},
      "is_admin", "created", "updated",
  };
  // The id names the wrong table, but databases know this step by it.
  mg.AddMigration("copy data_source v1 to v2", CopyTableDataMigration("user", "user_v1", copied));
  // Must stay behind the copy, since the old table is the only source of the users until then.
  mg.AddMigration("Drop old table user_v1", DropTableMigration("user_v1"));

  // The default gives existing rows a value, without which a column that forbids null could not be
  // added to a table with users.
  mg.AddMigration("Add column help_flags1 to user table",
                  AddColumnMigration(user, Column("help_flags1", BigInt).WithDefault("0")));
  // Types and nullability repeat those of the table above and have to agree with them.
  const std::vector<Column> textColumns{
      Column("login", NVarchar(190)),          Column("email", NVarchar(190)),
      Column("name", NVarchar(255)).Null(),    Column("password", NVarchar(255)).Null(),
      Column("salt", NVarchar(50)).Null(),     Column("rands", NVarchar(50)).Null(),
      Column("company", NVarchar(255)).Null(), Column("theme", NVarchar(255)).Null(),
  };
  mg.AddMigration("Update user table charset", TableCharsetMigration("user", textColumns));
  mg.AddMigration("Add last_seen_at column to user", AddColumnMigration(user, Column("last_seen_at", DateTime).Null()));
  // Comes after the copy, so that users from the old table are covered as well.
  mg.AddMigration("Add missing user data", AddMissingUserSaltAndRandsMigration());
  mg.AddMigration("Add is_disabled column to user",
                  AddColumnMigration(user, Column("is_disabled", Bool).WithDefault("0")));
  mg.AddMigration("Add index user.login/user.email", AddIndexMigration(user, PlainIndex({"login", "email"})));
  mg.AddMigration("Add is_service_account column to user",
                  AddColumnMigration(user, Column("is_service_account", Bool).WithDefault("0")));
  // SQLite cannot change whether a column may be null, so a new column is filled from the old one
  // and takes its name. In MySQL, MODIFY replaces the whole definition, so the default has to be
  // repeated; in Postgres it stays.
  mg.AddMigration("Update is_service_account column to nullable",
                  RawSQLMigration()
                      .SQLite("ALTER TABLE user ADD COLUMN tmp_service_account BOOLEAN DEFAULT 0;\n"
                              "UPDATE user SET tmp_service_account = is_service_account;\n"
                              "ALTER TABLE user DROP COLUMN is_service_account;\n"
                              "ALTER TABLE user RENAME COLUMN tmp_service_account TO is_service_account;")
                      .Postgres("ALTER TABLE `user` ALTER COLUMN is_service_account DROP NOT NULL;")
                      .Mysql("ALTER TABLE user MODIFY is_service_account BOOLEAN DEFAULT 0;"));
  mg.AddMigration("Add is_self_named column to user",
                  AddColumnMigration(user, Column("is_self_named", Bool).WithDefault("0")));
}

}  // namespace lumeris::migrations
