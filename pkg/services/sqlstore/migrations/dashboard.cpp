/*
 * Brings the dashboard table and its companions dashboard_tag and dashboard_provisioning to their
 * present shape, step by step. The dashboard table is created around account_id, rebuilt around
 * org_id with its rows copied, and then extended with columns, indexes and data updates. The
 * file-local functions supply the table definitions and the provisioning steps, while
 * AddDashboardMigration sets the order. Several steps prepare data for a unique index that
 * follows, so they cannot be moved freely.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

namespace {

// The first shape, owned by account_id. It lists no indexes, since the two it needs are added as
// separate steps after the table is created.
Table DashboardV1() {
  return {
      .Name = "dashboard",
      .Columns =
          {
              IdColumn(),
              Column("version", Int),
              Column("slug", NVarchar(189)),
              Column("title", NVarchar(255)),
              Column("data", Text),
              Column("account_id", BigInt),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
  };
}

// The second shape, with org_id in place of account_id. It describes the table at the moment of
// its second creation: columns such as uid, folder_id and is_public come from later steps and must
// stay out of it, or those steps would add a column that already exists.
Table DashboardV2() {
  return {
      .Name = "dashboard",
      .Columns =
          {
              IdColumn(),
              Column("version", Int),
              Column("slug", NVarchar(189)),
              Column("title", NVarchar(255)),
              Column("data", Text),
              Column("org_id", BigInt),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
      .Indices = {PlainIndex({"org_id"}), UniqueIndex({"org_id", "slug"})},
  };
}

Table DashboardTag() {
  return {
      .Name = "dashboard_tag",
      .Columns =
          {
              IdColumn(),
              Column("dashboard_id", BigInt),
              Column("term", NVarchar(50)),
          },
      .Indices = {UniqueIndex({"dashboard_id", "term"})},
  };
}

// Creates dashboard_provisioning, replaces it with a version whose updated column is an integer,
// then adds check_sum.
void AddProvisioningTable(Migrator& mg) {
  const Table provisioningV1{
      .Name = "dashboard_provisioning",
      .Columns =
          {
              IdColumn(),
              Column("dashboard_id", BigInt).Null(),
              Column("name", NVarchar(150)),
              Column("external_id", Text),
              Column("updated", DateTime),
          },
  };
  mg.AddMigration("create dashboard_provisioning", AddTableMigration(provisioningV1));

  const Table provisioning{
      .Name = "dashboard_provisioning",
      .Columns =
          {
              IdColumn(),
              Column("dashboard_id", BigInt).Null(),
              Column("name", NVarchar(150)),
              Column("external_id", Text),
              Column("updated", Int).WithDefault("0"),
          },
      .Indices = {PlainIndex({"dashboard_id"}), PlainIndex({"dashboard_id", "name"})},
  };
  // The column list omits updated, because its type changes from DateTime to Int and old values do
  // not fit. The new definition gives it a default of 0, which stands in for rows that arrive
  // without a value.
  AddTableReplaceMigrations(mg, provisioningV1, provisioning, 2, {"id", "dashboard_id", "name", "external_id"});
  mg.AddMigration("Add check_sum column", AddColumnMigration(provisioning, Column("check_sum", NVarchar(32)).Null()));
}

}  // namespace

void AddDashboardMigration(Migrator& mg) {
  const Table dashboardV1 = DashboardV1();
  mg.AddMigration("create dashboard table", AddTableMigration(dashboardV1));
  mg.AddMigration("add index dashboard.account_id", AddIndexMigration(dashboardV1, PlainIndex({"account_id"})));
  mg.AddMigration("add unique index dashboard_account_id_slug",
                  AddIndexMigration(dashboardV1, UniqueIndex({"account_id", "slug"})));

  const Table tag = DashboardTag();
  mg.AddMigration("create dashboard_tag table", AddTableMigration(tag));
  mg.AddMigration("add unique index dashboard_tag.dasboard_id_term",
                  AddIndexMigration(tag, UniqueIndex({"dashboard_id", "term"})));
  // Ends the rule that a dashboard has a term only once. A plain index on dashboard_id alone is
  // added further down.
  AddDropAllIndicesMigrations(mg, "v1", tag);

  const Table dashboard = DashboardV2();
  // Frees the name dashboard for the new table. The old rows stay in dashboard_v1 until they have
  // been copied, and only then is that table dropped.
  AddTableRenameMigration(mg, "dashboard", "dashboard_v1", "v1");
  mg.AddMigration("create dashboard v2", AddTableMigration(dashboard));
  AddTableIndicesMigrations(mg, "v2", dashboard);
  // Columns keep their names except for the pair, which fills the new org_id from the old
  // account_id.
  const std::vector<CopiedColumn> copied{
      "id", "version", "slug", "title", "data", {"org_id", "account_id"}, "created", "updated",
  };
  mg.AddMigration("copy dashboard v1 to v2", CopyTableDataMigration("dashboard", "dashboard_v1", copied));
  mg.AddMigration("drop table dashboard_v1", DropTableMigration("dashboard_v1"));

  // Only MySQL gets a statement, because its TEXT type ends at 65,535 bytes, which a large
  // dashboard can exceed.
  mg.AddMigration("alter dashboard.data to mediumtext v1",
                  RawSQLMigration().Mysql("ALTER TABLE dashboard MODIFY data MEDIUMTEXT;"));
  mg.AddMigration("Add column updated_by in dashboard - v2",
                  AddColumnMigration(dashboard, Column("updated_by", Int).Null()));
  mg.AddMigration("Add column created_by in dashboard - v2",
                  AddColumnMigration(dashboard, Column("created_by", Int).Null()));
  mg.AddMigration("Add column veskId in dashboard", AddColumnMigration(dashboard, Column("vesk_id", BigInt).Null()));
  mg.AddMigration("Add index for veskId in dashboard", AddIndexMigration(dashboard, PlainIndex({"vesk_id"})));
  mg.AddMigration("Add column plugin_id in dashboard",
                  AddColumnMigration(dashboard, Column("plugin_id", NVarchar(189)).Null()));
  mg.AddMigration("Add index for plugin_id in dashboard",
                  AddIndexMigration(dashboard, PlainIndex({"org_id", "plugin_id"})));
  mg.AddMigration("Add index for dashboard_id in dashboard_tag", AddIndexMigration(tag, PlainIndex({"dashboard_id"})));
  // The data column is given as MediumText, although DashboardV2 says Text, to agree with the
  // widening above. Likewise plugin_id is repeated as nullable, as it was when added.
  const std::vector<Column> textColumns{
      Column("slug", NVarchar(189)),
      Column("title", NVarchar(255)),
      Column("plugin_id", NVarchar(189)).Null(),
      Column("data", MediumText),
  };
  mg.AddMigration("Update dashboard table charset", TableCharsetMigration("dashboard", textColumns));
  mg.AddMigration("Update dashboard_tag table charset",
                  TableCharsetMigration("dashboard_tag", {Column("term", NVarchar(50))}));

  // The default of 0 puts existing dashboards in folder 0. It also matters to the unique index on
  // org_id, folder_id and title below: nulls count as different from one another there, while two
  // zeros are equal, so equal titles in folder 0 do collide.
  mg.AddMigration("Add column folder_id in dashboard",
                  AddColumnMigration(dashboard, Column("folder_id", BigInt).WithDefault("0")));
  mg.AddMigration("Add column isFolder in dashboard",
                  AddColumnMigration(dashboard, Column("is_folder", Bool).WithDefault("0")));
  mg.AddMigration("Add column has_acl in dashboard",
                  AddColumnMigration(dashboard, Column("has_acl", Bool).WithDefault("0")));
  // Added as nullable because existing rows have no uid yet. The next step fills them in, and the
  // unique index comes last.
  mg.AddMigration("Add column uid in dashboard", AddColumnMigration(dashboard, Column("uid", NVarchar(40)).Null()));
  // Derives the uid from the id, padded with zeros to nine characters, so id 42 gives 000000042.
  // Ids of up to nine digits therefore yield distinct uids, as the unique index needs. Postgres
  // pads text only, hence the cast. Rows that already have a uid keep it.
  mg.AddMigration("Update uid column values in dashboard",
                  RawSQLMigration()
                      .SQLite("UPDATE dashboard SET uid=printf('%09d',id) WHERE uid IS NULL;")
                      .Postgres("UPDATE dashboard SET uid=lpad('' || id::text,9,'0') WHERE uid IS NULL;")
                      .Mysql("UPDATE dashboard SET uid=lpad(id,9,'0') WHERE uid IS NULL;"));
  mg.AddMigration("Add unique index dashboard_org_id_uid",
                  AddIndexMigration(dashboard, UniqueIndex({"org_id", "uid"})));
  // Lets dashboards of one org share a slug. The index on org_id, folder_id and title takes over
  // below, so the same title can be used in different folders.
  mg.AddMigration("Remove unique index org_id_slug", DropIndexMigration(dashboard, UniqueIndex({"org_id", "slug"})));
  // Shortens title from 255 to 189 characters before it joins an index, as MySQL limits the size
  // of index keys.
  mg.AddMigration("Update dashboard title length",
                  TableCharsetMigration("dashboard", {Column("title", NVarchar(189))}));
  mg.AddMigration("Add unique index for dashboard_org_id_title_folder_id",
                  AddIndexMigration(dashboard, UniqueIndex({"org_id", "folder_id", "title"})));

  AddProvisioningTable(mg);

  mg.AddMigration("Add index for dashboard_title", AddIndexMigration(dashboard, PlainIndex({"title"})));
  // Removes tags whose dashboard is gone. If the dashboard table is empty, the tag table is
  // emptied too.
  mg.AddMigration("delete tags for deleted dashboards",
                  RawSQLMigration("DELETE FROM dashboard_tag WHERE dashboard_id NOT IN (SELECT id FROM dashboard)"));
  // The star table must exist by the time this runs, so the steps that create it have to come
  // before these.
  mg.AddMigration("delete stars for deleted dashboards",
                  RawSQLMigration("DELETE FROM star WHERE dashboard_id NOT IN (SELECT id FROM dashboard)"));
  mg.AddMigration("Add index for dashboard_is_folder", AddIndexMigration(dashboard, PlainIndex({"is_folder"})));
  mg.AddMigration("Add isPublic for dashboard",
                  AddColumnMigration(dashboard, Column("is_public", Bool).WithDefault("0")));
  // What the search filters and orders by. Without it SQLite would read past every document; others keep those apart.
  mg.AddMigration("Add index for dashboard search on SQLite",
                  RawSQLMigration().SQLite("CREATE INDEX IDX_dashboard_search "
                                           "ON dashboard (org_id, title, id, folder_id, is_folder, uid)"));
}

}  // namespace lumeris::migrations
