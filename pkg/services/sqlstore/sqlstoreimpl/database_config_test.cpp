/*
 * Checks the path from settings text to the driver's text, mostly through Build, which reads the
 * configuration and writes the connection string in one go. Expected texts are compared whole,
 * PostgreSQL's values are also read back by its own option parser, and the TLS settings are looked
 * up where MySQL's driver finds them. The last two tests cover PrepareSQLiteFile, which takes such
 * a text and makes or inspects the file. Files live in a temporary folder of each test.
 */
#include "pkg/services/sqlstore/sqlstoreimpl/database_config.h"

#include <sys/stat.h>

#include <climits>

#include "base/net/testkit/certificates.h"
#include "base/os/file.h"
#include "base/sql/mysql/tls.h"
#include "base/sql/postgres/options.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlite_file.h"
#include "pkg/setting/cfg.h"

namespace lumeris::sqlstore {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Pair;
using ::testing::StartsWith;

class DatabaseConfigTest : public ::testing::Test {
 protected:
  // Puts the keys under [database] and turns on the one named toggle at most. Errors of reading
  // and of building both come back through the result.
  Result<std::string> Build(const std::string& keys, std::string_view toggle = "") const {
    setting::Cfg cfg;
    cfg.Raw = MUST(ini::Document::Parse("[database]\n" + keys));
    cfg.DataPath = folder.Path();
    cfg.IsFeatureToggleEnabled = [toggle](std::string_view name) { return name == toggle; };
    return BuildConnectionString(TRY(ReadConfig(cfg)), cfg);
  }

  const lumeris::testkit::TempFolder folder;
};

TEST_F(DatabaseConfigTest, HugeNumbersDoNotWrapAround) {
  setting::Cfg cfg;
  // The number is 2^32 + 1, which a cast to 32 bits would turn into a harmless-looking 1.
  cfg.Raw = MUST(ini::Document::Parse("[database]\nmax_open_conn = 4294967297\nconn_max_lifetime = 4294967297"));
  const DatabaseConfig config = MUST(ReadConfig(cfg));
  EXPECT_EQ(config.MaxOpenConn, INT_MAX);
  EXPECT_EQ(config.ConnMaxLifetime, INT_MAX);
  // The key is absent, so this is the default.
  EXPECT_EQ(config.MaxIdleConn, 2);
}

TEST_F(DatabaseConfigTest, BuildsConnectionStrings) {
  const std::string mysqlOptions = "?collation=utf8mb4_unicode_ci&allowNativePasswords=true";
  const std::string noFiles = " sslcert='' sslkey='' sslrootcert=''";
  // Beside the plain defaults, the cases show which setting wins: a connection string beats the
  // type, and a URL leaves connection_string unread. They also show that the escaped "p%40ss"
  // reaches MySQL as "p@ss", and that "a+b" reaches PostgreSQL as a quoted 'a b'.
  const std::pair<std::string, std::string> cases[] = {
      {"type = sqlite3", "file:" + folder / "data/zephrin.db?cache=private&mode=rwc"},
      {"url = sqlite3:///?a=1&a=2\ncache_mode = shared\npath = " + folder / "x.db",
       "file:" + folder / "x.db?cache=shared&mode=rwc&a=1&a=2"},
      {"type = anything\nconnection_string = as it is\nssl_mode = true", "as it is"},
      {"type = mysql\nhost = /run/my.sock\nuser = me\nname = db", "me:@unix(/run/my.sock)/db" + mysqlOptions},
      {"url = mysql://me:p%40ss@db:3306/a/b?x=1\nconnection_string = unread\nisolation_level = READ-COMMITTED",
       "me:p@ss@tcp(db:3306)/a" + mysqlOptions + "&tx_isolation=%27READ-COMMITTED%27&x=1"},
      {"type = postgres\nname = db", "user='' password='' host=127.0.0.1 port=5432 dbname=db" + noFiles},
      {"type = postgres\nhost = db1,db2:5432,5433\nname = db",
       "user='' password='' host=db1,db2 port=5432,5433 dbname=db" + noFiles},
      {"url = postgres://me:pw@[::1]/db?application_name=a+b\nssl_mode = require",
       "user=me password=pw host=::1 port=5432 dbname=db sslmode=require" + noFiles + " application_name='a b'"},
  };
  for (const auto& [keys, expected] : cases) {
    EXPECT_EQ(MUST(Build(keys)), expected);
  }
  // The first case made this folder for the default path, although no database was opened.
  EXPECT_OK(os::Stat(folder / "data"));
  EXPECT_THAT(MUST(Build("type = mysql", "newDBLibrary")), ::testing::EndsWith("&parseTime=true"));
  EXPECT_FAILS(Build("type = mssql"), "unknown database type: mssql");
  EXPECT_FAILS(Build("type = postgres\nhost = [::1"), StartsWith("invalid host specifier '[::1': "));
  // Whole URLs or accounts pasted as the host: the message has to begin at the server's name and
  // leave the password out.
  for (const std::string host : {"postgres://ann:secret@db:5432/x", "postgres://secret,x@db", "ann:secret@db:5432"}) {
    EXPECT_FAILS(Build("type = postgres\nhost = " + host),
                 testing::AllOf(StartsWith("invalid host specifier 'db"), testing::Not(HasSubstr("secret"))));
  }
}

TEST_F(DatabaseConfigTest, ThePostgresClientReadsBackWhatWasSet) {
  // Each pair holds what the operator writes and what the client should read. The first three
  // values have to arrive unchanged, while the last two carry the operator's own escape or quotes,
  // which the client takes off.
  const std::pair<std::string, std::string> passwords[] = {
      {"", ""},
      {"it's", "it's"},
      {R"(two \words' here)", R"(two \words' here)"},
      {R"(escaped\ blank)", "escaped blank"},
      {"'already quoted'", "already quoted"},
  };
  for (const auto& [written, meant] : passwords) {
    const auto options = MUST(sql::postgres::ParseOptions(
        MUST(Build("type = postgres\nname = my db\nca_cert_path = /a b.pem\npassword = `" + written + "`"))));
    EXPECT_THAT(options, Contains(Pair("password", meant)));
    EXPECT_THAT(options, Contains(Pair("dbname", "my db")));
    // An empty value written without quotes could swallow the setting after it.
    EXPECT_THAT(options, Contains(Pair("sslkey", "")));
    EXPECT_THAT(options, Contains(Pair("sslrootcert", "/a b.pem")));
  }
}

TEST_F(DatabaseConfigTest, AFaultyURLDoesNotGiveItsPasswordAway) {
  // Each password holds a character that breaks the URL at a different place. "zz" is looked for
  // as well, because the parser quotes just the faulty escape "%zz".
  for (const std::string password : {"secret/x", "secret#x", "secret x", "secret%zz", "secret?x", "secret\"x"}) {
    const auto built = Build("url = `mysql://me:" + password + "@db/name`");
    EXPECT_FAILS(built, StartsWith("the database url cannot be parsed: "));
    EXPECT_FAILS(built, ::testing::Not(::testing::AnyOf(HasSubstr("secret"), HasSubstr("zz"))));
  }
}

TEST_F(DatabaseConfigTest, RegistersTheTLSSettingsOfMySQL) {
  const net::testkit::Authority authority;
  // Each step below mends one fault to reach the next check: first no file, then a file without a
  // certificate, then no server name.
  const std::string keys = "type = mysql\nssl_mode = true\nca_cert_path = " + folder / "root.pem";
  EXPECT_FAILS(Build(keys), StartsWith("could not read DB CA Cert path"));
  folder.Write("root.pem", "nothing");
  EXPECT_FAILS(Build(keys), HasSubstr("holds no PEM certificate"));
  folder.Write("root.pem", authority.Root());
  EXPECT_FAILS(Build(keys), "server_cert_name is missing. Consider using ssl_mode = skip-verify");
  // The second ssl_mode overrides the first, and then the missing server name is accepted.
  EXPECT_OK(Build(keys + "\nssl_mode = skip-verify"));

  // This succeeds although neither client file exists yet, since they are read only on demand.
  EXPECT_THAT(MUST(Build(keys + "\nserver_cert_name = db.example.org\nclient_cert_path = " + folder / "client.pem" +
                         "\nclient_key_path = " + folder / "client.key")),
              ::testing::EndsWith("&tls=custom"));
  const sql::mysql::TLSSettings settings = *MUST(sql::mysql::FindTLS("custom"));
  EXPECT_EQ(settings.Config.ServerName, "db.example.org");
  // The registration before this one skipped verification, so this also proves that the name
  // "custom" was taken over.
  EXPECT_FALSE(settings.Config.InsecureSkipVerify);
  EXPECT_FAILS(settings.LoadClientCertificate(), os::ErrNotExist);
  const net::testkit::Credentials client = authority.Issue();
  folder.Write("client.pem", client.Certificate);
  folder.Write("client.key", client.Key);
  // The same function failed above and works now, so it reads the files anew at each call.
  EXPECT_OK(settings.LoadClientCertificate());
}

TEST_F(DatabaseConfigTest, MakesOnlyTheSQLiteFileThatWillBeOpened) {
  const lumeris::testkit::CapturedLog log;
  // None of these may create a file: two live in memory, one is read-only, and the last is a bare
  // path without "file:".
  for (const std::string& harmless : {std::string("file::memory:?cache=shared"), "file:" + folder / "a?mode=memory",
                                      "file:" + folder / "b?mode=ro", folder / "c"}) {
    EXPECT_OK(PrepareSQLiteFile(harmless, log));
  }
  EXPECT_THAT(MUST(os::ReadDirectory(folder.Path())), IsEmpty());

  // The mask belongs to the whole process, so it is fixed for a predictable result and put back at
  // once. With 022, a file made with the usual 0666 would end up as 0644 and fail the check for
  // 0640.
  const mode_t before = umask(022);
  EXPECT_OK(PrepareSQLiteFile("file://" + folder / "my%20own.db?cache=private", log));
  umask(before);
  // The "%20" of the URI has to be decoded, or the file would get another name than the one SQLite
  // opens.
  EXPECT_EQ(MUST(os::Stat(folder / "my own.db")).Permissions, 0640U);
  // The folder "no" does not exist, and it is not made here.
  EXPECT_FAILS(PrepareSQLiteFile("file:" + folder / "no/x.db", log),
               StartsWith("failed to create SQLite database file"));
}

TEST_F(DatabaseConfigTest, WarnsOfAnSQLiteFileThatOthersMayUse) {
  const lumeris::testkit::CapturedLog log;
  const std::string file = folder.Write("x.db", "");
  // Only bits beyond 0640 matter: 0600 is stricter and stays quiet, 0644 lets others read, and
  // 0660 lets the group write. Hence exactly two warnings, in this order.
  for (const unsigned permissions : {0600, 0640, 0644, 0660}) {
    MUST(os::ChangePermissions(file, permissions));
    EXPECT_OK(PrepareSQLiteFile("file:" + file, log));
  }
  EXPECT_THAT(log.Lines(), ElementsAre(HasSubstr("mode=0644 expected=0640"), HasSubstr("mode=0660")));
}

}  // namespace
}  // namespace lumeris::sqlstore
