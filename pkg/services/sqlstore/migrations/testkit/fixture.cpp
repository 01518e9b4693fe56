/*
 * Prepares a database for tests of migrations, empty or already migrated, and gives the tests
 * short ways to write and read its rows. Settings, migrators and store all point to one test
 * database, so a test can insert rows, migrate and read what became of them. MigrateUpTo and
 * RunAgain work by editing migration_log, which decides what the next Migrate runs.
 */
#include "pkg/services/sqlstore/migrations/testkit/fixture.h"

#include <algorithm>

#include "base/text/strings.h"
#include "brelko/engine.h"
#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::migrations::testkit {
namespace {

/// Some MariaDB servers have this mode, in which they refuse grouped queries that MySQL takes.
std::string Settings(const sql::testkit::TestDatabase& database) {
  if (!database.IsMySQL()) {
    return sqlstore::testkit::DatabaseSettings(database);
  }
  // CONCAT adds the mode to those already set instead of replacing them.
  return text::Format("[database]\nurl = mysql://%s@%s/%s?sql_mode=CONCAT(@@sql_mode,',ONLY_FULL_GROUP_BY')\n",
                      database.User, database.Host, database.Name);
}

}  // namespace

// Members are built in the order of their declaration: around reads the database, and the store
// reads around.
MigrationTest::MigrationTest(Start start)
    : database(start == Start::Empty ? std::make_unique<sql::testkit::TestDatabase>(GetParam())
                                     : sqlstore::testkit::MigratedDatabase(GetParam())),
      around(Settings(*database)),
      store(MUST(sqlstore::SQLStore::New(around.ForStore()))) {}

Result<> MigrationTest::Migrate() {
  return store->Migrate(false);
}

// Expects a log without these ids. With the list a, b, c, d and the id c, rows for c and d go in,
// a and b run, and the rows are deleted again, so that the next Migrate begins with c.
void MigrationTest::MigrateUpTo(std::string_view id) {
  // The log's own migrations run first, because migration_log must exist before rows can be put
  // into it.
  migrator::Migrator logOnly(store->Engine(), around.Cfg);
  AddMigrationLogMigrations(logOnly);
  MUST(logOnly.Start(false, 0));

  // The rest of the list is held back by rows that claim it has run.
  const Lines ids = RegisteredIDs();
  std::vector<migrator::MigrationLog> heldBack;
  for (auto later = std::ranges::find(ids, id); later != ids.end(); ++later) {
    heldBack.push_back({.MigrationID = *later, .SQL = "held back", .Success = true, .Timestamp = around.Clock.Now()});
  }
  MUST(store->Engine().NewSession().Insert(heldBack));
  MUST(Migrate());
  Exec("DELETE FROM migration_log WHERE `sql` = 'held back'");
}

Result<> MigrationTest::RunAgain(const Lines& ids) {
  // Tables keep what the first run did to them, so the migrations meet their own results.
  MUST(store->Engine().NewSession().In("migration_id", ids).Delete(migrator::MigrationLog{}));
  return Migrate();
}

Lines MigrationTest::RegisteredIDs() {
  migrator::Migrator mg(store->Engine(), around.Cfg);
  MUST(around.Migrations.AddMigration(mg));
  return mg.GetMigrationIDs(false);
}

Lines MigrationTest::LoggedIDs() {
  return Rows("SELECT migration_id FROM migration_log WHERE success ORDER BY id");
}

void MigrationTest::Exec(std::string_view statement) {
  MUST(store->Engine().NewSession().Exec(statement));
}

void MigrationTest::Insert(std::string_view table, std::string_view columns, const Lines& rows) {
  // The rows "1, 'a'" and "2, 'b'" become VALUES (1, 'a'), (2, 'b').
  Exec(text::Format("INSERT INTO `%s` (%s) VALUES (%s)", table, columns, text::Join(rows, "), (")));
}

void MigrationTest::InsertDated(std::string_view table, std::string_view columns, Lines rows) {
  for (std::string& row : rows) {
    row += ", '2015-01-02 03:04:05', '2016-01-02 03:04:05'";
  }
  Insert(table, text::Format("%s, created, updated", columns), rows);
}

Lines MigrationTest::Rows(std::string_view query) {
  const auto rows = MUST(store->Engine().NewSession().QuerySliceString(query));
  Lines lines;
  for (const std::vector<std::string>& row : rows) {
    lines.push_back(text::Join(row, " "));
  }
  return lines;
}

}  // namespace lumeris::migrations::testkit
