/*
 * Registers the migration that creates the table test_data, whose columns cover text, integers,
 * floating-point numbers and three forms of time.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddTestDataMigrations(Migrator& mg) {
  const Table testData{
      .Name = "test_data",
      .Columns =
          {
              IdColumn(Int),
              Column("metric1", Varchar(20)).Null(),
              Column("metric2", NVarchar(150)).Null(),
              Column("value_big_int", BigInt).Null(),
              Column("value_double", Double).Null(),
              Column("value_float", Float).Null(),
              Column("value_int", Int).Null(),
              Column("time_epoch", BigInt),
              Column("time_date_time", DateTime),
              Column("time_time_stamp", Timestamp),
          },
  };
  // The text is the migration's id in the log, so a changed text would count as a migration that
  // has not run yet.
  mg.AddMigration("create test_data table", AddTableMigration(testData));
}

}  // namespace lumeris::migrations
