/*
 * Checks the UTF-8 functions at the edges of each sequence length, on malformed input and on cuts
 * by size. Expected bytes are written out, so that encoder and decoder are not merely tested
 * against each other.
 */
#include "base/text/utf8.h"

#include <gmock/gmock.h>

namespace lumeris::text {
namespace {

using testing::FieldsAre;

TEST(Utf8, EncodesAndDecodesAtTheBoundsOfEachLength) {
  const std::pair<char32_t, std::string_view> cases[] = {
      {0x7F, "\x7f"},           {0x80, "\xc2\x80"},       {0x7FF, "\xdf\xbf"},           {0x800, "\xe0\xa0\x80"},
      {0xFFFD, "\xef\xbf\xbd"}, {0xFFFF, "\xef\xbf\xbf"}, {0x10000, "\xf0\x90\x80\x80"}, {MaxRune, "\xf4\x8f\xbf\xbf"},
  };
  for (const auto& [rune, encoded] : cases) {
    EXPECT_EQ(EncodeRune(rune), encoded);
    EXPECT_TRUE(IsValidUtf8(encoded));
    // The extra continuation byte must not be drawn into the rune before it.
    EXPECT_THAT(DecodeRune(std::string(encoded) + "\x80"), FieldsAre(rune, encoded.size()));
    // The lead byte in front would claim the bytes after it, so this shows that decoding from the
    // end stops at the nearest rune start.
    EXPECT_THAT(DecodeLastRune("\xe2" + std::string(encoded)), FieldsAre(rune, encoded.size()));
  }
  EXPECT_EQ(EncodeRune(0xD800), "\uFFFD");
  EXPECT_EQ(EncodeRune(MaxRune + 1), "\uFFFD");
}

TEST(Utf8, EachByteOfABadSequenceIsOneReplacement) {
  // A stray continuation, overlong forms, a surrogate, beyond the last rune, cut short, and no lead byte at all.
  for (const std::string_view bad :
       {"\x80", "\xc0\xaf", "\xe0\x9f\xbf", "\xed\xa0\x80", "\xf4\x90\x80\x80", "\xe2\x82", "\xf8\x88\x80\x80\x80"}) {
    EXPECT_FALSE(IsValidUtf8(bad));
    // Decoding resumes one byte after a failure, so "\xe2\x82" counts as two runes and not as one.
    EXPECT_EQ(RuneCount(bad), bad.size());
    EXPECT_THAT(DecodeLastRune(bad), FieldsAre(ReplacementRune, 1));
  }
  // The valid rune right after the sequence that was cut short must survive.
  EXPECT_EQ(ToValidUtf8("a\xe2\x82ä"), "a\uFFFD\uFFFDä");
}

TEST(Utf8, FirstBytesCutsNoRuneInTwo) {
  const std::string_view cases[][4] = {
      // The text, and what 3, 4 and 5 bytes hold of it.
      {"abc", "abc", "abc", "abc"},
      {"aé€b", "aé", "aé", "aé"},
      {"😀é", "", "😀", "😀"},
      {"\x80\x80\x80\x80\x80\x80", "\x80\x80\x80", "\x80\x80\x80\x80", "\x80\x80\x80\x80\x80"},
      {"ab\xe2\x82xyz", "ab\xe2", "ab\xe2\x82", "ab\xe2\x82x"},
  };
  // A sequence that is already broken may be cut anywhere, since its bytes are runes of their own,
  // while "😀" needs all four bytes or is left out.
  for (const auto& [text, three, four, five] : cases) {
    EXPECT_EQ(FirstBytes(text, 0), "");
    EXPECT_EQ(FirstBytes(text, 3), three);
    EXPECT_EQ(FirstBytes(text, 4), four);
    EXPECT_EQ(FirstBytes(text, 5), five);
  }
}

}  // namespace
}  // namespace lumeris::text
