/*
 * Checks the decoder in two ways. One test decodes every single byte and every pair of a code page
 * and compares a hash of the result, so that one wrong table entry shows. The other uses a few
 * bytes that differ between pages to see which page a collation selects.
 */
#include "pellow/code_pages.h"

#include "base/crypto/hash.h"
#include "base/testkit/expect.h"

namespace lumeris::pellow {
namespace {

std::string Decode(const Collation& collation, std::string_view bytes) {
  std::string text;
  CharsetToUTF8(collation, bytes, text);
  return text;
}

// States the lead bytes independently of the decoder's tables. In page 932 the bytes 0xA0 to 0xDF
// stand alone; in 936, 949 and 950 the lead bytes run from 0x81 to 0xFE without a gap.
bool IsLeadByte(int page, int byte) {
  if (page == 932) {
    return (byte >= 0x81 && byte <= 0x9F) || (byte >= 0xE0 && byte <= 0xFC);
  }
  return page > 932 && page <= 950 && byte >= 0x81 && byte <= 0xFE;
}

TEST(CodePagesTest, KnowEveryCharacter) {
  // The hashes are those of the same texts, as Python's codecs decode them.
  const struct {
    int Page;
    pellow::Collation Collation;
    std::string_view Hash;
  } cases[] = {
      {437, {.SortId = 30}, "c7ecc9ad2d08e18c86ff2a334da421d1"},
      {850, {.SortId = 40}, "5d48262db972100127e25950c0885b12"},
      {874, {.SortId = 204}, "6bb68c205fbd0dfc0339c38a4328a33b"},
      {932, {.SortId = 192}, "2fe6249145c3181a60caaa04cfc304a1"},
      {936, {.SortId = 198}, "bda2197bbd47ed00e56804757a46d112"},
      {949, {.SortId = 194}, "adf4bbc352ca67a2e79c2c77bd7364bf"},
      {950, {.SortId = 196}, "818726152889bf3c71df790db8fee83a"},
      {1250, {.SortId = 80}, "16a0f65bb322e6cd40fc8fbb6a462441"},
      {1251, {.SortId = 104}, "2ee69520f54a124415e0b62f0a6502b5"},
      {1252, {.SortId = 52}, "7778d41bd18d0c1b9cd16f353aadb595"},
      {1253, {.SortId = 112}, "300a2f463b2bc418789b1d3ec0ba1f51"},
      {1254, {.SortId = 128}, "4fb0f31cba813a161c2f3b041a138c61"},
      {1255, {.SortId = 136}, "d5ebf68c9a244a2cd8bb25186507cbfb"},
      {1256, {.SortId = 144}, "602397907c6e8294a3a9d24c7110b6b0"},
      {1257, {.SortId = 152}, "08d05eb6694cf7b03056cf776f73114e"},
      {1258, {.LcidAndFlags = 1066}, "eb662d3be156e520cbe8977a77a9c74a"},
  };
  for (const auto& [page, collation, hash] : cases) {
    std::string all;
    for (int first = 0; first < 256; ++first) {
      if (!IsLeadByte(page, first)) {
        all += Decode(collation, std::string(1, static_cast<char>(first)));
        continue;
      }
      for (int second = 0; second < 256; ++second) {
        // Each pair is decoded by a call of its own, so an undefined pair cannot affect the next.
        // The order of bytes is part of the hash and must stay.
        all += Decode(collation, std::string{static_cast<char>(first), static_cast<char>(second)});
      }
    }
    EXPECT_EQ(crypto::Md5Hex(all), hash) << page;
  }
}

// Byte 0xEF tells the pages apart: it is "ï" in 1252 and "п" in 1251. Sort ID 217 is the last of
// its range and still overrides locale 1049, whereas 218 is in no range and lets the locale
// decide. An empty collation falls back to 1252.
TEST(CodePagesTest, TheSortOrderDecidesBeforeTheLocale) {
  const struct {
    pellow::Collation Collation;
    std::string_view Bytes;
    std::string_view Expected;
  } cases[] = {
      {{}, "\x80", "€"},
      {{.LcidAndFlags = 0x00D00000 | 1049, .SortId = 0}, "\xEF", "п"},
      {{.LcidAndFlags = 1049, .SortId = 52}, "\xEF", "ï"},
      {{.LcidAndFlags = 1049, .SortId = 217}, "\xEF", "ï"},
      {{.LcidAndFlags = 1049, .SortId = 218}, "\xEF", "п"},
      {{.LcidAndFlags = 197636}, "\xA4\x40", "一"},
      {{.LcidAndFlags = 1081}, "a\xEF", "a\xEF"},  // Has no code page.
      {{.LcidAndFlags = 1041}, "a\x82\xA0 \x82", "aあ �"},
      {{.LcidAndFlags = 1041}, "\x82 a", "�a"},
  };
  for (const auto& [collation, bytes, expected] : cases) {
    EXPECT_EQ(Decode(collation, bytes), expected);
  }
}

}  // namespace
}  // namespace lumeris::pellow
