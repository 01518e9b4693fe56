/*
 * Runs migrators against real databases and checks what they leave in the tables and in
 * migration_log. A start of a server is imitated by building a fresh migrator with the same list
 * on the same database, so that calling the helper twice shows what a restart repeats. Most checks
 * read the database through new sessions instead of asking the migrator. The tests of two
 * competing instances start the second from inside a migration of the first, and go on once it is
 * seen to have reached the contested point.
 */
#include "pkg/services/sqlstore/migrator/migrator.h"

#include <thread>

#include "base/sql/testkit/databases.h"
#include "base/testkit/expect.h"
#include "brelko/engine.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/sqlstore/brelko_logger.h"
#include "pkg/services/sqlstore/migrations/migrations.h"
#include "pkg/services/sqlstore/migrator/server_dialects.h"
#include "pkg/setting/cfg.h"

namespace lumeris::migrator {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::SizeIs;
using ::testing::StartsWith;

// Turns a lambda into a migration. Copies share whatever the lambda captures by reference, so two
// migrators given the same one can count their runs in one variable.
class Calling final : public CodeMigration {
 public:
  explicit Calling(std::function<Result<>(brelko::Session&)> work, bool logged = true)
      : work(std::move(work)), logged(logged) {}

  Result<> Exec(brelko::Session& session, Migrator&) override { return work(session); }
  bool SkipMigrationLog() const override { return !logged; }

 private:
  std::function<Result<>(brelko::Session&)> work;
  bool logged;
};

// The index is listed here but does not come with the table; tests that need it add it as a
// migration.
const Table Note{
    .Name = "note",
    .Columns = {IdColumn(), Column("title", NVarchar(40))},
    .Indices = {UniqueIndex({"title"})},
};

class MigratorTest : public sql::testkit::DatabaseTest {
 protected:
  /// As at one start of a server: a migrator with the log and the table of notes.
  std::unique_ptr<Migrator> NewStart() {
    auto mg = std::make_unique<Migrator>(*engine, cfg);
    // This comes first, because the log table has to exist before any row can be recorded.
    migrations::AddMigrationLogMigrations(*mg);
    mg->AddMigration("create note", AddTableMigration(Note));
    return mg;
  }

  std::vector<std::string> Read(std::string_view query) {
    std::vector<std::string> values;
    MUST(engine->NewSession().SQL(query).Find(values));
    return values;
  }

  Result<sql::ExecResult> Exec(std::string_view statement) { return engine->NewSession().Exec(statement); }

  // The oldest attempt comes first, so a failure precedes the success that followed it.
  std::vector<MigrationLog> AttemptsAt(std::string_view id) {
    return MUST(engine->NewSession().Where("migration_id = ?", id).Asc("id").Find<MigrationLog>());
  }

  const setting::Cfg cfg;
  const std::unique_ptr<brelko::Engine> engine = MUST(brelko::NewEngine(database.Driver, database.DataSource));
};
ON_ALL_DATABASES(MigratorTest);

TEST_P(MigratorTest, RunsEveryKindOnceAndKeepsTheRows) {
  const auto start = [&] {
    const Table old{.Name = "old_note"};
    Table renewed = Note;
    // The copy below does not name this column, so it has to accept NULL.
    renewed.Columns.push_back(Column("body", Text).Null());
    const auto mg = NewStart();
    mg->AddMigration("index", AddIndexMigration(Note, Note.Indices[0]));
    mg->AddMigration("rows", RawSQLMigration("INSERT INTO note (title) VALUES ('a'), ('b')"));
    mg->AddMigration("drop index", DropIndexMigration(Note, Note.Indices[0]));
    // Renaming the table frees its name for the new one, which is then filled from the old one
    // before that is dropped.
    mg->AddMigration("rename table", RenameTableMigration("note", old.Name));
    mg->AddMigration("rename column", RenameColumnMigration(old, Note.Columns[1], "caption"));
    mg->AddMigration("create anew", AddTableMigration(renewed));
    // The id keeps its name, while title is filled from caption, as the column is called since the
    // rename.
    mg->AddMigration("copy", CopyTableDataMigration("note", old.Name, {"id", {"title", "caption"}}));
    mg->AddMigration("drop", DropTableMigration(old.Name));
    // The table has two rows by now, and the default gives them a value.
    mg->AddMigration("column", AddColumnMigration(Note, Column("pinned", Bool).WithDefault("0")));
    mg->AddMigration("charset", TableCharsetMigration("note", {Column("title", NVarchar(50))}));
    mg->AddMigration("nothing", RawSQLMigration());
    MUST(mg->Start(false, 0));
    return mg->GetMigrationIDs(true);
  };
  const lumeris::testkit::LogCapture log;
  const std::vector<std::string> ids = start();
  start();

  // Equality also shows that the second start added no rows and that the log follows the order of
  // registration.
  EXPECT_EQ(Read("SELECT migration_id FROM migration_log ORDER BY id"), ids);
  const auto completions = log.Find("migrations completed");
  // Eleven migrations are added in this test, one creates the notes and one the log, which makes
  // 13.
  EXPECT_EQ(completions.at(0).at("performed"), "13");
  EXPECT_EQ(completions.at(1).at("performed"), "0");
  EXPECT_EQ(completions.at(1).at("skipped"), "13");
  EXPECT_EQ(AttemptsAt("nothing").at(0).SQL, "SELECT 0;");

  // A second 'a' is accepted because the unique index was dropped and the new table was created
  // without it. An id that had already been copied would be refused.
  EXPECT_OK(Exec("INSERT INTO note (title) VALUES ('a')")) << "new ids continue after the copied ones";
  EXPECT_THAT(Read("SELECT title FROM note ORDER BY id"), ElementsAre("a", "b", "a"));
}

TEST_P(MigratorTest, RecordsWorkThatItFindsDone) {
  const auto mg = NewStart();
  mg->AddMigration("index", AddIndexMigration(Note, Note.Indices[0]));
  mg->AddMigration("index again", AddIndexMigration(Note, Note.Indices[0]));
  mg->AddMigration("drop missing index", DropIndexMigration(Note, PlainIndex({"title"})));
  mg->AddMigration("column again", AddColumnMigration(Note, Note.Columns[1].Null()));
  // The column comes last, so where its failure ends the run, the two index steps before it are
  // already recorded.
  EXPECT_EQ(mg->Start(false, 0).Ok(), database.IsMySQL()) << "only MySQL is asked for columns";
  EXPECT_TRUE(MUST(mg->GetMigrationLog()).contains("index again"));
  EXPECT_TRUE(MUST(mg->GetMigrationLog()).contains("drop missing index"));
}

TEST_P(MigratorTest, ARenameIsNotDoneWhileBothNamesOrNeitherAreThere) {
  // The same id serves for all four cases, since a failed row does not keep a migration from being
  // tried again.
  const auto run = [&](const auto& rename) {
    const auto mg = NewStart();
    mg->AddMigration("rename", rename);
    return mg->Start(false, 0);
  };
  const auto failed = StartsWith("migration failed (id = rename): ");
  // Both tables exist here. The new name alone must not pass for a finished rename, so the server
  // is asked to do it and refuses.
  EXPECT_FAILS(run(RenameTableMigration("note", "migration_log")), failed);
  // Here neither exists. That the old name is gone must not be enough either.
  EXPECT_FAILS(run(RenameTableMigration("absent", "missing")), failed);
  EXPECT_FAILS(run(RenameColumnMigration(Note, Note.Columns[1], "id")), failed);
  EXPECT_FAILS(run(RenameColumnMigration(Note, Column("absent", Text), "missing")), failed);
}

TEST_P(MigratorTest, AnEscapedTextMatchesOnlyItself) {
  MUST(NewStart()->Start(false, 0));
  // Unescaped, a%b would also find axb and ab, and a_b would find axb. The titles with an
  // exclamation mark or a backslash cover characters that may themselves serve as the escape.
  const std::vector<std::string> titles{"a%b", "a_b", "a!b", "a\\b", "a!%b", "axb", "ab"};
  for (const std::string& title : titles) {
    // The suffix gives the wildcard that is appended to the pattern something to match, so that
    // one is seen to keep its meaning.
    MUST(engine->NewSession().Exec("INSERT INTO note (title) VALUES (?)", title + "/rest"));
  }
  for (const std::string& title : titles) {
    const LikeLiteral prefix = NewDialect(*engine)->EscapeLike(title);
    const std::string query = "SELECT title FROM note WHERE title LIKE ?" + prefix.EscapeClause;
    EXPECT_THAT(MUST(engine->NewSession().SQL(query, prefix.Pattern + "%").Find<std::string>()),
                ElementsAre(title + "/rest"));
  }
}

TEST_P(MigratorTest, ASearchIgnoresTheCaseOfEveryAlphabet) {
  MUST(NewStart()->Start(false, 0));
  MUST(engine->NewSession().Exec("INSERT INTO note (title) VALUES ('Ανάλυση Αθήνα')"));
  const auto dialect = NewDialect(*engine);
  const std::string query = text::Format("SELECT title FROM note WHERE title %s ?", dialect->LikeStr());
  EXPECT_THAT(MUST(engine->NewSession().SQL(query, dialect->SearchPattern("%ΑΘΉΝΑ%")).Find<std::string>()), SizeIs(1));
  // SQLite's built-in LOWER changes ASCII letters only, so this needs a function that knows Greek.
  EXPECT_THAT(Read("SELECT title FROM note WHERE LOWER(title) = 'ανάλυση αθήνα'"), SizeIs(1));
}

TEST_P(MigratorTest, AFailureIsUndoneRecordedAndTriedAgain) {
  const auto start = [&] {
    const auto mg = NewStart();
    mg->AddMigration("fill", Calling([](brelko::Session& session) -> Result<> {
                       // This insert succeeds before the next statement fails, so an empty table
                       // afterwards proves that it was undone.
                       TRY(session.Exec("INSERT INTO note (title) VALUES ('a')"));
                       return session.Exec("DELETE FROM absent").Status();
                     }));
    mg->AddMigration("later", RawSQLMigration());
    return mg->Start(false, 0);
  };
  // On SQLite this start uses savepoints. The next one uses ordinary transactions, because by then
  // the log has successful rows, so both ways are covered.
  EXPECT_FAILS(start(), StartsWith("migration failed (id = fill): "));
  EXPECT_THAT(Read("SELECT title FROM note"), SizeIs(0));
  EXPECT_THAT(AttemptsAt("later"), SizeIs(0));

  // With the missing table in place the same migration can succeed, and its second row joins the
  // failed one.
  MUST(Exec("CREATE TABLE absent (n INTEGER)"));
  EXPECT_OK(start());
  const std::vector<MigrationLog> attempts = AttemptsAt("fill");
  ASSERT_THAT(attempts, SizeIs(2));
  EXPECT_FALSE(attempts[0].Success);
  EXPECT_THAT(attempts[0].Error, HasSubstr("absent"));
  EXPECT_TRUE(attempts[1].Success);
  EXPECT_EQ(attempts[1].SQL, "code migration");
}

TEST_P(MigratorTest, AMigrationThatSkipsTheLogRunsAtEveryStart) {
  int runs = 0;
  // The counter outlives the migrators: the first start fails, the next two succeed, and three
  // runs are counted in the end.
  const auto failTheFirstTime = [&](brelko::Session&) { return ++runs == 1 ? errors::New("no") : Result<>(); };
  for (int start = 0; start < 3; start++) {
    const auto mg = NewStart();
    mg->AddMigration("always", Calling(failTheFirstTime, false));
    EXPECT_EQ(mg->Start(false, 0).Ok(), start > 0);
    // The one id that stays out of the log is the difference between the two counts.
    EXPECT_THAT(mg->GetMigrationIDs(true), SizeIs(mg->MigrationsCount() - 1));
    EXPECT_THROW(mg->AddMigration("always", RawSQLMigration()), errors::HardFailure);
  }
  EXPECT_EQ(runs, 3);
  // Not even the failure of the first start was recorded.
  EXPECT_THAT(AttemptsAt("always"), SizeIs(0));
}

TEST_P(MigratorTest, OnlyOneInstanceMigratesAtATime) {
  const auto first = NewStart();
  first->AddMigration("meanwhile", Calling([&](brelko::Session&) -> Result<> {
                        // The migrator's own flag refuses this, which is why it holds on SQLite as
                        // well.
                        EXPECT_FAILS(first->Start(true, 0), ErrMigratorLocked);
                        if (!database.IsSQLite()) {
                          // A separate migrator has a flag of its own, so here it is the server's
                          // lock that refuses, at once because the timeout is zero.
                          EXPECT_FAILS(NewStart()->Start(true, 0), ErrLockNotObtained);
                          const char* held = database.IsMySQL()
                                                 ? "SELECT 1 FROM DUAL WHERE IS_USED_LOCK('%s')"
                                                 : "SELECT 1 FROM pg_locks WHERE locktype = 'advisory' AND objid = %s";
                          EXPECT_THAT(Read(text::Format(held, LockID(database.Name))), SizeIs(1));
                        }
                        return errors::New("even a failed run unlocks");
                      }));
  EXPECT_FAILS(first->Start(true, 0), HasSubstr("even a failed run unlocks"));

  // With no time to wait, another engine gets the lock only if the failed run has given it up.
  const auto otherEngine = MUST(engine->Clone());
  EXPECT_OK(Migrator(*otherEngine, cfg).Start(true, 0));
}

TEST_P(MigratorTest, LockingOnASingleConnectionFailsRatherThanHangs) {
  engine->SetMaxOpenConns(1);
  // SQLite needs no second connection for its lock. The other servers report an error instead of
  // waiting for one.
  EXPECT_EQ(NewStart()->Start(true, 0).Ok(), database.IsSQLite());
  // Without the lock a single connection is enough, as each session is closed before the next is
  // opened.
  EXPECT_OK(NewStart()->Start(false, 0));
}

TEST_P(MigratorTest, TheDialectsUpsertAndErrorsSuitTheServer) {
  const auto mg = NewStart();
  mg->AddMigration("index", AddIndexMigration(Note, Note.Indices[0]));
  MUST(mg->Start(false, 0));
  const Dialect& dialect = mg->GetDialect();

  const std::string upsert = MUST(dialect.UpsertMultipleSQL("note", {"id"}, {"id", "title"}, 2));
  MUST(engine->NewSession().Exec(upsert, 1, "a", 2, "b"));
  // Id 2 exists and its title changes from b to c, while id 3 is new, which leaves a, c and d.
  MUST(engine->NewSession().Exec(upsert, 2, "c", 3, "d"));
  EXPECT_THAT(Read("SELECT title FROM note ORDER BY id"), ElementsAre("a", "c", "d"));

  // Id 4 is free, so the clash can only come from the title. The error is wrapped to show that the
  // dialect looks inside.
  const Error duplicate = errors::Format("saving: %w", Exec("INSERT INTO note VALUES (4, 'a')").Err());
  EXPECT_TRUE(dialect.IsUniqueConstraintViolation(duplicate));
  EXPECT_FALSE(dialect.IsDeadlock(duplicate));
  EXPECT_THAT(dialect.ErrorMessage(duplicate), HasSubstr("title"));
  EXPECT_FALSE(dialect.IsUniqueConstraintViolation(Exec("nonsense").Err()));
  EXPECT_EQ(dialect.ErrorMessage(errors::New("other")), "");
}

class MigratorOnPostgresTest : public MigratorTest {};
INSTANTIATE_TEST_SUITE_P(, MigratorOnPostgresTest, testing::Values("postgres"), sql::testkit::NameOfDriver);

TEST_P(MigratorOnPostgresTest, EverySchemaGetsItsOwnIndexes) {
  engine->SetMaxOpenConns(1);  // The search path is the connection's.
  MUST(Exec("CREATE SCHEMA other; CREATE SCHEMA unused"));
  // The name has 64 characters, so the check for an existing index has to cope with one that the
  // server stored shorter.
  const Index unique = UniqueIndex({"title"}).Named("UQE_" + std::string(60, 'x'));  // The server cuts it to 63.
  const auto start = [&](std::string_view searchPath) {
    MUST(Exec(text::Format("SET search_path TO %s", searchPath)));
    const auto mg = NewStart();
    mg->AddMigration("drop missing index", DropIndexMigration(Note, unique));
    mg->AddMigration("index", AddIndexMigration(Note, unique));
    return mg->Start(false, 0);
  };
  ASSERT_OK(start("other"));
  // The index of the other schema exists by now. Taking it for this one's would make the drop fail
  // and the creation be skipped.
  ASSERT_OK(start("public"));
  EXPECT_THAT(Read("SELECT schemaname FROM pg_indexes WHERE indexname LIKE 'UQE%' ORDER BY 1"),
              ElementsAre("other", "public"));

  // The row of the drop stays in the log; without it the next start would remove the index first.
  // The schema now put in front has no tables, so the index has to be looked for beside the table.
  MUST(Exec("DELETE FROM migration_log WHERE migration_id = 'index'"));
  EXPECT_OK(start("unused, public")) << "finds the index where the table is";
}

TEST(MigratorOnSQLiteTest, ASecondProcessThatSawTheEmptyDatabaseRepeatsNothing) {
  const sql::testkit::TestDatabase database("sqlite3");
  const auto engine = MUST(brelko::NewEngine(database.Driver, database.DataSource));
  const auto otherEngine = MUST(engine->Clone());
  otherEngine->SetLogger(std::make_shared<sqlstore::BrelkoLogger>(log::New("other"), brelko::LogLevel::Info));
  otherEngine->ShowExecTime();  // So a statement is logged when it has run.
  const lumeris::testkit::LogCapture log;
  const setting::Cfg cfg;
  Migrator first(*engine, cfg);
  Migrator second(*otherEngine, cfg);
  // Declared after the migrators, so that an early return joins the thread before they are
  // destroyed.
  std::jthread waiter;
  int runs = 0;
  const Calling work([&](brelko::Session&) -> Result<> {
    if (++runs == 1) {
      waiter = std::jthread([&] { EXPECT_OK(second.Start(false, 0)); });
      // Once this line appears, the second migrator has looked at the log while nothing was
      // committed. It then waits to begin its transaction, and has to read the log again when it
      // gets its turn.
      EXPECT_SOON(log.Lines(), testing::Contains(testing::ContainsRegex("logger=other.*migration_log")));
    }
    return {};
  });
  for (Migrator* mg : {&first, &second}) {
    migrations::AddMigrationLogMigrations(*mg);
    mg->AddMigration("work", work);
  }
  ASSERT_OK(first.Start(false, 0));
  // The second run has to be over before the counter is read.
  waiter.join();
  EXPECT_EQ(runs, 1);
}

TEST(MigratorOnMySQLTest, WaitsForTheLockAndThenFindsNothingToDo) {
  const sql::testkit::TestDatabase database("mysql");
  const auto engine = MUST(brelko::NewEngine(database.Driver, database.DataSource));
  const setting::Cfg cfg;
  Migrator first(*engine, cfg);
  Migrator second(*engine, cfg);
  std::jthread waiter;
  int runs = 0;
  const Calling work([&](brelko::Session& session) -> Result<> {
    if (++runs == 1) {
      // The timeout of 60 seconds lets the second migrator wait for the lock that the first holds
      // during this migration.
      waiter = std::jthread([&] { EXPECT_OK(second.Start(true, 60)); });
      // MySQL shows this state for a connection that waits for a named lock, so the first goes on
      // only when the second is really waiting.
      EXPECT_SOON(MUST(session.Query(
                      "SELECT 1 FROM information_schema.processlist WHERE db = DATABASE() AND state = 'User lock'")),
                  SizeIs(1));
    }
    return {};
  });
  for (Migrator* mg : {&first, &second}) {
    migrations::AddMigrationLogMigrations(*mg);
    mg->AddMigration("work", work);
  }
  ASSERT_OK(first.Start(true, 0));
  waiter.join();
  // The log is read after the lock is obtained, so the second migrator finds the work recorded and
  // does not repeat it.
  EXPECT_EQ(runs, 1);
}

}  // namespace
}  // namespace lumeris::migrator
