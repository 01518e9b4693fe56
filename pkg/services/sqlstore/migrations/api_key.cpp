/*
 * Builds the api_key table through a list of steps handed to the migrator in the order they are to
 * run. The table first belongs to account_id, is then rebuilt around org_id with its rows carried
 * over, and gains a few columns afterwards. The two Table values describe it at its two creations,
 * not in its final shape. Later steps rely on the names and columns that earlier ones leave
 * behind.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddApiKeyMigrations(Migrator& mg) {
  const Table keyV1{
      .Name = "api_key",
      .Columns =
          {
              IdColumn(),
              Column("account_id", BigInt),
              Column("name", NVarchar(190)),
              Column("key", Varchar(64)),
              Column("role", NVarchar(255)),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
      .Indices = {PlainIndex({"account_id"}), UniqueIndex({"key"}), UniqueIndex({"account_id", "name"})},
  };
  mg.AddMigration("create api_key table", AddTableMigration(keyV1));
  mg.AddMigration("add index api_key.account_id", AddIndexMigration(keyV1, PlainIndex({"account_id"})));
  mg.AddMigration("add index api_key.key", AddIndexMigration(keyV1, UniqueIndex({"key"})));
  mg.AddMigration("add index api_key.account_id_name", AddIndexMigration(keyV1, UniqueIndex({"account_id", "name"})));

  // Here account_id has become org_id and key has grown from 64 to 190 characters. Columns added
  // further down are left out, because the create step would otherwise make them already and the
  // later additions would clash.
  const Table key{
      .Name = "api_key",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("name", NVarchar(190)),
              Column("key", Varchar(190)),
              Column("role", NVarchar(255)),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
      .Indices = {PlainIndex({"org_id"}), UniqueIndex({"key"}), UniqueIndex({"org_id", "name"})},
  };
  AddDropAllIndicesMigrations(mg, "v1", keyV1);
  // Both shapes use the name api_key, so the old table must move aside before the new one is
  // created.
  AddTableRenameMigration(mg, "api_key", "api_key_v1", "v1");
  mg.AddMigration("create api_key table v2", AddTableMigration(key));
  AddTableIndicesMigrations(mg, "v2", key);
  // The pair gives the new column first and the old one second: a key of account 5 ends up in org
  // 5.
  const std::vector<CopiedColumn> copied{
      "id", {"org_id", "account_id"}, "name", "key", "role", "created", "updated",
  };
  mg.AddMigration("copy api_key v1 to v2", CopyTableDataMigration("api_key", "api_key_v1", copied));
  mg.AddMigration("Drop old table api_key_v1", DropTableMigration("api_key_v1"));

  mg.AddMigration("Update api_key table charset",
                  TableCharsetMigration("api_key", {Column("name", NVarchar(190)), Column("key", Varchar(190)),
                                                    Column("role", NVarchar(255))}));
  mg.AddMigration("Add expires to api_key table", AddColumnMigration(key, Column("expires", BigInt).Null()));
  mg.AddMigration("Add service account foreign key",
                  AddColumnMigration(key, Column("service_account_id", BigInt).Null()));
  // Leaves null as the one mark for a key without a service account. Rows already null are not
  // matched, since null = 0 is not true.
  mg.AddMigration("set service account foreign key to nil if 0",
                  RawSQLMigration("UPDATE api_key SET service_account_id = NULL WHERE service_account_id = 0;"));
  mg.AddMigration("Add last_used_at to api_key table",
                  AddColumnMigration(key, Column("last_used_at", DateTime).Null()));
  mg.AddMigration("Add is_revoked column to api_key table",
                  AddColumnMigration(key, Column("is_revoked", Bool).Null().WithDefault("0")));
}

}  // namespace lumeris::migrations
