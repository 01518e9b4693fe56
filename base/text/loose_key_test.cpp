/*
 * Checks which spellings share a key, which names must keep different ones, and how the limit on
 * length counts.
 */
#include "base/text/loose_key.h"

#include <gtest/gtest.h>

#include "base/text/strings.h"

namespace lumeris::text {
namespace {

constexpr size_t Unlimited = 1000;

TEST(LooseKey, IsSharedByTheSpellingsOfOneName) {
  using namespace std::string_literals;
  // The `s` suffix keeps the length of each literal, without which the one with a zero byte would
  // end there.
  for (const std::string& spelling :
       {"jo doe"s, "JO Doe"s, "ｊｏ　ｄｏｅ"s, "ⓙo ᵈoe"s, "𝐉o 𝒟oe"s, " jo \t\u00A0 doe\n"s, "jó ḓoe"s,
        "jo\u0301 do\u20DDe"s, "\u200Bj\u00ADo\uFE0F \u2060doe"s, "j\0o doe\x7F"s,
        "jo \xFF"
        "doe"s}) {
    EXPECT_EQ(LooseKey(spelling, Unlimited), "jo doe") << spelling;
  }
}

// The Indic and Thai pairs differ only in vowel signs or a virama, which must not be dropped as
// accents.
TEST(LooseKey, KeepsOtherNamesApart) {
  const std::pair<const char*, const char*> names[] = {{"jo doe", "jodoe"}, {"jo-doe", "jo doe"}, {"иван", "ivan"},
                                                       {"कुल", "केल"},        {"रतन", "रत्न"},       {"กิน", "กัน"},
                                                       {"บุญ", "บูญ"},        {"가", "각"}};
  for (const auto& [left, right] : names) {
    EXPECT_NE(LooseKey(left, Unlimited), LooseKey(right, Unlimited)) << left << " " << right;
  }
}

TEST(LooseKey, IsNoLongerThanAsked) {
  // One ligature decomposes into three letters, so the limit can fall inside a single input
  // character.
  EXPECT_EQ(LooseKey("ﬃx", 2), "ff");
  // Leading spaces and invisible characters don't count towards the limit, however many there are.
  EXPECT_EQ(LooseKey(Repeat("\u3000", 100'000) + "jane" + Repeat("\u200B", 100'000) + "doe", 5), "janed");
}

}  // namespace
}  // namespace lumeris::text
