/*
 * Runs a connection and the pool above it against a scripted server. A test queues answers with
 * `server.Expect` before the call that needs them, then checks both what the caller gets and what
 * the client has sent. `server.NextRequest` hands out the received requests from the oldest on, so
 * a test must take the earlier ones before it can look at a later one. `ExpectUsable` closes
 * several tests, as proof that an error or a stop has not cost the connection. `StopTest` repeats
 * the stopping tests for different ways in which the server ends an answer.
 */
#include "pellow/conn.h"

#include <thread>

#include "base/net/errors.h"
#include "base/sql/db.h"
#include "base/testkit/expect.h"
#include "pellow/driver.h"
#include "pellow/testkit/server.h"

namespace lumeris::pellow {
namespace {

using namespace testkit;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// Each test gets its own server and thus its own queue of answers and its own lists of requests
// and logins. The tables build the column and row tokens of the answers.
class ConnTest : public ::testing::Test {
 protected:
  /// A pool of one connection, so that each request goes where the last one went.
  std::unique_ptr<sql::DB> Open(std::string_view more = "", const Driver& driver = {}) {
    auto db = sql::OpenDB(MUST(driver.OpenConnector(server.ConnectionString(more))));
    db->SetMaxOpenConns(1);
    return db;
  }

  // Keeps the order in which the parameters were sent. The result is empty for a request without
  // parameters, which tells a plain text from one that went through sp_executesql.
  std::vector<std::string> TextsOf(const Request& request) {
    std::vector<std::string> texts;
    for (const Parameter& parameter : request.Parameters) {
      texts.push_back(parameter.Text);
    }
    return texts;
  }

  /// The next request on the same connection gets its own answer.
  void ExpectUsable(sql::DB& db) {
    // An answer left half read would show here, because its remains would be taken for the answer
    // to this query.
    server.Expect("select 'next'", next.Answer({{"next"}}));
    EXPECT_EQ(MUST(db.QueryValue(ctx, "select 'next'")), sql::Value("next"));
    // Takes out the one login that the test should have needed. A login still left after it means
    // that the pool had to replace the connection. A test that expects a replacement must take the
    // first login itself before it calls this. The pool is closed afterwards, so this has to be
    // the last step.
    server.NextLogin();
    db.Close();
    EXPECT_THAT(server.RemainingLogins(), IsEmpty());
  }

  const Context ctx;
  const Table next{{{"next", types::NVarChar(10)}}};
  const Table numbers{{{"n", types::Int}}};
  Server server;
};

// The text and the arguments together choose the form. Without arguments only the text goes out.
// With them, a statement becomes the first parameter of sp_executesql and the declarations the
// second, while the name of a procedure is called with the arguments alone.
TEST_F(ConnTest, StatementsTravelByTheirArguments) {
  const auto db = Open();
  int32_t status = 7;
  const struct {
    std::string Text;
    sql::Values Args;
    std::string Request;
    // The lengths count characters: "select @p1" and "@p1 bigint" have 10 each. A positional
    // argument is named @p1 for a statement, but goes to a procedure without a name.
    std::vector<std::string> Parameters;
  } cases[] = {
      {"dbo.report", {}, "dbo.report", {}},
      {"select @p1", {7}, "select @p1", {"nvarchar(10) = select @p1", "nvarchar(10) = @p1 bigint", "@p1 bigint = 7"}},
      {"dbo.[my report]", {7, "a"}, "dbo.[my report]", {"bigint = 7", "nvarchar(1) = a"}},
  };
  for (const auto& c : cases) {
    server.Expect(c.Request, DoneToken());
    EXPECT_OK(db->Exec(ctx, c.Text, c.Args)) << c.Text;
    EXPECT_THAT(TextsOf(server.NextRequest()), ::testing::ElementsAreArray(c.Parameters)) << c.Text;
  }

  // Named arguments keep their names in the declarations. Their text "@a bigint,@b varchar(1)" has
  // 9 + 1 + 13 = 23 characters, hence nvarchar(23).
  server.Expect("select @a, @b", DoneToken());
  EXPECT_OK(db->Exec(ctx, "select @a, @b", {sql::Named("a", 1), sql::Named("b", VarChar("x"))}));
  EXPECT_THAT(TextsOf(server.NextRequest()),
              ElementsAre("nvarchar(13) = select @a, @b", "nvarchar(23) = @a bigint,@b varchar(1)", "@a bigint = 1",
                          "@b varchar(1) = x"));

  // The return status is only a place to write to: it does not appear among the parameters sent,
  // and the status changes from 7 to the -3 of the answer.
  server.Expect("report", ReturnStatusToken(-3) + DoneProcToken(0));
  EXPECT_OK(db->Exec(ctx, "report", {ReturnStatus(status), sql::Named("a", true)}));
  EXPECT_EQ(status, -3);
  EXPECT_THAT(TextsOf(server.NextRequest()), ElementsAre("@a bit = 1"));
}

// The driver's name decides about rewriting. Under "mssql" each ? becomes @p1, @p2 and so on, and
// the number found is compared with the arguments. Under "sqlserver" the text stays as it is, and
// two arguments for one ? are accepted.
TEST_F(ConnTest, PlaceholdersAreRewrittenAndCounted) {
  RegisterDrivers();
  const auto rewriting = MUST(sql::Open("mssql", server.ConnectionString()));
  server.Expect("select @p1, @p2", DoneToken());
  EXPECT_OK(rewriting->Exec(ctx, "select ?, ?", {1, 2}));
  // No answer is queued for this call, because the wrong count is found before anything is sent.
  EXPECT_FAILS(rewriting->Exec(ctx, "select ?, ?", {1}), "sql: expected 2 arguments, got 1");

  const auto plain = MUST(sql::Open("sqlserver", server.ConnectionString()));
  server.Expect("select ?", DoneToken());
  EXPECT_OK(plain->Exec(ctx, "select ?", {1, 2}));
}

// The type sent follows from the type of the C++ value. A plain string goes as nvarchar; the
// wrappers such as `VarChar` and `DateTime1` are how a caller asks for another type.
TEST_F(ConnTest, ArgumentsHaveTheirTypes) {
  const auto db = Open();
  const Time time = MUST(Time::Parse(layouts::RFC3339, "2024-02-29T13:14:15.25+02:00"));
  const Civil civil{.Year = 2024, .Month = 2, .Day = 29, .Hour = 13, .Minute = 14, .Second = 15};
  const VarChar varChar("a");
  const VarCharMax varCharMax("a");
  const NVarCharMax nVarCharMax("ä");
  const DateTime1 dateTime(time);
  const DateTimeOffset dateTimeOffset(time);
  const CivilDate date(civil);
  const CivilDateTime dateTime2(civil);
  const CivilTime clock(civil);
  const struct {
    sql::Value Argument;
    // Lengths of nvarchar count UTF-16 units: "ä😀" is 1 + 2 = 3, as the emoji needs a surrogate
    // pair. An empty string has no length to declare and goes as nvarchar(max).
    std::string Sent;
  } cases[] = {
      {nullptr, "@p1 null = 0x"},
      {-5, "@p1 bigint = -5"},
      {0.5, "@p1 float = 0.5"},
      {true, "@p1 bit = 1"},
      {Bytes{1, 0xFF}, "@p1 varbinary(2) = 0x01ff"},
      {"ä😀", "@p1 nvarchar(3) = ä😀"},
      {"", "@p1 nvarchar(max) = "},
      {time, "@p1 datetimeoffset(7) = 2024-02-29 13:14:15.25 +02:00"},
      {varChar, "@p1 varchar(1) = a"},
      {varCharMax, "@p1 varchar(max) = a"},
      {nVarCharMax, "@p1 nvarchar(max) = ä"},
      {dateTime, "@p1 datetime = 2024-02-29 13:14:15.25"},
      {dateTimeOffset, "@p1 datetimeoffset(7) = 2024-02-29 13:14:15.25 +02:00"},
      {date, "@p1 date = 2024-02-29"},
      {dateTime2, "@p1 datetime2(7) = 2024-02-29 13:14:15"},
      {clock, "@p1 time(7) = 13:14:15"},
  };
  for (const auto& c : cases) {
    server.Expect("select @p1", DoneToken());
    EXPECT_OK(db->Exec(ctx, "select @p1", {c.Argument})) << c.Sent;
    // Parameters 0 and 1 are the statement and its declarations, so the argument itself is at 2.
    EXPECT_EQ(server.NextRequest().Parameters.at(2).Text, c.Sent);
  }
  // TDS 7.2 has no datetimeoffset, which came with 7.3, so the same time must fall back to the
  // older datetime type.
  constexpr uint32_t TDS72 = 0x72090002;
  EXPECT_EQ(MUST(MakeParam(time, TDS72)).Type.Id, TypeID::DateTimN);
  // An empty optional of `Time` gives no type to declare for an output, and is refused instead of
  // being sent as an untyped null.
  std::optional<Time> never;
  EXPECT_FAILS(MakeParam(Output(never), TDS73), HasSubstr("mssql: unknown type for "));
}

TEST_F(ConnTest, ProceduresReturnValues) {
  const auto db = Open();
  int64_t count = 1;
  std::string text = "in";
  std::optional<int64_t> nothing;
  int32_t status = 0;
  // One answer with every case: a status, two values with a variable of the same type, @nothing
  // for an optional that is still empty, and @other, for which the caller has bound nothing and
  // which is passed over.
  const std::string answer = ReturnStatusToken(4) + ReturnValueToken("@count", types::BigInt, 2) +
                             ReturnValueToken("@other", types::BigInt, 3) +
                             ReturnValueToken("@text", types::NVarChar(10), "out") +
                             ReturnValueToken("@nothing", types::Int, 5) + DoneProcToken(0, 0);

  // The variables are written at the end of an answer, after the rows.
  server.Expect("report", numbers.Columns() + numbers.Row({1}) + DoneInProcToken(1) + answer);
  sql::Rows rows = MUST(db->Query(ctx, "report",
                                  {sql::Named("count", Output(count)), sql::Named("text", Output(text)),
                                   sql::Named("nothing", Output(nothing)), ReturnStatus(status)}));
  // The query has returned, but the values come behind the rows, so `count` still holds 1. Only
  // reading to the end with `All` brings the 2.
  EXPECT_EQ(count, 1);
  EXPECT_EQ(MUST(rows.All()).size(), 1U);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(text, "out");
  EXPECT_EQ(nothing, 5);
  EXPECT_EQ(status, 4);
  const Request request = server.NextRequest();
  // An output string is declared as nvarchar(4000) and not by its present length of 2, since a
  // longer text may come back: "out" would not fit nvarchar(2). The empty optional still gives its
  // type, bigint, with a null.
  EXPECT_THAT(TextsOf(request),
              ElementsAre("@count bigint = 1", "@text nvarchar(4000) = in", "@nothing bigint = null"));
  EXPECT_EQ(request.Parameters[0].Status, 1);

  // A statement must declare what it may change.
  Bytes bytes{1};
  VarChar varChar("a");
  server.Expect("set @n = 1", DoneToken());
  EXPECT_OK(db->Exec(ctx, "set @n = 1",
                     {sql::Named("n", Output(count)), sql::Named("b", Output(bytes)), sql::Named("v", Output(varChar)),
                      sql::Named("in", "a")}));
  // Outputs carry the word output and the widest plain length, 8000 for one byte as for one
  // character. The input "a" keeps its own length of 1. The match begins at "= " so that the
  // length of the declarations themselves need not be written out.
  EXPECT_THAT(server.NextRequest().Parameters.at(1).Text,
              HasSubstr("= @n bigint output,@b varbinary(8000) output,@v varchar(8000) output,@in nvarchar(1)"));

  // The variables belong to one request, even if it was never sent.
  count = status = 0;
  sql::Value untyped;
  // The argument without a type stands behind two good bindings and makes the whole call fail
  // before it is sent.
  EXPECT_FAILS(db->Exec(ctx, "report", {sql::Named("count", Output(count)), ReturnStatus(status), Output(untyped)}),
               "MSSQL does not allow NULL value without type for OUTPUT parameters");
  server.Expect("report", answer);
  // This call binds nothing, yet its answer carries a status and a @count. Had the bindings of the
  // failed call been kept, `count` would become 2 and `status` 4.
  EXPECT_OK(db->Exec(ctx, "report"));
  EXPECT_EQ(count, 0);
  EXPECT_EQ(status, 0);

  // A value that doesn't fit its variable fails the call, but not the connection.
  server.Expect("report", ReturnValueToken("@count", types::NVarChar(10), "many") + DoneProcToken(0, 0));
  // "many" can't become an int64_t. The rest of the answer must still be read, or the connection
  // could not serve the next request.
  EXPECT_FAILS(db->Exec(ctx, "report", {sql::Named("count", Output(count))}), HasSubstr("many"));
  ExpectUsable(*db);
}

// A wrapper works in both directions: it chooses the type that is sent and takes the returned
// value into its `Value`. The starting values differ from the returned ones, so a variable that
// was never written fails the test.
TEST_F(ConnTest, VariablesThatNameTheirTypeTakeReturnedValues) {
  const auto db = Open();
  VarChar varChar("a");
  NVarCharMax nVarCharMax;
  DateTime1 dateTime(Time::FromUnix(0).UTC());
  CivilDate date(Civil{.Year = 2024, .Month = 2, .Day = 29});
  CivilTime clock(Civil{.Year = 1, .Month = 1, .Day = 1});
  // The server's names begin with @, the caller's don't; they are matched all the same.
  server.Expect("report", ReturnValueToken("@a", types::VarChar(10), "b") +
                              ReturnValueToken("@b", types::NVarChar(10), "ä") +
                              ReturnValueToken("@c", types::DateTime, "2024-02-29 13:14:15") +
                              ReturnValueToken("@d", types::Date, "2025-03-01") +
                              ReturnValueToken("@e", types::Time(), "13:14:15") + DoneProcToken(0, 0));
  EXPECT_OK(
      db->Exec(ctx, "report",
               {sql::Named("a", Output(varChar)), sql::Named("b", Output(nVarCharMax)),
                sql::Named("c", Output(dateTime)), sql::Named("d", Output(date)), sql::Named("e", Output(clock))}));
  EXPECT_EQ(varChar.Value, "b");
  EXPECT_EQ(nVarCharMax.Value, "ä");
  EXPECT_EQ(dateTime.String(), "2024-02-29 13:14:15 +0000 UTC");
  EXPECT_EQ(date.Value.Day, 1);
  EXPECT_EQ(clock.Value.Hour, 13);
}

TEST_F(ConnTest, AStatementAsksToBeNotified) {
  // Notifications belong to `Stmt`, which works on a `Conn` and not through the pool, so the test
  // opens a connection directly.
  const auto conn = MUST(Driver().OpenConnection(ctx, server.ConnectionString()));
  Stmt statement(*conn, "select 1");
  statement.SetQueryNotification("id", "service=s", 1500ms);
  // The notification stays with the statement and goes out with each execution, not just the
  // first.
  for (int i = 0; i < 2; i++) {
    server.Expect("select 1", DoneToken());
    EXPECT_OK(statement.Exec(ctx, {}));
    // Each text follows its length in bytes, in two bytes: "id" has 2 characters of 2 bytes, so 4,
    // and "service=s" has 9, so 18. The timeout ends it, as 1500 milliseconds in four bytes.
    EXPECT_EQ(server.NextRequest().Notification,
              Little(4, 2) + UTF16("id") + Little(18, 2) + UTF16("service=s") + Little(1500, 4));
  }
}

TEST_F(ConnTest, CountsChangedRows) {
  const auto db = Open();
  // The 7 comes without `DoneCount`, so it is no count of rows and is left out. The others add up
  // to 3 + 1 + 2 = 6, the one from inside a procedure included.
  server.Expect("update",
                DoneToken(3, DoneCount | DoneMore) + DoneToken(7, DoneMore) + DoneInProcToken(1) + DoneToken(2));
  EXPECT_EQ(MUST(db->Exec(ctx, "update")).RowsAffected, 6);
}

TEST_F(ConnTest, ErrorsOfTheServerLeaveTheConnectionUsable) {
  const auto db = Open();
  // Two statements of one batch fail. The caller gets the first error, as the later one is often
  // just its consequence, but the answer must be read past both.
  const std::string answer = ErrorToken({.Number = 547, .Text = "first"}) + DoneToken(0, DoneError | DoneMore) +
                             ErrorToken({.Number = 208, .Text = "second"}) + DoneToken(0, DoneError);
  server.Expect("update", answer);
  const Error failure = db->Exec(ctx, "update").Err();
  EXPECT_EQ(failure.Text(), "mssql: first");
  EXPECT_EQ(failure.As<ServerError>()->Number, 547);

  server.Expect("update", answer);
  // With no columns ahead of the error, `Query` itself fails. Further down a row comes first, so
  // there the error waits for the `Next` after it.
  EXPECT_FAILS(db->Query(ctx, "update"), "mssql: first");

  // The server can flag a failure without an error token. That must not pass for success, so the
  // client supplies a text of its own.
  server.Expect("update", DoneToken(0, DoneError));
  EXPECT_FAILS(db->Exec(ctx, "update"), "mssql: Request failed but didn't provide reason");

  server.Expect("select", numbers.Columns() + numbers.Row({1}) + answer);
  sql::Rows rows = MUST(db->Query(ctx, "select"));
  EXPECT_TRUE(MUST(rows.Next()));
  EXPECT_FAILS(rows.Next(), "mssql: first");
  ExpectUsable(*db);
}

TEST_F(ConnTest, GivesTheResultsOfABatch) {
  const auto db = Open();
  // The 0 makes "id" a column that can't be null; "name" leaves it out and is nullable.
  const Table people({{"id", types::Int, 0}, {"name", types::NVarChar(20)}});
  // Four statements answer here: a mere count, two people, an empty table of numbers, and one
  // number. The count has no columns, so it is no result set of its own and the rows begin with
  // the people.
  server.Expect("batch", DoneToken(2, DoneCount | DoneMore) + people.Columns() + people.Row({1, "Ann"}) +
                             people.RowWithNullBitmap({2, nullptr}) + DoneToken(2, DoneCount | DoneMore) +
                             numbers.Columns() + DoneToken(0, DoneCount | DoneMore) + numbers.Columns() +
                             numbers.Row({3}) + DoneToken(1));
  sql::Rows rows = MUST(db->Query(ctx, "batch"));
  ASSERT_EQ(rows.Columns().size(), 2U);
  EXPECT_EQ(rows.Columns()[0].Nullable, false);
  EXPECT_EQ(rows.Columns()[1].Name, "name");
  EXPECT_EQ(rows.Columns()[1].DatabaseType, "NVARCHAR");
  EXPECT_EQ(rows.Columns()[1].Nullable, true);
  EXPECT_EQ(rows.Columns()[1].Length, 20);
  EXPECT_THAT(MUST(rows.All()), ElementsAre(sql::Values{1, "Ann"}, sql::Values{2, nullptr}));
  ASSERT_TRUE(MUST(rows.NextResultSet()));
  EXPECT_EQ(rows.Columns()[0].Name, "n");
  // The empty result is a result set too, with columns but no rows. It can be left without asking
  // for a row.
  ASSERT_TRUE(MUST(rows.NextResultSet()));
  EXPECT_THAT(MUST(rows.All()), ElementsAre(sql::Values{3}));
  EXPECT_FALSE(MUST(rows.NextResultSet()));

  server.Expect("update", DoneToken(2));
  // A statement that only counts is no error for `Query`: there are no columns, and the first
  // `Next` says that there is no row.
  rows = MUST(db->Query(ctx, "update"));
  EXPECT_THAT(rows.Columns(), IsEmpty());
  EXPECT_FALSE(MUST(rows.Next()));
}

// The bitmap has one bit for each column, rounded up to whole bytes, so 9 columns need 2. The
// nulls in columns 8 and 9 lie on both sides of the byte boundary. Reading too few bytes would
// shift the values that follow.
TEST_F(ConnTest, RowsOfNineColumnsHaveABitmapOfTwoBytes) {
  const auto db = Open();
  const Table wide(std::vector<Column>(9, {"n", types::Int}));
  server.Expect("select", wide.Columns() + wide.RowWithNullBitmap({1, 2, 3, 4, 5, 6, 7, nullptr, nullptr}) +
                              wide.RowWithNullBitmap({nullptr, 2, 3, 4, 5, 6, 7, 8, 9}) + DoneToken(2));
  EXPECT_THAT(
      MUST(MUST(db->Query(ctx, "select")).All()),
      ElementsAre(sql::Values{1, 2, 3, 4, 5, 6, 7, nullptr, nullptr}, sql::Values{nullptr, 2, 3, 4, 5, 6, 7, 8, 9}));
}

// --- transactions ---

TEST_F(ConnTest, RequestsRunInTheirTransaction) {
  const auto db = Open();
  using Level = sql::IsolationLevel;
  // The level travels as a number in the begin request, where 0 leaves the server's current level
  // alone.
  for (const auto& [level, byte] :
       {std::pair(Level::Default, 0), std::pair(Level::ReadUncommitted, 1), std::pair(Level::ReadCommitted, 2),
        std::pair(Level::RepeatableRead, 3), std::pair(Level::Serializable, 4), std::pair(Level::Snapshot, 5)}) {
    server.Expect(text::Format("begin transaction %d", byte), BeginTransactionToken(77) + DoneToken());
    server.Expect("update", DoneToken());
    server.Expect("commit", CommitToken(77) + DoneToken());
    const auto tx = MUST(db->Begin(ctx, {.Isolation = level}));
    EXPECT_OK(tx->Exec(ctx, "update"));
    EXPECT_OK(tx->Commit(ctx));
    // Begin is sent outside a transaction and carries 0; its answer brings the descriptor 77,
    // which the next two requests must repeat. As all rounds share one connection, the commit has
    // to set it back to 0, or the next begin would carry 77.
    EXPECT_EQ(server.NextRequest().Transaction, 0U);
    EXPECT_EQ(server.NextRequest().Transaction, 77U);
    EXPECT_EQ(server.NextRequest().Transaction, 77U);
  }
  // Neither option can be expressed to the server, so both are refused rather than silently
  // weakened.
  EXPECT_FAILS(db->Begin(ctx, {.ReadOnly = true}), "Read-only transactions are not supported");
  EXPECT_FAILS(db->Begin(ctx, {.Isolation = Level::Linearizable}), HasSubstr("linearizable"));

  server.Expect("begin transaction 0", BeginTransactionToken(78) + DoneToken());
  server.Expect("rollback", RollbackToken(78) + DoneToken());
  EXPECT_OK(MUST(db->Begin(ctx))->Rollback());
  ExpectUsable(*db);
}

TEST_F(ConnTest, NothingIsStoredAfterTheServerHasRolledBack) {
  const auto db = Open();
  server.Expect("begin transaction 0", BeginTransactionToken(77) + DoneToken());
  // The server ends the transaction by itself, while the caller still holds `tx`. From here the
  // session has no descriptor, although the client has neither committed nor rolled back.
  server.Expect("deadlock", RollbackToken(77) + Failure(1205, "deadlock victim"));
  const auto tx = MUST(db->Begin(ctx));
  EXPECT_FAILS(tx->Exec(ctx, "deadlock"), "mssql: deadlock victim");
  // Sent now, the update would run outside any transaction and be stored on its own. It is refused
  // on the client, and so is the commit, which would otherwise seem to have succeeded.
  EXPECT_FAILS(tx->Exec(ctx, "update"), sql::ErrTxAborted);
  EXPECT_FAILS(tx->Commit(ctx), sql::ErrTxAborted);
  ExpectUsable(*db);
}

TEST_F(ConnTest, AConnectionWithAnOpenTransactionIsClosed) {
  const auto db = Open();
  server.Expect("begin tran", BeginTransactionToken(77) + DoneToken());
  // The transaction is begun by plain text, so the pool knows of no `tx` to end. The descriptor in
  // the session gives it away, and the connection is closed instead of going to the next user with
  // the transaction open.
  EXPECT_OK(db->Exec(ctx, "begin tran"));
  EXPECT_EQ(db->Stats().OpenConnections, 0);

  // The server has begun it, and the client has given up waiting.
  server.Expect("begin transaction 0", {BeginTransactionToken(77), Ending::Confirmed});
  const CancelScope scope = ctx.WithCancel();
  const std::jthread user([&] { EXPECT_FAILS(db->Begin(scope), ErrCanceled); });
  // The first request is the "begin tran" from above, the second the one from the thread.
  // Cancelling only after it makes sure that the server has received the begin.
  server.NextRequest();
  server.NextRequest();
  scope.Cancel();
}

// --- what the next user of a connection finds ---

TEST_F(ConnTest, EachUserOfAConnectionBeginsAnew) {
  const auto db = Open();
  server.Expect("dbo.first", DoneToken());
  server.Expect("dbo.second", DoneToken());
  server.Expect("begin transaction 0", BeginTransactionToken(77) + DoneToken());
  server.Expect("update", DoneToken());
  server.Expect("rollback", RollbackToken(77) + DoneToken());
  EXPECT_OK(db->Exec(ctx, "dbo.first"));
  EXPECT_TRUE(server.NextRequest().Reset);

  // An argument that can't be sent doesn't use the reset up.
  {
    auto conn = MUST(Driver().OpenConnection(ctx, server.ConnectionString()));
    // `ResetSession` only notes that a reset is due; the next request carries it. That is why the
    // mark may be taken only once the arguments have been converted: the failed call must leave it
    // for the one that follows.
    EXPECT_OK(conn->ResetSession(ctx));
    sql::Value untyped;
    EXPECT_FAILS(conn->Exec(ctx, "dbo.second", {Output(untyped)}), HasSubstr("NULL"));
    EXPECT_OK(conn->Exec(ctx, "dbo.second", {1}));
    EXPECT_TRUE(server.NextRequest().Reset);
  }

  const auto tx = MUST(db->Begin(ctx));
  EXPECT_OK(tx->Exec(ctx, "update"));
  EXPECT_OK(tx->Rollback());
  // Only the first request of a use resets. The update and the rollback belong to the same use and
  // must find the session as the begin has left it.
  EXPECT_TRUE(server.NextRequest().Reset);
  EXPECT_FALSE(server.NextRequest().Reset);
  EXPECT_FALSE(server.NextRequest().Reset);
}

TEST_F(ConnTest, AStatementPreparesEachSession) {
  auto connector = MUST(Driver().OpenConnector(server.ConnectionString()));
  // Must be set before `OpenDB`, which takes the connector over.
  connector->SessionInitSQL = "set language german";
  const auto db = sql::OpenDB(std::move(connector));
  for (int i = 0; i < 2; i++) {
    server.Expect("set language german", DoneToken());
    server.Expect("select 1;", DoneToken());
    EXPECT_OK(db->Ping(ctx));
    // The initial statement is the first request after the reset, so it carries the mark and the
    // ping doesn't. It runs again in the second round, because a reset undoes what it had set.
    EXPECT_TRUE(server.NextRequest().Reset);
    EXPECT_FALSE(server.NextRequest().Reset);
  }
  server.Expect("set language german", Failure(1, "no"));
  server.Expect("set language german", Failure(1, "no"));
  // The caller sees a bad connection and not the server's "no": a session that could not be
  // prepared is not handed out.
  EXPECT_FAILS(db->Ping(ctx), sql::ErrBadConnection);
}

// --- stopping ---

struct StopCase {
  const char* Name;
  Ending End;
};

// The cases differ in what the server does about a stop: the answer may be complete already, or
// break off and be followed by a confirmation. The caller must see the same outcome in all of
// them.
class StopTest : public ConnTest, public ::testing::WithParamInterface<StopCase> {
 protected:
  /// More than the client reads ahead.
  std::string ManyRows() const {
    // Gives columns and rows but no final token, which the test adds where the answer is to be
    // whole.
    std::string rows = numbers.Columns();
    for (int i = 0; i < 30'000; i++) {
      rows += numbers.Row({i});
    }
    return rows;
  }
};

INSTANTIATE_TEST_SUITE_P(, StopTest,
                         ::testing::Values(StopCase{"Whole", Ending::Whole}, StopCase{"Confirmed", Ending::Confirmed},
                                           StopCase{"ConfirmedApart", Ending::ConfirmedApart}),
                         [](const auto& info) { return info.param.Name; });

TEST_P(StopTest, BetweenRows) {
  const auto db = Open();
  const CancelScope scope = ctx.WithCancel();
  const std::string end = GetParam().End == Ending::Whole ? DoneToken(30'000) : "";
  server.Expect("select", {ManyRows() + end, GetParam().End});
  sql::Rows rows = MUST(db->Query(scope, "select"));
  EXPECT_TRUE(MUST(rows.Next()));
  scope.Cancel();
  // Rows that were read ahead may still come after the cancel, so their number is not fixed. The
  // loop runs until an error or the end, and the end is wrong here: even a whole answer has to
  // finish with `ErrCanceled`.
  Result<bool> next = true;
  while (next.Ok() && *next) {
    next = rows.Next();
  }
  EXPECT_FAILS(next, ErrCanceled);
  ExpectUsable(*db);
}

TEST_P(StopTest, ByClosingTheRows) {
  const auto db = Open();
  const std::string end = GetParam().End == Ending::Whole ? DoneToken(30'000) : "";
  server.Expect("select", {ManyRows() + end, GetParam().End});
  sql::Rows rows = MUST(db->Query(ctx, "select"));
  EXPECT_TRUE(MUST(rows.Next()));
  // Closing early is the caller's right and no error, unlike a cancelled context. The unread rows
  // must be out of the way before the connection serves again.
  EXPECT_OK(rows.Close());
  ExpectUsable(*db);
}

TEST_F(ConnTest, StopsBeforeTheAnswerBegins) {
  const auto db = Open();
  for (const Ending end : {Ending::Confirmed, Ending::ConfirmedApart}) {
    const CancelScope scope = ctx.WithCancel();
    server.Expect("update", {"", end});
    const std::jthread user([&] { EXPECT_FAILS(db->Exec(scope, "update"), ErrCanceled); });
    // Waits until the server has the update, since a cancel before that would test a request that
    // was never sent. Other requests noted earlier are skipped.
    while (server.NextRequest().Text != "update") {
    }
    scope.Cancel();
  }
  ExpectUsable(*db);
}

// One of three rows is used and the rest dropped. The answer is short enough to have arrived
// completely, so there is nothing to stop, and the select stays the only request the server has
// seen.
TEST_F(ConnTest, AWholeAnswerIsNotStopped) {
  const auto db = Open();
  server.Expect("select", numbers.Answer({{1}, {2}, {3}}));
  EXPECT_EQ(MUST(db->QueryValue(ctx, "select")), sql::Value(1));
  db->Close();
  EXPECT_EQ(server.RemainingRequests().size(), 1U);
}

TEST_F(ConnTest, ASlowServerLosesTheConnection) {
  const auto db = Open("connection timeout=1");
  // Whether or not the server still says that it has stopped.
  for (const Ending end : {Ending::Confirmed, Ending::Unconfirmed}) {
    server.Expect("select", {numbers.Columns() + numbers.Row({1}), end});
    sql::Rows rows = MUST(db->Query(ctx, "select"));
    EXPECT_TRUE(MUST(rows.Next()));
    // The row arrives in time, then the server falls silent. After a timeout the client can't tell
    // what may still arrive, so the connection is given up, and the next round begins with a new
    // one.
    EXPECT_FAILS(rows.Next(), net::ErrTimeout);
    EXPECT_EQ(db->Stats().OpenConnections, 0);
  }
}

TEST_F(ConnTest, TimeBetweenRequestsCountsForNoLimit) {
  const auto conn = MUST(Driver().OpenConnection(ctx, server.ConnectionString("connection timeout=60")));
  // Sets the deadline by hand instead of waiting out a limit of 60. A deadline left on an idle
  // stream must not make the check report a lost connection.
  conn->Session().Stream->SetReadDeadline(Instant());
  EXPECT_TRUE(conn->IsStillConnected());
}

TEST_F(ConnTest, ALostConnectionIsReplaced) {
  const auto db = Open();
  server.Expect("select", {numbers.Columns(), Ending::HangUp});
  // The columns have arrived, so the query succeeds; the hang-up shows only when a row is asked
  // for.
  sql::Rows rows = MUST(db->Query(ctx, "select"));
  EXPECT_FAILS(rows.Next(), sql::ErrBadConnection);
  // Takes the login of the lost connection, so that `ExpectUsable` finds exactly the one of its
  // replacement.
  server.NextLogin();
  ExpectUsable(*db);
}

}  // namespace
}  // namespace lumeris::pellow
