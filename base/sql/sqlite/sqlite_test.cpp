/*
 * Tries the "sqlite3" driver end to end, through the calls of its pool, on a database from the
 * test kit. A second `Open` gives another pool on the same database, which takes no part in the
 * first one's queue of writers. Where a test depends on getting the same connection again, it
 * limits the pool to one. The write-ahead tests build on the same fixture, change the database
 * over first, and judge the log by the size of its file.
 */
#include "base/sql/sqlite/sqlite.h"

#include <thread>

#include "base/os/file.h"
#include "base/sql/testkit/databases.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris::sql::sqlite {
namespace {

class SQLiteTest : public ::testing::Test {
 protected:
  const Context ctx;
  const testkit::TestDatabase database{"sqlite3"};
  const std::unique_ptr<DB> db = database.Open();
};

TEST_F(SQLiteTest, ReadsTheTimesThatExistingFilesHold) {
  MUST(db->Exec(ctx, "CREATE TABLE stamp (t DATETIME)"));
  const Time midnight = Time::FromCivil({2017, 6, 20}, Zone::UTC());
  // Text without a zone gives a zoneless time, text with an offset an instant: 02:00 at +02:00 is
  // midnight in UTC. An integer counts Unix seconds, and 1497916800 is 17337 days of 86400
  // seconds, the same midnight.
  const std::pair<std::string, Value> cases[] = {
      {"'2017-06-20'", Value::Zoneless(midnight)},
      {"'2017-06-20T00:00:00.000000001'", Value::Zoneless(midnight + 1ns)},
      {"'2017-06-20 02:00:00+02:00'", midnight},
      {"1497916800", midnight},
      {"''", ""},
  };
  for (const auto& [stored, expected] : cases) {
    MUST(db->Exec(ctx, text::Format("DELETE FROM stamp; INSERT INTO stamp VALUES (%s)", stored)));
    EXPECT_EQ(MUST(db->QueryValue(ctx, "SELECT t FROM stamp")), expected) << stored;
  }
}

TEST_F(SQLiteTest, OnlyANewDatabaseGetsLargePages) {
  MUST(db->Exec(ctx, "CREATE TABLE item (n)"));
  EXPECT_EQ(MUST(db->QueryValue(ctx, "PRAGMA page_size")), Value(16384));

  // SQLite applies a new page size to an existing file only when VACUUM rebuilds it.
  MUST(db->Exec(ctx, "PRAGMA page_size = 4096; VACUUM"));
  const std::unique_ptr<DB> reopened = database.Open();
  MUST(reopened->Exec(ctx, "INSERT INTO item VALUES (1)"));
  EXPECT_EQ(MUST(reopened->QueryValue(ctx, "PRAGMA page_size")), Value(4096));
}

TEST_F(SQLiteTest, AWriterWaitsAtBeginUntilItsContextEnds) {
  const auto writer = MUST(db->Begin(ctx));
  // Twenty milliseconds are far below the five seconds of a busy failure, so it is the context
  // that ends this wait. A read-only transaction needs no writer's turn.
  EXPECT_FAILS(db->Begin(ctx.WithTimeout(20ms)), ErrDeadlineExceeded);
  EXPECT_OK(db->Begin(ctx, {.ReadOnly = true}));
}

TEST_F(SQLiteTest, ALockThatCannotBeHadIsRecognisedThroughWrapping) {
  MUST(db->Exec(ctx, "CREATE TABLE item (n)"));
  const std::unique_ptr<DB> reader = database.Open();
  // BEGIN alone locks nothing. The SELECT takes the shared lock, and the open transaction keeps
  // it.
  MUST(reader->Exec(ctx, "BEGIN; SELECT * FROM item"));
  const auto writer = MUST(db->Begin(ctx));

  // The reader cannot wait for the writer, who will have to wait for it.
  const Error busy = reader->Exec(ctx, "INSERT INTO item VALUES (1)").Err();
  EXPECT_TRUE(IsBusyOrLocked(errors::Format("saving: %w", busy)));
  EXPECT_FALSE(IsBusyOrLocked(reader->Exec(ctx, "nonsense").Err()));
}

TEST_F(SQLiteTest, AFailedCommitLeavesNoTransactionInThePool) {
  // With one connection, the next `Begin` gets the very one whose commit failed. SQLite leaves the
  // transaction open when a deferred foreign key stops COMMIT, and a BEGIN inside it would fail.
  db->SetMaxOpenConns(1);
  MUST(db->Exec(ctx, R"(PRAGMA foreign_keys = ON; CREATE TABLE parent (id INTEGER PRIMARY KEY);
                        CREATE TABLE child (parent REFERENCES parent DEFERRABLE INITIALLY DEFERRED))"));
  const auto tx = MUST(db->Begin(ctx));
  MUST(tx->Exec(ctx, "INSERT INTO child VALUES (1)"));
  EXPECT_FAILS(tx->Commit(), "FOREIGN KEY constraint failed");
  EXPECT_EQ(MUST(MUST(db->Begin(ctx))->QueryValue(ctx, "SELECT COUNT(*) FROM child")), 0);
}

TEST_F(SQLiteTest, AStatementInUseIsCompiledOnceAmongAnyNumberOfOthers) {
  for (int other = 0; other < 2000; other++) {
    MUST(db->QueryValue(ctx, "SELECT 'often'"));
    MUST(db->QueryValue(ctx, text::Format("SELECT %d", other)));
  }
  // `run` counts from the compilation, so a statement that was dropped and compiled again would
  // show fewer than 2000.
  EXPECT_EQ(MUST(db->QueryValue(ctx, "SELECT run FROM sqlite_stmt WHERE sql = ?", {"SELECT 'often'"})), 2000);
  EXPECT_EQ(MUST(db->QueryValue(ctx, "SELECT COUNT(*) FROM sqlite_stmt")), 1024);
}

TEST_F(SQLiteTest, ATransactionThatWasGivenUpTellsWhy) {
  db->SetMaxOpenConns(1);
  // Three pages of 16 KiB hold 49152 bytes, too few for the 100000 of the insert. SQLite rolls
  // back by itself on this error, so the commit finds no transaction and has to report the earlier
  // cause.
  MUST(db->Exec(ctx, "CREATE TABLE item (content); PRAGMA max_page_count = 3"));
  const auto tx = MUST(db->Begin(ctx));
  EXPECT_FAILS(tx->Exec(ctx, "INSERT INTO item VALUES (?)", {std::string(100000, 'x')}), "database or disk is full");
  const Result<> committed = tx->Commit();
  EXPECT_FAILS(committed, ErrTxAborted);
  EXPECT_FAILS(committed, ::testing::EndsWith(": database or disk is full"));
}

TEST_F(SQLiteTest, TemporaryFilesMoveOnlyIfTheirPlaceHasNoRoom) {
  const lumeris::testkit::TempFolder folder;
  const std::string given = folder / "it's given";
  // SQLite takes a folder with so long a path for usable, and then can't make a file in it.
  const std::string useless = folder / text::Repeat(text::Repeat("x", 99) + "/", 5);
  const std::pair<std::string, std::string> cases[] = {{folder / "roomy", folder / "roomy"}, {useless, given}};
  MUST(os::MakeDirectories(given));
  for (const auto& [before, after] : cases) {
    MUST(os::MakeDirectories(before));
    MUST(db->Exec(ctx, text::Format("PRAGMA temp_store_directory = '%s'", before)));
    EnsureTemporaryFiles(ctx, given);
    // SQLite keeps this setting for the whole process, so another pool sees it too.
    EXPECT_EQ(MUST(database.Open()->QueryValue(ctx, "PRAGMA temp_store_directory")).Text(), after);
  }
  // A cache of one page can't hold the megabyte, which forces SQLite to make a real file.
  EXPECT_OK(db->Exec(ctx, "PRAGMA temp.cache_size = 1; CREATE TEMP TABLE large AS SELECT zeroblob(1000000)"));
  MUST(db->Exec(ctx, "PRAGMA temp_store_directory = ''"));
}

class WriteAheadLogTest : public SQLiteTest {
 protected:
  static constexpr int64_t MiB = 1 << 20;

  WriteAheadLogTest() {
    MUST(UseWriteAheadLog(ctx, database.DataSource));
    MUST(db->Exec(ctx, "CREATE TABLE item (content); INSERT INTO item VALUES (0)"));
  }

  /// Adds a mebibyte to the log so many times, and returns its size.
  int64_t Write(int times) {
    for (int i = 0; i < times; i++) {
      MUST(db->Exec(ctx, "UPDATE item SET content = randomblob(?)", {MiB}));
    }
    return MUST(os::Stat(database.Name + "-wal")).Size;
  }

  std::unique_ptr<Tx> BeginReading() {
    auto reader = MUST(db->Begin(ctx, {.ReadOnly = true}));
    // Only the first read fixes the snapshot, and with it the part of the log that must stay.
    MUST(reader->QueryValue(ctx, "SELECT COUNT(*) FROM item"));
    return reader;
  }
};

TEST_F(WriteAheadLogTest, StaysShortAlthoughSomebodyIsAlwaysReading) {
  const std::jthread readers([&](const std::stop_token& stop) {
    for (auto reader = BeginReading(); !stop.stop_requested();) {
      // The new reader begins before the assignment destroys the old one, so there is no moment
      // without a reader.
      reader = BeginReading();
    }
  });
  EXPECT_LT(Write(200), 100 * MiB);
}

TEST_F(WriteAheadLogTest, AReaderThatStaysStopsNoWriterAndTheLogShrinksAfterIt) {
  auto reader = BeginReading();
  EXPECT_GT(Write(30), 30 * MiB);
  reader.reset();
  // Twenty updates alone fill more than 20 MiB, as each page in the log has a header. The file can
  // only be this short if it was cut after the reader had gone.
  EXPECT_LE(Write(20), 20 * MiB);
}

}  // namespace
}  // namespace lumeris::sql::sqlite
