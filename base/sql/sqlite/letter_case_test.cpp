/*
 * Evaluates `lower` and LIKE through the driver on a real SQLite database, so that registration,
 * binding and matching are checked together. `Evaluate` puts SELECT before an expression, which
 * may bring a FROM clause along, and returns one value; results of several rows are therefore
 * joined with `group_concat`. Besides results, the tests bound the time that a pattern may take.
 */
#include "base/sql/testkit/databases.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"

namespace lumeris::sql::sqlite {
namespace {

class LetterCaseTest : public ::testing::Test {
 protected:
  Value Evaluate(std::string_view expression, const Values& args = {}) {
    return MUST(db->QueryValue(ctx, text::Concat("SELECT ", expression), args));
  }

  const Context ctx;
  const testkit::TestDatabase database{"sqlite3"};
  const std::unique_ptr<DB> db = database.Open();
};

TEST_F(LetterCaseTest, LowerCaseIsTheSameAsOurs) {
  // The punctuation stands right before and after the letters in ASCII, where a range that is off
  // by one would show. That text has 19 bytes, so the last of its steps of eight is only partly
  // filled.
  for (const std::string& text : {std::string("Ελένη ΑΝΆΛΥΣΗ"), std::string("ÉLODIE \u212A İ ẞ Ǆ"), std::string(""),
                                  std::string("@AZ[`az{ 0123456789"), std::string("A\0B", 3), std::string("A\xFF")}) {
    EXPECT_EQ(Evaluate("lower(?)", {text}), text::ToLower(text));
  }
  EXPECT_EQ(Evaluate("lower(12)"), "12");
  EXPECT_TRUE(Evaluate("lower(NULL)").IsNull());
}

TEST_F(LetterCaseTest, LikeIgnoresTheCaseOfEveryLetter) {
  struct Case {
    Value Text;
    Value Pattern;
    Value IsLike;
  };
  // `ban%nana` fails since `ban` leaves only `ana`, and no letter may count twice.
  const Case cases[] = {
      {"Ανάλυση Αθήνα", "%ΑΘΉΝ%", 1},
      {"Ανάλυση", "ανάλυση", 1},
      {"Ανάλυση", "ανάλυσ", 0},
      {"Ανάλυση", "αναλυση", 0},
      {"Élodie", "é%E", 1},
      {"試験環境", "試__境", 1},
      {"試験環境", "_%験_", 0},
      {"試験環境", "%験_%_", 1},
      {"Disks in Berlin", "%S%S%BERLIN", 1},
      {"Disks in Berlin", "%s%s%s%", 0},
      {"banana", "%ana", 1},
      {"banana", "%a_a_a", 1},
      {"banana", "ban%nana", 0},
      {"", "%%", 1},
      {"", "_", 0},
      {15, "1_", 1},
      {"a", ToBytes("a"), 0},
      {ToBytes("a"), "a", 0},
      {"a", {}, {}},
      {{}, "a", {}},
  };
  for (const auto& [text, pattern, isLike] : cases) {
    EXPECT_EQ(Evaluate("? LIKE ?", {text, pattern}), isLike) << text.String() << " LIKE " << pattern.String();
  }
}

TEST_F(LetterCaseTest, AnEscapedCharacterMeansItself) {
  EXPECT_EQ(Evaluate("'50% É' LIKE '%0!% é' ESCAPE '!'"), 1);
  EXPECT_EQ(Evaluate("'500 É' LIKE '%0!% é' ESCAPE '!'"), 0);
  EXPECT_EQ(Evaluate("'a!' LIKE 'A!!' ESCAPE '!'"), 1);
  EXPECT_EQ(Evaluate("'a' LIKE 'a!' ESCAPE '!'"), 0);
  EXPECT_EQ(Evaluate("'a_' LIKE 'a__' ESCAPE '_'"), 1);
  EXPECT_TRUE(Evaluate("'a' LIKE 'a' ESCAPE NULL").IsNull());
  EXPECT_FAILS(db->QueryValue(ctx, "SELECT 'a' LIKE 'a' ESCAPE '!!'"), "ESCAPE expression must be a single character");
}

TEST_F(LetterCaseTest, EachRowMayHaveAPatternOfItsOwn) {
  MUST(db->Exec(ctx, R"(CREATE TABLE item (name, pattern, mark);
                        INSERT INTO item VALUES ('Ä', 'ä', '!'), ('b', 'ä', '!'), ('Ö%', 'ö!%', '!'), ('ö!', 'ö!%', '#'))"));
  EXPECT_EQ(Evaluate("group_concat(name LIKE pattern ESCAPE mark) FROM item"), "1,0,1,1");
  // SQLite keeps the compiled pattern from row to row here, but the last row has another escape
  // character. With the old one, `ö!%` would mean a literal `%` and not match `ö!`.
  EXPECT_EQ(Evaluate("group_concat(name LIKE 'ö!%' ESCAPE mark) FROM item"), "0,0,1,1");
}

// Trying each place anew would take minutes.
TEST_F(LetterCaseTest, NoPatternIsExpensive) {
  const std::string text(1'000'000, 'a');
  std::string pieces;
  for (int i = 0; i < 16'000; i++) {
    pieces += "%a_";
  }
  const std::string longest(49'990, 'a');
  // The underscores of the third pattern move before its `%`, so they are taken once from the
  // start, and the search is for `b` alone.
  for (const std::string& pattern : {pieces + "%b", "%" + longest + "b%", "%" + std::string(49'990, '_') + "b%"}) {
    EXPECT_EQ(Evaluate("? LIKE ?", {text, pattern}), 0);
  }
  EXPECT_FAILS(db->QueryValue(ctx, "SELECT ? LIKE ?", {text, longest + longest}), "LIKE or GLOB pattern too complex");
}

TEST_F(LetterCaseTest, WhatIsExpensiveAllTheSameEndsWithItsContext) {
  const std::string text(3'000'000, 'a');
  // Nearly every place in the text fits for 7000 bytes and fails only at the `b`. Each try counts
  // as 7001 bytes of effort, so the context is checked about every 150 places.
  const std::string pattern = text::Concat("%", text::Repeat("a_", 3500), "b%");
  EXPECT_FAILS(db->QueryValue(ctx.WithTimeout(20ms), "SELECT ? LIKE ?", {text, pattern}), ErrDeadlineExceeded);
}

TEST_F(LetterCaseTest, AnIndexMayBeInLowerCase) {
  MUST(db->Exec(ctx, R"(CREATE TABLE person (login); CREATE UNIQUE INDEX by_login ON person (lower(login));
                        INSERT INTO person VALUES ('Élodie'))"));
  EXPECT_FAILS(db->Exec(ctx, "INSERT INTO person VALUES ('éLODIE')"), testing::StartsWith("UNIQUE constraint failed"));
  // INDEXED BY makes the query fail if the index cannot serve it.
  EXPECT_EQ(Evaluate("login FROM person INDEXED BY by_login WHERE lower(login) = lower('ÉLODIE')"), "Élodie");
}

}  // namespace
}  // namespace lumeris::sql::sqlite
