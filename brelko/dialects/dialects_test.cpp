/*
 * Pins down the exact SQL text and parse results of the registered dialects and drivers. Most
 * tests walk a table of cases, with columns and tables built from mapping tags by two helpers, and
 * compare whole strings, so a changed space in the generated SQL fails them. The last test runs
 * the Oracle catalogue code against ordinary tables that carry the catalogue's names, then drops
 * one of them, so its steps depend on their order.
 */
#include "base/text/strings.h"
#include "brelko/dialects/oracle.h"
#include "brelko/mapping/tag.h"
#include "brelko/registry.h"
#include "brelko/testkit/engines.h"

namespace lumeris::brelko {
namespace {

using testing::ElementsAre;
using testkit::EngineWithDialect;

// Goes through the real tag reader, so a case is written as a struct tag would be. A tag that does
// not parse ends in MUST, not in a default column.
Column Tagged(std::string_view tag) {
  return MUST(ReadTag("F", SplitTag(tag))).Column;
}

Table TableOf(std::initializer_list<std::string_view> tags) {
  Table table;
  table.Name = "t";
  for (const std::string_view tag : tags) {
    table.AddColumn(Tagged(tag));
  }
  return table;
}

// The order of `dbTypes` is tied to the case columns: row[0] is the tag and row[i + 1] the type
// expected from dbTypes[i]. A dialect added to one has to be added at the same place in the other.
TEST(DialectTextTest, ColumnTypes) {
  const char* dbTypes[] = {"sqlite3", "mysql", "postgres", "mssql", "oracle"};
  const char* cases[][6] = {
      {"bool", "INTEGER", "TINYINT(1)", "BOOL", "BIT", "NUMBER"},
      {"int(11)", "INTEGER", "INT(11)", "INTEGER", "INT", "NUMBER(11)"},
      {"bigint autoincr", "INTEGER", "BIGINT(20)", "BIGSERIAL", "BIGINT", "NUMBER"},
      {"serial", "INTEGER", "INT", "SERIAL", "INT", "NUMBER"},
      {"decimal(10,2)", "NUMERIC", "DECIMAL(10,2)", "DECIMAL(10,2)", "DECIMAL(10,2)", "NUMBER(10,2)"},
      {"double", "REAL", "DOUBLE", "DOUBLE PRECISION", "REAL", "NUMBER"},
      {"varchar(255)", "TEXT", "VARCHAR(255)", "VARCHAR(255)", "VARCHAR(255)", "VARCHAR2(255)"},
      {"mediumtext", "TEXT", "MEDIUMTEXT", "TEXT", "VARCHAR(MAX)", "CLOB"},
      {"json", "TEXT", "TEXT", "JSON", "VARCHAR(MAX)", "CLOB"},
      {"uuid", "UUID", "VARCHAR(40)", "UUID", "VARCHAR(40)", "UUID"},
      {"blob", "BLOB", "BLOB", "BYTEA", "VARBINARY(50)", "BLOB"},
      {"datetime", "DATETIME", "DATETIME", "TIMESTAMP", "DATETIME", "TIMESTAMP"},
      {"timestampz", "TEXT", "CHAR(64)", "timestamp with time zone", "DATETIMEOFFSET(7)", "TIMESTAMP WITH TIME ZONE"},
  };
  for (size_t i = 0; i < std::size(dbTypes); ++i) {
    for (const auto& row : cases) {
      // The tag is parsed again for each dialect because working out a type can write to the
      // column, as when a length is filled in. A shared column would carry one dialect's length
      // over to the next.
      EXPECT_EQ(QueryDialect(dbTypes[i])->SqlType(Tagged(row[0])), row[i + 1]) << dbTypes[i] << ": " << row[0];
    }
    // The lookup is case-sensitive and expects capitals, so a caller has to convert the name
    // first.
    EXPECT_TRUE(QueryDialect(dbTypes[i])->IsReserved("WHERE"));
    EXPECT_FALSE(QueryDialect(dbTypes[i])->IsReserved("where"));
  }
}

TEST(DialectTextTest, CreateTable) {
  // The comment holds two quotes and one backslash. The tag reader keeps both quotes, and MySQL
  // then doubles each of the three characters, which gives four quotes and two backslashes in the
  // expected SQL.
  const Table single = TableOf({"id bigint pk autoincr", "ok bool default true comment('it''s\\')"});
  const Table composite = TableOf({"a int pk", "b int pk"});
  const char* cases[][3] = {
      {"sqlite3",
       "CREATE TABLE IF NOT EXISTS `t` (`id` INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL, `ok` INTEGER DEFAULT 1 NULL)",
       "CREATE TABLE IF NOT EXISTS `u` (`a` INTEGER NOT NULL, `b` INTEGER NOT NULL, PRIMARY KEY ( `a`,`b` ))"},
      {"mysql",
       "CREATE TABLE IF NOT EXISTS `t` (`id` BIGINT(20) PRIMARY KEY AUTO_INCREMENT NOT NULL,"
       " `ok` TINYINT(1) DEFAULT true NULL COMMENT 'it''''s\\\\') ENGINE=InnoDB DEFAULT CHARSET utf8mb4 "
       "ROW_FORMAT=DYNAMIC",
       "CREATE TABLE IF NOT EXISTS `u` (`a` INT NOT NULL, `b` INT NOT NULL, PRIMARY KEY ( `a`,`b` )) "
       "ROW_FORMAT=DYNAMIC"},
      {"postgres",
       R"(CREATE TABLE IF NOT EXISTS "t" ("id" BIGSERIAL PRIMARY KEY  NOT NULL, "ok" BOOL DEFAULT true NULL))",
       R"(CREATE TABLE IF NOT EXISTS "u" ("a" INTEGER NOT NULL, "b" INTEGER NOT NULL, PRIMARY KEY ( "a","b" )))"},
      {"mssql",
       R"(IF NOT EXISTS (SELECT [name] FROM sys.tables WHERE [name] = 't' ) CREATE TABLE "t")"
       R"( ("id" BIGINT PRIMARY KEY IDENTITY NOT NULL, "ok" BIT DEFAULT 1 NULL);)",
       R"(IF NOT EXISTS (SELECT [name] FROM sys.tables WHERE [name] = 'u' ) CREATE TABLE "u")"
       R"( ("a" INT NOT NULL, "b" INT NOT NULL, PRIMARY KEY ( a,b ));)"},
      {"oracle", "CREATE TABLE [t] ([id] NUMBER NOT NULL, [ok] NUMBER DEFAULT true NULL, PRIMARY KEY ( [id] ))",
       "CREATE TABLE [u] ([a] NUMBER NOT NULL, [b] NUMBER NOT NULL, PRIMARY KEY ( [a],[b] ))"},
  };
  for (const auto& [dbType, withSingleKey, withCompositeKey] : cases) {
    const auto dialect = QueryDialect(dbType);
    dialect->SetParams({{"rowFormat", "dynamic"}});
    // MySQL does not accept "fixed" as a row format and keeps the earlier value, so the expected
    // text still ends in ROW_FORMAT=DYNAMIC.
    dialect->SetParams({{"rowFormat", "fixed"}});
    EXPECT_EQ(dialect->CreateTableSql(single, "", "InnoDB", "utf8mb4"), withSingleKey);
    // The name "u" takes precedence over the table's own "t", and the empty engine and charset
    // leave their clauses out.
    EXPECT_EQ(dialect->CreateTableSql(composite, "u", "", ""), withCompositeKey);
  }
}

TEST(DialectTextTest, FiltersLeaveLiteralsAlone) {
  const Table table = TableOf({"'key' int pk"});
  // The literal holds a backquote, an (id), question marks and a doubled quote, and must come
  // through unchanged. A filter that took the doubled quote for the end of the literal would
  // number the second question mark inside it, and the real placeholders would no longer be $1 and
  // $2.
  const std::string sql = "SELECT `a`, '` (id) ?''?' FROM `t` WHERE (id) = ? AND `(id)` > ?";
  const char* cases[][2] = {
      {"mysql", "SELECT `a`, '` (id) ?''?' FROM `t` WHERE `key` = ? AND `key` > ?"},
      {"postgres", R"(SELECT "a", '` (id) ?''?' FROM "t" WHERE "key" = $1 AND "key" > $2)"},
      {"mssql", R"(SELECT "a", '` (id) ?''?' FROM "t" WHERE "key" = ? AND "key" > ?)"},
      {"oracle", "SELECT [a], '` (id) ?''?' FROM [t] WHERE [key] = :1 AND [key] > :2"},
  };
  for (const auto& [dbType, expected] : cases) {
    EXPECT_EQ(QueryDialect(dbType)->ApplyFilters(sql, &table), expected);
  }
  // Without a table there is no key to put in place of (id), and the text comes back as it was.
  EXPECT_EQ(QueryDialect("sqlite3")->ApplyFilters(sql, nullptr), sql);
}

TEST(DialectTextTest, EngineQuotesEachPart) {
  const auto engine = EngineWithDialect("oracle");
  // A name is trimmed, split at its dots and quoted part by part, with backquotes removed even if
  // one is unpaired. A name already in brackets counts as one part, so [a.b] stays whole, and a
  // blank name gives an empty string.
  const char* cases[][2] = {{" a.b ", "[a].[b]"}, {"`a`.b", "[a].[b]"}, {"[a.b]", "[a.b]"}, {"`a", "[a]"}, {" ", ""}};
  for (const auto& [name, quoted] : cases) {
    EXPECT_EQ(engine->Quote(name), quoted);
  }
  EXPECT_EQ(engine->QuoteColumns("a, t.b"), "[a],[t].[b]");
}

TEST(DataSourceTest, NamesTheDatabaseAndNeverThePassword) {
  // Each row holds driver, data source and either the database name or "error: " with the message.
  // Some messages could easily repeat the input: in "password=top secret dbname=d" the stray word
  // starts at the fourteenth character, and the error gives that position instead of the word. The
  // rows also separate dbname='', which is accepted as an empty name, from "dbname= host=h", which
  // fails.
  const char* cases[][3] = {
      {"sqlite3", "file:/d/x.db?cache=private&mode=rwc", "file:/d/x.db"},
      {"mysql", "u:p/a@ss@tcp(h:3306)/db?charset=utf8", "db"},
      {"mysql", "u:p@unix(/run/my.sock)/db", "db"},
      {"mysql", "no slash", ""},
      {"mymysql", "db/u/p/q", "db"},
      {"mymysql", "tcp*db/u/p", "error: Wrong protocol part of URI"},
      {"mymysql", "tcp:h,speed*db/u/p", "error: Unknown option: speed"},
      {"mymysql", "db/u", "error: Wrong database part of URI"},
      {"postgres", "postgres://u:p@h:1/my%20db?sslmode=disable", "my\\ db"},
      {"postgres", "postgresql://h/", "error: dbname is empty"},
      {"postgres", "postgres://u:secret@h:port/db", "error: the data source is not a valid URL"},
      {"postgres", R"( password='a dbname=no \' \\'   sslcert= dbname='my \'db' )", "my 'db"},
      {"postgres", "dbname=a dbname=b=c", "b=c"},
      {"postgres", "dbname=''", ""},
      {"postgres", "dbname= host=h", "error: dbname is empty"},
      {"postgres", "host=h", "error: dbname is empty"},
      {"postgres", "password=top secret dbname=d", "error: invalid option: at position 14"},
      {"postgres", "dbname=d password='secret", R"(error: invalid option: "password")"},
      {"postgres", "", "error: invalid options: "},
      {"mssql", "server=h; DataBase=db;user id=u;", "db"},
      {"odbc", "database =db;", "error: no db name provided"},
      {"mssql", "sqlserver://u:p@h?database=db", "db"},
      {"mssql", "sqlserver://u:secret@h:port", "error: the data source is not a valid URL"},
      {"oci8", "u/p@h:1521/db", "db"},
      {"oci8", "db", "error: dbname is empty"},
      {"goracle", "u:p@tcp(h)/db?x=1", "db"},
  };
  for (const auto& [driver, dataSource, expected] : cases) {
    const Result<Uri> uri = QueryDriver(driver)->Parse(driver, dataSource);
    EXPECT_EQ(uri ? uri->DbName : text::Concat("error: ", uri.Err().Text()), expected) << dataSource;
  }

  // The preamble is built with a count because a plain literal would end at its first zero byte.
  EXPECT_EQ(MUST(QueryDriver("pgx")->Parse("pgx", std::string(9, '\0') + "dbname=db")).DbName, "db");
  EXPECT_EQ(MUST(QueryDriver("mysql")->Parse("mysql", "/db?parseTime=true&charset=utf8")).Charset, "utf8");
  const Uri uri = MUST(QueryDriver("mymysql")->Parse("mymysql", "tcp:127.0.0.1:3306,timeout=30s*db/u/p"));
  EXPECT_THAT((std::array{uri.Proto, uri.Raddr, uri.User, uri.Passwd}), ElementsAre("tcp", "127.0.0.1:3306", "u", "p"));
  EXPECT_EQ(uri.Timeout, 30s);
}

TEST(OracleWithoutServerTest, ReadsTablesShapedLikeItsCatalogue) {
  const auto engine = EngineWithDialect("oracle");
  // The tables have just the columns that the dialect's queries select. The type 'AQ$_SUBSCRIBERS'
  // marks a column to be passed over, and 'odd' is missing from user_tables, so DBMetas never
  // meets its unknown type.
  ASSERT_OK(engine->DB().Exec({}, R"(
    CREATE TABLE user_tables (table_name);
    CREATE TABLE USER_TAB_COLUMNS (table_name, column_name, data_default, data_type, data_length, data_precision,
                                   data_scale, nullable);
    CREATE TABLE user_indexes (table_name, index_name, uniqueness);
    CREATE TABLE user_ind_columns (table_name, index_name, column_name);
    CREATE TABLE t (a);
    INSERT INTO user_tables VALUES ('t');
    INSERT INTO USER_TAB_COLUMNS VALUES ('t', 'a', 'x', 'VARCHAR2', 20, NULL, NULL, 'N'),
      ('t', 'b', NULL, 'TIMESTAMP(6)', 11, NULL, NULL, 'Y'), ('t', 'c', NULL, 'AQ$_SUBSCRIBERS', 1, NULL, NULL, 'Y'),
      ('odd', 'a', NULL, 'XMLTYPE', 1, NULL, NULL, 'Y');
    INSERT INTO user_indexes VALUES ('t', 'UQE_t_a', 'UNIQUE');
    INSERT INTO user_ind_columns VALUES ('t', 'UQE_t_a', 'a');)"));

  const Table table = MUST(engine->DBMetas()).at(0);
  EXPECT_THAT(table.ColumnsSeq(), ElementsAre("a", "b"));
  EXPECT_EQ(table.GetColumn("a")->String(engine->Dialect()), "[a] VARCHAR2(20) DEFAULT 'x' NOT NULL ");
  // The 6 comes from the parentheses in TIMESTAMP(6), not from the data_length of 11.
  EXPECT_EQ(table.GetColumn("b")->SQLType, (SQLType{"TIMESTAMP", 6}));
  // The index is filed under the short name "a", and the drop statement has to rebuild the full
  // name UQE_t_a from it.
  EXPECT_EQ(engine->Dialect().DropIndexSql("t", table.Indexes.at("a")), "DROP INDEX [UQE_t_a] ON [t]");
  EXPECT_FAILS(engine->Dialect().GetColumns({}, "odd"), "Unknown colType XMLTYPE {XMLTYPE 0 0}");

  const auto& oracle = dynamic_cast<const dialects::Oracle&>(engine->Dialect());
  // "missing" has no row in user_tables, so no drop is sent and the call succeeds. "t" has one and
  // is really dropped, which the failing SELECT confirms.
  EXPECT_OK(oracle.MustDropTable({}, "missing"));
  EXPECT_OK(oracle.MustDropTable({}, "t"));
  EXPECT_FALSE(engine->DB().Exec({}, "SELECT * FROM t").Ok());
}

}  // namespace
}  // namespace lumeris::brelko
