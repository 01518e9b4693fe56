/*
 * Creates the dashboard_version table and fills it with one row for the current state of each
 * dashboard, so that the history has a starting point. It reads and updates the dashboard table,
 * including its updated_by column, and so has to run after the steps that create those.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

namespace {

// Selected values are matched to columns by position, so both lists must keep the same order. A
// dashboard with id 7 at version 3 and no updated_by gives version, parent_version and
// restored_from 3, created_by -1 and an empty message. The created time is the dashboard's last
// update.
constexpr const char* SaveCurrentVersions =
    "INSERT INTO dashboard_version\n"
    "(\n"
    "\tdashboard_id,\n"
    "\tversion,\n"
    "\tparent_version,\n"
    "\trestored_from,\n"
    "\tcreated,\n"
    "\tcreated_by,\n"
    "\tmessage,\n"
    "\tdata\n"
    ")\n"
    "SELECT\n"
    "\tdashboard.id,\n"
    "\tdashboard.version,\n"
    "\tdashboard.version,\n"
    "\tdashboard.version,\n"
    "\tdashboard.updated,\n"
    "\tCOALESCE(dashboard.updated_by, -1),\n"
    "\t'',\n"
    "\tdashboard.data\n"
    "FROM dashboard;";

}  // namespace

void AddDashboardVersionMigration(Migrator& mg) {
  const Table version{
      .Name = "dashboard_version",
      .Columns =
          {
              IdColumn(),
              Column("dashboard_id", BigInt),
              Column("parent_version", Int),
              Column("restored_from", Int),
              Column("version", Int),
              Column("created", DateTime),
              Column("created_by", BigInt),
              Column("message", Text),
              Column("data", Text),
          },
  };
  mg.AddMigration("create dashboard_version table v1", AddTableMigration(version));
  mg.AddMigration("add index dashboard_version.dashboard_id", AddIndexMigration(version, PlainIndex({"dashboard_id"})));
  mg.AddMigration("add unique index dashboard_version.dashboard_id and dashboard_version.version",
                  AddIndexMigration(version, UniqueIndex({"dashboard_id", "version"})));
  // Runs before the copy below, so that a dashboard still at version 0 enters the history as
  // version 1.
  mg.AddMigration("Set dashboard version to 1 where 0",
                  RawSQLMigration("UPDATE dashboard SET version = 1 WHERE version = 0"));
  mg.AddMigration("save existing dashboard data in dashboard_version table v1", RawSQLMigration(SaveCurrentVersions));
  mg.AddMigration("alter dashboard_version.data to mediumtext v1",
                  RawSQLMigration().Mysql("ALTER TABLE dashboard_version MODIFY data MEDIUMTEXT;"));
}

}  // namespace lumeris::migrations
