/*
 * Creates the temp_user table in a first shape, then replaces it with a second one in which
 * created and updated are integers instead of dates. The replacement carries over the other
 * columns only, so a code migration afterwards stamps the current time on invitations still in
 * progress. The three stages depend on each other and have to stay in this order.
 */
#include "brelko/session.h"
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

namespace {

/// The second shape does not inherit the creation times, and an invitation from 1970 would count as expired.
class SetCreatedForOutstandingInvites final : public CodeMigration {
 public:
  // Only rows still at the default 0 and in one of the two open states are touched; finished ones
  // keep 0. Once stamped, a row no longer matches, so a repeated run would not move its time.
  Result<> Exec(brelko::Session& session, Migrator& mg) override {
    // Read once, so created and updated get the same value, in the Unix form that the integer
    // columns hold.
    const int64_t now = mg.Now().Unix();
    const std::string statement =
        "UPDATE " + mg.GetDialect().Quote("temp_user") +
        " SET created = ?, updated = ? WHERE created = '0' AND status in ('SignUpStarted', 'InvitePending')";
    // The two bound values fill the placeholders for created and updated in that order. Only
    // success or failure is handed back.
    return session.Exec(statement, now, now).Status();
  }
};

}  // namespace

void AddTempUserMigrations(Migrator& mg) {
  // The shape before the replacement. It must keep describing the table as first created, because
  // the replacement below takes it as its starting point.
  const Table tempUserV1{
      .Name = "temp_user",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("version", Int),
              Column("email", NVarchar(190)),
              Column("name", NVarchar(255)).Null(),
              Column("role", NVarchar(20)).Null(),
              Column("code", NVarchar(190)),
              Column("status", Varchar(20)),
              Column("invited_by_user_id", BigInt).Null(),
              Column("email_sent", Bool),
              Column("email_sent_on", DateTime).Null(),
              Column("remote_addr", Varchar(255)).Null(),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
      .Indices = {PlainIndex({"email"}), PlainIndex({"org_id"}), PlainIndex({"code"}), PlainIndex({"status"})},
  };
  mg.AddMigration("create temp user table v1-7", AddTableMigration(tempUserV1));
  AddTableIndicesMigrations(mg, "v1-7", tempUserV1);
  const std::vector<Column> textColumns{
      Column("email", NVarchar(190)), Column("name", NVarchar(255)).Null(), Column("role", NVarchar(20)).Null(),
      Column("code", NVarchar(190)),  Column("status", Varchar(20)),        Column("remote_addr", Varchar(255)).Null(),
  };
  mg.AddMigration("Update temp_user table charset", TableCharsetMigration("temp_user", textColumns));

  // Differs from the first shape only in created and updated, which become Int with a default of
  // 0, so rows copied without these values are still valid.
  const Table tempUser{
      .Name = "temp_user",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("version", Int),
              Column("email", NVarchar(190)),
              Column("name", NVarchar(255)).Null(),
              Column("role", NVarchar(20)).Null(),
              Column("code", NVarchar(190)),
              Column("status", Varchar(20)),
              Column("invited_by_user_id", BigInt).Null(),
              Column("email_sent", Bool),
              Column("email_sent_on", DateTime).Null(),
              Column("remote_addr", Varchar(255)).Null(),
              Column("created", Int).WithDefault("0"),
              Column("updated", Int).WithDefault("0"),
          },
      .Indices = tempUserV1.Indices,
  };
  // The list names the columns to carry over. created and updated are left out, as their old date
  // values do not fit the new integer type. A column added to both shapes has to be added here
  // too, or its contents are not copied.
  AddTableReplaceMigrations(mg, tempUserV1, tempUser, 2,
                            {"id", "org_id", "version", "email", "name", "role", "code", "status", "invited_by_user_id",
                             "email_sent", "email_sent_on", "remote_addr"});
  // Must run after the replacement, since only the new table has integer times with 0 as the mark
  // of a missing one.
  mg.AddMigration("Set created for temp users that will otherwise prematurely expire",
                  SetCreatedForOutstandingInvites());
}

}  // namespace lumeris::migrations
