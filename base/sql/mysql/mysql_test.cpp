/*
 * Checks the driver, first its parser of data sources alone and then whole queries against a
 * running server. `MySQLTest` gives a test its context and database, and the test opens its pool
 * from them; the `MySQLServerTest` cases start a server with a flag of their own instead.
 * `OwnAccountTest` adds an account whose limits and roles an administrator's pool sets up. Calls
 * made one after the other on a pool get the same idle connection back unless it was lost or
 * replaced, and several tests rest on that when they count statements or compare connection ids.
 */
#include "base/sql/mysql/mysql.h"

#include <thread>

#include "base/sql/testkit/databases.h"
#include "base/sql/testkit/server.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::sql::mysql {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

// The user ends at the first colon, and the password at the last @ before the server, so
// "p@ss:w/o(r)d?" survives whole and the @ in the query changes nothing. Percent signs stay as
// written unless the text says escaped=true. Even then the password is left alone, a plus stays a
// plus, and decoding happens once: "%253F" becomes "%3F", not "?".
TEST(MySQLDataSourceTest, FindsAccountServerAndDatabase) {
  const std::pair<std::string, std::string> cases[] = {
      {"me:secret@tcp(db:3307)/console", "me|secret|db|3307||console"},
      {"me:p@ss:w/o(r)d?@tcp(db)/console?a=b@c", "me|p@ss:w/o(r)d?|db|3306||console"},
      {"me@unix(/run/my.sock)/console", "me||127.0.0.1|3306|/run/my.sock|console"},
      {":@tcp([::1]:1)/", "||::1|1||"},
      {"tcp([::1])/a", "||::1|3306||a"},
      {"/console", "||127.0.0.1|3306||console"},
      {"a%3Ab:c%3Ad@unix(/e%29%40f)/g%3Fh", "a%3Ab|c%3Ad|127.0.0.1|3306|/e%29%40f|g%3Fh"},
      {"a%3Ab+:c%3Ad@unix(/e%29%40f)/g%3Fh%2Fi%253F?escaped=true", "a:b+|c%3Ad|127.0.0.1|3306|/e)@f|g?h/i%3F"},
  };
  for (const auto& [written, expected] : cases) {
    const DataSource source = MUST(ParseDataSource(written));
    EXPECT_EQ(text::Format("%s|%s|%s|%d|%s|%s", source.User, source.Password, source.Host, source.Port, source.Socket,
                           source.Database),
              expected);
  }
}

// Every text holds the word "secret", as the password, the user or a parameter's value, so an
// error that quotes its input fails here.
TEST(MySQLDataSourceTest, RefusesWithoutRepeatingTheText) {
  for (const char* written : {"me:secret@tcp(db)", "me:secret@tcp(db/a", "me:secret/a", "me:secret@tcp(db:port)/a",
                              "me:secret@/a?parseTime=secret", "me:secret@/a?collation=a;b", "me:secret@/a?x=%zz",
                              "secret%zz@/a?escaped=true"}) {
    EXPECT_FAILS(ParseDataSource(written), ::testing::Not(HasSubstr("secret"))) << written;
  }
}

class MySQLTest : public ::testing::Test {
 protected:
  // The data source already has a query part, so the parameters must begin with "&". Without a
  // row, `at` throws.
  Values FirstRow(std::string_view parameters, std::string_view query, Args args = {}) const {
    const auto db = MUST(Open("mysql", database.DataSource + std::string(parameters)));
    return MUST(MUST(db->Query(ctx, query, args)).All()).at(0);
  }

  const Context ctx;
  const testkit::TestDatabase database{"mysql"};
};

// The value goes through percent-decoding and then stands in SQL, which is why it brings its own
// quotes: '%2B02%3A00' sets the time zone to '+02:00'.
TEST_F(MySQLTest, UnknownParametersAreSessionVariables) {
  EXPECT_THAT(FirstRow("&tx_isolation=%27READ-COMMITTED%27&time_zone='%2B02%3A00'",
                       "SELECT @@tx_isolation, @@time_zone, @@collation_connection"),
              ElementsAre("READ-COMMITTED", "+02:00", "utf8mb4_unicode_ci"));
  // `Open` succeeds even with a variable that the server doesn't know; the refusal comes with the
  // first connection, which `Ping` makes.
  EXPECT_FAILS(MUST(Open("mysql", database.DataSource + "&nonsense=1"))->Ping(ctx), HasSubstr("Error 1193"));
}

TEST_F(MySQLTest, ReadsItsOwnTypes) {
  // The first number is 2^64 - 1, too large for a signed integer, and `SUM` gives a decimal, so
  // both arrive as text. The FLOAT must come back as 0.1, not as the longer number that a plain
  // cast to double gives.
  EXPECT_THAT(FirstRow("", "SELECT 18446744073709551615, CAST(0.1 AS FLOAT), SUM(2), CAST('07:08:09' AS TIME), NULL"),
              ElementsAre("18446744073709551615", 0.1, "2", "07:08:09", Value()));
  // Tokyo is nine hours ahead of UTC, so the instant 0 is sent as 09:00 and read back without a
  // zone. The zero date, which is no real day, becomes the zero `Time`.
  EXPECT_THAT(FirstRow("&parseTime=true&loc=Asia%2FTokyo", "SELECT CAST(? AS DATETIME), CAST('0000-00-00' AS DATE)",
                       {Time::FromUnix(0)}),
              ElementsAre(MUST(Value::ParseTime("1970-01-01 09:00:00")), Value::Zoneless(Time())));
}

// A transaction stays on one connection, so a result of the first CALL that was left unread would
// be in the way of the statements after it.
TEST_F(MySQLTest, TheFurtherResultsOfAProcedureAreDropped) {
  const auto db = database.Open();
  MUST(db->Exec(ctx, "CREATE PROCEDURE twice(n INT) BEGIN SELECT n; SELECT n, n; END"));
  const auto tx = MUST(db->Begin(ctx));
  EXPECT_EQ(MUST(tx->QueryValue(ctx, "CALL twice(?)", {1})), 1);
  EXPECT_OK(tx->Exec(ctx, "CALL twice(?)", {2}));
  EXPECT_EQ(MUST(tx->QueryValue(ctx, "SELECT 3")), 3);
}

TEST_F(MySQLTest, KeepsTheStatementsInUsePreparedAndNoMoreThanAHundred) {
  const auto db = database.Open();
  const auto counter = [&](std::string_view name) {
    const char* query =
        "SELECT CAST(variable_value AS INT) FROM information_schema.session_status WHERE variable_name = ?";
    return MUST(db->QueryValue(ctx, query, {name})).Int();
  };
  for (int other = 0; other < 300; other++) {
    MUST(db->Exec(ctx, "DO ?", {other}));
    EXPECT_EQ(MUST(db->QueryValue(ctx, text::Format("SELECT %d", other))), other);
  }
  // One "DO ?", 300 different SELECTs and the counting query itself make 302. "DO ?" is used in
  // every round and so never becomes the oldest.
  EXPECT_EQ(counter("COM_STMT_PREPARE"), 302);
  // Of the 302 prepared statements a hundred are kept, which leaves 202 closed. The counting query
  // is among those kept, so asking again prepares nothing.
  EXPECT_EQ(counter("COM_STMT_CLOSE"), 202);
}

// The server ties a prepared statement to the default database of the time when it was prepared.
// The same text after USE must not get the old answer.
TEST_F(MySQLTest, AKeptStatementFollowsTheDefaultDatabase) {
  const auto db = database.Open();
  EXPECT_EQ(MUST(db->QueryValue(ctx, "SELECT DATABASE()")), database.Name);
  MUST(db->Exec(ctx, "USE mysql"));
  EXPECT_EQ(MUST(db->QueryValue(ctx, "SELECT DATABASE()")), "mysql");
}

// The server's limit of three lies far below the hundred that a connection would keep, so from the
// fourth text on an older statement has to go first.
TEST(MySQLServerTest, AConnectionMakesRoomWhenTheServerTakesNoMoreStatements) {
  testkit::Server server("mysql");
  server.Start({"--max-prepared-stmt-count=3"});
  const auto db = MUST(Open("mysql", server.DataSource()));
  for (int number = 0; number < 10; number++) {
    EXPECT_EQ(MUST(db->QueryValue({}, text::Format("SELECT %d", number))), number);
  }
}

// The server runs its init-connect statement when a client connects. Clearing a session would lose
// what that has set, so the next query must show another connection id.
TEST(MySQLServerTest, AConnectionThatTheServerGreetedIsReplacedRatherThanCleared) {
  testkit::Server server("mysql");
  server.Start({"--init-connect=SET @greeted = 1"});
  const auto db = MUST(Open("mysql", server.DataSource()));
  db->SetClearsSessions(true);
  const Value first = MUST(db->QueryValue({}, "SELECT connection_id()"));
  EXPECT_NE(MUST(db->QueryValue({}, "SELECT connection_id()")), first);
}

TEST(MySQLServerTest, AClearedSessionFollowsTheServersLimitForStatements) {
  testkit::Server server("mysql");
  server.Start({"--max-statement-time=30"});
  const auto db = MUST(Open("mysql", server.DataSource()));
  db->SetClearsSessions(true);
  // With a single place in the pool, the next query has to wait until the connection has been
  // cleared.
  db->SetMaxOpenConns(1);
  const auto look = [&] {
    // One number tells both facts: a new limit adds 30, while another connection would change the
    // sum by at least a thousand.
    return MUST(db->QueryValue({}, "SELECT @@max_statement_time + 1000 * connection_id()")).Float();
  };
  const double first = look();
  MUST(MUST(db->Query({}, "SET GLOBAL max_statement_time = 60")).Close());
  EXPECT_EQ(look(), first + 30) << "on the same connection";
}

/// With an account of its own, which has no role until it chooses one. "$me" is its name, and that of its database.
class OwnAccountTest : public MySQLTest {
 protected:
  OwnAccountTest() {
    // The role is granted but not made the default, so a new connection starts without it. `Named`
    // also turns "$me_r" into the database's name followed by "_r".
    Administer("CREATE USER $me; GRANT SELECT ON $me.* TO $me; CREATE ROLE $me_r; GRANT $me_r TO $me");
  }
  // Runs before the members and the base class are destroyed, while the administrator's pool is
  // still open.
  ~OwnAccountTest() override { Administer("DROP USER $me; DROP ROLE $me_r"); }

  void Administer(std::string_view sql) const { MUST(administrator->Exec(ctx, Named(sql))); }

  std::unique_ptr<DB> OpenShared() const {
    // Replaces only the first "root:", which is the account; the rest of the data source stays as
    // it is.
    auto shared = MUST(Open("mysql", text::Replace(database.DataSource, "root:", Named("$me:"), 1)));
    shared->SetClearsSessions(true);
    return shared;
  }

  std::string Named(std::string_view sql) const { return text::ReplaceAll(sql, "$me", database.Name); }

  const std::unique_ptr<DB> administrator = database.Open();
};

// Nine rounds have to do with one connection. They send 18 statements themselves, which leaves two
// of the 20 for whatever the driver adds. The account's own limit of 7 seconds must be back after
// each user has set it to 0.
TEST_F(OwnAccountTest, PaysNothingForClearedSessions) {
  Administer("ALTER USER $me WITH MAX_CONNECTIONS_PER_HOUR 1 MAX_QUERIES_PER_HOUR 20 MAX_STATEMENT_TIME 7");
  const auto db = OpenShared();
  for (int user = 0; user < 9; user++) {
    MUST(MUST(db->Query(ctx, "SET max_statement_time = 0")).Close());
    EXPECT_EQ(MUST(db->QueryValue(ctx, "SELECT @@max_statement_time")), 7.0);
  }
}

TEST_F(OwnAccountTest, NobodyGetsTheDatabaseOrTheRoleThatAnotherHasChosen) {
  for (const std::string_view standard : {"NONE", "$me_r"}) {
    // A default role takes effect at login, so it is set before the pool is opened.
    Administer(text::Format("SET DEFAULT ROLE %s FOR $me", standard));
    const auto db = OpenShared();
    const auto look = [&] {
      // CONCAT gives NULL as soon as one part is NULL, hence the IFNULL for a session without a
      // role.
      return MUST(db->QueryValue(ctx, "SELECT CONCAT(DATABASE(), ' ', IFNULL(CURRENT_ROLE(), 'NONE'))"));
    };
    const Value first = look();
    EXPECT_EQ(first, Named(text::Concat("$me ", standard)));
    for (const std::string_view choice : {"USE information_schema", "SET ROLE $me_r", "SET ROLE NONE"}) {
      MUST(MUST(db->Query(ctx, Named(choice))).Close());
      EXPECT_EQ(look(), first) << choice;
    }
  }
}

TEST_F(MySQLTest, RowsThatHaveArrivedAreNotReadAfterTheEndOfTheContext) {
  const auto db = database.Open();
  const CancelScope scope = ctx.WithCancel();
  Rows rows = MUST(db->Query(scope, "SELECT 1 UNION ALL SELECT 2 UNION ALL SELECT 3"));
  EXPECT_TRUE(MUST(rows.Next()));
  // The short result may already lie in the client's memory, yet the second row must not be handed
  // out any more.
  scope.Cancel();
  EXPECT_FAILS(rows.Next(), ErrCanceled);
}

TEST_F(MySQLTest, TheLoserOfADeadlockStoresNothingMore) {
  const auto db = database.Open();
  MUST(db->Exec(ctx, "CREATE TABLE item (id INT PRIMARY KEY)"));
  const std::array transactions{MUST(db->Begin(ctx)), MUST(db->Begin(ctx))};
  MUST(transactions[0]->Exec(ctx, "INSERT INTO item VALUES (0)"));
  MUST(transactions[1]->Exec(ctx, "INSERT INTO item VALUES (1)"));
  // Each transaction now wants the row that the other has inserted. Whichever asks first blocks,
  // so one of them needs a thread of its own.
  std::jthread other([&] { transactions[0]->Exec(ctx, "INSERT INTO item VALUES (1)").Ignore(); });
  transactions[1]->Exec(ctx, "INSERT INTO item VALUES (0)").Ignore();
  other.join();

  int aborted = 0;
  for (int i = 0; i < 2; i++) {
    // The server has already rolled the loser back. If this row were still sent, it would be
    // stored outside of any transaction, and the count below would be 4.
    transactions[i]->Exec(ctx, "INSERT INTO item VALUES (?)", {10 + i}).Ignore();
    aborted += transactions[i]->Commit().Is(ErrTxAborted) ? 1 : 0;
  }
  EXPECT_EQ(aborted, 1);
  // The winner's first row, the row it waited for, and its 10 or 11.
  EXPECT_EQ(MUST(db->QueryValue(ctx, "SELECT COUNT(*) FROM item")), 3);
}

TEST_F(MySQLTest, ToldInThePlaceOfARowAnErrorIsStillTheServers) {
  const auto db = database.Open();
  MUST(db->Exec(ctx, "CREATE TABLE locked (id INT PRIMARY KEY)"));
  MUST(db->Exec(ctx, "INSERT INTO locked VALUES (1)"));
  const auto holder = MUST(db->Begin(ctx));
  MUST(holder->Exec(ctx, "UPDATE locked SET id = 2"));
  const auto other = MUST(db->Begin(ctx));
  // The lock is found taken only while rows are being read, after the statement was accepted. The
  // error must keep its number and leave the connection usable, as the rollback shows.
  EXPECT_FAILS(other->QueryValue(ctx, "SELECT id FROM locked FOR UPDATE NOWAIT"), HasSubstr("Error 1205"));
  EXPECT_OK(other->Rollback());
}

// With LOCAL the server asks the client for the file's content. The statement must fail, and no
// line may have reached the table.
TEST_F(MySQLTest, TheServerGetsNoLocalFiles) {
  const auto db = database.Open();
  MUST(db->Exec(ctx, "CREATE TABLE line (content TEXT)"));
  EXPECT_FALSE(db->Exec(ctx, "LOAD DATA LOCAL INFILE '/etc/passwd' INTO TABLE line").Ok());
  EXPECT_EQ(MUST(db->QueryValue(ctx, "SELECT COUNT(*) FROM line")), 0);
}

}  // namespace
}  // namespace lumeris::sql::mysql
