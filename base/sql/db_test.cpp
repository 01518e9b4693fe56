/*
 * Checks the SQL access layer by what it does against real databases. The DBTest cases run once
 * for each database that ON_ALL_DATABASES supplies; each opens its own pool, creates the table
 * item, and branches where the servers answer differently. Statements with arguments are written
 * with question marks and pass through Native, while MUST unwraps what has to succeed before the
 * test can go on. The later tests name their drivers themselves: they check that open transactions
 * and session settings do not reach a connection's next user, and that hooks surround statements.
 */
#include "base/sql/db.h"

#include <thread>

#include "base/sql/mysql/mysql.h"
#include "base/sql/postgres/postgres.h"
#include "base/sql/registry.h"
#include "base/sql/sqlite/sqlite.h"
#include "base/sql/testkit/databases.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::sql {

namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

// The UNIQUE id lets a test provoke a refusal by inserting the same number twice. The constructor
// may use ctx and db although they are declared last, because members are initialized before its
// body runs.
class DBTest : public testkit::DatabaseTest {
 protected:
  DBTest() { MUST(db->Exec(ctx, "CREATE TABLE item (id INTEGER NOT NULL UNIQUE, name VARCHAR(40))")); }

  /// The text with this server's placeholders.
  std::string Native(std::string text) const {
    // Each pass replaces the first question mark that is left, so "VALUES (?, ?)" becomes "VALUES
    // ($1, $2)". A question mark inside a quoted literal would be numbered as well.
    for (int number = 1; database.IsPostgres() && text.contains('?'); number++) {
      text = text::Replace(text, "?", text::Format("$%d", number), 1);
    }
    return text;
  }

  // Takes an Executor, so that the same insert runs on the pool or inside a transaction. The
  // result is returned unchecked because many tests expect a failure.
  Result<ExecResult> Insert(Executor& executor, int id) {
    return executor.Exec(ctx, Native("INSERT INTO item VALUES (?, ?)"), {id, "name"});
  }

  // Asks through the pool and not through a test's transaction, so it counts only rows that are
  // committed.
  int64_t Count() { return MUST(db->QueryValue(ctx, "SELECT COUNT(*) FROM item")).Int(); }

  /// Runs for hours, and on the servers shows in their list of activity.
  std::string EndlessQuery() const {
    // The recursion has no end condition, and MAX needs all of its rows before it can give one.
    // The query therefore blocks inside Query and not in a later Next.
    if (database.IsSQLite()) {
      return "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT MAX(i) FROM n";
    }
    return database.IsPostgres() ? "SELECT pg_sleep(36000)" : "SELECT BENCHMARK(1000000000000, MD5('a'))";
  }

  void AwaitEndlessQueries(int64_t count) {
    // Neither question may count itself. The PostgreSQL one is not sleeping, and the MySQL one
    // starts with "SELECT C", which the pattern 'SELECT B%' does not match.
    const char* activity =
        database.IsPostgres()
            ? "SELECT COUNT(*) FROM pg_stat_activity WHERE datname = current_database() AND wait_event = 'PgSleep'"
            : "SELECT COUNT(*) FROM information_schema.processlist WHERE db = DATABASE() AND info LIKE 'SELECT B%'";
    // Polls without a pause. If the count is never reached, the deadline makes the query fail, and
    // MUST ends the wait.
    const CancelScope limited = ctx.WithTimeout(60s);
    while (MUST(db->QueryValue(limited, activity)).Int() != count) {
    }
  }

  const Context ctx;
  const std::unique_ptr<DB> db = database.Open();
};
ON_ALL_DATABASES(DBTest);

TEST_P(DBTest, ValuesComeBackAsTheyWereStored) {
  const char* blob = database.IsPostgres() ? "BYTEA" : "LONGBLOB";
  const char* longText = database.IsMySQL() ? "LONGTEXT" : "TEXT";
  MUST(db->Exec(
      ctx, text::Format("CREATE TABLE kinds (n INTEGER, i BIGINT, f DOUBLE PRECISION, t %s, b %s)", longText, blob)));
  // The rows keep null apart from zero and from empty values, and reach both ends of the 64-bit
  // range. The short row after the one with three million letters would show remains of a longer
  // value in a reused buffer.
  const std::vector<Values> stored = {
      {0, nullptr, nullptr, nullptr, nullptr},
      {1, 0, 0.0, "", Bytes()},
      {2, INT64_MIN, -1.5e300, "it's \\ \"ü\" 😀 ?", Bytes{0, 255, '\\', '\''}},
      {3, INT64_MAX, 0.1, std::string(3'000'000, 'x'), Bytes(700, 7)},
      {4, -1, 1e-9, "short again", Bytes{1}},
  };
  for (const Values& row : stored) {
    MUST(db->Exec(ctx, Native("INSERT INTO kinds VALUES (?, ?, ?, ?, ?)"), row));
  }
  EXPECT_EQ(MUST(MUST(db->Query(ctx, "SELECT * FROM kinds ORDER BY n")).All()), stored);
}

TEST_P(DBTest, TimesAreStoredAsWallClockWithoutFraction) {
  MUST(db->Exec(ctx, text::Format("CREATE TABLE stamp (t %s)", database.IsPostgres() ? "TIMESTAMP" : "DATETIME")));
  // The fraction of 0.9 seconds tells cutting from rounding, since rounding would give
  // 1'700'000'001. The zone of the argument, five hours east, must not show in what is stored.
  const Time time = Time::FromUnix(1'700'000'000, 900'000'000).In(Zone::Fixed(5 * 3600));
  MUST(db->Exec(ctx, Native("INSERT INTO stamp VALUES (?)"), {time}));

  const Zone& zone = database.IsSQLite() ? Zone::UTC() : Zone::Local();
  const std::string wallClock = time.In(zone).Format(layouts::DateTime);
  // The condition compares the column with a literal, so the database itself confirms which wall
  // clock it holds. A wrong zone would find no row.
  const Value read = MUST(db->QueryValue(ctx, text::Format("SELECT t FROM stamp WHERE t = '%s'", wallClock)));
  // MySQL hands the column back as text and the others as a time. ToTime has to lead both to the
  // same instant, given the zone of the pool.
  EXPECT_EQ(read, database.IsMySQL() ? Value(wallClock) : MUST(Value::ParseTime(wallClock)));
  EXPECT_EQ(MUST(read.ToTime(db->TimeZone())), Time::FromUnix(1'700'000'000));
}

TEST_P(DBTest, BooleansCanBeBoundAsBooleansOrAsTheServersText) {
  MUST(db->Exec(ctx, "CREATE TABLE flag (f BOOLEAN)"));
  MUST(db->Exec(ctx, Native("INSERT INTO flag VALUES (?)"), {true}));
  const Value read =
      MUST(db->QueryValue(ctx, Native("SELECT f FROM flag WHERE f = ?"), {database.IsPostgres() ? "true" : "1"}));
  // In MySQL, BOOLEAN is another name for a small integer type, so the value comes back as a
  // number.
  EXPECT_EQ(read, database.IsMySQL() ? Value(1) : Value(true));
}

TEST_P(DBTest, RefusesWhatItsServerDoesNotOffer) {
  EXPECT_FAILS(db->Exec(ctx, Native("INSERT INTO item VALUES (1, ?)"), {Named("name", "a")}),
               "sql: this driver takes only plain values as arguments");
  EXPECT_FAILS(db->Begin(ctx, {.Isolation = IsolationLevel::Snapshot}), "sql: this driver knows no isolation levels");
  // The refused insert must not have reached the table.
  EXPECT_EQ(Count(), 0);
}

TEST_P(DBTest, DescribesColumnsEvenWithoutRows) {
  MUST(db->Exec(ctx, "CREATE TABLE price (id BIGINT NOT NULL, label VARCHAR(12), amount DECIMAL(10,2))"));
  Rows rows = MUST(db->Query(ctx, "SELECT id AS number, label, amount FROM price"));
  const std::vector<Column>& columns = rows.Columns();
  ASSERT_EQ(columns.size(), 3U);
  EXPECT_EQ(columns[0].Name, "number");
  EXPECT_EQ(columns[0].DatabaseType, database.IsPostgres() ? "INT8" : "BIGINT");
  EXPECT_EQ(columns[0].Scan, ScanType::Int64);
  EXPECT_EQ(columns[1].DatabaseType, "VARCHAR");
  // Only PostgreSQL is expected to report the declared length; the others leave it empty instead
  // of giving a zero.
  EXPECT_EQ(columns[1].Length, database.IsPostgres() ? std::optional(12) : std::nullopt);
  if (!database.IsSQLite()) {
    EXPECT_EQ(columns[2].Precision, 10);
    EXPECT_EQ(columns[2].Scale, 2);
  }
  EXPECT_FALSE(MUST(rows.Next()));
  // A missing row is an error of its own, so callers can tell it from a row that holds null.
  EXPECT_FAILS(db->QueryValue(ctx, "SELECT id FROM price"), ErrNoRows);
}

TEST_P(DBTest, ExecWithoutArgumentsTakesScripts) {
  // A text without any statement, be it empty or only a comment, counts as success.
  for (const char* harmless : {"", "-- NOT REQUIRED", "SELECT 0;"}) {
    EXPECT_OK(db->Exec(ctx, harmless)) << harmless;
  }
  // The semicolon inside the quotes must not split the first insert. RowsAffected belongs to the
  // last statement alone: two rows, not the three of the whole script.
  const ExecResult last = MUST(
      db->Exec(ctx, "INSERT INTO item VALUES (1, ';'); SELECT * FROM item; INSERT INTO item VALUES (2, ''), (3, '');"));
  EXPECT_EQ(last.RowsAffected, 2);
  // A script stops at its first failure. With arguments, or through Query, the text may hold only
  // one statement. Each of these three texts ends in a DELETE, so the final count of three proves
  // that none of them ran.
  EXPECT_FALSE(db->Exec(ctx, "SELECT 1; SELECT * FROM missing; DELETE FROM item").Ok());
  EXPECT_FALSE(db->Exec(ctx, Native("SELECT ?; DELETE FROM item"), {1}).Ok());
  EXPECT_FALSE(db->Query(ctx, "SELECT 1; DELETE FROM item").Ok());
  EXPECT_EQ(Count(), 3);
}

TEST_P(DBTest, ReportsRowsAffectedAndNewIds) {
  const char* key = database.IsMySQL()      ? "INTEGER PRIMARY KEY AUTO_INCREMENT"
                    : database.IsPostgres() ? "SERIAL"
                                            : "INTEGER PRIMARY KEY";
  MUST(db->Exec(ctx, text::Format("CREATE TABLE note (id %s, n INTEGER)", key)));
  MUST(db->Exec(ctx, "INSERT INTO note (n) VALUES (1)"));
  const ExecResult inserted = MUST(db->Exec(ctx, Native("INSERT INTO note (n) VALUES (?)"), {2}));
  EXPECT_EQ(inserted.LastInsertId, database.IsPostgres() ? std::nullopt : std::optional(2));
  // The rows hold 1 and 2, and both are set to 2. MySQL counts the one row that changed, the
  // others count the two that matched.
  EXPECT_EQ(MUST(db->Exec(ctx, Native("UPDATE note SET n = ?"), {2})).RowsAffected, database.IsMySQL() ? 1 : 2);
  // SQLite's own change counter keeps its value across statements such as CREATE TABLE, so the
  // count of the UPDATE before must not be reported again here.
  EXPECT_EQ(MUST(db->Exec(ctx, "CREATE TABLE other (n INTEGER)")).RowsAffected, 0);
}

TEST_P(DBTest, RefusalsCarryTheServersCodeAndLeaveTheConnectionUsable) {
  MUST(Insert(*db, 1));
  // The duplicate id is refused by the database itself, so the error carries the payload of its
  // driver, with the code in that server's own form.
  const Error error = Insert(*db, 1).Err();
  if (database.IsSQLite()) {
    EXPECT_EQ(error.As<sqlite::EngineError>()->ExtendedCode, sqlite::ConstraintUnique);
  } else if (database.IsPostgres()) {
    EXPECT_EQ(error.As<postgres::ServerError>()->Code, "23505");
  } else {
    EXPECT_EQ(error.As<mysql::ServerError>()->Number, 1062);
  }
  EXPECT_FAILS(db->Query(ctx, "SELECT * FROM missing"), HasSubstr("missing"));
  EXPECT_FALSE(db->Exec(ctx, Native("INSERT INTO item VALUES (?, ?)"), {2}).Ok());
  // After a duplicate, a missing table and a missing argument, the one connection is still idle in
  // the pool. None of these refusals may cost a connection.
  EXPECT_EQ(db->Stats().Idle, 1);
  EXPECT_EQ(Count(), 1);
}

TEST_P(DBTest, AFailureAmongTheRowsIsReported) {
  MUST(db->Exec(ctx, "INSERT INTO item VALUES (1, ''), (2, ''), (3, '')"));
  // Ids 1 and 2 succeed and id 3 fails. In SQLite the sum for id 3 is the smallest 64-bit integer,
  // which has no positive counterpart for abs. Elsewhere id 2 gives 9223372036854775807, the
  // largest one, and id 3 goes past it.
  const char* failing = database.IsSQLite() ? "abs(-9223372036854775807 - 1 + (3 - id))" : "9223372036854775805 + id";
  Rows rows = MUST(db->Query(ctx, text::Format("SELECT %s FROM item", failing)));
  EXPECT_TRUE(MUST(rows.Next()));
  EXPECT_FALSE(rows.All().Ok());
  // The failure has already returned the connection, although rows is still in scope.
  EXPECT_EQ(db->Stats().InUse, 0);
  EXPECT_EQ(Count(), 3);
}

TEST_P(DBTest, TextsAreNeverCutAtAZeroByte) {
  // The length is given because a plain literal would end at the zero byte.
  const std::string withZero("a\0b", 3);
  const Result<Value> echoed = db->QueryValue(ctx, Native("SELECT ?"), {withZero});
  if (database.IsPostgres()) {
    // PostgreSQL cannot store a zero byte in a text, so the value is refused instead of being
    // shortened to "a".
    EXPECT_FAILS(echoed, HasSubstr("zero byte"));
  } else {
    EXPECT_EQ(MUST(echoed), withZero);
  }
}

TEST_P(DBTest, LookingForAValueThatNoRowCanHoldFindsNothing) {
  MUST(Insert(*db, 1));
  // The first two values lie outside a 32-bit INTEGER. The last two begin with the stored "name",
  // so cutting them at the zero byte or dropping the invalid UTF-8 byte would wrongly find the
  // row.
  const std::pair<std::string_view, Value> cases[] = {
      {"id", int64_t{1} << 31}, {"id", INT64_MIN}, {"name", std::string("name\0x", 6)}, {"name", "name\xFF"}};
  // One transaction spans all the cases because PostgreSQL gives a transaction up after any error.
  // A value refused by the server would make the following statements fail, and the commit too.
  const auto tx = MUST(db->Begin(ctx));
  for (const auto& [column, value] : cases) {
    const auto on = [&](std::string_view statement) { return Native(text::ReplaceAll(statement, "#", column)); };
    EXPECT_EQ(MUST(tx->QueryValue(ctx, on("SELECT COUNT(*) FROM item WHERE # = ?"), {value})), 0);
    EXPECT_EQ(MUST(tx->QueryValue(ctx, on("SELECT COUNT(*) FROM item WHERE # NOT IN (?)"), {value})), 1);
    if (database.IsPostgres()) {
      EXPECT_EQ(MUST(tx->Exec(ctx, on("UPDATE item SET name = ? WHERE # = ?"), {"new", value})).RowsAffected, 0);
      EXPECT_EQ(MUST(tx->Exec(ctx, on("DELETE FROM item WHERE # = ?"), {value})).RowsAffected, 0);
      // Storing such a value has to fail, unlike searching for it. This runs on the pool, so that
      // the expected error does not abort tx.
      EXPECT_FALSE(db->Exec(ctx, on("UPDATE item SET # = ? WHERE id = 1"), {value}).Ok());
    }
  }
  EXPECT_OK(tx->Commit());
}

TEST_P(DBTest, ARememberedStatementFollowsTheSchemaAndItsArguments) {
  MUST(Insert(*db, 1));
  const std::string query = Native("SELECT * FROM item WHERE id = ?");
  EXPECT_THAT(MUST(MUST(db->Query(ctx, query, {1})).All()), ElementsAre(Values{1, "name"}));
  // The column is added through a second pool, so the first one gets no hint that its remembered
  // statement has gone stale.
  MUST(database.Open()->Exec(ctx, "ALTER TABLE item ADD COLUMN extra INTEGER DEFAULT 2"));
  // The same text now has to return three columns, and takes its id as a text where it took a
  // number before.
  EXPECT_THAT(MUST(MUST(db->Query(ctx, query, {"1"})).All()), ElementsAre(Values{1, "name", 2}));
}

TEST_P(DBTest, AReadOnlyTransactionSeesOneState) {
  if (database.IsSQLite()) {
    // With its write-ahead log, SQLite lets a writer commit while a reader still holds its older
    // state.
    MUST(sqlite::UseWriteAheadLog(ctx, database.DataSource));
  }
  const auto reader = MUST(db->Begin(ctx, {.ReadOnly = true}));
  // This first read fixes the state the transaction sees; the insert committed after it must stay
  // invisible to the second read.
  EXPECT_EQ(MUST(reader->QueryValue(ctx, "SELECT COUNT(*) FROM item")), 0);
  EXPECT_OK(Insert(*db, 1));
  EXPECT_EQ(MUST(reader->QueryValue(ctx, "SELECT COUNT(*) FROM item")), 0);
}

TEST_P(DBTest, OnlyCommittedTransactionsAreStored) {
  const auto committed = MUST(db->Begin(ctx));
  MUST(Insert(*committed, 1));
  EXPECT_EQ(Count(), 0);
  EXPECT_OK(committed->Commit());
  EXPECT_FAILS(committed->Rollback(), ErrTxDone);
  EXPECT_FAILS(Insert(*committed, 9), ErrTxDone);

  const auto rolledBack = MUST(db->Begin(ctx));
  MUST(Insert(*rolledBack, 2));
  EXPECT_OK(rolledBack->Rollback());

  // The transaction is a temporary that is destroyed at the end of this statement without a
  // commit, which has to undo its insert.
  MUST(Insert(*MUST(db->Begin(ctx)), 3));

  const auto cancelled = MUST(db->Begin(ctx));
  MUST(Insert(*cancelled, 4));
  // The deadline has passed before the commit starts, so row 4 must not be stored. Only row 1 is
  // left in the end.
  EXPECT_FAILS(cancelled->Commit(ctx.WithTimeout(0s)), ErrDeadlineExceeded);

  EXPECT_EQ(db->Stats().InUse, 0);
  EXPECT_EQ(Count(), 1);
}

TEST_P(DBTest, ACommitSucceedsOnlyIfTheWorkIsStored) {
  const auto tx = MUST(db->Begin(ctx));
  MUST(Insert(*tx, 1));
  EXPECT_FALSE(Insert(*tx, 1).Ok());
  const Result<> committed = tx->Commit();
  // After the duplicate, PostgreSQL turns the commit into a rollback, which has to be reported as
  // ErrTxAborted. The others undo only the failed statement and store the first row.
  EXPECT_EQ(committed.Is(ErrTxAborted), database.IsPostgres());
  EXPECT_EQ(Count(), committed ? 1 : 0);
}

TEST_P(DBTest, ATransactionReadsOneResultAtATime) {
  MUST(db->Exec(ctx, "INSERT INTO item VALUES (1, ''), (2, ''), (3, '')"));
  const auto tx = MUST(db->Begin(ctx));
  Rows rows = MUST(tx->Query(ctx, "SELECT id FROM item"));
  EXPECT_TRUE(MUST(rows.Next()));
  EXPECT_FAILS(Insert(*tx, 4), ErrRowsOpen);
  EXPECT_OK(rows.Close());
  EXPECT_OK(Insert(*tx, 4));

  rows = MUST(tx->Query(ctx, "SELECT id FROM item"));
  // Committing does not wait for the reader: it ends the open rows, and their next use says that
  // the transaction is done.
  EXPECT_OK(tx->Commit());
  EXPECT_FAILS(rows.Next(), ErrTxDone);
  EXPECT_EQ(Count(), 4);
}

TEST_P(DBTest, PreparedStatementsRunOnAnyConnection) {
  EXPECT_FALSE(db->Prepare(ctx, "SELECT * FROM missing").Ok());
  const Stmt insert = MUST(db->Prepare(ctx, Native("INSERT INTO item VALUES (?, ?)")));
  MUST(insert.Exec(ctx, {1, "one"}));
  EXPECT_FALSE(insert.Exec(ctx, {1, "again"}).Ok());
  MUST(insert.Exec(ctx, {2, std::string(40, 'x')}));

  for (int round = 0; round < 3; round++) {
    const Stmt select = MUST(db->Prepare(ctx, Native("SELECT name FROM item WHERE id >= ? ORDER BY id")));
    // These rows stay open and keep their connection busy, so the query below needs a second
    // connection, where the same Stmt has to work too.
    Rows first = MUST(select.Query(ctx, {1}));
    EXPECT_THAT(MUST(MUST(select.Query(ctx, {2})).All()), ElementsAre(Values{std::string(40, 'x')}));
    ASSERT_TRUE(MUST(first.Next()));
    EXPECT_EQ(first[0], "one");
  }
}

TEST_P(DBTest, CancellationStopsTheRunningStatement) {
  // SQLite has no list of activity from which to learn that the statement has started, so a short
  // deadline takes the place of an explicit cancel.
  const CancelScope scope = database.IsSQLite() ? ctx.WithTimeout(20ms) : ctx.WithCancel();
  std::jthread runner([&] {
    EXPECT_FAILS(db->Query(scope, EndlessQuery()), database.IsSQLite() ? Error(ErrDeadlineExceeded) : ErrCanceled);
  });
  if (!database.IsSQLite()) {
    // Cancelling before the statement is seen on the server would only test a call that had not
    // begun. Waiting for zero afterwards proves that the server stopped working too, not just the
    // client.
    AwaitEndlessQueries(1);
    scope.Cancel();
    AwaitEndlessQueries(0);
  }
  // The pool's numbers mean something only once Query has returned in the other thread.
  runner.join();
  EXPECT_EQ(db->Stats().InUse, 0);
  EXPECT_OK(db->Ping(ctx));
}

TEST_P(DBTest, NothingIsStoredAfterAWriteWasCancelled) {
  const auto tx = MUST(db->Begin(ctx));
  MUST(Insert(*tx, 1));
  // The row inserted above gives the UPDATE something to work on, so the endless query is really
  // evaluated.
  const std::string endlessWrite = text::Format("UPDATE item SET name = (%s)", EndlessQuery());
  EXPECT_FAILS(tx->Exec(ctx.WithTimeout(500ms), endlessWrite), ErrDeadlineExceeded);
  // A cancelled write leaves the transaction unusable, yet rolling it back still succeeds. The
  // insert at the end shows that neither the row nor a lock on it remains.
  EXPECT_FALSE(Insert(*tx, 2).Ok());
  EXPECT_OK(tx->Rollback());
  EXPECT_EQ(Count(), 0);
  EXPECT_OK(Insert(*db, 1));
}

TEST_P(DBTest, ConcurrentWritersAllGetThrough) {
  constexpr int Writers = 8;
  constexpr int Rounds = 10;
  // Eight writers share four connections, so some have to wait in Begin for a connection.
  db->SetMaxOpenConns(4);
  {
    std::vector<std::jthread> writers;
    for (int writer = 0; writer < Writers; writer++) {
      writers.emplace_back([this, writer] {
        for (int round = 0; round < Rounds; round++) {
          const auto tx = MUST(db->Begin(ctx));
          // Reading before writing is the hard case for SQLite: two transactions that both read
          // first can block each other when they go on to write.
          EXPECT_OK(tx->QueryValue(ctx, "SELECT COUNT(*) FROM item"));
          // The ids of the writers do not overlap: writer 3 in round 7 inserts 37.
          EXPECT_OK(Insert(*tx, writer * Rounds + round));
          EXPECT_OK(tx->Commit());
        }
      });
    }
  }
  // The block above has ended, and with it the jthreads were joined, so all 80 commits are done.
  EXPECT_EQ(Count(), Writers * Rounds);
}

// Whoever got the connection next would write into it, or fail for an error that isn't theirs.
TEST(OpenTransactionTest, EndsWithItsUser) {
  const Context ctx;
  for (const std::string_view driver : {"postgres", "mysql"}) {
    const testkit::TestDatabase database(driver);
    const std::unique_ptr<DB> db = database.Open();
    MUST(db->Exec(ctx, "CREATE TABLE item (id INT)"));
    // Sent as a plain query, so the pool is not told of a transaction. It has to learn of it from
    // the connection and give that connection up.
    MUST(db->Query(ctx, "BEGIN")).Close().Ignore();
    MUST(db->Exec(ctx, "INSERT INTO item VALUES (1)"));
    // A second pool sees the row only if the insert did not land in the transaction left open.
    EXPECT_EQ(MUST(database.Open()->QueryValue(ctx, "SELECT COUNT(*) FROM item")).Int(), 1) << driver;
  }
}

TEST(ClearedSessionTest, IsThatOfANewConnection) {
  using Traces = std::vector<std::pair<std::string_view, std::string_view>>;
  // For each server: the query that identifies a session, then pairs of a statement that leaves
  // something behind and a question that would reveal it.
  const std::tuple<std::string_view, std::string_view, Traces> servers[] = {
      {"postgres",
       "SELECT pg_backend_pid()",
       {{"CREATE TEMP TABLE disk AS SELECT 3 AS used", "SELECT used FROM disk"},
        {"SET TIME ZONE 'Asia/Tokyo'", "SHOW TIME ZONE"},
        {"SELECT set_config('statement_timeout', '12345', false)", "SHOW statement_timeout"},
        {"SET client_encoding TO LATIN1", "SHOW client_encoding"},
        {"SET DateStyle TO SQL", "SHOW DateStyle"},
        {"SET ROLE pg_monitor", "SELECT current_user"},
        {"PREPARE planted AS SELECT 3", "EXECUTE planted"}}},
      {"mysql",
       "SELECT connection_id()",
       {{"CREATE TEMPORARY TABLE disk AS SELECT 3 AS used", "SELECT used FROM disk"},
        {"SET time_zone = '+09:00'", "SELECT @@time_zone"},
        {"SET NAMES latin1", "SELECT @@collation_connection"},
        {"SET collation_database = binary", "SELECT @@collation_database"},
        {"USE mysql", "SELECT database()"},
        {"SET @planted = 3", "SELECT @planted"},
        {"SELECT GET_LOCK('planted', 0)", "SELECT IS_USED_LOCK('planted')"}}},
  };
  const Context ctx;
  // An error counts as an answer too: a dropped temporary table is recognized by the same message
  // that a new connection gives.
  const auto ask = [&](DB& db, std::string_view question) {
    const Result<Value> answer = db.QueryValue(ctx, question);
    return answer ? answer->String() : std::string(answer.Err().Text());
  };
  for (const auto& [driver, identity, traces] : servers) {
    const testkit::TestDatabase database(driver);
    // Gives the database defaults of its own, so that a session reset to the server's general
    // defaults would differ from a new connection.
    MUST(database.Open()->Exec(ctx, database.IsPostgres()
                                        ? text::Format("ALTER DATABASE %q SET DateStyle TO German", database.Name)
                                        : "ALTER DATABASE COLLATE latin1_german1_ci"));
    // The time zone in the data source has to survive as well: clearing must return to +02:00, not
    // to the server's zone.
    const std::string dataSource = database.DataSource + (database.IsMySQL() ? "&time_zone='%2B02%3A00'" : "");
    const std::unique_ptr<DB> shared = MUST(Open(driver, dataSource));
    shared->SetClearsSessions(true);
    const std::string connection = ask(*shared, identity);
    for (const auto& [planting, question] : traces) {
      MUST(MUST(shared->Query(ctx, planting)).Close());
      const std::string cleared = ask(*shared, question);  // Before others can ask whether a lock is free.
      EXPECT_EQ(cleared, ask(*MUST(Open(driver, dataSource)), question)) << planting;
    }
    // Still the same server session, so it was cleared and not simply replaced by a new one.
    EXPECT_EQ(ask(*shared, identity), connection);
  }
}

constexpr ContextKey<std::string> MarkKey;

// Before stores the mark in the context it returns, and After and OnError read it from the context
// they are given. They dereference it unchecked, so they rely on Before having run for the same
// statement.
class RecordingHooks final : public Hooks {
 public:
  Context Before(const Context& ctx, std::string_view text, Args args) override {
    return ctx.With(MarkKey, text::Format("%s %v", text, args));
  }

  void After(const Context& ctx, std::string_view, Args) override { Seen.push_back(*ctx.Value(MarkKey)); }

  Error OnError(const Context& ctx, const Error& error, std::string_view, Args) override {
    return errors::New("in " + *ctx.Value(MarkKey), error);
  }

  std::vector<std::string> Seen;
};

TEST(RegistryTest, HooksSurroundEveryStatement) {
  const Context ctx;
  const auto hooks = std::make_shared<RecordingHooks>();
  RegisterDriver("recorded", {sqlite::NewConnector, hooks});
  // A name can be registered only once; a second attempt throws instead of returning an error.
  EXPECT_THROW(RegisterDriver("recorded", {sqlite::NewConnector}), errors::HardFailure);
  EXPECT_FAILS(Open("unheard of", ""), R"(sql: unknown driver "unheard of")");

  const auto db = MUST(Open("recorded", ":memory:"));
  MUST(db->Exec(ctx, "SELECT 1"));
  MUST(MUST(db->Begin(ctx))->Query(ctx, "SELECT ?", {2}));
  MUST(MUST(db->Prepare(ctx, "SELECT ?")).Exec(ctx, {3}));
  EXPECT_FAILS(db->Exec(ctx, "nonsense"), "in nonsense []");
  // Begin and Prepare leave no entry of their own, and the failed statement went to OnError
  // instead of After.
  EXPECT_THAT(hooks->Seen, ElementsAre("SELECT 1 []", "SELECT ? [2]", "SELECT ? [3]"));
}

}  // namespace
}  // namespace lumeris::sql
