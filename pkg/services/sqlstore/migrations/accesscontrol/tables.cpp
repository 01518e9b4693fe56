/*
 * Registers the migrations that build the tables of roles, permissions, assignments and seed
 * assignments. AddMigration sets the order, and the helpers each add one table followed by its
 * indexes. The table descriptions give the form at creation; later columns come as separate
 * migrations on the same description. No foreign keys are declared, so code that deletes roles has
 * to look after the rows that refer to them by role_id.
 */
#include "pkg/services/sqlstore/migrations/accesscontrol/tables.h"

#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::migrations::accesscontrol {

using namespace migrator;

namespace {

// Describes the table as first created. The columns display_name, group_name and hidden are added
// by migrations of their own, and listing them here would make those migrations meet a column that
// already exists.
Table RoleTable() {
  return {
      .Name = "role",
      .Columns =
          {
              IdColumn(),
              Column("name", NVarchar(190)),
              Column("description", Text).Null(),
              Column("version", BigInt),
              Column("org_id", BigInt),
              Column("uid", NVarchar(40)),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
  };
}

void AddPermissionTable(Migrator& mg) {
  const Table permission{
      .Name = "permission",
      .Columns =
          {
              IdColumn(),
              Column("role_id", BigInt),
              Column("action", Varchar(190)),
              Column("scope", Varchar(190)),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
  };
  mg.AddMigration("create permission table", AddTableMigration(permission));
  // This index is not unique, since one role holds many permissions.
  mg.AddMigration("add unique index permission.role_id", AddIndexMigration(permission, PlainIndex({"role_id"})));
  // A role can hold "read" on "a" and on "b", but not "read" on "a" twice. Migrations that rename
  // actions or rewrite scopes must therefore merge rows that would become equal.
  mg.AddMigration("add unique index role_id_action_scope",
                  AddIndexMigration(permission, UniqueIndex({"role_id", "action", "scope"})));
}

void AddTeamRoleTable(Migrator& mg) {
  const Table teamRole{
      .Name = "team_role",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("team_id", BigInt),
              Column("role_id", BigInt),
              Column("created", DateTime),
          },
  };
  mg.AddMigration("create team role table", AddTableMigration(teamRole));
  mg.AddMigration("add index team_role.org_id", AddIndexMigration(teamRole, PlainIndex({"org_id"})));
  mg.AddMigration("add unique index team_role_org_id_team_id_role_id",
                  AddIndexMigration(teamRole, UniqueIndex({"org_id", "team_id", "role_id"})));
  // The unique index above starts with org_id and does not help a search by team alone, hence a
  // separate index.
  mg.AddMigration("add index team_role.team_id", AddIndexMigration(teamRole, PlainIndex({"team_id"})));
}

void AddUserRoleTable(Migrator& mg) {
  const Table userRole{
      .Name = "user_role",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("user_id", BigInt),
              Column("role_id", BigInt),
              Column("created", DateTime),
          },
  };
  mg.AddMigration("create user role table", AddTableMigration(userRole));
  mg.AddMigration("add index user_role.org_id", AddIndexMigration(userRole, PlainIndex({"org_id"})));
  // The same assignment cannot be stored twice in one organisation, so code that assigns roles has
  // to leave out those that exist already.
  mg.AddMigration("add unique index user_role_org_id_user_id_role_id",
                  AddIndexMigration(userRole, UniqueIndex({"org_id", "user_id", "role_id"})));
  // Serves searches by user across organisations, for which the indexes that start with org_id are
  // of no use.
  mg.AddMigration("add index user_role.user_id", AddIndexMigration(userRole, PlainIndex({"user_id"})));
}

// The holder is a basic role given by name, such as "Viewer", where the team and user tables store
// an id.
void AddBuiltinRoleTable(Migrator& mg) {
  const Table builtinRole{
      .Name = "builtin_role",
      .Columns =
          {
              IdColumn(),
              Column("role", NVarchar(190)),
              Column("role_id", BigInt),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
  };
  mg.AddMigration("create builtin role table", AddTableMigration(builtinRole));
  mg.AddMigration("add index builtin_role.role_id", AddIndexMigration(builtinRole, PlainIndex({"role_id"})));
  mg.AddMigration("add index builtin_role.name", AddIndexMigration(builtinRole, PlainIndex({"role"})));
  // Rows that exist when this runs get organisation 0 through the default. The two indexes that
  // follow contain the column and so have to come after it.
  mg.AddMigration("Add column org_id to builtin_role table",
                  AddColumnMigration(builtinRole, Column("org_id", BigInt).WithDefault("0")));
  mg.AddMigration("add index builtin_role.org_id", AddIndexMigration(builtinRole, PlainIndex({"org_id"})));
  mg.AddMigration("add unique index builtin_role_org_id_role_id_role",
                  AddIndexMigration(builtinRole, UniqueIndex({"org_id", "role_id", "role"})));
}

// Links a basic role to a role by their names, not by role_id, and has no id column; the unique
// index over both names is what identifies a row.
void AddSeedAssignmentTable(Migrator& mg) {
  const Table seed{
      .Name = "seed_assignment",
      .Columns = {Column("builtin_role", NVarchar(190)), Column("role_name", NVarchar(190))},
  };
  mg.AddMigration("create seed assignment table", AddTableMigration(seed));
  mg.AddMigration("add unique index builtin_role_role_name",
                  AddIndexMigration(seed, UniqueIndex({"builtin_role", "role_name"})));
}

}  // namespace

// Migrations are registered in the order in which they build on each other: a table before its
// indexes and added columns, and an index before its removal.
void AddMigration(Migrator& mg) {
  AddPermissionTable(mg);

  const Table role = RoleTable();
  mg.AddMigration("create role table", AddTableMigration(role));
  mg.AddMigration("add column display_name", AddColumnMigration(role, Column("display_name", NVarchar(190)).Null()));
  mg.AddMigration("add column group_name", AddColumnMigration(role, Column("group_name", NVarchar(190)).Null()));
  mg.AddMigration("add index role.org_id", AddIndexMigration(role, PlainIndex({"org_id"})));
  // Names are unique within an organisation, so "managed:users:3:permissions" may occur in
  // organisation 1 and again in 2.
  mg.AddMigration("add unique index role_org_id_name", AddIndexMigration(role, UniqueIndex({"org_id", "name"})));
  mg.AddMigration("add index role_org_id_uid", AddIndexMigration(role, UniqueIndex({"org_id", "uid"})));

  AddTeamRoleTable(mg);
  AddUserRoleTable(mg);
  AddBuiltinRoleTable(mg);

  // Replaces uniqueness of the uid per organisation by uniqueness over the whole table. Generated
  // uids fit this because they contain the organisation, as in "managed_1_users_3" and
  // "managed_2_users_3". The dropped index must be described with the same columns as when it was
  // added.
  mg.AddMigration("Remove unique index role_org_id_uid", DropIndexMigration(role, UniqueIndex({"org_id", "uid"})));
  mg.AddMigration("add unique index role.uid", AddIndexMigration(role, UniqueIndex({"uid"})));

  AddSeedAssignmentTable(mg);

  // The default gives existing roles a value, which a column that takes no null needs.
  mg.AddMigration("add column hidden to role table", AddColumnMigration(role, Column("hidden", Bool).WithDefault("0")));
}

}  // namespace lumeris::migrations::accesscontrol
