/*
 * Runs the inserts, updates and deletes of a session against real databases and checks the rows
 * left behind, the counts, the errors and the values written back into the beans. The tests start
 * with the members ann 30, bob 40, cy 30 and dee 50 under the ids 1 to 4, and with no notes. Dump
 * shows rows as text, with commas between columns and blanks between rows, where NULL and empty
 * text look the same. What is chained onto the session holds for one operation, so a test can go
 * on with the same session.
 */
#include "base/text/numbers.h"
#include "brelko/beans/processors.h"
#include "brelko/builder/builder.h"
#include "brelko/error.h"
#include "brelko/testkit/sessions.h"

namespace lumeris::brelko {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testkit::Member;
using testkit::Note;

// The column is wider than the field, so the database can hand out ids above 127 that the bean
// cannot hold.
struct Ticket {
  int8_t Id = 0;
};
DESCRIBE(Ticket, FIELD(Id, .orm = "pk autoincr BIGINT"));

/// Cannot be stored when its text is "bad".
struct Fussy {
  std::string Text;

  Result<std::optional<std::string>> ToDB() const {
    return Text == "bad" ? Result<std::optional<std::string>>(errors::New("will not be stored")) : Text;
  }
  Result<> FromDB(std::string_view stored) {
    Text = stored;
    return {};
  }
};
DESCRIBE_OPAQUE(Fussy);

struct Profile {
  int64_t Id = 0;
  Fussy Motto;
  std::optional<int64_t> Score;
  // Stored as JSON, which has no form for NaN; a test uses that to make the encoding fail.
  std::vector<double> Weights;
  // An integer field for the update time receives Unix seconds.
  int64_t Touched = 0;

  // Changes the bean just before it is stored, so a stored "go!" proves that the processor ran
  // before the encoding.
  void BeforeInsert() { Motto.Text += "!"; }
};
DESCRIBE_WITH(Profile, FACETS(Processors), FIELD(Id), FIELD(Motto), FIELD(Score), FIELD(Weights),
              FIELD(Touched, .orm = "updated"));

/// Gives nothing to store while it is empty.
struct Sheet {
  std::string Text;

  Result<std::optional<std::string>> ToDB() const { return Text.empty() ? std::nullopt : std::optional(Text); }
  // Refuses empty text, yet a Folder stored with an empty cover is expected to load.
  Result<> FromDB(std::string_view stored) {
    Text = stored;
    return stored.empty() ? errors::New("no sheet") : Result<>();
  }
};
DESCRIBE_OPAQUE(Sheet);

// Sets values that may have nothing to store against columns with and without NULL. Inserted
// empty, Cover becomes empty text, Extra becomes NULL and Pages becomes the JSON text null.
struct Folder {
  int64_t Id = 0;
  std::string Name;
  Sheet Cover;
  std::optional<Sheet> Extra;
  std::optional<std::vector<int64_t>> Pages;
};
DESCRIBE(Folder, FIELD(Id), FIELD(Name), FIELD(Cover, .orm = "notnull"), FIELD(Extra), FIELD(Pages, .orm = "notnull"));

class SessionWriteTest : public testkit::SessionTest {
 protected:
  std::string Members() { return Dump("SELECT login, age FROM member ORDER BY id"); }
  // Unscoped, so that a soft-deleted note can be looked at as well.
  Note Stored(int64_t id) { return MUST(session.Unscoped().ID(id).Get<Note>()).value(); }
};
ON_ALL_DATABASES(SessionWriteTest);

TEST_P(SessionWriteTest, InsertWritesAutomaticValuesBack) {
  // The given version 5 is replaced: an inserted row starts at version 1.
  Note note{.Title = "a", .Version = 5};
  EXPECT_EQ(MUST(session.Insert(note)), 1);
  for (const Note& seen : {note, Stored(1)}) {
    EXPECT_EQ(seen.Id, 1);
    EXPECT_EQ(seen.Version, 1);
    EXPECT_EQ(seen.Created, clock.Now());
    EXPECT_EQ(seen.Updated, clock.Now());
    EXPECT_TRUE(seen.Deleted.IsZero());
  }

  // Being const, it cannot take its id back and stays at 0. Its row still uses up id 2, which is
  // why the next note gets 3.
  const Note constant{.Title = "b"};
  Note partial{.Title = "c"};
  Note dated{.Id = 9, .Created = clock.Now() - 1h};
  ASSERT_OK(session.InsertOne(constant));
  // Created is not among the chosen columns, so it is neither stored nor written into the bean.
  ASSERT_OK(session.Cols("title").Insert(partial));
  ASSERT_OK(session.NoAutoTime().Insert(dated));
  EXPECT_EQ(constant.Id, 0);
  EXPECT_EQ(partial.Id, 3);
  EXPECT_TRUE(partial.Created.IsZero());
  EXPECT_EQ(Stored(9).Created, clock.Now() - 1h);
}

TEST_P(SessionWriteTest, InsertTakesBeansListsAndMaps) {
  using TextMap = std::map<std::string, std::string>;
  ASSERT_OK(session.Exec("DELETE FROM member"));
  std::vector<Member> list{{.Login = "b"}, {.Login = "c"}};
  // The four arguments make five rows: one bean, a list of two, one map and a list of one map.
  // Maps name no table, hence the call of Table.
  EXPECT_EQ(MUST(session.Table("member").Insert(Member{.Login = "a"}, list, ValueMap{{"login", "d"}, {"age", 4}},
                                                std::vector<TextMap>{{{"login", "e"}}})),
            5);
  // Beans inserted as a list do not get their ids back.
  EXPECT_EQ(list.front().Id, 0);
  ASSERT_OK(session.Nullable("age").Insert(Member{.Login = "f"}));
  // An expression wins over the value in the bean, and in the next line over that in the map: 7
  // and 8 are stored, not 1.
  ASSERT_OK(session.SetExpr("age", "3 + 4").Insert(Member{.Login = "g", .Age = 1}));
  ASSERT_OK(session.Table("member").SetExpr("age", 8).Insert(ValueMap{{"login", "h"}, {"age", 1}}));
  ASSERT_OK(session.Insert(Member{.Login = "i", .Age = 9}));
  // In a list the zero age is stored as 0 despite Nullable, while the single bean f above gets
  // NULL.
  ASSERT_OK(session.Nullable("age").Insert(std::vector<Member>{{.Login = "j"}}));
  EXPECT_EQ(Members(), "a,0 b,0 c,0 d,4 e, f, g,7 h,8 i,9 j,0");
}

TEST_P(SessionWriteTest, AListGetsItsTimesAndVersionsBack) {
  // As with a single bean, a version that was set beforehand, here 7, gives way to 1.
  std::vector<std::shared_ptr<Note>> notes{std::make_shared<Note>(), std::make_shared<Note>(Note{.Version = 7})};
  EXPECT_EQ(MUST(session.InsertMulti(notes)), 2);
  for (const auto& note : notes) {
    EXPECT_EQ(note->Version, 1);
    EXPECT_EQ(note->Created, clock.Now());
  }
}

TEST_P(SessionWriteTest, InsertRefusals) {
  const std::vector<Member> none;
  // InsertMulti accepts an empty list as nothing to do, whereas Insert reports it as an error.
  EXPECT_EQ(MUST(session.InsertMulti(none)), 0);
  EXPECT_FAILS(session.Insert(none), ErrNoElementsOnSlice);
  EXPECT_FAILS(session.InsertMulti(Member{}), ErrParamsType);
  EXPECT_FAILS(session.Insert(std::shared_ptr<Member>()), ErrParamsType);
  EXPECT_FAILS(session.Table("member").Insert(ValueMap()), ErrParamsType);
  EXPECT_FAILS(session.Insert(ValueMap{{"login", "x"}}), ErrTableNotFound);
  // Mixes a bean without an id and one with id 9 in one list, which is refused as a whole.
  EXPECT_FAILS(session.Insert(std::vector<Member>{{.Id = 0}, {.Id = 9}}), HasSubstr("all or none"));
  // Still the four members of the start, so no refused call has left a row.
  EXPECT_EQ(MUST(session.Count(Member{})), 4);
}

TEST_P(SessionWriteTest, AnIdThatDoesNotFitIsAnError) {
  ASSERT_OK(engine->CreateTables({Ticket{}}));
  Ticket ticket;
  ASSERT_OK(session.Insert(ticket));
  EXPECT_EQ(ticket.Id, 1);

  // Moves the counter to 299, so that the next ticket gets id 300. PostgreSQL's sequence ignores
  // ids that are inserted by hand and has to be set directly.
  ASSERT_OK(
      session.Exec(database.IsPostgres() ? "SELECT setval('ticket_id_seq', 299)" : "INSERT INTO ticket VALUES (299)"));
  ticket = {};
  const Result<int64_t> inserted = session.Insert(ticket);
  EXPECT_FAILS(inserted, text::ErrRange);
  // The row is in the table although the call failed, and the error carries that count. The bean's
  // id stays 0 instead of taking a cut-off number.
  EXPECT_EQ(RowsInserted(inserted), 1);
  EXPECT_EQ(ticket.Id, 0);
  EXPECT_EQ(RowsInserted(session.Insert(Member{}, Ticket{})), 2);
}

TEST_P(SessionWriteTest, AFailedInsertTellsTheRowsThatItLeft) {
  // The list of two goes in, then id 1 collides with ann, and the last member is not tried. So 2
  // rows are reported, and 4 + 2 = 6 are found.
  const Result<int64_t> refused = session.Insert(std::vector<Member>(2), Member{.Id = 1}, Member{});
  ASSERT_FALSE(refused.Ok());
  // The count travels beside the error's text, which reads the same as for a lone failing insert.
  EXPECT_EQ(refused.Err().Text(), session.Insert(Member{.Id = 1}).Err().Text());
  EXPECT_EQ(RowsInserted(refused), 2);
  EXPECT_EQ(MUST(session.Count(Member{})), 6);
  // The first map stays although the second collides with id 1, so the maps of a list are not one
  // all-or-nothing statement.
  EXPECT_EQ(RowsInserted(session.Table("member").Insert(std::vector<ValueMap>{{{"age", 1}}, {{"id", 1}}})), 1);
  EXPECT_EQ(RowsInserted(session.Insert(Member{.Id = 1})), 0);
}

TEST_P(SessionWriteTest, AStatementMayBeRunAsAQuery) {
  // The statement returns no rows but must still take effect: ann ends with age 1. The same holds
  // for the DELETE inside a transaction, which leaves only id 1.
  EXPECT_THAT(MUST(session.SQL("UPDATE member SET age = ?", 1).Query()), testing::IsEmpty());
  ASSERT_OK(session.Begin());
  ASSERT_OK(session.SQL("DELETE FROM member WHERE id > ?", 1).Query());
  ASSERT_OK(session.Commit());
  EXPECT_EQ(Members(), "ann,1");
}

TEST_P(SessionWriteTest, AnUpdateKeepsWhatTheBeanLacks) {
  ASSERT_OK(engine->CreateTables({Folder{}}));
  const auto stored = [&] { return Dump("SELECT name, cover, COALESCE(extra, 'NULL'), pages FROM folder"); };
  ASSERT_OK(session.Insert(Folder{.Name = "a"}));
  EXPECT_EQ(stored(), "a,,NULL,null");
  const Folder bare = MUST(session.Get<Folder>()).value();
  EXPECT_FALSE(bare.Extra || bare.Pages);

  const Folder full{.Cover = {"c"}, .Extra = Sheet{"e"}, .Pages = std::vector<int64_t>{1}};
  ASSERT_OK(session.ID(1).Update(full));
  ASSERT_OK(session.ID(1).Update(Folder{.Name = "b"}));
  // A list that is present but empty counts as lacking too, so the pages stay at [1].
  ASSERT_OK(session.ID(1).Update(Folder{.Name = "c", .Pages = std::vector<int64_t>()}));
  EXPECT_EQ(stored(), "c,c,e,[1]");

  // Three ways to insist on columns, each of which makes an update write empty values. None of
  // them touches the name, which stays "c".
  const std::function<Session&()> insisting[] = {
      [&]() -> Session& { return session.MustCols("cover, extra, pages"); },
      [&]() -> Session& { return session.Cols("cover, extra, pages"); },
      [&]() -> Session& { return session.AllCols().Omit("name"); },
  };
  for (const auto& chain : insisting) {
    // Fills the row again, since the empty values of the round before would hide a chain that
    // writes nothing.
    ASSERT_OK(session.ID(1).Update(full));
    ASSERT_OK(chain().ID(1).Update(Folder{}));
    EXPECT_EQ(stored(), "c,,NULL,null");
  }
}

TEST_P(SessionWriteTest, AConditionalInsertWritesARowForEachMatch) {
  Member added{.Login = "x", .Age = 1, .Active = true};
  // The condition picks existing rows and one new row is written for each. Only bob matches, so
  // one row with id 5 appears.
  EXPECT_EQ(MUST(session.Where("login = ?", "bob").Insert(added)), 1);
  EXPECT_EQ(added.Id, 5);

  Member skipped{.Login = "y"};
  const Result<int64_t> unmatched = session.Where("login = ?", "nobody").Insert(skipped);
  // PostgreSQL is asked for the new id, which an insert of no row doesn't return.
  if (database.IsPostgres()) {
    EXPECT_FAILS(unmatched, "insert successfully but not returned id");
    EXPECT_EQ(RowsInserted(unmatched), 0);
  } else {
    EXPECT_EQ(MUST(unmatched), 0);
  }
  EXPECT_EQ(skipped.Id, 0);
  // Age 30 matches ann and cy, so the single map is written twice.
  EXPECT_EQ(MUST(session.Table("member").Where("age = ?", 30).Insert(ValueMap{{"login", "z"}})), 2);
  EXPECT_EQ(Logins(session.Where("id > 4").Asc("id")), "x z z");
}

TEST_P(SessionWriteTest, UpdateWritesTheFieldsThatCount) {
  // Changes row 1, returns what it then looks like and puts it back to ann, 30, on, so each
  // expectation below stands alone. Table(Member{}) lets a plain map use the ID condition as well.
  const auto ann = [&](Session& chain, const Bean& changes) {
    MUST(chain.Table(Member{}).ID(1).Update(changes));
    const std::string row =
        Dump("SELECT login, age, CASE WHEN active THEN 'on' ELSE 'off' END FROM member WHERE id = 1");
    MUST(session.Exec("UPDATE member SET login = 'ann', age = 30, active = ? WHERE id = 1", true));
    return row;
  };
  const Member renamed{.Login = "x"};
  EXPECT_EQ(ann(session, renamed), "x,30,on");
  // The bean's own id 9 is not written: the row is still found under id 1.
  EXPECT_EQ(ann(session, Member{.Id = 9, .Age = 1}), "ann,1,on");
  // False normally counts as not set; UseBool makes it count, so active turns off.
  EXPECT_EQ(ann(session.UseBool(), renamed), "x,30,off");
  EXPECT_EQ(ann(session.MustCols("AGE"), renamed), "x,0,on");
  // Cols is exact in both directions: the login is left out although it is set, and the zero age
  // and false are written.
  EXPECT_EQ(ann(session.Cols("age", "active"), renamed), "ann,0,off");
  EXPECT_EQ(ann(session.AllCols().Omit("login"), renamed), "ann,0,off");
  EXPECT_EQ(ann(session.Nullable("age"), renamed), "x,,on");
  EXPECT_EQ(ann(session.Nullable("age").Cols("age"), renamed), "ann,,on");
  // The increment wins over the bean's age of 5: 30 + 1 = 31.
  EXPECT_EQ(ann(session.Incr("age"), Member{.Age = 5}), "ann,31,on");
  EXPECT_EQ(ann(session.SetExpr("login", "upper(login)").Decr("age", 10), Member{}), "ANN,20,on");
  // There are no notes, so the sub-query yields 0.
  EXPECT_EQ(ann(session.SetExpr("age", builder::Select("count(*)").From("note")), renamed), "x,0,on");
  EXPECT_EQ(ann(session, ValueMap{{"age", nullptr}, {"active", false}}), "ann,,off");
}

TEST_P(SessionWriteTest, UpdateReachesTheMatchingRows) {
  EXPECT_EQ(MUST(session.Update(Member{.Age = 31}, Member{.Age = 30})), 2);
  EXPECT_EQ(MUST(session.Update(Member{.Age = 41}, ValueMap{{"login", "bob"}})), 1);
  // Ann and cy are both at 31 now. Descending by id, the limit of 1 must pick cy.
  EXPECT_EQ(MUST(session.Where("age < ?", 40).Desc("id").Limit(1).Update(Member{.Login = "last"})), 1);
  // Bob at 41 and dee at 50 match, and ascending order picks bob. The alias has to work inside the
  // limiting sub-query too.
  EXPECT_EQ(MUST(session.Alias("m").Where("m.age > ?", 40).Asc("m.id").Limit(1).Update(Member{.Login = "next"})), 1);
  EXPECT_EQ(MUST(session.ID(9).Update(Member{.Age = 1})), 0);
  EXPECT_EQ(MUST(session.Table("member").Update(ValueMap{{"active", true}}, Member{.Login = "next"})), 1);
  // Differs: MySQL does not count a row that stays the same.
  EXPECT_EQ(MUST(session.ID(4).Update(Member{.Age = 50})), database.IsMySQL() ? 0 : 1);

  // A table given by name alone does not say which column is its key, so ID has nothing to compare
  // with.
  EXPECT_FAILS(session.Table("member").ID(1).Update(ValueMap{{"age", 1}}), HasSubstr("ID condition"));
  EXPECT_FAILS(session.ID(1).Update(Member{}), "No content found to be updated");
  EXPECT_FAILS(session.Update(ValueMap{{"age", 1}}), ErrTableNotFound);
  EXPECT_FAILS(session.Update(Member{.Age = 1}, 7), ErrConditionType);
  EXPECT_EQ(Members(), "ann,31 next,41 last,31 dee,50");
}

TEST_P(SessionWriteTest, AStaleVersionLosesAgainAndAgain) {
  Note winner{.Title = "first"};
  ASSERT_OK(session.Insert(winner));
  // Copied at version 1, before the winner's update raises the row to 2.
  Note loser = winner;
  clock.Advance(1min);

  winner.Title = "won";
  // Version is named among the columns and must still be raised from 1 to 2, not stored as the
  // bean has it.
  EXPECT_EQ(MUST(session.ID(1).Cols("title", "version").Update(winner)), 1);
  Session other = engine->NewSession();
  EXPECT_EQ(MUST(other.ID(1).Update(loser)), 0);
  // Repeated because the first defeat must leave the loser at version 1; at 2 it would now
  // overwrite the winner.
  EXPECT_EQ(MUST(other.ID(1).Update(loser)), 0);

  for (const Note& seen : {winner, Stored(1)}) {
    EXPECT_EQ(seen.Title, "won");
    EXPECT_EQ(seen.Version, 2);
    EXPECT_EQ(seen.Created, clock.Now() - 1min);
    EXPECT_EQ(seen.Updated, clock.Now());
  }
}

TEST_P(SessionWriteTest, AValueThatCannotBeEncodedRunsNothing) {
  ASSERT_OK(engine->CreateTables({Profile{}}));
  Profile profile{.Motto = {"go"}, .Score = 3, .Weights = {1.5}};
  ASSERT_OK(session.Insert(profile));
  EXPECT_EQ(profile.Touched, clock.Now().Unix());
  const auto stored = [&] { return Dump("SELECT motto, score, weights FROM profile"); };

  const Profile notJSON{.Weights = {std::numeric_limits<double>::quiet_NaN()}};
  EXPECT_FAILS(session.ID(1).Update(Profile{.Motto = {"bad"}}), "will not be stored");
  EXPECT_FALSE(session.ID(1).Update(notJSON).Ok());
  // Here the bean is a condition. Were it dropped for failing to encode, the id alone would match
  // and the row would be gone.
  EXPECT_FALSE(session.ID(1).Delete(notJSON).Ok());
  EXPECT_EQ(stored(), "go!,3,[1.5]");

  // A score that is present counts even when it is 0, unlike a plain number.
  ASSERT_OK(session.ID(1).Update(Profile{.Motto = {"on"}, .Score = 0}));
  EXPECT_EQ(stored(), "on,0,[1.5]");
  ASSERT_OK(session.ID(1).AllCols().Update(Profile{}));
  EXPECT_EQ(stored(), ",,[]");
}

TEST_P(SessionWriteTest, DeleteNeedsAConditionAndKeepsItUnderALimit) {
  EXPECT_FAILS(session.Delete(Member{}), ErrNeedDeletedCond);
  // A limit alone, even of 0, does not replace a condition.
  EXPECT_FAILS(session.Limit(0).Delete(Member{}), ErrNeedDeletedCond);
  // Bob and dee match, and the limit takes bob. The two halves of the OR must stay together when
  // the limit is added.
  EXPECT_EQ(MUST(session.Where("age = ?", 40).Or("age = ?", 50).Asc("id").Limit(1).Delete(Member{})), 1);
  EXPECT_EQ(Members(), "ann,30 cy,30 dee,50");
  // An order with a limit is enough without a condition, and removes dee as the highest id.
  EXPECT_EQ(MUST(session.Desc("id").Limit(1).Delete(Member{})), 1);
  // The bean's fields narrow the ID condition: ann is 30, not 31, so nothing is deleted.
  EXPECT_EQ(MUST(session.ID(1).Delete(Member{.Age = 31})), 0);
  EXPECT_EQ(MUST(session.Delete(Member{.Login = "cy"})), 1);
  EXPECT_EQ(Members(), "ann,30");
}

TEST_P(SessionWriteTest, SoftDeletedRowsAreSeenOnlyUnscoped) {
  ASSERT_OK(session.Insert(std::vector<Note>{{.Title = "a"}, {.Title = "b"}, {.Title = "b"}}));
  EXPECT_FAILS(session.Delete(Note{}), ErrNeedDeletedCond);
  Note doomed{.Title = "b"};
  // Notes 2 and 3 both have the title "b"; the order and limit mark only 2 as deleted.
  EXPECT_EQ(MUST(session.Asc("id").Limit(1).Delete(doomed)), 1);
  EXPECT_EQ(doomed.Deleted, clock.Now());
  EXPECT_EQ(Stored(2).Deleted, clock.Now());

  EXPECT_EQ(MUST(session.ID(2).Get<Note>()).has_value(), false);
  EXPECT_EQ(MUST(session.Find<Note>()).size(), 2);
  // Both sides of the join have the same columns, so the filter on deleted rows must say which
  // table it means.
  EXPECT_EQ(MUST(session.Join("INNER", {"note", "twin"}, "twin.id = note.id").Count(Note{})), 2);
  EXPECT_EQ(MUST(session.Join("INNER", {"note", "twin"}, "twin.id = note.id").Find<Note>()).size(), 2);
  // The version matches the stored one, so only the soft deletion keeps the row from being
  // updated.
  EXPECT_EQ(MUST(session.ID(2).Update(Note{.Title = "x", .Version = 1})), 0);
  EXPECT_EQ(MUST(session.ID(2).Delete(Note{})), 0);
  EXPECT_EQ(MUST(session.Unscoped().Count(Note{})), 3);

  // Unscoped turns the marking into a real DELETE, as the dump of the remaining ids shows.
  EXPECT_EQ(MUST(session.Unscoped().ID(2).Delete(Note{})), 1);
  EXPECT_EQ(Dump("SELECT id FROM note ORDER BY id"), "1 3");
}

}  // namespace
}  // namespace lumeris::brelko
