/*
 * Checks that dumps load again and that scripts are split as each database reads them. DumpTest
 * stores three entries before each of its tests; the dumps are then loaded into a fresh database,
 * through the engine's import or the database's own client, and compared with the source. The
 * standalone tests cover the PostgreSQL search path, the exact text of a dump, and the script
 * reader with its size limit.
 */
#include "base/os/file.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "brelko/schema/script_reader.h"
#include "brelko/testkit/engines.h"

namespace lumeris::brelko {
namespace {

using sql::testkit::TestDatabase;
using testing::HasSubstr;

// Has a field for each kind of value that a dump renders in its own way: numbers, text, bytes,
// truth values, an optional that may be null, and times with and without a zone.
struct Entry {
  int64_t Number = 0;
  std::string Body;
  Bytes Data;
  bool Done = false;
  double Weight = 0;
  std::optional<int> Rank;
  Time Written;
  Time Zoned;

  bool operator==(const Entry&) const = default;
};
DESCRIBE(Entry, FIELD(Number, .orm = "pk autoincr"), FIELD(Body, .orm = "text"), FIELD(Data), FIELD(Done),
         FIELD(Weight), FIELD(Rank, .orm = "index"), FIELD(Written, .orm = "utc"), FIELD(Zoned, .orm = "timestampz"));

// Late enough in the evening that a zone one hour ahead shows the next day, which the header test
// relies on.
const Time Summer = Time::FromCivil({2024, 7, 5, 23, 8, 9}, Zone::UTC());

/// Loads a dump with the database's own command-line client.
lumeris::testkit::Outcome LoadWithClient(const TestDatabase& database, const std::string& dump) {
  const auto [host, port, found] = text::Cut(database.Host, ":");
  // The clients must stop and report failure at the first bad statement, or a broken dump would
  // pass: -bail does this for sqlite3 and ON_ERROR_STOP for psql. With -X, psql ignores its
  // startup file.
  std::vector<std::string> client{"sqlite3", "-bail", database.Name};
  if (database.IsPostgres()) {
    client = {"psql", "-X", "-v", "ON_ERROR_STOP=1", "-d", database.DataSource};
  } else if (database.IsMySQL()) {
    // The client accepts --no-defaults only as its first option; it keeps local option files from
    // changing the outcome.
    client = {"mariadb",
              "--no-defaults",
              "--default-character-set=utf8mb4",
              text::Concat("--host=", host),
              text::Concat("--port=", port),
              "--user=" + database.User,
              database.Name};
  }
  return lumeris::testkit::Run({.Arguments = client, .Input = dump});
}

class DumpTest : public testkit::EngineTest {
 protected:
  void SetUp() override {
    ASSERT_OK(engine->Sync2({Entry{}}));
    // Taken by reference because Insert writes the new key into the entry; entries then hold the
    // numbers 1 to 3 and can be compared with the rows read back.
    for (Entry& entry : entries) {
      ASSERT_OK(engine->Insert(entry));
    }
  }

  void ExpectSameRows(Engine& copy) {
    // Sorted by key, as a query without an order promises none.
    EXPECT_TRUE(MUST(copy.Asc("number").Find<Entry>()) == entries) << copy.DriverName();
    Entry next;
    ASSERT_OK(copy.Insert(next));
    // The copy's rows were loaded with explicit keys 1 to 3. Getting 4 shows that its counter has
    // moved past them.
    EXPECT_EQ(next.Number, 4);
  }

  // The first entry mixes quotes, comment marks, line breaks and a final backslash into its text,
  // and has a fraction of a second in Zoned. The second has a text that looks like a number, which
  // must keep its zeros, and a very large float. The third has only default values, with a null
  // Rank.
  std::vector<Entry> entries = {
      {.Body = "\\'); DROP TABLE entry; -- ?`\"ü\r\n/* $$ \\",
       .Data = {0, 39, 92, 255},
       .Done = true,
       .Weight = -1.5e-7,
       .Rank = -3,
       .Written = Summer,
       .Zoned = Summer + 250ms},
      {.Body = "007", .Weight = 1e21},
      {},
  };
};
ON_ALL_DATABASES(DumpTest);

TEST_P(DumpTest, ImportRestoresTheFile) {
  const lumeris::testkit::TempFolder folder;
  ASSERT_OK(engine->DumpAllToFile(folder / "dump.sql"));
  EXPECT_EQ(MUST(os::Stat(folder / "dump.sql")).Permissions, 0600);

  const TestDatabase other(GetParam());
  const auto copy = MUST(NewEngine(other.Driver, other.DataSource));
  // One result for each statement: one table, one index and three rows make 5, and PostgreSQL's
  // setval makes 6.
  EXPECT_EQ(MUST(copy->ImportFile(folder / "dump.sql")).size(), database.IsPostgres() ? 6 : 5);
  ExpectSameRows(*copy);
}

TEST_P(DumpTest, EveryDatabasesClientLoadsADumpMadeForIt) {
  // Described by the mapping of Entry and not read from the source's catalogue, so one description
  // serves every target.
  const Table mapped = MUST(engine->MapType(records::TypeOf<Entry>()));
  for (const std::string_view target : sql::testkit::AllDrivers) {
    io::StringWriter dump;
    ASSERT_OK(engine->DumpTables({mapped}, dump, target));
    const TestDatabase other(target);
    const auto outcome = LoadWithClient(other, dump.Text);
    ASSERT_EQ(outcome.Status, 0) << outcome.Output << dump.Text;
    ExpectSameRows(*MUST(NewEngine(other.Driver, other.DataSource)));
  }
}

TEST_P(DumpTest, KeepsDatesClockTimesDecimalsAndZeroBytes) {
  // Leaves shift as the only table for DumpAll to find.
  ASSERT_OK(engine->DropTables({Entry{}}));
  ASSERT_OK(engine->Exec("CREATE TABLE shift (starts_on DATE, starts_at TIME, pay DECIMAL(10,2), note TEXT)"));
  // PostgreSQL holds no zero bytes in texts.
  const std::string note = database.IsPostgres() ? "ab" : std::string("a\0b", 3);
  // The note is bound as an argument. Its explicit length of 3 keeps the zero byte, at which a
  // plain literal would end.
  ASSERT_OK(engine->Exec("INSERT INTO shift VALUES ('2024-03-05', '07:08:09', 12.25, ?)", note));
  io::StringWriter dump;
  ASSERT_OK(engine->DumpAll(dump));
  // The time must appear without a date and the decimal without quotes.
  EXPECT_THAT(dump.Text, HasSubstr(" '07:08:09', 12.25, "));

  const TestDatabase other(GetParam());
  const auto outcome = LoadWithClient(other, dump.Text);
  ASSERT_EQ(outcome.Status, 0) << outcome.Output;
  EXPECT_EQ(MUST(MUST(NewEngine(other.Driver, other.DataSource))->Query("SELECT * FROM shift")),
            MUST(engine->Query("SELECT * FROM shift")));
}

TEST_P(DumpTest, ImportStopsAtTheFirstFailure) {
  // The first statement removes one of three entries and the empty one is skipped. The third
  // fails, so the last DELETE never runs and two entries remain; the first deletion is not undone.
  io::StringReader script("DELETE FROM entry WHERE number = 1;\n;nonsense; DELETE FROM entry");
  EXPECT_FALSE(engine->Import(script).Ok());
  EXPECT_EQ(MUST(engine->Count(Entry{})), 2);
}

TEST(PostgresDumpTest, WithoutASchemaTakesTheTablesOfTheSearchPath) {
  const TestDatabase database("postgres");
  const auto engine = MUST(NewEngine(database.Driver, database.DataSource));
  engine->SetSchema("");
  // Two schemas have a table called near, but only the one in the default schema is on the search
  // path. The dump must hold that one, with its column n, and not other.far.
  ASSERT_OK(
      engine->Exec("CREATE TABLE near (n INTEGER); INSERT INTO near VALUES (7); CREATE SCHEMA other;"
                   "CREATE TABLE other.near (m INTEGER); CREATE TABLE other.far (m INTEGER)"));
  io::StringWriter dump;
  ASSERT_OK(engine->DumpAll(dump));

  const TestDatabase other("postgres");
  ASSERT_EQ(LoadWithClient(other, dump.Text).Status, 0) << dump.Text;
  const auto copy = MUST(NewEngine(other.Driver, other.DataSource));
  EXPECT_EQ(MUST(copy->DBMetas()).size(), 1);
  EXPECT_EQ(MUST(copy->Query("SELECT * FROM near")), MUST(engine->Query("SELECT * FROM near")));
}

TEST(DumpTextTest, HeaderTargetsAndTextsInNumericColumns) {
  lumeris::testkit::ManualClock clock(Summer);
  const auto engine = testkit::EngineWithDialect("sqlite3");
  engine->SetClock(clock);
  // One hour ahead of UTC turns 23:08:09 on 5 July into 00:08:09 on 6 July in the header.
  engine->SetTZLocation(Zone::Fixed(3600));
  // SQLite accepts text in an INTEGER column, and free has no type at all, so quoting has to
  // follow the values. In the BOOL column 2 becomes 1 and -1 becomes 0.
  ASSERT_OK(
      engine->Exec("CREATE TABLE a (n INTEGER, ok BOOL, free); CREATE TABLE b (n INTEGER);"
                   "INSERT INTO a VALUES ('1); DROP TABLE b; --', 2, '007'), (NULL, -1, -5)"));
  io::StringWriter dump;
  // The unknown target fails before the header is written; otherwise the text compared below would
  // begin with two headers.
  EXPECT_FAILS(engine->DumpAll(dump, "paper"), "Unsupported database type");
  ASSERT_OK(engine->DumpAll(dump, "oracle"));
  EXPECT_EQ(dump.Text,
            "/*Generated by brelko v0.8.0.1015 2024-07-06 00:08:09, from sqlite3 to ORACLE*/\n\n"
            "CREATE TABLE [a] ([n] NUMBER NULL, [ok] NUMBER NULL, [free]  NULL);\n"
            "INSERT INTO [a] ([n], [ok], [free]) VALUES ('1); DROP TABLE b; --', 1, '007');\n"
            "INSERT INTO [a] ([n], [ok], [free]) VALUES (NULL, 0, -5);\n\n"
            "CREATE TABLE [b] ([n] NUMBER NULL);\n");
}

Result<std::string> Statements(std::string_view dbType, std::string script) {
  io::StringReader source(std::move(script));
  schema::ScriptReader reader(source, dbType);
  std::vector<std::string> statements;
  while (const auto statement = TRY(reader.Next())) {
    statements.push_back(*statement);
  }
  return text::Join(statements, "|");
}

TEST(ScriptReaderTest, SplitsAsEachDatabaseReads) {
  const char* cases[][3] = {
      {"sqlite3", " a;\r\n; b ", "a|b"},
      {"sqlite3", R"(';''\';"x;";`;`;[;];z)", R"(';''\'|"x;"|`;`|[;]|z)"},
      {"sqlite3", "a -- it's;\nb; /* /* ; */ c; 'open;", "a -- it's;\nb|/* /* ; */ c|'open;"},
      {"mysql", R"('\';';"\";";'\\';z)", R"('\';'|"\";"|'\\'|z)"},
      {"mysql", "1--1; # it's;\n2; -- ;\n3", "1--1|# it's;\n2|-- ;\n3"},
      {"postgres", R"(date'\';E'''\';';a[1;z)", R"(date'\'|E'''\';'|a[1|z)"},
      {"postgres", "$$;$$;$f$ $$; $f$;a$b$;$1$;/* /* */ ; */", "$$;$$|$f$ $$; $f$|a$b$|$1$|/* /* */ ; */"},
  };
  for (const auto& [dbType, script, expected] : cases) {
    EXPECT_EQ(MUST(Statements(dbType, script)), expected);
  }
}

TEST(ScriptReaderTest, RefusesOnlyStatementsOverTheLimit) {
  // Exactly at the limit: the two quotes take up the 2 subtracted. The semicolons are inside the
  // quotes and split nothing.
  const std::string longest = "'" + std::string(schema::ScriptReader::MaxStatementSize - 2, ';') + "'";
  // Five rounds exceed the limit in total, which shows that it applies to each statement and not
  // to the script.
  EXPECT_TRUE(MUST(Statements("sqlite3", text::Repeat("a;" + longest + ";", 5) + "z")) ==
              text::Repeat("a|" + longest + "|", 5) + "z");
  EXPECT_FAILS(Statements("sqlite3", "a;" + longest + "x;b"), HasSubstr("longer than 65536 bytes"));
}

}  // namespace
}  // namespace lumeris::brelko
