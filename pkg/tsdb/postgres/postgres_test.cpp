/*
 * Tests the service on three levels. `PostgresTest` builds connection strings and looks at the
 * certificate files that they name, without a server. `RealPostgresTest` and the fixture derived
 * from it send queries through the service to a running PostgreSQL. `PostgresOnConsoleTest` goes
 * through the HTTP API of the whole server and uses advisory locks to stop statements at a known
 * point. Tests change `info` or `settings` in their fixture and then ask again, so the order of
 * the steps within a test matters.
 */
#include "pkg/tsdb/postgres/postgres.h"

#include "base/http/client.h"
#include "base/net/testkit/certificates.h"
#include "base/os/file.h"
#include "base/sql/testkit/databases.h"
#include "base/sql/testkit/server.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/bus/busimpl/in_proc_bus.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "pkg/server/testkit/console.h"
#include "pkg/setting/testkit/cfg.h"
#include "pkg/tsdb/sqleng/testkit/queries.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::postgres {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testkit::Answered;

// The members build on each other from top to bottom: `cfg` needs the folder, and `service` needs
// `cfg` and `bus`. The row limit of 3 is what `SaysWhatIsWrong` counts on.
class PostgresTest : public testing::Test {
 protected:
  std::string Connection() { return MUST(service.GenerateConnectionString(info)); }

  const testkit::TempFolder folder;
  const setting::Cfg cfg =
      testkit::LoadCfg(text::Format("[paths]\ndata = %s/data\n[dataproxy]\nrow_limit = 3", folder.Path()));
  tracing::testkit::RecordingTracer tracer;
  bus::InProcBus bus{tracer};
  Service service{cfg, bus, tasks::Clock::System()};
  // `ID` and `UID` name the folder for stored certificates, and `Updated` is the version that
  // decides whether they are written again.
  sqleng::DataSourceInfo info{.URL = "db", .ID = 7, .Updated = Time::FromUnix(1), .UID = "uid"};
};

TEST_F(PostgresTest, NamesTheServerAndTheAccount) {
  info.JsonData.Mode = "disable";
  // The path keeps its `:1`, and the ports 0 and -1 leave no trace in the result.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"db", "host='db' dbname=''"},
      {"db:5432", "host='db' dbname='' port=5432"},
      {"db:0", "host='db' dbname=''"},
      {"db:-1", "host='db' dbname=''"},
      {"/var/run/postgresql:1", "host='/var/run/postgresql:1' dbname=''"},
      {"[::1]", "host='::1' dbname=''"},
      {"[::1]:5433", "host='::1' dbname='' port=5433"},
  };
  for (const auto& [url, server] : cases) {
    info.URL = url;
    EXPECT_EQ(Connection(), text::Format("user='' password='' %s sslmode='disable'", server));
  }

  // Where an error ends in a colon, the reason from the number parser follows, so only the start
  // is compared. In the case with `me:secret@` the start already shows that the password is left
  // out.
  const std::pair<std::string_view, std::string> failures[] = {
      {"db:", R"(invalid port in host specifier "": )"},
      {"db:5432:1", R"(invalid port in host specifier "5432:1": )"},
      {"[::1]:x", R"(invalid port in host specifier "x": )"},
      {"me:secret@db:5432", R"(invalid port in host specifier "db:5432")"},
      {"]", R"(missing host in host specifier "]")"},
      {"[]:5432", R"(missing host in host specifier "[]:5432")"},
  };
  for (const auto& [url, error] : failures) {
    info.URL = url;
    EXPECT_FAILS(service.GenerateConnectionString(info), testing::StartsWith(error));
  }

  // User, password, host and database each hold a quote or a backslash, so a value that skipped
  // the escaping would show.
  info = {.URL = "x'", .User = "o'neil", .Database = R"(a\b)", .DecryptedSecureJSONData = {{"password", R"(' \)"}}};
  info.JsonData.Mode = "disable";
  EXPECT_EQ(Connection(), R"(user='o\'neil' password='\' \\' host='x\'' dbname='a\\b' sslmode='disable')");
}

TEST_F(PostgresTest, TakesCertificatesFromFiles) {
  // An empty file is enough, because building the connection string asks that it exists and not
  // what it holds.
  const std::string file = folder.Write("own.pem", "");
  // `Outcome` is the end of either the connection string or the error. An empty mode turns into
  // `require`, while `disable` ignores the certificate paths, even those of missing files.
  struct {
    std::string_view Mode, Root, Certificate, Key;
    std::string Outcome;
  } const cases[] = {
      {"", "", "", "", " sslmode='require'"},
      {"verify-ca", file, "", "", text::Format(" sslmode='verify-ca' sslrootcert='%s'", file)},
      {"require", "", file, file, text::Format(" sslmode='require' sslcert='%s' sslkey='%s'", file, file)},
      {"require", "", file, "", "TLS/SSL client certificate and key must both be specified"},
      {"require", "", "", file, "TLS/SSL client certificate and key must both be specified"},
      {"require", "", file, "/missing.key", "certificate file \"/missing.key\" doesn't exist"},
      {"disable", "/missing", "/missing", "", " sslmode='disable'"},
  };
  for (const auto& [mode, root, certificate, key, outcome] : cases) {
    // Assigns the whole structure, so nothing of the previous case remains.
    info.JsonData = {.Mode = std::string(mode),
                     .ConfigurationMethod = "file-path",
                     .RootCertFile = std::string(root),
                     .CertFile = std::string(certificate),
                     .CertKeyFile = std::string(key)};
    const Result<std::string> connection = service.GenerateConnectionString(info);
    EXPECT_THAT(connection ? *connection : testkit::ErrorText(connection), testing::EndsWith(outcome));
  }
}

// The steps build on one another through `info.Updated`, which goes from 1 to 1 and 0 again, then
// to 2 and 3. The files change only when it grows, whatever the settings hold by then.
TEST_F(PostgresTest, WritesStoredCertificatesOncePerVersionOfTheSettings) {
  const testkit::LogCapture log;
  info.JsonData.ConfigurationMethod = "file-content";
  info.DecryptedSecureJSONData = {{"tlsCACert", " root\n"}, {"tlsClientCert", "cert"}, {"tlsClientKey", "key"}};
  const std::string own = folder / "data/tls/7-uidgeneratedTLSCerts";
  const std::string named = text::Format(
      " sslmode='require' sslrootcert='%s/root.crt' sslcert='%s/client.crt' sslkey='%s/client.key'", own, own, own);
  EXPECT_THAT(Connection(), testing::EndsWith(named));
  // The setting was ` root` with a line break; the white space around it is trimmed before it is
  // written.
  EXPECT_EQ(MUST(os::ReadFile(own + "/root.crt")), "root");
  EXPECT_EQ(MUST(os::ReadFile(own + "/client.crt")), "cert");
  EXPECT_EQ(MUST(os::ReadFile(own + "/client.key")), "key");
  // Folder and key are for their owner alone. libpq also refuses a key file of the user's own that
  // others may read.
  EXPECT_EQ(MUST(os::Stat(own)).Permissions, 0700U);
  EXPECT_EQ(MUST(os::Stat(own + "/client.key")).Permissions, 0600U);

  // Another organisation may use the same UID.
  sqleng::DataSourceInfo stranger = info;
  // A different ID with the same UID must lead to another folder. If both shared one, the loop
  // below would not find `key` in the file any more.
  stranger.ID = 8;
  stranger.DecryptedSecureJSONData = {{"tlsClientKey", "other"}};
  MUST(service.GenerateConnectionString(stranger));
  info.DecryptedSecureJSONData = {{"tlsClientKey", "older"}};
  // Neither the same version nor an older one may overwrite the files, so `older` must not turn
  // up.
  for (const int64_t updated : {1, 0}) {
    info.Updated = Time::FromUnix(updated);
    EXPECT_THAT(Connection(), testing::EndsWith(named));
    EXPECT_EQ(MUST(os::ReadFile(own + "/client.key")), "key");
  }

  info.Updated = Time::FromUnix(2);
  info.DecryptedSecureJSONData = {{"tlsClientKey", "newer"}};
  EXPECT_THAT(Connection(), testing::EndsWith(named));
  // A newer version replaces the whole set: `root.crt` and `client.crt` are gone because the
  // settings no longer hold them. The connection string names all three paths all the same.
  EXPECT_THAT(MUST(os::ReadNames(own)), ElementsAre("client.key"));
  EXPECT_EQ(MUST(os::ReadFile(own + "/client.key")), "newer");

  // Up to here each version written held at least one certificate. Version 3 holds none, which
  // empties the folder and logs the message once.
  EXPECT_THAT(log.Find("No TLS/SSL certificates provided"), testing::IsEmpty());
  info.Updated = Time::FromUnix(3);
  info.DecryptedSecureJSONData.clear();
  EXPECT_THAT(Connection(), testing::EndsWith(named));
  EXPECT_THAT(MUST(os::ReadNames(own)), testing::IsEmpty());
  EXPECT_THAT(log.Find("No TLS/SSL certificates provided"), testing::SizeIs(1));

  // A UID with a slash could lead out of the folder for certificates, so it must fail, with the
  // UID quoted in the error.
  for (const std::string uid : {"/../../x", "a/b"}) {
    info.ID = 9;
    info.UID = uid;
    EXPECT_FAILS(service.GenerateConnectionString(info), HasSubstr(text::Format("%q", uid)));
  }
  // The two folders are those of the IDs 7 and 8; the refused UIDs have left none behind.
  EXPECT_THAT(MUST(os::ReadNames(folder / "data/tls")), testing::SizeIs(2));
}

/// Asks a real server.
class RealPostgresTest : public PostgresTest {
 protected:
  // Has to come before the first `Ask`, as `settings` starts without a server, user or database.
  void Use(std::string_view url, std::string_view database) {
    settings.URL = url;
    settings.User = sql::testkit::Administrator("postgres");
    settings.Database = database;
  }

  backend::DataResponse Ask(std::string_view sql, std::string_view format = "table") {
    // Each question counts as a newer version of the settings, so certificates that a test swaps
    // between two questions are written anew.
    settings.Updated += 1s;
    return sqleng::testkit::Ask(service, settings, sql, format);
  }

  // Puts the answer on one line, such as `n 1 2 3` for a column `n` with three rows, or the text
  // of the error.
  std::string Answer(std::string_view sql, std::string_view format = "table") {
    return sqleng::testkit::Outline(Ask(sql, format));
  }

  backend::DataSourceInstanceSettings settings{
      .ID = 7, .UID = "uid", .JSONData = R"({"sslmode": "disable"})", .Updated = Time::FromUnix(0)};
};

class PostgresQueriesTest : public RealPostgresTest {
 protected:
  // The body runs after `database` has been created, although that member is declared further
  // down.
  PostgresQueriesTest() { Use(database.Host, database.Name); }

  const sql::testkit::TestDatabase database{"postgres"};
};

TEST_F(PostgresQueriesTest, ColumnsKeepTheirTypes) {
  // 9007199254740993 is 2^53 + 1, which a float64 can't hold, so it shows that a bigint takes no
  // detour through one. 4294967295 is the largest uint32. Infinite dates, one before Christ and
  // one in the year 12020 must come out as null.
  const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
      {"smallint", "-7", "[]*int16 -7"},
      {"integer", "-7", "[]*int32 -7"},
      {"bigint", "9007199254740993", "[]*int64 9007199254740993"},
      {"oid", "4294967295", "[]*uint32 4294967295"},
      {"real", "0.1", "[]*float64 0.1"},
      {"double precision", "-Infinity", "[]*float64 -Inf"},
      {"numeric", "12.50", "[]*float64 12.5"},
      {"numeric", "NaN", "[]*float64 NaN"},
      {"boolean", "true", "[]*bool true"},
      {"text", "ü", "[]*string ü"},
      {"varchar(3)", "ab", "[]*string ab"},
      {"char(3)", "abc", "[]*string abc"},
      {"date", "2020-09-13", "[]*time.Time 2020-09-13T00:00:00Z"},
      {"timestamp", "2020-09-13 12:26:40.5", "[]*time.Time 2020-09-13T12:26:40.5Z"},
      {"timestamptz", "2020-09-13 12:26:40+02", "[]*time.Time 2020-09-13T10:26:40Z"},
      {"timestamp", "infinity", "[]*time.Time null"},
      {"timestamptz", "-infinity", "[]*time.Time null"},
      {"date", "0044-03-15 BC", "[]*time.Time null"},
      {"date", "12020-01-01", "[]*time.Time null"},
      {"time", "12:26:40", "[]*string 12:26:40"},
      {"interval", "90 minutes", "[]*string 01:30:00"},
      {"uuid", "00000000-0000-0000-0000-000000000001", "[]*string 00000000-0000-0000-0000-000000000001"},
      {"jsonb", R"({"a":1})", R"([]*string {"a": 1})"},
      {"inet", "::1", "[]*string ::1"},
      {"integer[]", "{1,2}", "[]*string {1,2}"},
  };
  for (const auto& [type, value, expected] : cases) {
    // The cast in the first row sets the type of the column. The NULL in the second shows that
    // each type has a field that can hold null, hence the ` null` after every expected value.
    const backend::DataResponse response =
        Ask(text::Format("SELECT v FROM (VALUES ('%s'::%s), (NULL)) AS t (v)", value, type));
    // Ends the test here on an error, since the next line reads a frame that might not be there.
    ASSERT_FALSE(response.Error) << type << ": " << response.Error->Text();
    const data::Field& field = *response.Frames->at(0)->Fields.at(0);
    EXPECT_EQ(text::Format("%s %s", field.Type(), data::testkit::CellsText(field)), text::Concat(expected, " null"));
  }
}

TEST_F(PostgresQueriesTest, MacrosRun) {
  // Four moments for each of two hosts make eight rows. `at`, `epoch` and `nano` hold the same
  // moment in three forms, for the macros of each kind, and `AT TIME ZONE 'UTC'` keeps `at`
  // independent of the session's zone. The value is the epoch modulo 100, with 0.5 more for `b`:
  // 1600000019 gives 19 and 19.5.
  MUST(database.Open()->Exec({}, R"(
      CREATE TABLE m (at TIMESTAMP, epoch BIGINT, nano BIGINT, host TEXT, value REAL);
      INSERT INTO m SELECT to_timestamp(t) AT TIME ZONE 'UTC', t, t * 1000000000, host, t % 100 + bonus
        FROM (VALUES (1599999999::bigint), (1600000001), (1600000019), (1600000021)) AS times (t),
             (VALUES ('a', 0), ('b', 0.5)) AS hosts (host, bonus))"));
  sqleng::testkit::ExpectMacrosToRun([this](std::string_view sql) { return Answer(sql, "time_series"); });
}

TEST_F(PostgresQueriesTest, SaysWhatIsWrong) {
  EXPECT_EQ(Answer("SELECT missing"), "db query error: column \"missing\" does not exist");
  EXPECT_EQ(Answer("SELECT $__foo(x)"), "interpolation failed: unknown macro \"__foo\"");

  // Nine rows are produced, but the limit of 3 from `cfg` cuts them off, and a notice in the
  // frame's metadata says so.
  const std::string_view many = "SELECT generate_series(1, 9) AS n";
  EXPECT_EQ(Answer(many), "n 1 2 3");
  EXPECT_EQ(Ask(many).Frames->at(0)->Meta->Notices.at(0).Text,
            "Results have been limited to 3 because the SQL row limit was reached");
}

TEST_F(PostgresQueriesTest, NeitherFallsBackToPlainTextNorLogsThePassword) {
  const testkit::LogCapture log;
  const testkit::ScopedProcessSettings process;
  // The connection string is logged only in this environment, so without it there would be nothing
  // to look at.
  process->Env = setting::Dev;
  // The quote makes the escaped password differ from the raw one. Looking for `cret` below finds
  // either form in the log.
  settings.DecryptedSecureJSONData = {{"password", "se'cret"}};
  // Without a mode, `require` applies. A server without SSL must then lead to an error and not to
  // an unencrypted connection.
  settings.JSONData = "{}";
  EXPECT_THAT(Answer("SELECT 1"), HasSubstr("server does not support SSL"));
  // That ` host=` follows right after the mask shows that the whole password was replaced, up to
  // its closing quote.
  EXPECT_THAT(log.Find("getEngine").at(0).at("connection"), HasSubstr("password='xxxxx' host="));
  EXPECT_THAT(text::Join(log.Lines(), "\n"), Not(HasSubstr("cret")));
}

TEST_F(RealPostgresTest, ProvesItselfWithStoredCertificates) {
  // One authority issues the certificates of both sides, so its root lets the client check the
  // server and the server check the client.
  const net::testkit::Authority authority;
  const net::testkit::Credentials own = authority.Issue();
  const net::testkit::Credentials client = authority.Issue();
  sql::testkit::Server server("postgres");
  // The `hostssl` line admits only TLS connections, and only with a client certificate that the
  // root has signed. With `trust` no password is asked for.
  server.Start({"--ssl=on", "--ssl_cert_file=" + server.WriteFile("own.pem", own.Certificate),
                "--ssl_key_file=" + server.WriteFile("own.key", own.Key),
                "--ssl_ca_file=" + server.WriteFile("root.pem", authority.Root()),
                "--hba_file=" + server.WriteFile("hba", "hostssl all all all trust clientcert=verify-ca")});
  Use(server.Host(), "postgres");
  settings.JSONData = R"({"sslmode": "verify-full", "tlsConfigurationMethod": "file-content"})";

  settings.DecryptedSecureJSONData = {
      {"tlsCACert", authority.Root()}, {"tlsClientCert", client.Certificate}, {"tlsClientKey", client.Key}};
  // `pg_stat_ssl` has a row for each connection, so this asks the server whether the very
  // connection in use is encrypted.
  EXPECT_EQ(Answer("SELECT ssl FROM pg_stat_ssl WHERE pid = pg_backend_pid()"), "ssl true");
  // The root of an unrelated authority makes the client refuse the server.
  settings.DecryptedSecureJSONData["tlsCACert"] = net::testkit::Authority().Root();
  EXPECT_THAT(Answer("SELECT 1"), HasSubstr("certificate verify failed"));
  // Now the client accepts the server again but shows no certificate of its own, and it is the
  // server that refuses.
  settings.DecryptedSecureJSONData = {{"tlsCACert", authority.Root()}};
  EXPECT_THAT(Answer("SELECT 1"), HasSubstr("connection requires a valid client certificate"));
}

/// The whole server with a data source. Its own database is of each kind in turn.
class PostgresOnConsoleTest : public testkit::ConsoleTest {
 protected:
  // The data source leads to the same database that `db` opens, so the tests can watch the
  // server's locks and connections from outside.
  PostgresOnConsoleTest() { EXPECT_THAT(admin.Post("/api/datasources", DataSource(0)), Answered(200)); }

  std::string DataSource(int maxConnections) const {
    return text::Format(R"({"name": "pg", "uid": "pg", "type": "postgres", "access": "proxy", "url": "%s", "user": "%s",
                            "database": "%s",
                            "jsonData": {"sslmode": "disable", "maxOpenConns": %d}})",
                        database.Host, database.User, database.Name, maxConnections);
  }

  /// Keeps the statements of `Request` from ending.
  void Hold() {
    // Takes advisory lock 1 for itself alone, while the statements of `Request` ask for it in
    // shared mode and have to wait. Shared holders don't exclude each other, so both can go on
    // once it is free.
    holder = MUST(db->Begin(ctx));
    MUST(holder->Exec(ctx, "SELECT pg_advisory_xact_lock(1)"));
  }

  // The lock belongs to the transaction, so ending that gives it back.
  void Release() { MUST(holder->Rollback()); }

  // Asks again and again until exactly `count` statements wait for an advisory lock in this
  // database; locks in other databases don't count. If that number is not reached, the query fails
  // after 60 seconds and `MUST` with it.
  void AwaitHeld(int64_t count) {
    const CancelScope limited = ctx.WithTimeout(60s);
    while (MUST(db->QueryValue(limited,
                               "SELECT COUNT(*) FROM pg_locks WHERE locktype = 'advisory' AND NOT granted AND "
                               "database = (SELECT oid FROM pg_database WHERE datname = current_database())"))
               .Int() != count) {
    }
  }

  void StartRequest(tasks::Group& group) {
    // The task works on its own copy of `admin`, so several requests can be under way at once.
    group.Start([caller = admin](const Context&) mutable -> Result<> {
      EXPECT_THAT(caller.Post("/api/ds/query", Request), Answered(200, Results));
      return {};
    });
  }

  static constexpr const char* Request = R"json({"from": "1600000000000", "to": "1600000060000", "queries": [
      {"refId": "A", "datasource": {"uid": "pg"}, "format": "table",
       "rawSql": "SELECT 'a' AS x FROM pg_advisory_xact_lock_shared(1)"},
      {"refId": "B", "datasource": {"uid": "pg"}, "format": "table",
       "rawSql": "SELECT 'b' AS x FROM pg_advisory_xact_lock_shared(1)"}]})json";
  static constexpr std::string_view Results = R"({"results": {"A": {"frames": [{"data": {"values": [["a"]]}}]},
                                                              "B": {"frames": [{"data": {"values": [["b"]]}}]}}})";

  const sql::testkit::TestDatabase database{"postgres"};
  const std::unique_ptr<sql::DB> db = database.Open();
  std::unique_ptr<sql::Tx> holder;
  testkit::Caller admin = console.As(console.Admin());
};
ON_ALL_DATABASES(PostgresOnConsoleTest);

TEST_P(PostgresOnConsoleTest, RunsTheQueriesOfARequestAtOnce) {
  Hold();
  tasks::Group group(ctx);
  StartRequest(group);
  // Both statements must be waiting at the same time. If the server ran them in turn, the first
  // would keep the second from starting and the count would stay at 1.
  AwaitHeld(2);
  Release();
  EXPECT_OK(group.Wait());
}

TEST_P(PostgresOnConsoleTest, EndsTheStatementsOfAClientThatLeaves) {
  Hold();
  const testkit::Account account = console.Admin();
  const CancelScope leaving = ctx.WithCancel();
  tasks::Group group(ctx);
  group.Start([&](const Context&) -> Result<> {
    // Built by hand because the request has to hang on `leaving`, which the test cancels on its
    // own while `ctx` goes on.
    http::Request request =
        MUST(http::NewRequest(leaving, "POST", text::Format("http://%s/api/ds/query", console.Address()), Request));
    request.Header.Set("Content-Type", "application/json");
    request.Header.Set("Authorization", http::BasicAuthorization(account.Login, account.Password));
    EXPECT_FAILS(http::Client{}.Do(std::move(request)), ErrCanceled);
    return {};
  });
  AwaitHeld(2);
  leaving.Cancel();
  // The lock is still held, so no statement can have got it. The count falls to 0 only if the
  // server has ended both of them.
  AwaitHeld(0);
  EXPECT_OK(group.Wait());
}

TEST_P(PostgresOnConsoleTest, AnEditFailsNoQueryThatHadBegun) {
  const auto edit = [&](int maxConnections) {
    EXPECT_THAT(admin.Put("/api/datasources/uid/pg", DataSource(maxConnections)), Answered(200));
    console.Clock.Advance(10s);  // Until then the server goes on with the data source that it knows.
  };
  // With a single connection, just one of the two statements can get as far as the lock.
  edit(1);
  Hold();
  tasks::Group group(ctx);
  StartRequest(group);
  AwaitHeld(1);  // The other query waits for the connection.
  edit(2);
  StartRequest(group);
  // One statement still waits on the only connection of the old settings, and two more on the
  // connections of the new ones. The second query of the first request starts only after
  // `Release`, when its data source has long been replaced, and must succeed all the same.
  AwaitHeld(3);
  Release();
  EXPECT_OK(group.Wait());
}

TEST_P(PostgresOnConsoleTest, ADeletedDataSourceKeepsNoConnections) {
  // The connection that asks is left out by its `pid`. Any other one from `db` would count, so
  // this must not be used while `Hold` is in force.
  const auto awaitNoConnections = [&] {
    const CancelScope limited = ctx.WithTimeout(60s);
    while (MUST(db->QueryValue(limited,
                               "SELECT COUNT(*) FROM pg_stat_activity WHERE datname = current_database() AND "
                               "pid <> pg_backend_pid()"))
               .Int() != 0) {
    }
  };
  for (const std::string_view deleted : {"uid/pg", "name/pg"}) {
    // Opens connections first, so that the deletion has something to close.
    EXPECT_THAT(admin.Post("/api/ds/query", Request), Answered(200, Results));
    EXPECT_THAT(admin.Delete(text::Concat("/api/datasources/", deleted)), Answered(200));
    awaitNoConnections();

    // For a few seconds the server goes on with the one that it knows.
    EXPECT_THAT(admin.Post("/api/datasources", DataSource(0)), Answered(200));
    EXPECT_THAT(admin.Post("/api/ds/query", Request), Answered(200, Results));
    console.Clock.Advance(10s);
    // The query just made may have opened connections through the data source that was still
    // known. They must go too, once the clock has passed that time.
    awaitNoConnections();
  }

  // Deleting an organisation must close the connections of its data sources as well. The UID `pg`
  // can be taken again because it belongs to another organisation.
  const int64_t org = console.NewOrg("Other");
  testkit::Caller other = console.As(console.NewUser("otto", "Admin", org));
  EXPECT_THAT(other.Post("/api/datasources", DataSource(0)), Answered(200));
  EXPECT_THAT(other.Post("/api/ds/query", Request), Answered(200, Results));
  EXPECT_THAT(admin.Delete(text::Format("/api/orgs/%d", org)), Answered(200));
  awaitNoConnections();
}

}  // namespace
}  // namespace lumeris::postgres
