/*
 * Pins down the edge cases of the splitting, trimming, replacing and ASCII case functions, and
 * checks HTML escaping as well. Many inputs put a separator at an end, repeat it or leave the text
 * empty, where an error of one position would show. Others mix in multi-byte characters to tell
 * functions that decode UTF-8 from those that compare bytes.
 */
#include "base/text/strings.h"

#include <gmock/gmock.h>

#include "base/text/html.h"

namespace lumeris::text {
namespace {

using testing::ElementsAre;
using testing::FieldsAre;
using testing::IsEmpty;

TEST(Strings, SplitKeepsEmptyPieces) {
  EXPECT_THAT(Split("", ","), ElementsAre(""));
  EXPECT_THAT(Split(",a,,b,", ","), ElementsAre("", "a", "", "b", ""));
  // The leftmost "::" is taken each time, so the third colon of ":::" stays with "c".
  EXPECT_THAT(SplitViews("a::b:::c", "::"), ElementsAre("a", "b", ":c"));
  EXPECT_THAT(SplitN("a=b=c", "=", 2), ElementsAre("a", "b=c"));
  // A byte that is not UTF-8 forms a piece of its own and is kept as it was.
  EXPECT_THAT(Split("aö\xff", ""), ElementsAre("a", "ö", "\xff"));
}

TEST(Strings, FieldsDropEmptyPieces) {
  EXPECT_THAT(Fields(" a\u00a0b \t\r\nc\u3000"), ElementsAre("a", "b", "c"));
  EXPECT_THAT(Fields(" \n"), IsEmpty());
  EXPECT_THAT(FieldsBy(";a,; b;", ",;"), ElementsAre("a", " b"));
}

TEST(Strings, Cut) {
  EXPECT_THAT(Cut("a=b=c", "="), FieldsAre("a", "b=c", true));
  EXPECT_THAT(CutLast("a=b=c", "="), FieldsAre("a=b", "c", true));
  EXPECT_THAT(Cut("a=", "="), FieldsAre("a", "", true));
  EXPECT_THAT(Cut("a", "="), FieldsAre("a", "", false));
}

TEST(Strings, Join) {
  EXPECT_EQ(Join({"", "a", ""}, ", "), ", a, ");
  EXPECT_EQ(Join(std::vector<std::string>(), ","), "");
  EXPECT_EQ(Join(std::vector{1, 2}, "+", [](int number) { return std::to_string(number); }), "1+2");
}

TEST(Strings, Trim) {
  EXPECT_EQ(TrimSpace("\u2003 a b\u0085\n"), "a b");
  EXPECT_EQ(TrimSpace("à"), "à") << "its last byte alone would be a no-break space in Latin-1";
  EXPECT_EQ(TrimSpace(" \t"), "");
  EXPECT_EQ(Trim("-_a-b_-", "_-"), "a-b");
  EXPECT_EQ(Trim("--", "-"), "");
  EXPECT_EQ(TrimPrefix("aab", "a"), "ab");
  EXPECT_EQ(TrimSuffix("a", "ba"), "a");
}

TEST(Strings, ReplaceDoesNotLookAtItsOwnOutput) {
  EXPECT_EQ(ReplaceAll("aaa", "a", "aa"), "aaaaaa");
  EXPECT_EQ(ReplaceAll("aaa", "aa", "b"), "ba");
  EXPECT_EQ(Replace("a.b.c", ".", "", 1), "ab.c");
  EXPECT_EQ(ReplaceAll("ab", "", "x"), "ab");
  EXPECT_EQ(Count("aaaaa", "aa"), 2U);
}

TEST(Strings, AsciiCaseLeavesOtherLettersAlone) {
  EXPECT_EQ(AsciiLower("ÄAZ@["), "Äaz@[");
  EXPECT_EQ(AsciiUpper("äaz`{"), "äAZ`{");
  EXPECT_TRUE(AsciiEqualFold("Keep-Alive", "keep-alive"));
  // U+212A, the Kelvin sign, folds to "k" in Unicode but not here, where only A to Z have case.
  EXPECT_FALSE(AsciiEqualFold("\u212Aeep", "keep"));
  EXPECT_FALSE(AsciiStartsWithFold("ba", "BASIC"));
  EXPECT_EQ(AsciiFindFold("user=a PassWord=b", "password="), 7U);
  EXPECT_EQ(AsciiFindFold("pass", "password"), std::string_view::npos);
}

TEST(Html, EscapesWhatEndsTextOrAttributes) {
  // The "&" of an entity already in the input is escaped again, so the browser shows the input
  // literally.
  EXPECT_EQ(EscapeHtml(R"(<a b="ä">'&amp;)"), "&lt;a b=&#34;ä&#34;&gt;&#39;&amp;amp;");
}

}  // namespace
}  // namespace lumeris::text
