/*
 * Queues the team and team_member tables with their indexes, and then adds the columns email,
 * external and permission. Both descriptions keep the shape used at creation, so those columns
 * appear only in the add steps at the end, which need the tables to exist.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddTeamMigrations(Migrator& mg) {
  const Table team{
      .Name = "team",
      .Columns =
          {
              IdColumn(),
              Column("name", NVarchar(190)),
              Column("org_id", BigInt),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
  };
  mg.AddMigration("create team table", AddTableMigration(team));
  mg.AddMigration("add index team.org_id", AddIndexMigration(team, PlainIndex({"org_id"})));
  // Team names are unique per org, so two orgs can each have a team of the same name.
  mg.AddMigration("add unique index team_org_id_name", AddIndexMigration(team, UniqueIndex({"org_id", "name"})));

  const Table member{
      .Name = "team_member",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("team_id", BigInt),
              Column("user_id", BigInt),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
  };
  mg.AddMigration("create team member table", AddTableMigration(member));
  mg.AddMigration("add index team_member.org_id", AddIndexMigration(member, PlainIndex({"org_id"})));
  // A user can belong to several teams of an org, but only once to each.
  mg.AddMigration("add unique index team_member_org_id_team_id_user_id",
                  AddIndexMigration(member, UniqueIndex({"org_id", "team_id", "user_id"})));
  // The unique index starts with org_id and so does not help a search by team alone.
  mg.AddMigration("add index team_member.team_id", AddIndexMigration(member, PlainIndex({"team_id"})));

  mg.AddMigration("Add column email to team table", AddColumnMigration(team, Column("email", NVarchar(190)).Null()));
  mg.AddMigration("Add column external to team_member table",
                  AddColumnMigration(member, Column("external", Bool).Null()));
  // Nullable like the other two added columns: memberships from before this step hold NULL here,
  // and readers have to allow for that.
  mg.AddMigration("Add column permission to team_member table",
                  AddColumnMigration(member, Column("permission", SmallInt).Null()));
}

}  // namespace lumeris::migrations
