#include "base/text/utf16.h"

#include <gmock/gmock.h>

using namespace std::string_view_literals;

namespace lumeris::text {
namespace {

TEST(UTF16Test, ConvertsBothWays) {
  struct {
    std::string_view Text;
    std::string_view Units;
  } cases[] = {
      {"", ""},
      {"Aé€", "A\0\xE9\0\xAC\x20"sv},
      {"plain€text", "p\0l\0a\0i\0n\0\xAC\x20t\0e\0x\0t\0"sv},
      {"\U00010000\U0010FFFF", "\x00\xD8\x00\xDC\xFF\xDB\xFF\xDF"sv},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(ToUTF16LE(test.Text), test.Units);
    EXPECT_EQ(FromUTF16LE(test.Units), test.Text);
  }
}

TEST(UTF16Test, ReplacesWhatIsNoText) {
  EXPECT_EQ(ToUTF16LE("a\xFF"), "a\0\xFD\xFF"sv);
  // A leading surrogate before a letter, before another one and at the end; a trailing one on its own; half a unit.
  EXPECT_EQ(FromUTF16LE("\x00\xD8"
                        "a\0"sv),
            "\uFFFDa");
  EXPECT_EQ(FromUTF16LE("\x00\xD8\x00\xD8\x00\xDC"sv), "\uFFFD\U00010000");
  EXPECT_EQ(FromUTF16LE("\x00\xD8"sv), "\uFFFD");
  EXPECT_EQ(FromUTF16LE("\x00\xDC"
                        "a\0b"sv),
            "\uFFFDa");
}

}  // namespace
}  // namespace lumeris::text
