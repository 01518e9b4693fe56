/*
 * Drives bulk loads against a scripted server and compares the SQL and the bytes that reach it
 * with the tokens that the same table would give if the server sent it. A test queues the expected
 * requests and their replies in the order in which the load sends them: two for the table's
 * columns, INSERT BULK, then the message with the rows. It then runs a Bulk, or a prepared
 * INSERTBULK statement, on a connection to that server. The replies decide what the load reports,
 * so counts, failures and broken connections are provoked from the script.
 */
#include "pellow/bulk.h"

#include "base/sql/db.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pellow/driver.h"
#include "pellow/testkit/server.h"

namespace lumeris::pellow {
namespace {

using namespace std::literals;
using namespace testkit;
using ::testing::HasSubstr;

class BulkTest : public ::testing::Test {
 protected:
  /// What comes before the rows, for a load of all columns.
  void ExpectStart(const Table& table, std::string_view columns) {
    ExpectMetadata(table);
    // The space after the bracket stays when no hints follow; with hints, WITH comes after it.
    server.Expect(text::Format("INSERT BULK people (%s) ", columns), DoneToken());
  }
  // With FMTONLY on, a select gives its columns but no rows, so the second reply holds column
  // tokens alone. The same request turns the setting off again, without which later queries on
  // this connection would return no rows.
  void ExpectMetadata(const Table& table) {
    server.Expect("SET FMTONLY ON", DoneToken());
    server.Expect("select * from people SET FMTONLY OFF", table.Columns() + DoneToken());
  }

  // Passes over the metadata queries and INSERT BULK. Call it only after a load has been sent,
  // since nothing but a bulk message ends the loop.
  std::string LoadedBytes() {
    while (true) {
      const Request request = server.NextRequest();
      if (request.Kind == RequestKind::BulkLoad) {
        return request.Body;
      }
    }
  }

  const Context ctx;
  // The DONE token that closes the load's message: its type byte, then twelve zero bytes for the
  // status (2), the command (2) and the row count (8).
  const std::string end = "\xFD" + std::string(12, '\0');
  // Declared before the connection, which needs its connection string and is destroyed before it.
  Server server;
  const std::unique_ptr<Conn> conn = MUST(Driver().OpenConnection(ctx, server.ConnectionString()));
};

TEST_F(BulkTest, RowsOfEveryTypeArriveAsTheServerWouldSendThem) {
  const Time time = MUST(Time::Parse(layouts::RFC3339, "2024-02-29T13:14:15.25+02:00"));
  const std::string guid = "0123456789abcdef";
  // `Given` is what the caller passes and `Sent` what must arrive. The integer 5 gets the scale of
  // decimal(9, 2) and goes out as 5.00, 0.25 is rounded to 0.3 for one decimal, and smalldatetime
  // drops the seconds of 13:14:15.25. The raw cell for nvarchar(max) is a value in chunks: a
  // marker for an unknown total length, a chunk of 4 bytes with "ab" in UTF-16, and an empty chunk
  // as the end.
  const struct {
    Type Column;
    std::string Declared;
    sql::Value Given;
    Cell Sent;
  } cases[] = {
      {types::TinyInt, "tinyint", 255, 255},
      {types::SmallInt, "smallint", -2, -2},
      {types::Int, "int", 70000, 70000},
      {types::BigInt, "bigint", INT64_MIN, INT64_MIN},
      {types::NotNull(types::Int), "int", 5, 5},
      {types::Bit, "bit", true, 1},
      {types::Real, "real", 1.5, 1.5},
      {types::Float, "float", 7, 7.0},
      {types::Decimal(9, 2), "decimal(9, 2)", 5, "5.00"},
      {types::Decimal(38, 4), "decimal(38, 4)", "-12345678901234567890.5", "-12345678901234567890.5000"},
      {types::Numeric(18, 1), "numeric(18, 1)", 0.25, "0.3"},
      {types::NVarChar(10), "nvarchar(10)", "ä😀", "ä😀"},
      {types::NVarChar(types::Max), "nvarchar(max)", "ab",
       Cell::Raw(Little(UINT64_MAX - 1, 8) + Little(4, 4) + UTF16("ab") + Little(0, 4))},
      {types::NChar(3), "nchar(3)", "abc", "abc"},
      {types::VarChar(10), "varchar(10)", "abc", "abc"},
      {types::VarBinary(10), "varbinary(10)", Bytes{1, 2}, "\1\2"},
      {types::UniqueIdentifier, "uniqueidentifier", sql::Value::FromBytes(guid), guid},
      {types::SmallDateTime, "smalldatetime", time, "2024-02-29 13:14:00"},
      {types::DateTime, "datetime", "2024-02-29 13:14:15.25+02:00", "2024-02-29 13:14:15.25"},
      {types::Date, "date", "2024-02-29", "2024-02-29"},
      {types::DateTime2(3), "datetime2(3)", time, "2024-02-29 13:14:15.25"},
      {types::DateTimeOffset(), "datetimeoffset(7)", time, "2024-02-29 13:14:15.25 +02:00"},
      {types::Money, "money", nullptr, nullptr},
      {types::Time(), "time", nullptr, nullptr},
      {types::NVarChar(types::Max), "nvarchar(max)", nullptr, nullptr},
      {types::NText, "ntext", nullptr, nullptr},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.Declared);
    const Table table({{"a]b", c.Column}});
    // A closing bracket in a name is doubled inside the quoting brackets, so a]b becomes [a]]b].
    ExpectStart(table, "[a]]b] " + c.Declared);
    server.Expect("bulk load", DoneToken(1));
    Bulk bulk(*conn, "people", {"a]b"});
    ASSERT_OK(bulk.AddRow(ctx, {c.Given}));
    EXPECT_EQ(MUST(bulk.Done(ctx)), 1);
    const std::string body = LoadedBytes();
    const std::string row = table.Row({c.Sent}) + end;
    // Compares the end of the message only. The minimum keeps the start from wrapping below zero
    // when the body is shorter than the row, so that case shows up as a difference and not as an
    // exception from `substr`.
    EXPECT_EQ(body.substr(body.size() - std::min(body.size(), row.size())), row);
    if (c.Column.Form != LengthForm::Pointer) {  // Columns with a pointer name their table too.
      EXPECT_EQ(body, table.Columns() + row);
    }
  }
}

// The load names text before n, unlike the table, so the statement and the sent columns have to
// follow the caller's order. Each bad row breaks one rule: 256 exceeds the one byte of a tinyint,
// and "abc" takes 6 bytes in UTF-16 where nvarchar(2) holds 4.
TEST_F(BulkTest, ARowThatDoesNotFitIsLeftOut) {
  const Table table({{"n", types::TinyInt},
                     {"text", types::NVarChar(2)},
                     {"price", types::Decimal(4, 2)},
                     {"day", types::Date},
                     {"always", types::NotNull(types::Int)},
                     {"clock", types::Time()}});
  ExpectStart(table, "[text] nvarchar(2), [n] tinyint, [price] decimal(4, 2), [day] date, [always] int, [clock] time");
  server.Expect("bulk load", DoneToken(1));
  Bulk bulk(*conn, "people", {"text", "n", "price", "day", "always", "clock"});
  const struct {
    sql::Values Row;
    std::string Failure;
  } cases[] = {
      {{"a"}, "Row does not have the same number of columns than the destination table 1 6"},
      {{"a", 256, 1, "2024-02-29", 1, nullptr}, "bulkcopy: mssql: 256 doesn't fit an int column of 1 bytes"},
      {{"a", "1", 1, "2024-02-29", 1, nullptr}, "bulkcopy: mssql: invalid type for int column: string"},
      {{"abc", 1, 1, "2024-02-29", 1, nullptr}, "bulkcopy: mssql: a value of 6 bytes is too long for a column of 4"},
      {{"a", 1, "1.234", "2024-02-29", 1, nullptr}, "bulkcopy: "},
      {{"a", 1, 1, "29.2.2024", 1, nullptr}, "bulkcopy: bulk: unable to convert string to date: "},
      {{"a", 1, 1, "2024-02-29", nullptr, nullptr}, "bulkcopy: the column always takes no null"},
      {{"a", 1, 1, "2024-02-29", 1, "12:00"}, "bulkcopy: mssql: type 29 not implemented"},
  };
  for (const auto& c : cases) {
    EXPECT_FAILS(bulk.AddRow(ctx, c.Row), ::testing::StartsWith(c.Failure));
  }
  // Failed rows leave the load open, so the connection keeps refusing other statements until
  // `Done`.
  EXPECT_FAILS(conn->Exec(ctx, "select 1", {}), HasSubstr("a bulk load is under way"));
  EXPECT_OK(bulk.AddRow(ctx, {"a", 1, 1, "2024-02-29", 1, nullptr}));
  EXPECT_EQ(MUST(bulk.Done(ctx)), 1);
  // The columns in the order of the load. The body must hold the one good row directly after them,
  // with no remains of the rows that failed.
  const Table loaded({{"text", types::NVarChar(2)},
                      {"n", types::TinyInt},
                      {"price", types::Decimal(4, 2)},
                      {"day", types::Date},
                      {"always", types::NotNull(types::Int)},
                      {"clock", types::Time()}});
  EXPECT_EQ(LoadedBytes(), loaded.Columns() + loaded.Row({"a", 1, "1.00", "2024-02-29", 1, nullptr}) + end);
}

// The server refuses INSERT BULK, which ends the test once the statement's text has been checked.
// No load has begun by then, so `Done` reports 0 rows and no error.
TEST_F(BulkTest, OptionsAreHintsForTheServer) {
  ExpectMetadata(Table({{"a", types::Int}}));
  server.Expect(
      "INSERT BULK people ([a] int) WITH (CHECK_CONSTRAINTS,FIRE_TRIGGERS,KEEP_NULLS,KILOBYTES_PER_BATCH = "
      "8,ROWS_PER_BATCH = 100,ORDER(a,b DESC),TABLOCK)",
      Failure(1, "no"));
  Bulk bulk(*conn, "people", {"a"});
  // Set by position, in the order of the struct's fields. The entries of `Order` are joined with
  // commas and keep their DESC.
  bulk.Options = {true, true, true, 8, 100, {"a", "b DESC"}, true};
  EXPECT_FAILS(bulk.AddRow(ctx, {1}), "mssql: no");
  EXPECT_EQ(MUST(bulk.Done(ctx)), 0);
}

// When the select fails, FMTONLY may still be on, so the load sends a request of its own to turn
// it off. The connection stays usable as long as that request succeeds.
TEST_F(BulkTest, QueriesReturnRowsAgainAfterAFailure) {
  server.Expect("SET FMTONLY ON", DoneToken());
  server.Expect("select * from people SET FMTONLY OFF", Failure(208, "no such table"));
  server.Expect("SET FMTONLY OFF", DoneToken());
  Bulk bulk(*conn, "people", {"a"});
  EXPECT_FAILS(bulk.AddRow(ctx, {1}), "get columns info failed: mssql: no such table");
  EXPECT_FALSE(conn->IsBroken());

  // Now turning it off fails as well. Later queries might silently return no rows, so the
  // connection has to be given up.
  server.Expect("SET FMTONLY ON", Failure(1, "no"));
  server.Expect("SET FMTONLY OFF", Failure(1, "no"));
  EXPECT_FAILS(bulk.AddRow(ctx, {1}), "mssql: no");
  EXPECT_TRUE(conn->IsBroken());
}

// The trigger's 5 rows come in a DONEINPROC token and the load's single row in the final DONE. A
// sum would give 6, but the load must report 1.
TEST_F(BulkTest, WhatTriggersCountIsNotCopied) {
  ExpectStart(Table({{"a", types::Int}}), "[a] int");
  server.Expect("bulk load", DoneInProcToken(5) + DoneToken(1));
  Bulk bulk(*conn, "people", {"a"});
  EXPECT_OK(bulk.AddRow(ctx, {1}));
  EXPECT_EQ(MUST(bulk.Done(ctx)), 1);
}

// Names are compared with their case, so "A" does not match the column a. The load stops before
// INSERT BULK, for which no reply is queued.
TEST_F(BulkTest, AnUnknownColumnStopsTheLoad) {
  ExpectMetadata(Table({{"a", types::Int}}));
  EXPECT_FAILS(Bulk(*conn, "people", {"A"}).AddRow(ctx, {1}), "Column A does not exist in destination table people");
}

TEST_F(BulkTest, AnAbandonedLoadCostsTheConnection) {
  ExpectStart(Table({{"a", types::Int}}), "[a] int");
  {
    // The temporary load is gone by the closing brace without a call of `Done`, while its message
    // is still unfinished.
    EXPECT_OK(Bulk(*conn, "people", {"a"}).AddRow(ctx, {1}));
  }
  EXPECT_TRUE(conn->IsBroken());
}

TEST_F(BulkTest, ALostServerEndsTheLoad) {
  ExpectStart(Table({{"a", types::VarBinary(types::Max)}}), "[a] varbinary(max)");
  // Larger than the largest TDS packet of 32,767 bytes, so that adding a row has to write to the
  // socket and cannot just fill a buffer.
  const sql::Value large = sql::Value::FromBytes(std::string(100'000, 'a'));
  Bulk bulk(*conn, "people", {"a"});
  EXPECT_OK(bulk.AddRow(ctx, {large}));
  server.DropConnections();
  Result<> added;
  // The first writes after the drop can still succeed, because the system accepts them before it
  // learns that the peer is gone. Rows are therefore added until one fails.
  while (added) {
    added = bulk.AddRow(ctx, {large});
  }
  EXPECT_FAILS(added, ::testing::StartsWith("write tcp"));
  EXPECT_TRUE(conn->IsBroken());
}

// The lower-case prefix and the key "columnsname" are accepted too. An execution with an argument
// adds a row, the one without returns the server's count, and the statement is closed from then
// on.
TEST_F(BulkTest, AStatementLoadsInATransaction) {
  const auto db = sql::OpenDB(MUST(Driver().OpenConnector(server.ConnectionString())));
  const std::string text = R"(insertbulk {"TableName":"people","columnsname":["a"],"Options":{"Tablock":true}})";
  // The token gives the session a transaction number other than 0. With 0, `CheckReady` would take
  // the transaction for aborted and refuse to prepare the load.
  server.Expect("begin transaction 0", BeginTransactionToken(7) + DoneToken());
  ExpectMetadata(Table({{"a", types::Int}}));
  server.Expect("INSERT BULK people ([a] int) WITH (TABLOCK)", DoneToken());
  server.Expect("bulk load", DoneToken(2));
  server.Expect("commit", CommitToken(7) + DoneToken());
  const auto tx = MUST(db->Begin(ctx));
  const sql::Stmt load = MUST(tx->Prepare(ctx, text));
  EXPECT_OK(load.Exec(ctx, {1}));
  EXPECT_OK(load.Exec(ctx, {2}));
  EXPECT_EQ(MUST(load.Exec(ctx)).RowsAffected, 2);
  EXPECT_FAILS(load.Exec(ctx, {3}), "copyin query is closed");
  EXPECT_OK(tx->Commit(ctx));

  // Each row could go to another connection.
  EXPECT_FAILS(db->Exec(ctx, text, {1}), "mssql: INSERTBULK needs a transaction");
  EXPECT_FALSE(db->Prepare(ctx, "INSERTBULK people").Ok());
}

}  // namespace
}  // namespace lumeris::pellow
