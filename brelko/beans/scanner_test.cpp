/*
 * Tests how rows become beans, on each database that the fixture runs with. Sample covers the
 * kinds of field, Badge the related rows, Couple repeated column names and Traced the processors
 * and closures. Some tests write beans and read them back, while others select literals through
 * Read, which can pair a field with a value of any kind. Several rely on the rows of the fixture's
 * member table, such as bob with id 2 and age 40.
 */
#include "base/text/numbers.h"
#include "brelko/beans/processors.h"
#include "brelko/session/rows.h"
#include "brelko/testkit/sessions.h"

namespace lumeris::brelko {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testkit::Member;

enum class Colour : int32_t { None, Red };

struct Shape {
  int64_t Corners = 0;

  bool operator==(const Shape&) const = default;
};
DESCRIBE(Shape, FIELD(Corners));

struct Sample {
  int64_t Id = 0;
  bool Flag = false;
  int8_t Small = 0;
  uint64_t Huge = 0;
  Colour Paint = Colour::None;
  float Rough = 0;
  double Fine = 0;
  std::string Words;
  Bytes Raw;
  Bytes Encoded;
  std::array<uint8_t, 2> Pair{};
  std::vector<std::string> Tags;
  std::map<std::string, int64_t> Counts;
  Shape Outline;
  Time Moment;
  Time Seconds;
  Time Zoned;
  std::optional<bool> MaybeFlag;
  std::optional<int16_t> MaybeNumber;
  std::optional<Time> MaybeMoment;
  std::optional<std::string> MaybeWords;

  bool operator==(const Sample&) const = default;
};
// Some column types differ from the field's kind on purpose, such as bytes in a text column and a
// time in a bigint, to reach the conversions that depend on the column.
DESCRIBE(Sample, FIELD(Id), FIELD(Flag), FIELD(Small), FIELD(Huge), FIELD(Paint), FIELD(Rough), FIELD(Fine),
         FIELD(Words), FIELD(Raw), FIELD(Encoded, .orm = "text"), FIELD(Pair), FIELD(Tags), FIELD(Counts),
         FIELD(Outline, .orm = "json"), FIELD(Moment), FIELD(Seconds, .orm = "bigint"),
         FIELD(Zoned, .orm = "timestampz"), FIELD(MaybeFlag), FIELD(MaybeNumber), FIELD(MaybeMoment),
         FIELD(MaybeWords));

// One related row is held by value and one by pointer, because SetField loads only the first kind
// itself.
struct Badge {
  int64_t Id = 0;
  Member Owner;
  std::shared_ptr<Member> Giver;
};
DESCRIBE(Badge, FIELD(Id), FIELD(Owner, .orm = "bigint"), FIELD(Giver, .orm = "bigint"));

struct Couple {
  Member Younger;
  std::optional<Member> Older;
};
DESCRIBE(Couple, FIELD(Younger, .orm = "extends"), FIELD(Older, .orm = "extends"));

struct Traced {
  std::string Login;
  int8_t Age = 0;
  std::string Trace;

  // Changes the cell and not the field, so the mark shows up in Login only if the conversion uses
  // the changed cell.
  void BeforeSet(std::string_view column, Cell cell) {
    if (column == "login") {
      cell = cell.Text() + "!";
    }
  }
  void AfterSet(std::string_view column, Cell /*cell*/) { Trace += text::Format("set-%s ", column); }
  void AfterLoad() { Trace += "loaded "; }
  void AfterLoad(Session& session) { Trace += text::Format("one-of-%d", MUST(session.Count(Member{}))); }
};
DESCRIBE_WITH(Traced, FACETS(Processors), FIELD(Login), FIELD(Age), FIELD(Trace, .orm = "-"));

class ScannerTest : public testkit::SessionTest {
 protected:
  // `into` can be filled beforehand, which shows what a read leaves untouched.
  Result<Sample> Read(const std::string& columns, Sample into = {}) {
    TRY(session.SQL("SELECT " + columns).Get(into));
    return into;
  }
};
ON_ALL_DATABASES(ScannerTest);

TEST_P(ScannerTest, EveryKindOfFieldComesBackAsWrittenInEveryZone) {
  ASSERT_OK(engine->CreateTables({Sample{}}));
  // In Berlin one is the last second before the clocks go forward and the other the first after.
  const Time winter = Time::FromUnix(1711846799);
  const Time summer = Time::FromUnix(1711846800);
  for (const char* zone : {"UTC", "Europe/Berlin", "America/St_Johns"}) {
    SCOPED_TRACE(zone);
    engine->SetTZDatabase(*MUST(Zone::Load(zone)));
    Sample empty;
    // Small is the least int8_t, and Huge is too large for an int64_t. The optional fields hold
    // false, 0 and an empty text, which must not come back as null.
    Sample full{.Flag = true,
                .Small = -128,
                .Huge = std::numeric_limits<uint64_t>::max(),
                .Paint = Colour::Red,
                .Rough = 0.1F,
                .Fine = 1e-7,
                .Words = "it's `a` \\ ? \"é\"",
                .Raw = {0},
                .Encoded = {0, 255},
                .Pair = {0, 7},
                .Tags = {"a", "<b>"},
                .Counts = {{"x", 1}},
                .Outline = {3},
                .Moment = winter,
                .Seconds = summer,
                .Zoned = summer,
                .MaybeFlag = false,
                .MaybeNumber = 0,
                .MaybeMoment = summer,
                .MaybeWords = ""};
    ASSERT_OK(session.Insert(empty, full));
    EXPECT_THAT(MUST(session.In("id", {empty.Id, full.Id}).Asc("id").Find<Sample>()), ElementsAre(empty, full));

    // Longer and shorter lists than those stored are replaced whole.
    Sample used{.Raw = {1, 2, 3}, .Tags = {"old"}};
    ASSERT_OK(session.NoAutoCondition().ID(full.Id).Get(used));
    EXPECT_EQ(used, full);
    // Compares addresses: the time has to carry the engine's own zone object, not just the right
    // instant.
    EXPECT_EQ(&used.Moment.Location(), &engine->GetTZLocation());
  }
}

TEST_P(ScannerTest, ValuesOfAnotherKindAreConvertedOrRefused) {
  // The text -1 wraps round to the greatest uint64_t, FINE finds its field in spite of the case,
  // and the column without a field is ignored.
  EXPECT_EQ(MUST(Read("'12' AS small, 2 AS FINE, 3 AS words, 't' AS flag, '-1' AS huge, 1 AS unknown")),
            (Sample{.Flag = true, .Small = 12, .Huge = std::numeric_limits<uint64_t>::max(), .Fine = 2, .Words = "3"}));
  // Both NULL and an empty JSON text leave the values that were there, 7 and 4.
  EXPECT_EQ(MUST(Read("NULL AS small, '' AS outline", {.Small = 7, .Outline = {4}})),
            (Sample{.Small = 7, .Outline = {4}}));
  // The first id takes the only field of that name, so the second has nowhere to go.
  EXPECT_EQ(MUST(Read("1 AS id, 2 AS id")).Id, 1);
  EXPECT_EQ(MUST(Read("0 AS moment")).Moment, Time::FromUnix(0));

  // 300 is beyond the 127 of int8_t and the 255 of uint8_t, and 70000 is beyond the 32767 of
  // int16_t.
  EXPECT_FAILS(Read("300 AS small"), text::ErrRange);
  EXPECT_FAILS(Read("70000 AS maybe_number"), text::ErrRange);
  EXPECT_FAILS(session.SQL("SELECT 300").Get<uint8_t>(), text::ErrRange);
  EXPECT_FAILS(Read("2 AS flag"), HasSubstr("arg flag as bool"));
  // A JSON column is read from text or bytes only, so an integer is refused before any decoding.
  EXPECT_FAILS(Read("5 AS outline"), "unsupported database data type: outline int64");
  EXPECT_FAILS(Read("'next week' AS moment"), "unsupported time format next week");
  EXPECT_THAT(log->Take(), testing::Contains(HasSubstr("byte2Time error:")));
}

TEST_P(ScannerTest, AFailedFindLeavesTheDestinationAlone) {
  for (const size_t held : {0U, 1U}) {
    std::vector<Sample> samples(held);
    // An age of 40 gives 120, which an int8_t holds, but 50 gives 150, which it does not. The
    // failed Find must neither add rows to the list nor clear it.
    EXPECT_FAILS(session.SQL("SELECT age * 3 AS small FROM member ORDER BY id").Find(samples), text::ErrRange);
    EXPECT_EQ(samples.size(), held);
  }
}

TEST_P(ScannerTest, ColumnsOfTheSameNameFillTheirFieldsInTurn) {
  // Bob is 40, so the join finds dee, who is 50. The row has the member columns twice under the
  // same names, and the second set has to land in Older.
  const auto couples = MUST(session.Table({"member", "m"})
                                .Join("INNER", {"member", "o"}, "o.age = m.age + 10")
                                .Where("m.id = 2")
                                .Find<Couple>());
  ASSERT_EQ(couples.size(), 1);
  EXPECT_EQ(couples[0].Younger, (Member{2, "bob", 40, false}));
  EXPECT_EQ(couples[0].Older, (Member{4, "dee", 50, false}));
}

TEST_P(ScannerTest, RelatedBeansAreLoadedOverASingleConnection) {
  ASSERT_OK(engine->CreateTables({Badge{}}));
  // With one connection, a lookup of a related row would find none free while the rows still held
  // it. The transaction then makes the Find and its lookups share that connection.
  engine->SetMaxOpenConns(1);
  ASSERT_OK(session.Insert(Badge{.Owner = {.Id = 2}, .Giver = std::make_shared<Member>(Member{.Id = 3})}, Badge{}));
  ASSERT_OK(session.Begin());

  const auto badges = MUST(session.Asc("id").Find<Badge>());
  ASSERT_EQ(badges.size(), 2);
  EXPECT_EQ(badges[0].Owner.Login, "bob");
  EXPECT_EQ(badges[0].Giver->Login, "cy");
  // The second badge was stored without an owner or a giver, which has to read as no relation and
  // not as a failed lookup.
  EXPECT_EQ(badges[1].Owner, Member{});
  EXPECT_EQ(badges[1].Giver, nullptr);

  Rows rows = MUST(session.Asc("id").Rows(Badge{}));
  Badge badge;
  ASSERT_TRUE(rows.Next());
  // The owner is looked up here while the second badge is still to be read from the same rows.
  ASSERT_OK(rows.Scan(badge));
  EXPECT_EQ(badge.Owner.Login, "bob");

  // Without the cascade the owner stays a default Member, even its Id, although the column holds
  // 2.
  EXPECT_EQ(MUST(session.NoCascade().Omit("giver").ID(1).Get<Badge>())->Owner, Member{});
  // No member has the id 9, and a key that leads nowhere fails the whole Find.
  ASSERT_OK(session.ID(1).Update(Badge{.Owner = {.Id = 9}}));
  EXPECT_FAILS(session.Find<Badge>(), "cascade obj is not exist");
}

TEST_P(ScannerTest, ProcessorsSeeEachRowAndMayUseTheSession) {
  // The closures get an untyped bean, so the cast holds only for statements that read Traced.
  const auto marking = [](std::string mark) {
    return [mark](records::Ref bean) { static_cast<Traced*>(bean.value)->Trace += mark; };
  };
  Traced failed;
  EXPECT_FAILS(session.SQL("SELECT 300 AS age, 'x' AS login").Get(failed), text::ErrRange);
  // The conversion stops at the age, yet AfterSet has seen both cells. There is no "loaded", since
  // AfterLoad is not reached.
  EXPECT_EQ(failed.Trace, "set-age set-login ");

  ASSERT_OK(session.Begin());
  session.Before(marking("before ")).After(marking("after "));
  const auto traced = MUST(session.Table("member").Asc("id").Find<Traced>());
  ASSERT_EQ(traced.size(), 4);
  EXPECT_EQ(traced[1].Login, "bob!");
  // The trace gives the order of the calls: Before closure, AfterSet for each column, After
  // closure, then both forms of AfterLoad. The 4 is counted by a query that the last one makes
  // inside the open transaction.
  EXPECT_EQ(traced[1].Trace, "before set-login set-age after loaded one-of-4");
}

}  // namespace
}  // namespace lumeris::brelko
