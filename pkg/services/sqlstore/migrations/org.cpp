/*
 * Queues the schema steps for the org and org_user tables on the given migrator. Each table is
 * described once, and that description feeds both the create step and the helper that adds its
 * indexes. Charset steps for the text columns follow, and a last raw statement rewrites one stored
 * role value to 'Viewer'. The later steps name tables that the earlier ones create, so the
 * sequence has to stay as it is.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddOrgMigrations(Migrator& mg) {
  const Table org{
      .Name = "org",
      .Columns =
          {
              IdColumn(),
              Column("version", Int),
              Column("name", NVarchar(190)),
              Column("address1", NVarchar(255)).Null(),
              Column("address2", NVarchar(255)).Null(),
              Column("city", NVarchar(255)).Null(),
              Column("state", NVarchar(255)).Null(),
              Column("zip_code", NVarchar(50)).Null(),
              Column("country", NVarchar(255)).Null(),
              Column("billing_email", NVarchar(255)).Null(),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
      .Indices = {UniqueIndex({"name"})},
  };
  mg.AddMigration("create org table v1", AddTableMigration(org));
  AddTableIndicesMigrations(mg, "v1", org);

  // The unique pair gives a user at most one row, and so one role, per org: (1, 7) and (2, 7) can
  // coexist, but a second (1, 7) is rejected. Lookups by user alone get their own index because
  // the pair starts with org_id.
  const Table orgUser{
      .Name = "org_user",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("user_id", BigInt),
              Column("role", NVarchar(20)),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
      .Indices = {PlainIndex({"org_id"}), UniqueIndex({"org_id", "user_id"}), PlainIndex({"user_id"})},
  };
  mg.AddMigration("create org_user table v1", AddTableMigration(orgUser));
  AddTableIndicesMigrations(mg, "v1", orgUser);

  // Repeats the text columns of org with the same lengths and nullability, so a change to one list
  // has to be matched in the other.
  const std::vector<Column> textColumns{
      Column("name", NVarchar(190)),
      Column("address1", NVarchar(255)).Null(),
      Column("address2", NVarchar(255)).Null(),
      Column("city", NVarchar(255)).Null(),
      Column("state", NVarchar(255)).Null(),
      Column("zip_code", NVarchar(50)).Null(),
      Column("country", NVarchar(255)).Null(),
      Column("billing_email", NVarchar(255)).Null(),
  };
  mg.AddMigration("Update org table charset", TableCharsetMigration("org", textColumns));
  mg.AddMigration("Update org_user table charset", TableCharsetMigration("org_user", {Column("role", NVarchar(20))}));
  mg.AddMigration("Migrate all Read Only Viewers to Viewers",
                  RawSQLMigration("UPDATE org_user SET role = 'Viewer' WHERE role = 'Read Only Editor'"));
}

}  // namespace lumeris::migrations
