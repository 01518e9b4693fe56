/*
 * Registers the migrations that create the table alert_image, make its tokens unique and then
 * widen its column for URLs.
 */
#include "pkg/services/sqlstore/migrations/ualert/tables.h"
#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::ualert {

using namespace migrator;

void AddAlertImageMigrations(Migrator& mg) {
  const Table image{
      .Name = "alert_image",
      .Columns =
          {
              IdColumn(),
              Column("token", NVarchar(190)),
              Column("path", NVarchar(190)),
              Column("url", NVarchar(190)),
              Column("created_at", DateTime),
              Column("expires_at", DateTime),
          },
  };
  mg.AddMigration("create alert_image table", AddTableMigration(image));
  mg.AddMigration("add unique index on token to alert_image table", AddIndexMigration(image, UniqueIndex({"token"})));
  // `image` keeps the 190 characters that the table is created with. MySQL's MODIFY replaces the
  // whole definition of the column, so without NOT NULL the column would begin to accept nulls.
  mg.AddMigration("support longer URLs in alert_image table",
                  RawSQLMigration()
                      .Postgres("ALTER TABLE alert_image ALTER COLUMN url TYPE VARCHAR(2048);")
                      .Mysql("ALTER TABLE alert_image MODIFY url VARCHAR(2048) NOT NULL;"));
}

}  // namespace lumeris::ualert
