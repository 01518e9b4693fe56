/*
 * Creates the dashboard_acl table, where a row grants a permission on a dashboard to a user, a
 * team or a role. After the indexes are in place it stores two default rules under dashboard -1
 * and then clears out rules whose dashboard no longer exists. That last step reads the dashboard
 * table, which must therefore exist first.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

namespace {

/// The rules of dashboard -1 hold wherever a dashboard has none of its own.
constexpr const char* SaveDefaultRules =
    "\n"
    "INSERT INTO dashboard_acl\n"
    "\t(\n"
    "\t\torg_id,\n"
    "\t\tdashboard_id,\n"
    "\t\tpermission,\n"
    "\t\trole,\n"
    "\t\tcreated,\n"
    "\t\tupdated\n"
    "\t)\n"
    "\tVALUES\n"
    "\t\t(-1,-1, 1,'Viewer','2017-06-20','2017-06-20'),\n"
    "\t\t(-1,-1, 2,'Editor','2017-06-20','2017-06-20')\n"
    "\t";

}  // namespace

void AddDashboardACLMigrations(Migrator& mg) {
  const Table acl{
      .Name = "dashboard_acl",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("dashboard_id", BigInt),
              Column("user_id", BigInt).Null(),
              Column("team_id", BigInt).Null(),
              Column("permission", SmallInt).WithDefault("4"),
              Column("role", Varchar(20)).Null(),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
  };
  mg.AddMigration("create dashboard acl table", AddTableMigration(acl));
  mg.AddMigration("add index dashboard_acl_dashboard_id", AddIndexMigration(acl, PlainIndex({"dashboard_id"})));
  // A user has at most one rule per dashboard. Rules for a team or role leave user_id null, and
  // nulls do not collide in a unique index, so a dashboard can have many of those. The same holds
  // for team_id in the next index.
  mg.AddMigration("add unique index dashboard_acl_dashboard_id_user_id",
                  AddIndexMigration(acl, UniqueIndex({"dashboard_id", "user_id"})));
  mg.AddMigration("add unique index dashboard_acl_dashboard_id_team_id",
                  AddIndexMigration(acl, UniqueIndex({"dashboard_id", "team_id"})));
  mg.AddMigration("add index dashboard_acl_user_id", AddIndexMigration(acl, PlainIndex({"user_id"})));
  mg.AddMigration("add index dashboard_acl_team_id", AddIndexMigration(acl, PlainIndex({"team_id"})));
  mg.AddMigration("add index dashboard_acl_org_id_role", AddIndexMigration(acl, PlainIndex({"org_id", "role"})));
  mg.AddMigration("add index dashboard_permission", AddIndexMigration(acl, PlainIndex({"permission"})));
  // Both default rows share dashboard -1 but have neither user nor team, so the unique indexes
  // above accept them.
  mg.AddMigration("save default acl rules in dashboard_acl table", RawSQLMigration(SaveDefaultRules));
  // No dashboard has the id -1, so without the second condition this would also delete the default
  // rules just stored.
  mg.AddMigration("delete acl rules for deleted dashboards and folders",
                  RawSQLMigration("DELETE FROM dashboard_acl WHERE dashboard_id NOT IN (SELECT id FROM dashboard) "
                                  "AND dashboard_id != -1"));
}

}  // namespace lumeris::migrations
