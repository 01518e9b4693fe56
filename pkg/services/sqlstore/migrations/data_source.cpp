/*
 * Creates the data_source table around account_id, replaces it with one around org_id, and then
 * extends that with columns, data updates and indexes. The second Table value is the base that
 * later steps build on, and it does not include the columns they add. Where a step changes
 * existing rows, it does so before an index or a reader depends on the new values.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddDataSourceMigration(Migrator& mg) {
  const Table sourceV1{
      .Name = "data_source",
      .Columns =
          {
              IdColumn(),
              Column("account_id", BigInt),
              Column("version", Int),
              Column("type", NVarchar(255)),
              Column("name", NVarchar(190)),
              Column("access", NVarchar(255)),
              Column("url", NVarchar(255)),
              Column("password", NVarchar(255)).Null(),
              Column("user", NVarchar(255)).Null(),
              Column("database", NVarchar(255)).Null(),
              Column("basic_auth", Bool),
              Column("basic_auth_user", NVarchar(255)).Null(),
              Column("basic_auth_password", NVarchar(255)).Null(),
              Column("is_default", Bool),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
      .Indices = {PlainIndex({"account_id"}), UniqueIndex({"account_id", "name"})},
  };
  mg.AddMigration("create data_source table", AddTableMigration(sourceV1));
  mg.AddMigration("add index data_source.account_id", AddIndexMigration(sourceV1, PlainIndex({"account_id"})));
  mg.AddMigration("add unique index data_source.account_id_name",
                  AddIndexMigration(sourceV1, UniqueIndex({"account_id", "name"})));

  // Replaces account_id with org_id and adds json_data; the other columns are as before. The
  // with_credentials, secure_json_data, read_only and uid columns follow in steps of their own and
  // must not be listed here, or they would be created twice.
  const Table source{
      .Name = "data_source",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("version", Int),
              Column("type", NVarchar(255)),
              Column("name", NVarchar(190)),
              Column("access", NVarchar(255)),
              Column("url", NVarchar(255)),
              Column("password", NVarchar(255)).Null(),
              Column("user", NVarchar(255)).Null(),
              Column("database", NVarchar(255)).Null(),
              Column("basic_auth", Bool),
              Column("basic_auth_user", NVarchar(255)).Null(),
              Column("basic_auth_password", NVarchar(255)).Null(),
              Column("is_default", Bool),
              Column("json_data", Text).Null(),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
      .Indices = {PlainIndex({"org_id"}), UniqueIndex({"org_id", "name"})},
  };
  // Takes the old definition, because the indexes to remove are those on account_id. This and the
  // rename clear the way for a new table called data_source.
  AddDropAllIndicesMigrations(mg, "v1", sourceV1);
  AddTableRenameMigration(mg, "data_source", "data_source_v1", "v1");
  mg.AddMigration("create data_source table v2", AddTableMigration(source));
  AddTableIndicesMigrations(mg, "v2", source);
  // The rows of the first shape are not carried over.
  mg.AddMigration("Drop old table data_source_v1 #2", DropTableMigration("data_source_v1"));

  mg.AddMigration("Add column with_credentials",
                  AddColumnMigration(source, Column("with_credentials", Bool).WithDefault("0")));
  mg.AddMigration("Add secure json data column", AddColumnMigration(source, Column("secure_json_data", Text).Null()));
  // Includes secure_json_data, which is not in the table definition, so this list can only be used
  // after the step that adds that column. Nullable columns are marked as such again, in line with
  // how they were created.
  const std::vector<Column> textColumns{
      Column("type", NVarchar(255)),
      Column("name", NVarchar(190)),
      Column("access", NVarchar(255)),
      Column("url", NVarchar(255)),
      Column("password", NVarchar(255)).Null(),
      Column("user", NVarchar(255)).Null(),
      Column("database", NVarchar(255)).Null(),
      Column("basic_auth_user", NVarchar(255)).Null(),
      Column("basic_auth_password", NVarchar(255)).Null(),
      Column("json_data", Text).Null(),
      Column("secure_json_data", Text).Null(),
  };
  mg.AddMigration("Update data_source table charset", TableCharsetMigration("data_source", textColumns));
  mg.AddMigration("Update initial version to 1",
                  RawSQLMigration("UPDATE data_source SET version = 1 WHERE version = 0"));
  // Unlike with_credentials, this has no default, so existing rows hold null here and readers have
  // to expect it.
  mg.AddMigration("Add read_only data column", AddColumnMigration(source, Column("read_only", Bool).Null()));
  // Gives rows without settings an empty JSON object. The column itself stays nullable, so rows
  // written later can still hold null.
  mg.AddMigration("Update json_data with nulls",
                  RawSQLMigration("UPDATE data_source SET json_data = '{}' WHERE json_data is null"));
  // Rows already present all receive the uid 0 at first. Two sources in one org would then clash
  // in the unique index below, which is why the next step must run in between.
  mg.AddMigration("Add uid column", AddColumnMigration(source, Column("uid", NVarchar(40)).WithDefault("0")));
  // Pads the id with zeros to nine characters, so source 15 gets 000000015. There is no condition
  // on the old value, because existing rows have just been given the placeholder 0.
  mg.AddMigration("Update uid value", RawSQLMigration()
                                          .SQLite("UPDATE data_source SET uid=printf('%09d',id);")
                                          .Postgres("UPDATE data_source SET uid=lpad('' || id::text,9,'0');")
                                          .Mysql("UPDATE data_source SET uid=lpad(id,9,'0');"));
  mg.AddMigration("Add unique index datasource_org_id_uid", AddIndexMigration(source, UniqueIndex({"org_id", "uid"})));
  // A plain index, whatever the step's name says. An org can have many sources with is_default
  // false, and a unique index would refuse the second of them. Keeping to one default per org is
  // therefore not enforced by this table.
  mg.AddMigration("add unique index datasource_org_id_is_default",
                  AddIndexMigration(source, PlainIndex({"org_id", "is_default"})));
}

}  // namespace lumeris::migrations
