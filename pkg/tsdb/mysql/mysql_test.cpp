/*
 * Tests the MySQL back end at three depths: the connection text alone, the service against a
 * running database, and the whole server over its HTTP API. MySQLTest owns a service and the
 * settings of one data source, and MySQLQueriesTest points those settings at a test database. A
 * typical test changes the settings, asks with a piece of SQL and compares the outline of the
 * frames or the error text. Ask moves the update time of the settings on before each question, so
 * that the service takes up what the test changed.
 */
#include "pkg/tsdb/mysql/mysql.h"

#include "base/json/json.h"
#include "base/net/testkit/certificates.h"
#include "base/sql/mysql/data_source.h"
#include "base/sql/testkit/databases.h"
#include "base/sql/testkit/server.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/bus/busimpl/in_proc_bus.h"
#include "pkg/infra/httpclient/provider.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "pkg/server/testkit/console.h"
#include "pkg/setting/testkit/cfg.h"
#include "pkg/tsdb/sqleng/testkit/queries.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::mysql {
namespace {

using testing::HasSubstr;
using testing::Not;
using testkit::Answered;

// The answer for failures whose own text isn't passed on, such as a refused login. Tests that need
// the cause look for it in the log.
constexpr std::string_view QueryFailed =
    "db query error: query failed - please inspect Ardentix lumeris server log for details";

// Compares the whole connection text, then reads it back with the driver's parser. The second step
// shows that separators inside a name or a socket path arrive as part of it.
TEST(MySQLConnectionTest, KeepsWhatIsStored) {
  // The password is written as it is, but a colon in the user is escaped, because the first colon
  // ends the user. The percent sign must be escaped as well: "a:b%3A" becomes "a%3Ab%253A", which
  // decodes once to the same text. In the quoted time zone a quote and a backslash are doubled
  // before the escaping, so one quote ends up as "%27%27".
  struct {
    sqleng::DataSourceInfo Info;
    std::string_view TLS;
    std::string_view Front;
    std::string_view Back;
  } const cases[] = {
      {{.URL = "db:3306", .User = "me", .Database = "d"}, "", "me:p:@/?%@tcp(db:3306)/d", ""},
      {{.URL = "/run/a)b@c", .User = "a:b%3A", .Database = "c?d/e"},
       "ds7",
       "a%3Ab%253A:p:@/?%@unix(/run/a%29b%40c)/c%3Fd%2Fe",
       "&tls=ds7"},
      {{.JsonData = {.Timezone = "+02:00"}}, "ds7", ":p:@/?%@tcp()/", "&tls=ds7&time_zone='%2B02%3A00'"},
      {{.JsonData = {.Timezone = "a' \\"}}, "", ":p:@/?%@tcp()/", "&time_zone='a%27%27+%5C%5C'"},
  };
  for (const auto& [info, tls, front, back] : cases) {
    const std::string connection = ConnectionString(info, "p:@/?%", tls);
    // The fixed parameters stand in each text. The name of the TLS settings and the time zone
    // follow them in this order, and only when they are set.
    EXPECT_EQ(connection, text::Concat(front,
                                       "?collation=utf8mb4_unicode_ci&parseTime=true&loc=UTC&allowNativePasswords=true"
                                       "&escaped=true",
                                       back));
    const sql::mysql::DataSource source = MUST(sql::mysql::ParseDataSource(connection));
    EXPECT_EQ(source.User, info.User);
    EXPECT_EQ(source.Password, "p:@/?%");
    // A URL that starts with a slash is the path of a Unix socket. For other URLs the parsed
    // socket must stay empty.
    EXPECT_EQ(source.Socket, info.URL.starts_with('/') ? info.URL : "");
    EXPECT_EQ(source.Database, info.Database);
  }
}

class MySQLTest : public testing::Test {
 protected:
  // Without a later update time, the service could answer with the handler that it keeps for the
  // settings before the change.
  backend::DataResponse Ask(std::string_view sql, std::string_view format = "table") {
    settings.Updated += 1s;
    return sqleng::testkit::Ask(service, settings, sql, format);
  }

  // Puts the frames or the error into one line, such as "n 1 2 3" for a column n with three rows.
  std::string Answer(std::string_view sql, std::string_view format = "table") {
    return sqleng::testkit::Outline(Ask(sql, format));
  }

  // A limit of three is small enough to be seen: the query for nine rows below gets 1, 2 and 3.
  const setting::Cfg cfg = testkit::LoadCfg("[dataproxy]\nrow_limit = 3");
  const std::unique_ptr<httpclient::Provider> clients = httpclient::NewProvider();
  tracing::testkit::RecordingTracer tracer;
  bus::InProcBus bus{tracer};
  // Stands after the configuration, the clients and the bus, since members are built in the order
  // of their declaration. The service holds a reference to the clients, so they must also outlive
  // it.
  Service service{cfg, *clients, bus, tasks::Clock::System()};
  backend::DataSourceInstanceSettings settings{
      .ID = 7, .UID = "uid", .User = "root", .JSONData = "{}", .Updated = Time::FromUnix(0)};
};

class MySQLQueriesTest : public MySQLTest {
 protected:
  // The base class and `database` are complete before this body runs, so the settings can be
  // filled from the database here.
  MySQLQueriesTest() {
    settings.URL = database.Host;
    settings.Database = database.Name;
  }

  const sql::testkit::TestDatabase database{"mysql"};
};

// Stores one value and a NULL in a column of each type, then checks the type of the frame's field
// and the text of both cells. The fields are nullable, hence the star in the type names.
TEST_F(MySQLQueriesTest, ColumnsKeepTheirTypes) {
  // The large numbers show that nothing passes through a double: 9007199254740993 is 2^53 + 1 and
  // would come back as 9007199254740992. The largest BIGINT UNSIGNED doesn't fit into int64, so
  // that type has a uint64 field.
  const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
      {"BOOLEAN", "TRUE", "[]*int64 1"},
      {"TINYINT UNSIGNED", "255", "[]*int64 255"},
      {"SMALLINT", "-7", "[]*int64 -7"},
      {"MEDIUMINT UNSIGNED", "16777215", "[]*uint32 16777215"},
      {"INT UNSIGNED", "4294967295", "[]*int64 4294967295"},
      {"BIGINT", "9007199254740993", "[]*int64 9007199254740993"},
      {"BIGINT UNSIGNED", "18446744073709551615", "[]*uint64 18446744073709551615"},
      {"YEAR", "2020", "[]*int64 2020"},
      {"FLOAT", "0.1", "[]*float64 0.1"},
      {"DOUBLE", "1e300", "[]*float64 1e+300"},
      {"DECIMAL(5,2)", "12.50", "[]*float64 12.5"},
      {"DATE", "'2024-02-29'", "[]*time.Time 2024-02-29T00:00:00Z"},
      {"DATETIME(6)", "'2020-09-13 12:26:40.000005'", "[]*time.Time 2020-09-13T12:26:40.000005Z"},
      {"TIMESTAMP NULL", "'2020-09-13 12:26:40'", "[]*time.Time 2020-09-13T12:26:40Z"},
      {"TIME", "'12:26:40'", "[]*string 12:26:40"},
      {"CHAR(3)", "'ab'", "[]*string ab"},
      {"VARCHAR(3)", "'ü'", "[]*string ü"},
      {"LONGTEXT", "'ab'", "[]*string ab"},
      {"BLOB", "'ab'", "[]*string ab"},
      {"ENUM('a', 'b')", "'b'", "[]*string b"},
      {"JSON", "'{\"a\": 1}'", "[]*string {\"a\": 1}"},
  };
  const auto db = database.Open();
  for (const auto& [type, value, expected] : cases) {
    // Replaces the table of the case before, so that one name serves for all types.
    MUST(
        db->Exec({}, text::Format("CREATE OR REPLACE TABLE t (v %s); INSERT INTO t VALUES (%s), (NULL)", type, value)));
    const backend::DataResponse response = Ask("SELECT v FROM t");
    // Ends the test on an error, because the next line reads the first field of the first frame
    // without a check.
    ASSERT_FALSE(response.Error) << type << ": " << response.Error->Text();
    const data::Field& field = *response.Frames->at(0)->Fields.at(0);
    EXPECT_EQ(text::Format("%s %s", field.Type(), data::testkit::CellsText(field)), text::Concat(expected, " null"));
  }
}

// Crosses four times with two hosts, which makes eight rows. The value tells the row that it came
// from: 1600000019 gives 19 for host a and 19.5 for host b. Each instant is stored as a timestamp,
// in seconds and in nanoseconds, so that macros for the different forms can use the same table.
TEST_F(MySQLQueriesTest, MacrosRun) {
  MUST(database.Open()->Exec({}, R"(
      CREATE TABLE m (at TIMESTAMP, epoch BIGINT, nano BIGINT, host TEXT, value DOUBLE);
      INSERT INTO m SELECT FROM_UNIXTIME(t), t, t * 1000000000, host, t % 100 + bonus
        FROM (SELECT 1599999999 AS t UNION SELECT 1600000001 UNION SELECT 1600000019 UNION SELECT 1600000021) AS times,
             (SELECT 'a' AS host, 0 AS bonus UNION SELECT 'b', 0.5) AS hosts)"));
  sqleng::testkit::ExpectMacrosToRun([this](std::string_view sql) { return Answer(sql, "time_series"); });
}

// An unknown column, a missing table, a syntax error and an unknown macro are told to the caller
// in their own words. Other failures give a general text that points to the log.
TEST_F(MySQLQueriesTest, TellsOnlyOfMistakesInTheQuery) {
  const testkit::LogCapture log;
  // The table seq_1_to_9 comes from MariaDB's sequence engine and needs no setup.
  const std::pair<std::string_view, std::string> cases[] = {
      {"SELECT 1 ORDER BY missing", "db query error: Error 1054: Unknown column 'missing' in 'ORDER BY'"},
      {"SELECT * FROM missing",
       text::Format("db query error: Error 1146: Table '%s.missing' doesn't exist", database.Name)},
      {"SELECT $__foo(x)", "interpolation failed: unknown macro __foo"},
      {"SELECT 1, user()", "interpolation failed: invalid query - inspect Ardentix lumeris server log for details"},
      {"SELECT load_file()", std::string(QueryFailed)},
      {"SELECT seq AS n FROM seq_1_to_9", "n 1 2 3"},
  };
  for (const auto& [sql, expected] : cases) {
    EXPECT_EQ(Answer(sql), expected);
  }
  EXPECT_THAT(Answer("SELEC 1"), testing::StartsWith("db query error: Error 1064: You have an error in your SQL"));
  // Only one of the questions so far may have logged this, which fits the one that got the general
  // text. The check must stay before the refused login below, which gets that text too.
  EXPECT_THAT(log.Find("query error"), testing::SizeIs(1));

  // A refused login is no mistake in the query, so the caller doesn't learn the database's reason.
  settings.User = "nobody";
  EXPECT_EQ(Answer("SELECT 1"), QueryFailed);
}

TEST_F(MySQLQueriesTest, TheTimeZoneIsOnlyAText) {
  settings.JSONData = R"({"timezone": "+02:00"})";
  // Second 1 of Unix time is 02:00:01 in a session at +02:00. The connection reads times as UTC,
  // hence the Z after the local time. The 0 shows that the SQL mode isn't ANSI.
  EXPECT_EQ(Answer("SELECT FROM_UNIXTIME(1) AS t, @@sql_mode = 'ANSI' AS x"), "t 1970-01-01T02:00:01Z, x 0");
  // Both texts hold characters that would end a quoted value. The database must name the whole
  // text as an unknown time zone, which shows that no part of it was read as a setting of its own.
  for (const std::string hostile : {"+02:00', sql_mode='ANSI", R"(\', sql_mode=ANSI -- )"}) {
    // A new capture for each round, so that at(0) finds the line of this round.
    const testkit::LogCapture log;
    settings.JSONData = text::Format(R"({"timezone": %s})", MUST(json::Marshal(hostile)));
    EXPECT_EQ(Answer("SELECT 1"), QueryFailed);
    EXPECT_EQ(log.Find("query error").at(0).at("err"),
              text::Format("Error 1298: Unknown or incorrect time zone: '%s'", hostile));
  }
}

TEST_F(MySQLQueriesTest, DoesNotLogThePassword) {
  const testkit::LogCapture log;
  const testkit::ScopedProcessSettings process;
  process->Env = setting::Dev;
  // The database's root has no such password, so the login fails, and the check covers what is
  // logged about the failure as well.
  settings.DecryptedSecureJSONData = {{"password", "secret"}};
  EXPECT_EQ(Answer("SELECT 1"), QueryFailed);
  EXPECT_THAT(log.Find("getEngine").at(0).at("connection"), testing::StartsWith("root:xxxxx@tcp("));
  // Searches the whole log, not just the line with the connection text.
  EXPECT_THAT(text::Join(log.Lines(), "\n"), Not(HasSubstr("secret")));
}

// Names and password hold separators and the text %3A, which would turn into a colon if it were
// decoded once too often. The test starts a server of its own, because the certificates are given
// as start options.
TEST_F(MySQLTest, ReachesWhatIsStoredAndProvesItselfWithCertificates) {
  const net::testkit::Authority authority;
  const net::testkit::Credentials own = authority.Issue({.Names = {"db.example.org"}});
  const net::testkit::Credentials client = authority.Issue();
  sql::testkit::Server server("mysql");
  server.Start({"--ssl-cert=" + server.WriteFile("own.pem", own.Certificate),
                "--ssl-key=" + server.WriteFile("own.key", own.Key),
                "--ssl-ca=" + server.WriteFile("root.pem", authority.Root())});
  // REQUIRE X509 admits the user only over TLS with a valid client certificate, so a successful
  // answer proves that the certificate was sent.
  MUST(MUST(sql::Open("mysql", server.DataSource()))
           ->Exec({},
                  "CREATE DATABASE `a?b/c%3F`; CREATE USER 'm:e@%3A' IDENTIFIED BY 'p:@/?%3A' REQUIRE X509;"
                  "GRANT ALL ON *.* TO 'm:e@%3A'"));
  settings.URL = server.Host();
  settings.User = "m:e@%3A";
  settings.Database = "a?b/c%3F";
  // The password and the client's certificate and key are the same in each question. Only the JSON
  // settings and the root certificate vary.
  const auto answer = [&](std::string_view json, const std::string& root, std::string_view sql) {
    settings.JSONData = json;
    settings.DecryptedSecureJSONData = {{"password", "p:@/?%3A"},
                                        {"tlsCACert", root},
                                        {"tlsClientCert", client.Certificate},
                                        {"tlsClientKey", client.Key}};
    return Answer(sql);
  };
  // The server's certificate was issued for this name, so the name is given here to be checked in
  // place of the URL's host.
  constexpr std::string_view Settings = R"({"tlsAuthWithCACert": true, "serverName": "db.example.org"})";
  EXPECT_EQ(answer(Settings, authority.Root(), "SELECT DATABASE() AS d, CURRENT_USER()='m:e@%3A@%' AS u"),
            "d a?b/c%3F, u 1");
  // A new authority didn't sign the server's certificate, so the client must refuse it.
  EXPECT_THAT(answer(Settings, net::testkit::Authority().Root(), "SELECT 1"), HasSubstr("TLS/SSL error"));
  // Without tlsAuthWithCACert the stored root isn't used, and the server's certificate can't be
  // verified.
  EXPECT_THAT(answer(R"({"tlsAuth": true})", authority.Root(), "SELECT 1"), HasSubstr("TLS/SSL error"));
  // This setting alone doesn't turn TLS on. The login then comes without a certificate, and the
  // database refuses it.
  EXPECT_EQ(answer(R"({"tlsSkipVerify": true})", authority.Root(), "SELECT 1"), QueryFailed) << "there is no TLS";
}

class MySQLOnConsoleTest : public testkit::ConsoleTest {};
ON_ALL_DATABASES(MySQLOnConsoleTest);

// Creates the data source over the API, then sends the same query alone and as the input of an
// expression.
TEST_P(MySQLOnConsoleTest, AnswersAloneAndUnderAnExpression) {
  const sql::testkit::TestDatabase database("mysql");
  testkit::Caller admin = console.As(console.Admin());
  ASSERT_THAT(admin.Post("/api/datasources", text::Format(R"({"name": "my", "uid": "my", "type": "mysql",
                             "access": "proxy", "url": "%s", "user": "%s", "database": "%s"})",
                                                          database.Host, database.User, database.Name)),
              Answered(200));
  // The range starts at 1600000000000 ms, so the macro yields 1600000000 and the rows fall on the
  // next three seconds. The answer has them in milliseconds. The last %s takes a second query or
  // nothing.
  constexpr std::string_view Request = R"({"from": "1600000000000", "to": "1600000060000", "queries": [
      {"refId": "A", "datasource": {"uid": "my"}, "format": "time_series",
       "rawSql": "SELECT $__unixEpochFrom() + seq AS time_sec, seq AS value FROM seq_1_to_3"}%s]})";
  EXPECT_THAT(admin.Post("/api/ds/query", text::Format(Request, "")), Answered(200, R"({"results": {"A": {"frames": [
                  {"data": {"values": [[1600000001000, 1600000002000, 1600000003000], [1, 2, 3]]}}]}}})"));
  // The reduction adds up the values 1, 2 and 3 of query A.
  EXPECT_THAT(admin.Post("/api/ds/query", text::Format(Request, R"(,
                  {"refId": "B", "datasource": {"uid": "__expr__"}, "type": "reduce", "reducer": "sum",
                   "expression": "A"})")),
              Answered(200, R"({"results": {"B": {"frames": [{"data": {"values": [[6]]}}]}}})"));
}

}  // namespace
}  // namespace lumeris::mysql
