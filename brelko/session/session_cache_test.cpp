/*
 * Compares cached reads with what the database holds, by their results and by the log of
 * statements that a session sent. The fixture gives the engine an in-memory cacher, and
 * log->Take() then shows what a read cost: an empty log means that the cacher answered. The cases
 * differ in what happens between two reads, such as a write, a transaction, another column list or
 * bean type, or a change to the returned beans.
 */
#include "brelko/cache/lru.h"
#include "brelko/cache/memory_store.h"
#include "brelko/testkit/sessions.h"

namespace lumeris::brelko {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
using testkit::Member;

// Has a key of two parts, for reads by a composite key, and a pointer field, in which shared
// memory would show.
struct Seat {
  std::string Car;
  int64_t Number = 0;
  std::shared_ptr<std::string> Guest;
};
DESCRIBE(Seat, FIELD(Car, .orm = "pk varchar(8)"), FIELD(Number, .orm = "pk"), FIELD(Guest));

// Maps to the table of Member as a second type, to see that a bean cached for one is not served
// for the other.
struct Nickname {
  int64_t Id = 0;
  std::string Login;

  static std::string TableName() { return "member"; }
};
DESCRIBE(Nickname, FIELD(Id), FIELD(Login));

class SessionCacheTest : public testkit::SessionTest {
 protected:
  SessionCacheTest() {
    engine->SetDefaultCacher(std::make_shared<LRUCacher>(std::make_unique<MemoryStore>(), 1h, 1000));
    session.MustLogSQL();
  }

  std::string Thirties() { return Logins(session.Where("age = ?", 30).Asc("id")); }
};
ON_ALL_DATABASES(SessionCacheTest);

TEST_P(SessionCacheTest, ReadsAskOnlyForWhatIsMissing) {
  // The first read sends two statements, for the keys and then for their beans; the repeat sends
  // none.
  EXPECT_EQ(Thirties(), "ann cy");
  EXPECT_THAT(log->Take(), SizeIs(2));
  EXPECT_EQ(Thirties(), "ann cy");
  EXPECT_THAT(log->Take(), IsEmpty());

  // Ids 4, 3, 2, 1 without the first leave 3 and 2. The bean of 3 is cached by now, so the second
  // statement binds a single key and has no ",?".
  EXPECT_EQ(Logins(session.Desc("id").Limit(2, 1)), "cy bob");
  EXPECT_THAT(log->Take(), ElementsAre(HasSubstr("OFFSET"), Not(HasSubstr(",?"))));

  std::map<int64_t, Member> byKey;
  ASSERT_OK(session.Where("age = ?", 30).Asc("id").Find(byKey));
  EXPECT_EQ(byKey.at(3).Login, "cy");
  EXPECT_THAT(log->Take(), IsEmpty());

  for (const size_t queries : {2U, 0U}) {
    EXPECT_EQ(MUST(session.ID(4).Get<Member>()), (Member{4, "dee", 50, false}));
    EXPECT_THAT(log->Take(), SizeIs(queries));
  }
  EXPECT_EQ(MUST(session.ID(9).Get<Member>()), std::nullopt);
}

TEST_P(SessionCacheTest, EveryWriteShowsInTheNextRead) {
  // The hooks wrap a write, so that the same steps run first on their own and then in a
  // transaction. Row 10 is deleted at the end, which lets the second run start from the same rows.
  const auto writeAll = [&](const std::function<void()>& begin, const std::function<void()>& end) {
    const auto after = [&](const std::function<Result<int64_t>(Session&)>& write) {
      begin();
      MUST(write(session));
      // Inside a transaction this caches the old rows again.
      Logins(engine->NewSession().Where("age = ?", 30).Asc("id"));
      end();
      return Thirties();
    };
    EXPECT_EQ(Thirties(), "ann cy");
    EXPECT_EQ(after([](Session& writer) { return writer.Insert(Member{10, "x", 30}); }), "ann cy x");
    EXPECT_EQ(after([](Session& writer) { return writer.ID(10).Update(Member{.Login = "y"}); }), "ann cy y");
    EXPECT_EQ(after([](Session& writer) { return writer.Delete(Member{.Id = 10}); }), "ann cy");
    EXPECT_EQ(after([](Session& writer) {
                return writer.Table("member").Insert(ValueMap{{"id", 10}, {"login", "z"}, {"age", 30}});
              }),
              "ann cy z");
    MUST(session.Delete(Member{.Id = 10}));
  };
  writeAll([] {}, [] {});
  writeAll([&] { MUST(session.Begin()); }, [&] { MUST(session.Commit()); });
}

TEST_P(SessionCacheTest, OnlyWholeBeansOfTheirOwnTypeAreServed) {
  EXPECT_EQ(MUST(session.Cols("id").ID(1).Get<Member>())->Login, "");
  EXPECT_EQ(MUST(session.ID(1).Get<Member>())->Login, "ann");
  EXPECT_EQ(MUST(session.Omit("login").ID(1).Get<Member>())->Login, "");

  // Raw SQL leaves the cached beans in place, so from here the old login marks an answer from the
  // cacher and "unseen" one from the database.
  ASSERT_OK(session.Exec("UPDATE member SET login = 'unseen'"));
  EXPECT_EQ(MUST(session.ID(1).Get<Member>())->Login, "ann");
  EXPECT_EQ(MUST(session.NoCache().ID(1).Get<Member>())->Login, "unseen");
  EXPECT_EQ(MUST(session.ID(1).Get<Nickname>())->Login, "unseen");
}

TEST_P(SessionCacheTest, ReadersGetCopiesThatShareNothing) {
  ASSERT_OK(engine->CreateTables({Seat{}}));
  ASSERT_OK(session.Insert(Seat{"a", 1, std::make_shared<std::string>("ann")}, Seat{"a", 2}, Seat{"b", 1}));
  // The second round would find "scribbled" if a reader had been handed the cached string itself.
  for (int round = 0; round < 2; ++round) {
    const auto seats = MUST(session.Asc("car", "number").Find<std::shared_ptr<Seat>>());
    ASSERT_EQ(seats.size(), 3);
    EXPECT_EQ(std::exchange(*seats[0]->Guest, "scribbled"), "ann");
    EXPECT_EQ(std::exchange(*MUST(session.ID("a", 1).Get<Seat>())->Guest, "scribbled"), "ann");
  }
}

TEST_P(SessionCacheTest, OnlyACachedReadFillsAMapUnderSeveralKeys) {
  ASSERT_OK(engine->CreateTables({Seat{}}));
  ASSERT_OK(session.Insert(Seat{"a", 1}, Seat{"a", 2}));
  std::map<std::vector<std::string>, Seat> seats;
  ASSERT_OK(session.Find(seats));
  EXPECT_EQ(seats.at({"a", "2"}).Number, 2);
  EXPECT_FAILS(session.NoCache().Find(seats), HasSubstr("multiple primary key"));

  std::map<std::string, Seat> byCar;
  EXPECT_FAILS(session.Find(byCar), HasSubstr("multiple primary key"));
}

TEST_P(SessionCacheTest, LargeResultsAreReadThePlainWay) {
  // With the four rows of the fixture this makes 501.
  ASSERT_OK(session.Insert(std::vector<Member>(497)));
  EXPECT_THAT(MUST(session.Find<Member>()), SizeIs(501));
  EXPECT_THAT(log->Take(), Contains("Cache Find Failed"));
}

}  // namespace
}  // namespace lumeris::brelko
