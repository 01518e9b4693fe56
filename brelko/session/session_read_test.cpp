/*
 * Tests the reading side of a session on each configured database: finding, getting, counting,
 * iterating, scanning rows and caching. The expectations rest on four members, written as id,
 * login, age and active: 1 ann 30 true, 2 bob 40 false, 3 cy 30 true, 4 dee 50 false. A test often
 * runs several chains on one session, so it also depends on each call leaving a fresh statement
 * for the next.
 */
#include "brelko/builder/builder.h"
#include "brelko/error.h"
#include "brelko/session/rows.h"
#include "brelko/testkit/sessions.h"

namespace lumeris::brelko {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;
using testkit::Member;
using testkit::Note;

class SessionReadTest : public testkit::SessionTest {};
ON_ALL_DATABASES(SessionReadTest);

TEST_P(SessionReadTest, ChainsSelectTheRows) {
  const auto ordered = [&]() -> Session& { return session.Asc("id"); };
  const auto aged30 = builder::Select("id").From("member").Where(builder::Eq("age", 30));
  EXPECT_EQ(Logins(ordered()), "ann bob cy dee");
  EXPECT_EQ(Logins(ordered().Where("age = ?", 30).And("login <> ?", "ann")), "cy");
  // The last condition applies to everything before it: ages 30 and 50 select ann, cy and dee, and
  // id > 1 then removes ann.
  EXPECT_EQ(Logins(ordered().Where("age = ?", 30).Or("age = ?", 50).And("id > ?", 1)), "cy dee");
  EXPECT_EQ(Logins(ordered().In("id", {2, 4})), "bob dee");
  // An empty list matches no row; it does not drop the condition and return all members.
  EXPECT_EQ(Logins(ordered().In("id", std::vector<int64_t>())), "");
  EXPECT_EQ(Logins(ordered().NotIn("id", aged30)), "bob dee");
  EXPECT_EQ(Logins(ordered().ID(2)), "bob");
  // The order is dee 50, bob 40, ann 30, cy 30, so skipping one and taking two gives bob and ann.
  EXPECT_EQ(Logins(session.Desc("age").Asc("login").Limit(2, 1)), "bob ann");
  EXPECT_EQ(
      Logins(session.SQL("SELECT 1 AS extra, login FROM member WHERE id IN (?,?) ORDER BY id", sql::Values{1, 3})),
      "ann cy");
  // As many question marks in a literal as there are arguments.
  EXPECT_EQ(Logins(ordered().Where("login <> '?' AND age = ?", 40)), "bob");

  EXPECT_EQ(Logins(ordered(), Member{.Age = 30}), "ann cy");
  // A boolean field is not a condition by itself, even when true; UseBool below makes it one, and
  // then false counts as well.
  EXPECT_EQ(Logins(ordered(), Member{.Active = true}), "ann bob cy dee");
  EXPECT_EQ(Logins(ordered().UseBool(), Member{}), "bob dee");
  // MustCols turns the zero age into the condition age = 0, which no member meets.
  EXPECT_EQ(Logins(ordered().MustCols("Age"), Member{}), "");
  EXPECT_EQ(Logins(ordered().NoAutoCondition(), Member{.Age = 30}), "ann bob cy dee");
}

TEST_P(SessionReadTest, FindFillsEveryShapeOfDestination) {
  std::vector<Member> members{{.Login = "first"}};
  // Found rows are appended, and the element that is already in the list does not serve as a
  // condition.
  ASSERT_OK(session.ID(1).Find(members));
  EXPECT_THAT(members, ElementsAre(Member{.Login = "first"}, Member{1, "ann", 30, true}));

  std::vector<std::shared_ptr<Member>> shared;
  ASSERT_OK(session.ID(2).Find(shared));
  EXPECT_THAT(shared, ElementsAre(testing::Pointee(Member{2, "bob", 40, false})));

  // The map is keyed by the primary key. The entry for 4 is replaced as a whole: its age goes from
  // 1 to 0, because the omitted column is not read.
  std::map<std::string, Member> byKey{{"4", {.Age = 1}}};
  ASSERT_OK(session.Omit("age").Where("id > 2").Find(byKey));
  EXPECT_THAT(byKey, ElementsAre(Pair("3", Member{3, "cy", 0, true}), Pair("4", Member{4, "dee", 0, false})));

  const auto ages = [&]() -> Session& {
    return session.Table("member").Cols("age", "login").In("id", {1, 2}).Asc("id");
  };
  using TextMap = std::map<std::string, std::string>;
  // With two columns selected, a destination of single values takes the first one, the age.
  EXPECT_THAT(MUST(ages().Find<int32_t>()), ElementsAre(30, 40));
  EXPECT_THAT(MUST(ages().Find<sql::Value>()), ElementsAre(30, 40));
  EXPECT_THAT(MUST(ages().Find<std::vector<std::string>>()),
              ElementsAre(ElementsAre("30", "ann"), ElementsAre("40", "bob")));
  EXPECT_EQ(MUST(ages().Find<TextMap>()).at(1), (TextMap{{"age", "40"}, {"login", "bob"}}));
  EXPECT_THAT(MUST(session.SQL("SELECT NULL").Find<std::optional<int64_t>>()), ElementsAre(std::nullopt));
}

TEST_P(SessionReadTest, GetReadsTheFirstRow) {
  // The same bean is condition and destination: its login selects the row that then fills the
  // other fields.
  Member member{.Login = "cy"};
  EXPECT_TRUE(MUST(session.Get(member)));
  EXPECT_EQ(member, (Member{3, "cy", 30, true}));
  EXPECT_EQ(MUST(session.Desc("id").Get<Member>("age < ?", 50))->Login, "cy");
  EXPECT_EQ(MUST(session.ID(9).Get<Member>()), std::nullopt);

  // The table is given as a bean because ID needs to know the primary key; with a bare table name
  // the call is refused.
  EXPECT_EQ(MUST(session.Table(Member{}).ID(2).Cols("login").Get<std::string>()), "bob");
  EXPECT_EQ(MUST(session.Table("member").Cols("active").Get<bool>("id = 1")), true);
  EXPECT_EQ(MUST(session.SQL("SELECT avg(age) FROM member").Get<double>()), 37.5);
  EXPECT_EQ(MUST(engine->Id(2).Get<Member>()), MUST(engine->Sql("SELECT * FROM member WHERE id = ?", 2).Get<Member>()));

  int64_t untouched = 7;
  // An aggregate over no rows still yields one row, holding NULL, so the row counts as found while
  // the number keeps its value.
  EXPECT_TRUE(MUST(session.SQL("SELECT max(age) FROM member WHERE id = 9").Get(untouched)));
  EXPECT_EQ(untouched, 7);

  // The two old texts are replaced by the three columns, not kept in front of them.
  std::vector<std::string> columns{"x", "y"};
  EXPECT_TRUE(MUST(session.SQL("SELECT id, login, age FROM member WHERE id = 4").Get(columns)));
  EXPECT_THAT(columns, ElementsAre("4", "dee", "50"));
}

TEST_P(SessionReadTest, Aggregates) {
  EXPECT_EQ(MUST(session.Count(Member{.Age = 30})), 2);
  EXPECT_EQ(MUST(session.Table(Member{}).ID(2).Count()), 1);
  EXPECT_EQ(MUST(session.Distinct("age").Count(Member{})), 3);
  // Grouping an empty selection returns no row at all, and this has to read as 0.
  EXPECT_EQ(MUST(session.GroupBy("age").Count(Member{.Age = 9})), 0);
  EXPECT_EQ(MUST(session.SQL("SELECT 5").Count()), 5);
  // Two members are 30 years old, and 30 * 0.25 is 7.5 for each, hence 15.
  EXPECT_EQ(MUST(session.Sum(Member{.Age = 30}, "age * 0.25")), 15);
  EXPECT_EQ(MUST(session.SumInt(Member{.Age = 9}, "age")), 0);
  EXPECT_THAT(MUST(session.SumsInt(Member{}, {"age", "id"})), ElementsAre(150, 10));

  EXPECT_TRUE(MUST(session.Exist(Member{.Login = "bob"})));
  EXPECT_FALSE(MUST(session.Table(Member{}).ID(9).Exist()));
  // The join looks for someone 20 years older than ann: 30 + 20 = 50 finds dee.
  EXPECT_TRUE(MUST(session.Table({"member", "m"})
                       .Join("INNER", {"member", "older"}, "older.age = m.age + ?", 20)
                       .Where("m.login = ?", "ann")
                       .Exist()));
}

TEST_P(SessionReadTest, FindAndCountCountsBeyondThePage) {
  std::vector<Member> page;
  // Three members are under 50, but the page skips ann and holds only bob. The count ignores the
  // limit, and fields other than the selected login stay zero.
  EXPECT_EQ(MUST(session.Where("age < ?", 50).Select("login").Asc("id").Limit(1, 1).FindAndCount(page)), 3);
  EXPECT_EQ(MUST(session.UseBool().Asc("id").Limit(1).FindAndCount(page, Member{.Active = true})), 2);
  EXPECT_EQ(MUST(session.SQL("SELECT * FROM member WHERE id = ?", 4).FindAndCount(page)), 1);
  // The three calls append to the same list, so it holds one row from each.
  EXPECT_THAT(page, ElementsAre(Member{.Login = "bob"}, Member{1, "ann", 30, true}, Member{4, "dee", 50, false}));
}

TEST_P(SessionReadTest, IterateVisitsRowsAndPages) {
  const auto visited = [](Session& chain) {
    std::string logins;
    MUST(chain.Asc("id").Iterate(Member{}, [&](int64_t index, Member& member) -> Result<> {
      logins += text::Format("%d%s ", index, member.Login);
      return {};
    }));
    return logins;
  };
  EXPECT_EQ(visited(session), "0ann 1bob 2cy 3dee ");
  // Four rows in pages of three need a second page, and the index runs on across it.
  EXPECT_EQ(visited(session.BufferSize(3)), "0ann 1bob 2cy 3dee ");
  // The chain's own limit bounds the pages together: two pages of one row, starting after ann,
  // with the index still counted from 0.
  EXPECT_EQ(visited(session.BufferSize(1).Limit(2, 1)), "0bob 1cy ");
  EXPECT_EQ(visited(session.BufferSize(2).ID(3)), "0cy ");

  // Between the rows of a page the transaction's connection is free.
  ASSERT_OK(session.Begin());
  EXPECT_FAILS(session.BufferSize(2).Iterate(Member{},
                                             [&](int64_t index, Member& member) -> Result<> {
                                               TRY(session.ID(member.Id).Update(Member{.Age = 1}));
                                               return index == 1 ? errors::New("enough") : Result<>();
                                             }),
               "enough");
  // The callback updates ann and then bob before it fails at index 1, and both updates remain
  // visible in the open transaction.
  EXPECT_EQ(MUST(session.Count(Member{.Age = 1})), 2);
}

TEST_P(SessionReadTest, RowsOutliveTheirSession) {
  Rows rows = MUST(engine->Asc("id").Rows(Member{.Age = 30}));
  Member member;
  Note note;
  ASSERT_TRUE(rows.Next());
  // A refused scan leaves the rows usable: the next step still moves on from ann to cy, the second
  // member aged 30.
  EXPECT_FAILS(rows.Scan(note), "scan arg is incompatible type to [Member]");
  ASSERT_TRUE(rows.Next());
  ASSERT_OK(rows.Scan(member));
  EXPECT_EQ(member.Login, "cy");
  EXPECT_FALSE(rows.Next());
  EXPECT_FAILS(rows.Scan(member), sql::ErrNoRows);
  EXPECT_OK(rows.Close());
  // No connection may remain in use once the rows have ended, although the test never held their
  // session.
  EXPECT_EQ(engine->DB().Stats().InUse, 0);
}

// Adding 1 or 2 to 9223372036854775805 still fits in 64 bits, and adding 3 overflows. SQLite would
// turn the sum into a floating-point number, so there abs() of the smallest integer raises the
// error instead.
TEST_P(SessionReadTest, AFailureAfterSomeRowsIsNotTakenForTheEnd) {
  // Each fails at the third row.
  const std::string failing = database.IsSQLite() ? "abs(-9223372036854775805 - id)" : "9223372036854775805 + id";
  const auto query = [&]() -> Session& { return session.SQL("SELECT id, " + failing + " AS big FROM member"); };
  std::vector<Member> members;
  EXPECT_FALSE(query().Find(members).Ok());
  // The two rows read before the failure must not show up in the destination.
  EXPECT_THAT(members, testing::IsEmpty());
  EXPECT_FALSE(query().Query().Ok());
  EXPECT_FALSE(query().Iterate(Member{}, [](int64_t, Member&) { return Result<>(); }).Ok());
}

TEST_P(SessionReadTest, MapQueriesGiveTextsOrValues) {
  // Two columns share the name age. Maps keep the later one, the NULL, while the list form keeps
  // all three columns.
  const std::string query = "SELECT login, age, NULL AS age FROM member WHERE id = ?";
  EXPECT_THAT(MUST(session.Query(query, 1)), ElementsAre(ElementsAre(Pair("age", ""), Pair("login", "ann"))));
  EXPECT_THAT(MUST(session.QuerySliceString(query, 1)), ElementsAre(ElementsAre("ann", "30", "")));
  EXPECT_THAT(MUST(session.SQL(query, 1).QueryInterface()),
              ElementsAre(ElementsAre(Pair("age", nullptr), Pair("login", "ann"))));
  EXPECT_EQ(MUST(session.Query(builder::Select("id").From("member"))).size(), 4);
  // Differs: only PostgreSQL has booleans.
  EXPECT_THAT(MUST(session.Table(Member{}).ID(1).Cols("active").QueryString()),
              ElementsAre(ElementsAre(Pair("active", database.IsPostgres() ? "true" : "1"))));
}

TEST_P(SessionReadTest, RefusalsRunNothingAndLeaveAFreshStatement) {
  std::vector<int64_t> numbers;
  std::map<int64_t, std::string> texts;
  Member member;
  session.MustLogSQL();
  EXPECT_FAILS(session.Where("id = 1").Find(numbers), ErrTableNotFound);
  EXPECT_FAILS(session.Query(), ErrTableNotFound);
  EXPECT_FAILS(session.Find(member), "needs a pointer to a slice or a map");
  // A table given only by name has no known primary key, so there is nothing to key the map with.
  EXPECT_FAILS(session.Table("member").Find(texts), HasSubstr("primary key"));
  EXPECT_FAILS(session.ID(1, 2).Get(member), "ID condition is error, expect 1 primarykeys, there are 2");
  EXPECT_FAILS(session.Table("member").ID(1).Find(numbers), HasSubstr("ID condition"));
  EXPECT_FAILS(session.Table("member").ID(1).Count(), HasSubstr("ID condition"));
  EXPECT_FAILS(session.Table("member").ID(1).Exist(), HasSubstr("ID condition"));

  // The joined subquery has no table. The chain cannot report that itself, so the error has to
  // come out of the call that ends it.
  const auto refused = [&]() -> Session& { return session.Table("member").Join("INNER", builder::Select(), "x"); };
  EXPECT_FAILS(refused().Get(member), builder::ErrNoTableName);
  EXPECT_FAILS(refused().Count(), builder::ErrNoTableName);
  EXPECT_FAILS(refused().Sum(member, "age"), builder::ErrNoTableName);
  EXPECT_FAILS(refused().Rows(member), builder::ErrNoTableName);
  EXPECT_FAILS(refused().Query(), builder::ErrNoTableName);
  EXPECT_FAILS(refused().Insert(member), builder::ErrNoTableName);
  EXPECT_FAILS(refused().Update(Member{.Age = 1}), builder::ErrNoTableName);
  EXPECT_FAILS(refused().Delete(Member{.Age = 30}), builder::ErrNoTableName);
  // An empty text shows that none of the refused calls above sent a statement.
  EXPECT_EQ(session.LastSQL().Text, "");

  // A query with its own text ignores the broken chain, and the find after it must see no trace of
  // the join.
  EXPECT_OK(refused().Query("SELECT 1"));
  EXPECT_OK(refused().Exec("SELECT 1"));
  EXPECT_EQ(Logins(session.Asc("id")), "ann bob cy dee");

  std::map<int64_t, Member> byKey;
  EXPECT_FAILS(session.Cols("login").Find(byKey), HasSubstr("primary key"));
}

class MapCache final : public ContextCache {
 public:
  // Looking up an unknown key creates an empty entry and returns a null pointer, which the reader
  // treats as a miss.
  std::shared_ptr<const records::Box> Get(const std::string& key) override { return entries[key]; }
  void Put(const std::string& key, std::shared_ptr<const records::Box> value) override { entries[key] = value; }

 private:
  std::map<std::string, std::shared_ptr<const records::Box>> entries;
};

TEST_P(SessionReadTest, AContextCacheAnswersTheSameGetAgain) {
  MapCache cache;
  Member first;
  ASSERT_OK(session.ContextCache(cache).ID(1).Get(first));
  // Changing the bean must not change the cached copy, and with the table emptied the next answer
  // of ann can come only from the cache.
  first.Login = "scribbled";
  ASSERT_OK(session.Exec("DELETE FROM member"));

  EXPECT_EQ(MUST(session.ContextCache(cache).ID(1).Get<Member>())->Login, "ann");
  EXPECT_EQ(session.LastSQL().Text, "");
  // Another id makes another query and so another key, which sends this read to the empty table.
  EXPECT_EQ(MUST(session.ContextCache(cache).ID(2).Get<Member>()), std::nullopt);
  EXPECT_EQ(MUST(session.ID(1).Get<Member>()), std::nullopt);
}

}  // namespace
}  // namespace lumeris::brelko
