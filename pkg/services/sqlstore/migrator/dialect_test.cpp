/*
 * Pins the exact SQL of the three dialects, down to spaces and line breaks, without running any
 * statement. Most cases go through ExpectTexts, which creates a dialect for each driver's name and
 * compares its text; ExpectSQL does the same for a whole migration. The remaining tests cover
 * index names, NULL ordering, refusals and the lock number.
 */
#include "pkg/services/sqlstore/migrator/dialect.h"

#include "base/testkit/expect.h"
#include "pkg/services/sqlstore/migrator/migration.h"
#include "pkg/services/sqlstore/migrator/server_dialects.h"

namespace lumeris::migrator {
namespace {

const std::string Charset = " CHARACTER SET utf8mb4 COLLATE utf8mb4_unicode_ci";
// Repeats the text in CreateTableSQL, so the two must change together.
const std::string InnoDB = " ENGINE=InnoDB DEFAULT CHARSET utf8mb4 COLLATE utf8mb4_unicode_ci";

// Filled by position in the tables below, so the order of the fields matters.
struct Texts {
  std::string mysql;
  std::string postgres;
  std::string sqlite;
};

void ExpectTexts(const std::function<std::string(const Dialect&)>& write, const Texts& expected) {
  // The temporary dialect lives until the end of the full expression, so the reference stays valid
  // while `write` runs.
  EXPECT_EQ(write(*NewDialect("mysql")), expected.mysql);
  EXPECT_EQ(write(*NewDialect("postgres")), expected.postgres);
  EXPECT_EQ(write(*NewDialect("sqlite3")), expected.sqlite);
}

void ExpectSQL(const Migration& migration, const Texts& expected) {
  ExpectTexts([&](const Dialect& dialect) { return migration.SQL(dialect); }, expected);
}

TEST(DialectTest, MapsColumnTypes) {
  // BigInt without a length becomes BIGINT(20) on MySQL, while PostgreSQL writes a length only
  // when one is given. IdColumn() is SERIAL on PostgreSQL, which holds 32 bits; the wider
  // BIGSERIAL must be asked for. The last row shows that a word without a mapping passes through
  // unchanged.
  const std::pair<Column, Texts> cases[] = {
      {{"c", BigInt}, {"BIGINT(20)", "BIGINT", "INTEGER"}},
      {{"c", BigInt(11)}, {"BIGINT(11)", "BIGINT(11)", "INTEGER"}},
      {IdColumn(), {"BIGINT(20)", "SERIAL", "INTEGER"}},
      {IdColumn(BigSerial), {"BIGINT(20)", "BIGSERIAL", "INTEGER"}},
      {{"c", Int(4)}, {"INT(4)", "INTEGER", "INTEGER"}},
      {{"c", TinyInt(2)}, {"TINYINT(2)", "SMALLINT", "INTEGER"}},
      {{"c", Bool}, {"TINYINT(1)", "BOOL", "INTEGER"}},
      {{"c", NVarchar(190)}, {"VARCHAR(190)" + Charset, "VARCHAR(190)", "TEXT"}},
      {{"c", MediumText}, {"MEDIUMTEXT" + Charset, "TEXT", "TEXT"}},
      {{"c", TimestampZ}, {"CHAR(64)", "timestamp with time zone", "TEXT"}},
      {{"c", DateTime}, {"DATETIME", "TIMESTAMP", "DATETIME"}},
      {{"c", Decimal(10, 2)}, {"DECIMAL(10,2)", "DECIMAL(10,2)", "NUMERIC"}},
      {{"c", Float}, {"FLOAT", "REAL", "REAL"}},
      {{"c", Double}, {"DOUBLE", "DOUBLE PRECISION", "REAL"}},
      {{"c", MediumBlob}, {"MEDIUMBLOB", "BYTEA", "BLOB"}},
      {{"c", Bytea}, {"BLOB", "BYTEA", "BLOB"}},
      {{"c", {"JSON"}}, {"JSON", "JSON", "JSON"}},
  };
  for (const auto& [column, expected] : cases) {
    ExpectTexts([&column](const Dialect& dialect) { return dialect.SQLType(column); }, expected);
  }
}

TEST(DialectTest, SerialWordsImplyFlags) {
  // Null() is overruled by the serial type. PostgreSQL's text has no PRIMARY KEY here, unlike the
  // other two. The trailing space belongs to ColString's result.
  ExpectTexts([](const Dialect& dialect) { return dialect.ColString(Column("n", Serial).Null()); },
              {"`n` INT PRIMARY KEY AUTO_INCREMENT NOT NULL ", R"("n" SERIAL NOT NULL )",
               "`n` INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL "});
}

TEST(DialectTest, WritesOneKeyInlineAndSeveralAsAConstraint) {
  // PostgreSQL has no auto-increment word, which leaves two spaces before NOT NULL. It also turns
  // the default "0" of a Bool into FALSE, since it does not accept a number there.
  ExpectSQL(
      AddTableMigration({"t", {IdColumn(), Column("on", Bool).Null().WithDefault("0")}}),
      {"CREATE TABLE IF NOT EXISTS `t` (\n`id` BIGINT(20) PRIMARY KEY AUTO_INCREMENT NOT NULL\n"
       ", `on` TINYINT(1) NULL DEFAULT 0\n)" +
           InnoDB + ";",
       "CREATE TABLE IF NOT EXISTS \"t\" (\n\"id\" SERIAL PRIMARY KEY  NOT NULL\n, \"on\" BOOL NULL DEFAULT FALSE\n);",
       "CREATE TABLE IF NOT EXISTS `t` (\n`id` INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL\n"
       ", `on` INTEGER NULL DEFAULT 0\n);"});
  // With two keys neither column carries the key inline, and the constraint line ends without a
  // line break.
  EXPECT_EQ(
      AddTableMigration({"t", {Column("a", Int).PrimaryKey(), Column("b", Int).PrimaryKey()}}).SQL(*NewDialect(SQLite)),
      "CREATE TABLE IF NOT EXISTS `t` (\n`a` INTEGER NOT NULL\n, `b` INTEGER NOT NULL\n, PRIMARY KEY ( `a`,`b` ));");
}

TEST(DialectTest, WritesSchemaChanges) {
  // A name is enough, because these migrations read nothing else from the table.
  const Table user{"user"};
  ExpectSQL(DropIndexMigration(user, UniqueIndex({"login"})),
            {"DROP INDEX `UQE_user_login` ON `user`", R"(DROP INDEX "UQE_user_login" CASCADE)",
             "DROP INDEX `UQE_user_login`"});
  // MySQL's CHANGE has to repeat the column's type, so the migration needs the whole column and
  // not just its name.
  ExpectSQL(RenameColumnMigration(user, {"a", Int}, "b"),
            {"ALTER TABLE `user` CHANGE `a` `b` INT", R"(ALTER TABLE "user" RENAME COLUMN "a" TO "b")",
             "ALTER TABLE `user` RENAME COLUMN `a` TO `b`"});
  ExpectSQL(TableCharsetMigration("user", {{"a", Text}}),
            {"ALTER TABLE `user` DEFAULT" + Charset + ", MODIFY `a` TEXT" + Charset + " NOT NULL ;",
             R"(ALTER TABLE "user" ALTER "a" TYPE TEXT;)", "-- NOT REQUIRED"});
  // An empty text for a server counts as none, so PostgreSQL falls back to the default.
  ExpectSQL(RawSQLMigration("any").Mysql("own").Postgres(""), {"own", "any", "any"});
  ExpectSQL(RawSQLMigration().Postgres("own"), {"SELECT 0;", "own", "SELECT 0;"});
}

TEST(DialectTest, NamesIndexes) {
  // The prefix follows the kind of index, and Named replaces the column part. A name that already
  // begins with "UQE_" is used as it is, even for a plain index.
  EXPECT_EQ(PlainIndex({"a", "b"}).XName("t"), "IDX_t_a_b");
  EXPECT_EQ(UniqueIndex({"a"}).Named("own").XName("t"), "UQE_t_own");
  EXPECT_EQ(PlainIndex({"a"}).Named("UQE_custom").XName("t"), "UQE_custom");
}

TEST(DialectTest, OrdersNullFirstEverywhere) {
  // PostgreSQL sorts NULL above all values, so both directions need an explicit clause. The
  // suffixed driver name also checks that instrumented drivers are recognised.
  const auto postgres = NewDialect("postgresWithHooks");
  EXPECT_EQ(postgres->OrderBy("created desc "), "created desc  NULLS LAST");
  EXPECT_EQ(postgres->OrderBy("name"), "name NULLS FIRST");
}

TEST(DialectTest, RefusesWhatItCannotWrite) {
  EXPECT_THROW(NewDialect("mssql"), errors::HardFailure);
  // The column is NOT NULL and has no default, which the constructor refuses by throwing. A bad
  // row count, in contrast, comes back as an error result.
  EXPECT_THROW(AddColumnMigration({"t"}, {"a", Int}), errors::HardFailure);
  EXPECT_FAILS(NewDialect(MySQL)->UpsertMultipleSQL("t", {"a"}, {"a"}, 0),
               "upsert statement must have count >= 1. Got 0");
}

TEST(DialectTest, TheLockIDIsTheOneThatRunningInstancesUse) {
  EXPECT_EQ(LockID("123456789"), "2709345858");
}

}  // namespace
}  // namespace lumeris::migrator
