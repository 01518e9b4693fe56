/*
 * Checks the SQL Server back end at three levels: the connection text alone, a service that talks
 * to a scripted server, and a whole console reached over HTTP. In the tests with a server, the
 * test first tells it which SQL to expect and what to answer, then asks, and then compares the
 * frames as well as the logins and requests that the server recorded. The service keeps
 * connections between queries, so a test that alters the settings after a query also calls
 * ChangeSettings to have them used.
 */
#include "pkg/tsdb/mssql/mssql.h"

#include "base/http/client.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pellow/connect_params.h"
#include "pellow/driver.h"
#include "pellow/testkit/server.h"
#include "pkg/bus/busimpl/in_proc_bus.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "pkg/server/testkit/console.h"
#include "pkg/setting/testkit/cfg.h"
#include "pkg/tsdb/mssql/result_transformer.h"
#include "pkg/tsdb/sqleng/testkit/queries.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::mssql {
namespace {

using namespace pellow::testkit;
using net::testkit::Authority;
using net::testkit::Credentials;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
using testing::StartsWith;
using testkit::Answered;
using testkit::FreePort;

// The smallest useful result, for tests in which it only matters that an answer arrives.
const Table Numbers({{"n", types::Int}});

Result<std::string> ConnectionString(const sqleng::DataSourceInfo& info) {
  return GenerateConnectionString(info, log::New("test"));
}

// An empty address means localhost, and port 0 is left out like a missing one. Further settings
// stay where they are if there is no port, but move behind "port=" if there is one. The last case
// shows that a colon after the semicolon does not start a port.
TEST(MSSQLConnectionTest, NamesTheServer) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", "server=localhost;database=d;user id=u;password=p;"},
      {"db", "server=db;database=d;user id=u;password=p;"},
      {"db:0", "server=db;database=d;user id=u;password=p;"},
      {"db:1433", "server=db;database=d;user id=u;password=p;port=1433;"},
      {R"(db\SQLEXPRESS)", R"(server=db\SQLEXPRESS;database=d;user id=u;password=p;)"},
      {R"(db\SQLEXPRESS:1433)", R"(server=db\SQLEXPRESS;database=d;user id=u;password=p;port=1433;)"},
      {"db;ApplicationIntent=ReadOnly", "server=db;ApplicationIntent=ReadOnly;database=d;user id=u;password=p;"},
      {"db:1433;ApplicationIntent=ReadOnly",
       "server=db;database=d;user id=u;password=p;port=1433;ApplicationIntent=ReadOnly;"},
      {"db:1433;app name=a:b", "server=db;database=d;user id=u;password=p;port=1433;app name=a:b;"},
  };
  for (const auto& [url, connection] : cases) {
    EXPECT_EQ(
        MUST(ConnectionString(
            {.URL = std::string(url), .User = "u", .Database = "d", .DecryptedSecureJSONData = {{"password", "p"}}})),
        connection);
  }
  // A colon may only introduce digits, and only once before the settings. So "sqlserver:" fails at
  // the slashes, the IPv6 address at its first colon and "a:1:2" at its second.
  for (const std::string_view url : {"sqlserver://db", "[::1]:1433", "db:abc", "a:1:2"}) {
    EXPECT_FAILS(ConnectionString({.URL = std::string(url)}),
                 text::Format("unrecognized MSSQL URL format: \"%s\"", url));
  }
}

// Only the exact text "true" turns on the certificate settings: with "false" they are ignored even
// if filled in, and "TRUE" adds nothing. The text "disable" is passed on, which differs from
// leaving the setting out.
TEST(MSSQLConnectionTest, EncryptsAsTheSettingsSay) {
  const std::pair<sqleng::JsonData, std::string_view> cases[] = {
      {{}, ""},
      {{.TlsSkipVerify = true, .RootCertFile = "/r", .Encrypt = "false", .Servername = "n"}, ""},
      {{.Encrypt = "TRUE"}, ""},
      {{.Encrypt = "disable"}, "encrypt=disable;"},
      {{.TlsSkipVerify = true, .Encrypt = "true"}, "encrypt=true;TrustServerCertificate=true;"},
      {{.RootCertFile = "/r", .Encrypt = "true", .Servername = "n"},
       "encrypt=true;TrustServerCertificate=false;hostNameInCertificate=n;certificate=/r;"},
  };
  for (const auto& [settings, connection] : cases) {
    // User, database and password are unset here, so the part before the encryption settings is
    // the same in each case.
    EXPECT_EQ(MUST(ConnectionString({.JsonData = settings, .URL = "db"})),
              text::Concat("server=db;database=;user id=;password=;", connection));
  }
}

// What stands after a semicolon would otherwise be taken for further settings of the driver.
TEST(MSSQLConnectionTest, KeepsWhatIsStored) {
  // Start tells which of two forms is expected. The plain form copes with braces and equals signs,
  // as the first case shows. A semicolon in one of the values, or white space at the edge of the
  // password, calls for the "odbc:" form.
  struct {
    std::string User, Password, Database, Servername, Certificate;
    std::string_view Start;
  } const cases[] = {
      {"u", "{p}=", "d", "n", "/c", "server="},
      {"u", "p;encrypt=disable", "d", "n", "/c", "odbc:server="},
      {"u", " p}; ", "d", "n", "/c", "odbc:server="},
      {"u", "p\t", "d", "n", "/c", "odbc:server="},
      {"u;server=x", "p", "d", "n", "/c", "odbc:server="},
      {"u", "p", "d};d", "n", "/c", "odbc:server="},
      {"u", "p", "d", "n;certificate=x", "/c", "odbc:server="},
      {"u", "p", "d", "n", "/c;c", "odbc:server="},
      {" u ", "p;", " d ", " n ", " /c ", "odbc:server="},
  };
  for (const auto& test : cases) {
    // The address brings a port and an app name of its own, so that each case also shows these
    // surviving next to the quoted values.
    const std::string connection = MUST(ConnectionString(
        {.JsonData = {.RootCertFile = test.Certificate, .Encrypt = "true", .Servername = test.Servername},
         .URL = "db:1433;app name=reports",
         .User = test.User,
         .Database = test.Database,
         .DecryptedSecureJSONData = {{"password", test.Password}}}));
    EXPECT_THAT(connection, StartsWith(test.Start));
    // The driver's own parser reads the text back, so the checks concern what the driver would use
    // and not how the text is spelled.
    const pellow::ConnectParams params = MUST(pellow::ParseConnectParams(connection));
    // Still "db" for the user "u;server=x", whose second half must remain part of the name.
    EXPECT_EQ(params.Host, "db");
    EXPECT_EQ(params.Port, 1433);
    EXPECT_EQ(params.AppName, "reports");
    // The password "p;encrypt=disable" would turn this off if it were split at the semicolon.
    EXPECT_TRUE(params.Encrypt);
    // The password is kept to the byte, outer spaces and tab included, while the other values lose
    // the white space around them: " u " arrives as "u", but " p}; " stays as it is.
    EXPECT_EQ(params.Password, test.Password);
    EXPECT_EQ(params.User, text::TrimSpace(test.User));
    EXPECT_EQ(params.Database, text::TrimSpace(test.Database));
    EXPECT_EQ(params.HostInCertificate, text::TrimSpace(test.Servername));
    EXPECT_EQ(params.Certificate, text::TrimSpace(test.Certificate));
  }
}

// Holds one service and the settings of one data source, which tests point at their own servers.
// The members are built in the order of their declaration, and the service needs cfg and bus,
// which in turn needs tracer, so the order must stay.
class MSSQLTest : public testing::Test {
 protected:
  // Runs when the members already exist but before the body of a test, and so before the first
  // query needs the driver.
  MSSQLTest() { pellow::RegisterDrivers(); }

  // Changes the address only. After an earlier query, ChangeSettings is needed as well.
  void Use(const Server& server) { settings.URL = text::Format("%s:%d", server.Host(), server.Port()); }

  backend::DataResponse Ask(std::string_view sql, std::string_view format = "table") {
    return sqleng::testkit::Ask(*service, settings, sql, format);
  }

  // Gives the result as one line of text. A failed query yields the text of its error instead, so
  // both outcomes can be compared in the same way.
  std::string Answer(std::string_view sql, std::string_view format = "table") {
    return sqleng::testkit::Outline(Ask(sql, format));
  }

  /// After this the next query connects anew.
  void ChangeSettings() { settings.Updated += 1s; }

  // The limit applies to every test of this fixture: a scripted answer with more than three rows
  // comes back shortened and with a notice.
  const setting::Cfg cfg = testkit::LoadCfg("[dataproxy]\nrow_limit = 3");
  tracing::testkit::RecordingTracer tracer;
  bus::InProcBus bus{tracer};
  // Optional so that a test can end the service before it looks at what the server received.
  std::optional<Service> service{std::in_place, cfg, bus, tasks::Clock::System()};
  // The time of update starts at zero, and ChangeSettings moves it on by a second each time.
  backend::DataSourceInstanceSettings settings{.ID = 7,
                                               .UID = "uid",
                                               .User = "sa",
                                               .JSONData = "{}",
                                               .DecryptedSecureJSONData = {{"password", "secret"}},
                                               .Updated = Time::FromUnix(0)};
};

// Sends one value and one null through each column type and compares the type of the resulting
// field and the text of its cells.
TEST_F(MSSQLTest, ColumnsKeepTheirTypes) {
  // The first three groups are stored with their lowest byte first: 33 22 11 00 reads as 00112233,
  // and 55 44 as 4455. The last eight bytes keep their order. The length is given because the text
  // contains a zero byte, at which it would otherwise end.
  const std::string identifier("\x33\x22\x11\x00\x55\x44\x77\x66\x88\x99\xAA\xBB\xCC\xDD\xEE\xFF", 16);
  // Some values are chosen for their edges. 9007199254740993 is 2^53 + 1, which a double cannot
  // hold, so it would change if integers passed through float64. The time with the offset +02:00
  // comes back in UTC, as 11:14:15, and a time without a date gets the first day of year 1.
  const struct {
    Type ColumnType;
    Cell Value;
    std::string_view Expected;
  } cases[] = {
      {types::TinyInt, 255, "[]*int64 255"},
      {types::SmallInt, -7, "[]*int64 -7"},
      {types::Int, -7, "[]*int64 -7"},
      {types::BigInt, 9007199254740993, "[]*int64 9007199254740993"},
      {types::Bit, 1, "[]*bool true"},
      {types::Real, 0.5, "[]*float64 0.5"},
      {types::Float, 1e300, "[]*float64 1e+300"},
      {types::SmallMoney, "-12.5", "[]*float64 -12.5"},
      {types::Money, "12.3456", "[]*float64 12.3456"},
      {types::Decimal(9, 2), "-12.50", "[]*float64 -12.5"},
      {types::Numeric(38, 0), "100000000000000000000", "[]*float64 1e+20"},
      {types::UniqueIdentifier, identifier, "[]*string 00112233-4455-6677-8899-AABBCCDDEEFF"},
      {types::SmallDateTime, "2024-02-29 13:14:00", "[]*time.Time 2024-02-29T13:14:00Z"},
      {types::DateTime, "2024-02-29 13:14:15.123", "[]*time.Time 2024-02-29T13:14:15.123Z"},
      {types::DateTime2(), "2024-02-29 13:14:15.1234567", "[]*time.Time 2024-02-29T13:14:15.1234567Z"},
      {types::DateTimeOffset(), "2024-02-29 13:14:15 +02:00", "[]*time.Time 2024-02-29T11:14:15Z"},
      {types::Date, "2024-02-29", "[]*time.Time 2024-02-29T00:00:00Z"},
      {types::Time(), "13:14:15", "[]*time.Time 0001-01-01T13:14:15Z"},
      {types::Char(3), "abc", "[]*string abc"},
      {types::VarChar(3), "\xFC", "[]*string ü"},
      {types::NChar(3), "abc", "[]*string abc"},
      {types::NVarChar(types::Max), "ü", "[]*string ü"},
      {types::Text, "ab", "[]*string ab"},
      {types::NText, "ü", "[]*string ü"},
      {types::Xml, "<a/>", "[]*string <a/>"},
      {types::Binary(2), "ab", "[]*string ab"},
      {types::VarBinary(types::Max), "ab", "[]*string ab"},
      {types::Image, "ab", "[]*string ab"},
      {types::Udt("point"), "ab", "[]*string ab"},
      {types::SqlVariant, Cell::Variant(types::NotNull(types::Int), 7), "[]*string 7"},
      {types::Old(0x27, 3), "ab", "[]*string ab"},
  };
  // All cases share one table, so a single query covers them. The names c0, c1 and so on come from
  // the number of columns added before.
  std::vector<Column> columns;
  Table::Cells row;
  for (const auto& test : cases) {
    columns.push_back({text::Format("c%d", columns.size()), test.ColumnType});
    row.push_back(test.Value);
  }
  Server server;
  Use(server);
  // The second row is null in every column, which is why each expected text below gets " null" at
  // its end.
  server.Expect("SELECT * FROM t", Table(columns).Answer({row, Table::Cells(row.size(), nullptr)}));
  const backend::DataResponse response = Ask("SELECT * FROM t");
  ASSERT_FALSE(response.Error) << response.Error->Text();
  // Columns and cases were filled in the same order, so field i belongs to case i.
  for (size_t i = 0; i < std::size(cases); ++i) {
    const data::Field& field = *response.Frames->at(0)->Fields.at(i);
    EXPECT_EQ(text::Format("%s %s", field.Type(), data::testkit::CellsText(field)),
              text::Concat(cases[i].Expected, " null"));
  }
}

// Columns declared as never null become fields without null, except money, whose converter makes a
// nullable field in any case. As time series, each metric gets its own field, and these need gaps:
// "a" has no count at the second time, so its cells are "1 null" although the column itself allows
// no null.
TEST_F(MSSQLTest, ColumnsThatAreNeverNullGetGapsAllTheSame) {
  constexpr uint16_t NeverNull = 0;
  const Table table({{"time", types::NotNull(types::DateTime), NeverNull},
                     {"metric", types::NVarChar(9), NeverNull},
                     {"value", types::NotNull(types::Float), NeverNull},
                     {"count", types::NotNull(types::Int), NeverNull},
                     {"price", types::NotNull(types::Money), NeverNull}});
  const std::string answer =
      table.Answer({{"2020-09-13 12:26:40", "a", 1.5, 1, "2.5"}, {"2020-09-13 12:26:50", "b", 2.5, 2, "3.5"}});
  Server server;
  Use(server);
  // The same SQL is asked twice, once as a table and once as time series, so the answer must not
  // be used up by the first.
  server.Always("SELECT * FROM t", answer);
  EXPECT_EQ(text::Join(Ask("SELECT * FROM t").Frames->at(0)->Fields, " ",
                       [](const data::FieldPtr& field) { return field->Type().ItemTypeString(); }),
            "time.Time string float64 int64 *float64");
  EXPECT_EQ(
      Answer("SELECT * FROM t", "time_series"),
      "Time 2020-09-13T12:26:40Z 2020-09-13T12:26:50Z, count 1 null, count null 2, price 2.5 null, price null 3.5, "
      "value 1.5 null, value null 2.5");
}

TEST_F(MSSQLTest, ReachesServersInEveryWay) {
  const Authority authority;
  const testkit::TempFolder folder;
  // The semicolon in the file name makes the path one of the values that need quoting, so the
  // certificate is found only if the path reaches the driver whole.
  const std::string strict =
      text::Format(R"({"encrypt": "true", "sslRootCertFile": "%s"})", folder.Write("root;.pem", authority.Root()));
  // Connects anew on each call, since otherwise the connection of the previous way could answer.
  // The login is read from the server passed in, which proves that this one was reached, whatever
  // the address says.
  const auto expectAnswer = [&](std::string_view way, Server& server, bool encrypted) {
    ChangeSettings();
    server.Expect("SELECT n", Numbers.Answer({{1}}));
    EXPECT_EQ(Answer("SELECT n"), "n 1") << way;
    EXPECT_EQ(server.NextLogin().Encrypted, encrypted) << way;
  };

  // The password of the plain case has outer spaces, a semicolon and braces, and must arrive at
  // the login unchanged. In the second case the login is encrypted although the settings do not
  // ask for it.
  const struct {
    std::string_view Way;
    ServerOptions Options;
    std::string JSONData;
    bool Encrypted;
  } cases[] = {
      {"plain", {.Password = " a;b}{ "}, "{}", false},
      {"the login encrypted", {.TLS = ServerTLS::LoginOnly}, "{}", true},
      {"all encrypted", {.TLS = ServerTLS::On, .Certificate = authority.Issue()}, strict, true},
      {"NTLM", {.NTLM = NTLMAccount{}}, "{}", false},
      {"instance", {.Instance = "Sales"}, "{}", false},
  };
  for (const auto& [way, options, json, encrypted] : cases) {
    Server server(options);
    Use(server);
    // The address names the instance without a port, so the driver has to find the port itself.
    // The server is called "Sales", so case must not matter.
    if (!options.Instance.empty()) {
      settings.URL = server.Host() + "\\sales";
    }
    settings.JSONData = json;
    // A user written as domain and name makes the driver log in by NTLM, with the password of that
    // account.
    settings.User = options.NTLM ? R"(DOMAIN\ann)" : options.User;
    settings.DecryptedSecureJSONData["password"] = options.NTLM ? options.NTLM->Password : options.Password;
    expectAnswer(way, server, encrypted);
  }

  settings.User = "sa";
  // Must exist before the router, whose login answer carries its port.
  Server target;
  const Server router({.LoginTokens = RoutingToken("127.0.0.1", target.Port())});
  Use(router);
  expectAnswer("routed", target, false);
  // Nothing listens at the first port, so the driver has to turn to the partner. Both partner
  // settings travel behind the semicolon of the address.
  settings.URL = text::Format("127.0.0.1:%d;failoverpartner=127.0.0.1;failoverport=%d", FreePort(), target.Port());
  expectAnswer("failover", target, false);
}

// The settings ask for the name "db.example" although the connection goes to 127.0.0.1. So a
// certificate for the address is refused, and so is one with the right name from another
// authority.
TEST_F(MSSQLTest, AWrongCertificateGetsNoPassword) {
  const Authority authority;
  const testkit::TempFolder folder;
  settings.JSONData = text::Format(R"({"encrypt": "true", "servername": "db.example", "sslRootCertFile": "%s"})",
                                   folder.Write("root.pem", authority.Root()));
  const std::pair<Credentials, bool> cases[] = {
      {authority.Issue({.Names = {"db.example"}}), true},
      {authority.Issue({.Names = {"127.0.0.1"}}), false},
      {Authority().Issue({.Names = {"db.example"}}), false},
  };
  for (const auto& [certificate, isRight] : cases) {
    Server server({.TLS = ServerTLS::On, .Certificate = certificate});
    Use(server);
    ChangeSettings();
    if (isRight) {
      server.Expect("SELECT n", Numbers.Answer({{1}}));
      EXPECT_EQ(Answer("SELECT n"), "n 1");
    } else {
      EXPECT_THAT(Answer("SELECT n"), HasSubstr("failed to verify certificate"));
      // The check of the certificate comes before the login, so a refused server has not even been
      // sent a login, which would hold the password.
      EXPECT_THAT(server.RemainingLogins(), IsEmpty());
    }
  }
}

// Four rows are ready and the limit is three. The service must return the first three with a
// notice, tell the server to stop, and keep the connection fit for the next query.
TEST_F(MSSQLTest, StopsTheServerAtTheRowLimit) {
  Server server;
  Use(server);
  // Built from columns and rows alone, so that the answer has no regular end after the fourth row.
  std::string rows = Numbers.Columns();
  for (const int n : {1, 2, 3, 4}) {
    rows += Numbers.Row({n});
  }
  server.Expect("SELECT many", {rows, Ending::Confirmed});
  server.Expect("SELECT n", Numbers.Answer({{7}}));
  const backend::DataResponse response = Ask("SELECT many");
  ASSERT_FALSE(response.Error) << response.Error->Text();
  const data::Frame& frame = *response.Frames->at(0);
  EXPECT_EQ(data::testkit::CellsText(*frame.Fields.at(0)), "1 2 3");
  EXPECT_EQ(frame.Meta->Notices.at(0).Text, "Results have been limited to 3 because the SQL row limit was reached");
  EXPECT_EQ(Answer("SELECT n"), "n 7");

  // Once the service is gone it can send nothing more, so the lists below are complete.
  service.reset();
  // The attention stands between the queries: the first was broken off before the second went out.
  EXPECT_THAT(server.RemainingRequests(),
              ElementsAre(testing::Field(&Request::Text, "SELECT many"), testing::Field(&Request::Text, "attention"),
                          testing::Field(&Request::Text, "SELECT n")));
  // A single login means that the second query used the connection of the first.
  EXPECT_THAT(server.RemainingLogins(), SizeIs(1));
}

// Mistakes in the query are shown to the user as they are, while a failure to connect is replaced
// by a general text that points to the log.
TEST_F(MSSQLTest, SaysWhatIsWrong) {
  constexpr std::string_view NotConnected =
      "failed to connect to server - please inspect Lumeris server log for details";
  Server server;
  Use(server);
  server.Expect("SELECT x", Failure(207, "Invalid column name 'x'."));
  EXPECT_EQ(Answer("SELECT x"), "db query error: mssql: Invalid column name 'x'.");
  // No answer is scripted for this one, since it fails while the macros are expanded.
  EXPECT_EQ(Answer("SELECT $__foo(x)"), "interpolation failed: unknown macro \"__foo\"");

  settings.URL = text::Format("127.0.0.1:%d", FreePort());
  ChangeSettings();
  EXPECT_EQ(Answer("SELECT 1"), text::Concat("db query error: ", NotConnected));

  const MSSQLQueryResultTransformer transformer(log::New("test"));
  // The match ignores case but holds only at the start of the text, so the second message, which
  // begins with "mssql: ", is left alone.
  const std::pair<std::string, std::string_view> cases[] = {
      {"Unable to open TCP connection with host 'db:1433': x", NotConnected},
      {"mssql: unable to open tcp connection with host", "mssql: unable to open tcp connection with host"},
  };
  for (const auto& [text, shown] : cases) {
    EXPECT_EQ(transformer.TransformQueryError(errors::New(text)).Text(), shown);
  }
}

// The password stands both in the secure settings and in the address, and neither may reach a log
// line. Two of the three passwords contain a semicolon or an outer space and thus need the quoted
// form of the connection text.
TEST_F(MSSQLTest, DoesNotLogThePassword) {
  const testkit::LogCapture log;
  const testkit::ScopedProcessSettings process;
  process->Env = setting::Dev;
  for (const std::string_view password : {"hush", "hu;hush", "}hush "}) {
    // With nobody listening, each query fails, so the lines written about errors are covered too.
    settings.URL = text::Format("127.0.0.1:%d;password=hush", FreePort());
    settings.DecryptedSecureJSONData["password"] = password;
    ChangeSettings();
    EXPECT_THAT(Answer("SELECT 1"), StartsWith("db query error: "));
  }
  // One line for each change of settings. Without this check the last one could pass merely
  // because nothing was logged.
  EXPECT_THAT(log.Find("getEngine"), SizeIs(3));
  EXPECT_THAT(log.Find("getEngine").at(0).at("connection"), StartsWith("server=127.0.0.1;database=;user id=sa;"));
  EXPECT_THAT(text::Join(log.Lines(), "\n"), Not(HasSubstr("hush")));
}

// Runs a query through the HTTP API, lets the client leave in the middle, and checks that the
// server is told to stop and that the connection serves the next query.
TEST(MSSQLOnConsoleTest, AnswersAndStopsForAClientThatLeaves) {
  Server server;
  {
    // Lives in a block of its own, so that it has shut down before the logins are counted while
    // the server is still there.
    testkit::Console console;
    const testkit::Account account = console.Admin();
    testkit::Caller admin = console.As(account);
    // With at most one open connection, the second query can succeed only if the cancelled one has
    // given its connection back.
    ASSERT_THAT(
        admin.Post("/api/datasources", text::Format(R"({"name": "ms", "uid": "ms", "type": "mssql", "access": "proxy",
                                            "url": "%s:%d", "user": "sa", "jsonData": {"maxOpenConns": 1},
                                            "secureJsonData": {"password": "secret"}})",
                                                    server.Host(), server.Port())),
        Answered(200));
    constexpr std::string_view Query = R"json({"from": "1600000000000", "to": "1600000060000", "queries": [
        {"refId": "A", "datasource": {"uid": "ms"}, "rawSql": "SELECT $__timeGroupAlias(at, '10s'), v FROM t"}]})json";
    // What the macro in the query becomes: seconds since 1970, rounded down to a multiple of 10.
    constexpr std::string_view SQL = "SELECT FLOOR(DATEDIFF(second, '1970-01-01', at)/10)*10 AS [time], v FROM t";
    const Table table({{"time", types::Int}, {"v", types::Decimal(5, 1)}});

    // The answer has a row but no regular end, which keeps the query running until the client
    // leaves.
    server.Expect(SQL, {table.Columns() + table.Row({1600000000, "1.5"}), Ending::Confirmed});
    const Context ctx;
    // Only the request hangs on this scope. The group runs under the outer context, so cancelling
    // does not cancel the group itself.
    const CancelScope leaving = ctx.WithCancel();
    tasks::Group group(ctx);
    group.Start([&](const Context&) -> Result<> {
      http::Request request = MUST(http::NewRequest(
          leaving, "POST", text::Format("http://%s/api/ds/query", console.Address()), std::string(Query)));
      request.Header.Set("Content-Type", "application/json");
      request.Header.Set("Authorization", http::BasicAuthorization(account.Login, account.Password));
      EXPECT_FAILS(http::Client{}.Do(std::move(request)), ErrCanceled);
      return {};
    });
    // Waits until the query has reached the server. Cancelling earlier could end the request
    // before there was anything to stop.
    EXPECT_EQ(server.NextRequest().Text, SQL);
    leaving.Cancel();
    EXPECT_EQ(server.NextRequest().Text, "attention");
    EXPECT_OK(group.Wait());

    // The time 1600000010 is in seconds, while the API answers in milliseconds, hence
    // 1600000010000 below.
    server.Expect(SQL, table.Answer({{1600000010, "2.5"}}));
    EXPECT_THAT(admin.Post("/api/ds/query", std::string(Query)),
                Answered(200, R"({"results": {"A": {"frames": [{"data": {"values": [[1600000010000], [2.5]]}}]}}})"));
  }
  EXPECT_THAT(server.RemainingLogins(), SizeIs(1));
}

}  // namespace
}  // namespace lumeris::mssql
