/*
 * Registers the kv_store table and then the unique index that makes organisation, namespace and
 * key together the address of a value.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddKVStoreMigrations(Migrator& mg) {
  const Table store{
      .Name = "kv_store",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("namespace", NVarchar(190)),
              Column("key", NVarchar(190)),
              Column("value", MediumText),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
  };
  mg.AddMigration("create kv_store table v1", AddTableMigration(store));
  // Rows (1, "a", "k") and (2, "a", "k") can stand side by side, while a second (1, "a", "k") is
  // refused.
  mg.AddMigration("add index kv_store.org_id-namespace-key",
                  AddIndexMigration(store, UniqueIndex({"org_id", "namespace", "key"})));
}

}  // namespace lumeris::migrations
