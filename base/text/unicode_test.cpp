#include "base/text/unicode.h"

#include <gtest/gtest.h>

#include "base/text/utf8.h"

namespace lumeris::text {
namespace {

TEST(Unicode, MapsCaseOneCharacterToOne) {
  // The last sigma becomes "σ" and not "ς", because the mapping does not look at neighbours.
  EXPECT_EQ(ToLower("ÄĀāĂ ΣΑΣ ЖİẞǄ 𐐀"), "äāāă σασ жißǆ 𐐨");
  // "ß" stays, since its usual capital form is two letters.
  EXPECT_EQ(ToUpper("äĀāă σας жıßǆÿ 𐐨"), "ÄĀĀĂ ΣΑΣ ЖIßǄŸ 𐐀");
  EXPECT_EQ(ToLower("A\xff"), "a\uFFFD");
}

TEST(Unicode, FoldsWhatLowerCasingKeepsApart) {
  EXPECT_TRUE(EqualFold("ΣΑΣ", "σας"));
  EXPECT_TRUE(EqualFold("\u212Aeſ", "KES"));
  EXPECT_FALSE(EqualFold("ß", "ss"));
  EXPECT_FALSE(EqualFold("İ", "i"));
  EXPECT_FALSE(EqualFold("general", "General "));
  EXPECT_EQ(Fold("ΣΑΣ"), Fold("σας"));
}

TEST(Unicode, TitlesWords) {
  EXPECT_EQ(CapitalizeWords("an ADMIN's éclair-x_y ǆ"), "An ADMIN'S Éclair-X_y ǅ");
  EXPECT_EQ(TitleCase("an ADMIN's éCLAIR-x_y 'a.b'... c"), "An Admin's Éclair-X_y 'A.b'... C");
}

TEST(Unicode, Classes) {
  EXPECT_TRUE(IsLetter(U'語') && IsUpper(U'Ж') && IsLower(U'ß') && IsDigit(U'٣') && IsSpace(U'\u2028'));
  EXPECT_FALSE(IsLetter(U'€') || IsUpper(U'語') || IsLower(U'Ж') || IsDigit(U'½') || IsSpace(U'\u200B'));
}

// Instances compare quoted texts with each other. If this fails, the tables were generated anew: see their script.
TEST(Unicode, PrintableCharactersAreFrozen) {
  int printable = 0;
  for (char32_t rune = 0; rune <= MaxRune; ++rune) {
    printable += IsPrint(rune) ? 1 : 0;
  }
  EXPECT_EQ(printable, 144516);
}

}  // namespace
}  // namespace lumeris::text
