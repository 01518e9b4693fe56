/*
 * Registers library_element and library_element_connection, which refers to an element through
 * element_id. Each table is created first and then gets its unique index; a second unique index
 * and a wider description for library_element follow at the end. The descriptors keep the shape at
 * creation, so description still reads 255 there.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddLibraryElementsMigrations(Migrator& mg) {
  const Table element{
      .Name = "library_element",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("folder_id", BigInt),
              Column("uid", NVarchar(40)),
              Column("name", NVarchar(150)),
              Column("kind", BigInt),
              Column("type", NVarchar(40)),
              Column("description", NVarchar(255)),
              Column("model", Text),
              Column("created", DateTime),
              Column("created_by", BigInt),
              Column("updated", DateTime),
              Column("updated_by", BigInt),
              Column("version", BigInt),
          },
  };
  mg.AddMigration("create library_element table v1", AddTableMigration(element));
  // Within one folder a name may be used once for each kind: ("cpu", 1) and ("cpu", 2) fit
  // together, a second ("cpu", 1) does not.
  mg.AddMigration("add index library_element org_id-folder_id-name-kind",
                  AddIndexMigration(element, UniqueIndex({"org_id", "folder_id", "name", "kind"})));

  const Table connection{
      .Name = "library_element_connection",
      .Columns =
          {
              IdColumn(),
              Column("element_id", BigInt),
              Column("kind", BigInt),
              Column("connection_id", BigInt),
              Column("created", DateTime),
              Column("created_by", BigInt),
          },
  };
  mg.AddMigration("create library_element_connection table v1", AddTableMigration(connection));
  // Keeps an element from being connected twice to the same target of the same kind.
  mg.AddMigration("add index library_element_connection element_id-kind-connection_id",
                  AddIndexMigration(connection, UniqueIndex({"element_id", "kind", "connection_id"})));

  // The uid is unique within an organisation only, so two organisations may hold the same one.
  mg.AddMigration("add unique index library_element org_id_uid",
                  AddIndexMigration(element, UniqueIndex({"org_id", "uid"})));
  // The charset helper takes full column definitions, which is how it serves here to change a
  // length.
  mg.AddMigration("increase max description length to 2048",
                  TableCharsetMigration("library_element", {Column("description", NVarchar(2048))}));
}

}  // namespace lumeris::migrations
