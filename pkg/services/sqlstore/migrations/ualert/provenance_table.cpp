/*
 * Registers the migrations that create the table provenance_type and its unique index.
 */
#include "pkg/services/sqlstore/migrations/ualert/tables.h"
#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::ualert {

using namespace migrator;

void AddProvisioningMigrations(Migrator& mg) {
  const Table provenance{
      .Name = "provenance_type",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("record_key", NVarchar(190)),
              Column("record_type", NVarchar(190)),
              Column("provenance", NVarchar(190)),
          },
  };
  mg.AddMigration("create provenance_type table", AddTableMigration(provenance));
  // Allows one row for each record of an organisation. The order of the columns doesn't affect
  // uniqueness, but searches profit only when they fix the leading ones, here record_type first.
  mg.AddMigration("add index to uniquify (record_key, record_type, org_id) columns",
                  AddIndexMigration(provenance, UniqueIndex({"record_type", "record_key", "org_id"})));
}

}  // namespace lumeris::ualert
