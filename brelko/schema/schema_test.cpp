/*
 * Checks how tables are created, synchronised and read back. User and LaterUser both map to the
 * table user, so syncing one after the other plays a record type that has changed. SchemaTest runs
 * its cases on the test kit's databases, reading structures through Stored and watching logged
 * lines through EffectsOf. A separate PostgreSQL test covers tables of the same name in two
 * schemas.
 */
#include "base/text/strings.h"
#include "brelko/testkit/engines.h"

namespace lumeris::brelko {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Key;

/// Named with a word that every database reserves or treats specially.
struct User {
  int64_t Id = 0;
  std::string Login;
  std::string Motto;
  std::string About;
  int32_t Region = 0;
  bool Admin = false;
  double Score = 0;
  Bytes Avatar;
  Time Created;
};
// Motto's default holds a comma, parentheses and a doubled quote, and its comment ends in a
// backslash, so tag parsing and SQL quoting must both cope with them. Login has a unique index of
// its own and shares another with Region.
DESCRIBE(User, FIELD(Id), FIELD(Login, .orm = "varchar(64) notnull unique index(SESSION)"),
         FIELD(Motto, .orm = "varchar(32) default 'a, (b) it''s' comment('the user\\')"), FIELD(About),
         FIELD(Region, .orm = "notnull default 7 index(SESSION)"), FIELD(Admin, .orm = "default true"),
         FIELD(Score, .orm = "index"), FIELD(Avatar), FIELD(Created, .orm = "created"));

struct LaterUser {
  int64_t Id = 0;
  std::string Login;
  std::string About;
  int32_t Region = 0;
  double Score = 0;
  std::string Email;

  std::string TableName() const { return "user"; }
};
// Against User, Login is longer, About is TEXT, Region has another default and may be null, Score
// turns unique and Email is new.
DESCRIBE(LaterUser, FIELD(Id), FIELD(Login, .orm = "varchar(128) notnull unique"), FIELD(About, .orm = "text"),
         FIELD(Region, .orm = "default 8"), FIELD(Score, .orm = "unique"), FIELD(Email, .orm = "varchar(40) index"));

struct Membership {
  int64_t TeamId = 0;
  int64_t UserId = 0;
};
DESCRIBE(Membership, FIELD(TeamId, .orm = "pk"), FIELD(UserId, .orm = "pk"));

struct Broken {
  int64_t Id = 0;
};
// A lone parenthesis is no valid default, so creating this table fails.
DESCRIBE(Broken, FIELD(Id, .orm = "default )"));

class SchemaTest : public testkit::EngineTest {
 protected:
  Table Stored(std::string_view name) {
    Table table;
    table.Name = name;
    MUST(engine->LoadTableInfo({}, table));
    return table;
  }

  /// What the work logs and sends, but for its queries.
  std::vector<std::string> EffectsOf(const std::function<Result<>()>& work) {
    // Empties the log first, so that lines from earlier calls are not counted.
    log->Take();
    engine->ShowSQL();
    MUST(work());
    engine->ShowSQL(false);
    std::vector<std::string> lines = log->Take();
    // Catalog lookups are logged as selects and would hide whether anything was changed.
    std::erase_if(lines, [](const std::string& line) { return text::AsciiStartsWithFold(line, "[SQL] select"); });
    return lines;
  }
};
ON_ALL_DATABASES(SchemaTest);

TEST_P(SchemaTest, ReadsBackWhatItCreatedAndThenHasNothingToDo) {
  const auto sync = [&] { return engine->Sync2({User{}, Membership{}}); };
  // Two CREATE TABLE statements and three indexes: login, score and SESSION.
  EXPECT_EQ(EffectsOf(sync).size(), 5);
  EXPECT_THAT(EffectsOf(sync), IsEmpty());
  EXPECT_THAT(EffectsOf([&] { return engine->Sync({User{}, Membership{}}); }), IsEmpty());
  EXPECT_EQ(MUST(engine->DBMetas()).size(), 2);

  const Table user = Stored("user");
  EXPECT_EQ(user.ColumnsSeq(), engine->TableInfo(User{}).Table->ColumnsSeq());
  EXPECT_THAT(user.PrimaryKeys, ElementsAre("id"));
  EXPECT_EQ(user.AutoIncrement, "id");
  EXPECT_EQ(user.GetColumn("motto")->Default, "'a, (b) it''s'");
  EXPECT_EQ(user.GetColumn("motto")->Comment, database.IsMySQL() ? "the user\\" : "");
  EXPECT_TRUE(user.GetColumn("about")->DefaultIsEmpty);
  EXPECT_THAT(user.Indexes, ElementsAre(Key("SESSION"), Key("login"), Key("score")));
  EXPECT_THAT(user.Indexes.at("SESSION").Cols, ElementsAre("login", "region"));
  EXPECT_EQ(user.GetColumn("login")->Indexes.at("login"), IndexType::Unique);
  EXPECT_THAT(Stored("membership").PrimaryKeys, ElementsAre("team_id", "user_id"));
}

TEST_P(SchemaTest, Sync2AddsWidensAndReportsTheRest) {
  ASSERT_OK(engine->Sync2({User{}}));
  ASSERT_OK(engine->Insert(User{.Login = "ada", .About = "kept"}));
  ASSERT_OK(engine->Exec("CREATE INDEX handmade ON `user` (region)"));
  // The name starts with IDX_user but lacks the next underscore of the table's own index names,
  // such as IDX_user_score. Sync2 has to drop it under its full name.
  ASSERT_OK(engine->Exec("CREATE INDEX `IDX_username` ON `user` (admin)"));

  ASSERT_OK(engine->Sync2({LaterUser{}}));
  const std::vector<std::string> messages = log->Take();
  EXPECT_THAT(messages, Contains("Table user Column region db default is 7, struct default is 8"));
  EXPECT_THAT(messages, Contains("Table user Column region db nullable is false, struct nullable is true"));
  EXPECT_THAT(messages, Contains("Table user has column motto but struct has not related field"));

  const Table user = Stored("user");
  // MySQL and PostgreSQL had VARCHAR here and were changed; SQLite stored TEXT from the start.
  EXPECT_EQ(user.GetColumn("about")->SQLType.Name, "TEXT");
  // Only MySQL widens a varchar, from 64 to 128. PostgreSQL keeps 64, and SQLite reports no
  // length.
  EXPECT_EQ(user.GetColumn("login")->Length, database.IsMySQL() ? 128 : database.IsPostgres() ? 64 : 0);
  EXPECT_THAT(user.Indexes, ElementsAre(Key("email"), Key("login"), Key("score")));
  EXPECT_EQ(user.Indexes.at("score").Type, IndexType::Unique);
  EXPECT_EQ(MUST(engine->NewSession().Get<LaterUser>()).value().About, "kept");
}

TEST_P(SchemaTest, SyncOnlyAdds) {
  ASSERT_OK(engine->Sync({User{}}));
  ASSERT_OK(engine->Sync({LaterUser{}}));
  const Table user = Stored("user");
  EXPECT_NE(user.GetColumn("email"), nullptr);
  EXPECT_EQ(user.GetColumn("about")->SQLType.Name, database.IsSQLite() ? "TEXT" : "VARCHAR");
  // A superset, because Sync drops nothing: SESSION stays though LaterUser does not declare it,
  // and the unique score joins the plain one.
  EXPECT_THAT(user.Indexes, testing::IsSupersetOf({Key("SESSION"), Key("email")}));
  // Unlike Sync2, Sync logs none of the differences it leaves.
  EXPECT_THAT(log->Take(), IsEmpty());
}

TEST_P(SchemaTest, CreatesAndDropsTablesAndIndexes) {
  Session session = engine->NewSession();
  // Table holds for one operation and is repeated in each chain, whereas the store engine and
  // charset stay with the session.
  ASSERT_OK(session.Table("archive").StoreEngine("InnoDB").Charset("utf8mb4").CreateTable(User{}));
  ASSERT_OK(session.Table("archive").CreateUniques(User{}));
  EXPECT_THAT(Stored("archive").Indexes, ElementsAre(Key("login")));
  ASSERT_OK(session.Table("archive").CreateIndexes(User{}));
  const CatalogQuery check = engine->Dialect().IndexCheckSql("archive", "IDX_archive_score");
  EXPECT_EQ(MUST(session.Query(check.SQL, check.Args)).size(), 1);
  ASSERT_OK(session.Table("archive").DropIndexes(User{}));
  EXPECT_THAT(Stored("archive").Indexes, IsEmpty());

  EXPECT_FALSE(MUST(session.IsTableExist(User{})));
  EXPECT_TRUE(MUST(engine->IsTableEmpty("archive")));
  ASSERT_OK(session.Table("archive").Insert(User{}));
  EXPECT_FALSE(MUST(engine->IsTableEmpty("archive")));
  // The table of User was never created here, so this also shows that dropping a missing table
  // succeeds.
  ASSERT_OK(engine->DropTables({"archive", User{}}));
  EXPECT_FALSE(MUST(engine->IsTableExist("archive")));

  // Membership is created before Broken fails, so its fate shows whether the transaction was
  // rolled back.
  EXPECT_FALSE(engine->CreateTables({Membership{}, Broken{}}).Ok());
  // MySQL commits DDL at once.
  EXPECT_EQ(MUST(engine->IsTableExist(Membership{})), database.IsMySQL());
}

// The comma in DECIMAL(10,2), the line break and the table constraints must not be read as
// columns, and DESC must not end up in an index column's name.
TEST_P(SchemaTest, ReadsHandWrittenTables) {
  ASSERT_OK(
      engine->Exec("CREATE TABLE bill (id INTEGER NOT NULL, total DECIMAL(10,2) NOT NULL,\n"
                   "  issued TIMESTAMP DEFAULT CURRENT_TIMESTAMP, PRIMARY KEY (id), CHECK (id > 0), CHECK (id < 99))"));
  ASSERT_OK(engine->Exec("CREATE INDEX by_total ON bill (total DESC, id)"));
  const Table bill = Stored("bill");
  EXPECT_THAT(bill.ColumnsSeq(), ElementsAre("id", "total", "issued"));
  EXPECT_THAT(bill.PrimaryKeys, ElementsAre("id"));
  EXPECT_FALSE(bill.GetColumn("total")->Nullable);
  EXPECT_EQ(bill.GetColumn("issued")->Default, "CURRENT_TIMESTAMP");
  EXPECT_THAT(bill.Indexes.at("by_total").Cols, ElementsAre("total", "id"));
}

TEST(PostgresSchemaTest, KeepsNamesakesInOtherSchemasApart) {
  const sql::testkit::TestDatabase database("postgres");
  const auto engine = MUST(NewEngine(database.Driver, database.DataSource));
  engine->SetLogger(std::make_shared<DiscardLogger>());
  // This table lies outside the schema other, and Sync2 must neither adopt it nor touch its index.
  ASSERT_OK(engine->Exec(R"(CREATE SCHEMA other; CREATE TABLE "user" (visible INTEGER UNIQUE))"));
  engine->SetSchema("other");
  ASSERT_OK(engine->Sync2({User{}}));
  ASSERT_OK(engine->Sync2({LaterUser{}}));
  EXPECT_THAT(MUST(engine->Dialect().GetIndexes({}, "user")), ElementsAre(Key("email"), Key("login"), Key("score")));
  ASSERT_OK(engine->DropIndexes(LaterUser{}));
  ASSERT_OK(engine->Exec("CREATE TABLE other.far (n INTEGER)"));
  EXPECT_TRUE(MUST(engine->IsTableExist("far")));

  // With no schema set, far is out of reach because it lies in other, and user is again the table
  // with one column.
  engine->SetSchema("");
  EXPECT_FALSE(MUST(engine->IsTableExist("far")));
  EXPECT_TRUE(MUST(engine->IsTableExist("user")));
  EXPECT_EQ(MUST(engine->Dialect().GetColumns({}, "user")).size(), 1);
  EXPECT_THAT(MUST(engine->Dialect().GetIndexes({}, "user")), ElementsAre(Key("user_visible_key")));
}

}  // namespace
}  // namespace lumeris::brelko
