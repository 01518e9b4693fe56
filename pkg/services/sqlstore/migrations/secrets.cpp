/*
 * Creates the data_keys and secrets tables, then reshapes data_keys so that its key value is also
 * held in a separate label column. The reshaping is a chain of renames around a temporary id
 * column, where each step relies on the column names left by the one before.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddSecretsMigration(Migrator& mg) {
  const Column name = Column("name", NVarchar(100)).PrimaryKey();
  // Keyed by the text column name instead of a numeric id, which leaves the column name id free
  // for the renames below.
  const Table dataKeys{
      .Name = "data_keys",
      .Columns =
          {
              name,
              Column("active", Bool),
              Column("scope", NVarchar(30)),
              Column("provider", NVarchar(50)),
              Column("encrypted_data", Blob),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
  };
  mg.AddMigration("create data_keys table", AddTableMigration(dataKeys));

  const Table secrets{
      .Name = "secrets",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("namespace", NVarchar(255)),
              Column("type", NVarchar(255)),
              Column("value", Text).Null(),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
  };
  mg.AddMigration("create secrets table", AddTableMigration(secrets));

  // When these five have run, the key is called name again, and the new column label is a copy of it.
  mg.AddMigration("rename data_keys name column to id", RenameColumnMigration(dataKeys, name, "id"));
  // Possible only once the key has moved to id. The default is there because the column is not
  // nullable and the table may already hold rows.
  mg.AddMigration("add name column into data_keys",
                  AddColumnMigration(dataKeys, Column("name", NVarchar(100)).WithDefault("''")));
  // A key 'k1' sits in id at this point and is now in name too. The next two renames turn that
  // into label 'k1' and name 'k1'.
  mg.AddMigration("copy data_keys id column values into name", RawSQLMigration("UPDATE data_keys SET name = id"));
  mg.AddMigration("rename data_keys name column to label", RenameColumnMigration(dataKeys, name, "label"));
  // Has to be last, since name stays taken until the copy has become label.
  mg.AddMigration("rename data_keys id column back to name",
                  RenameColumnMigration(dataKeys, Column("id", NVarchar(100)).PrimaryKey(), "name"));
}

}  // namespace lumeris::migrations
