/*
 * Turns text in a single-byte or double-byte code page into UTF-8. `CharsetToUTF8` copies the
 * ASCII start of a text as it is, and only if more follows does it choose a page by the collation
 * and look up the remaining characters in that page's tables. The sort ID decides first, then the
 * locale, and 1252 serves when neither is listed.
 */
#include "pellow/code_pages.h"

#include <algorithm>
#include <initializer_list>
#include <span>

#include "base/text/utf8.h"

namespace lumeris::pellow {
namespace {

constexpr unsigned char FirstBeyondASCII = 0x80;
constexpr unsigned char FirstLeadByte = 0x81;
/// Stands in place of a character where a second byte follows.
constexpr char16_t LeadByte = u'*';

// `Singles` starts at byte 0x80 and `Pairs` at lead byte 0x81; each row of `Pairs` starts at
// `FirstTrailByte`.
struct CodePage {
  int Number;
  std::u16string_view Singles;
  std::span<const std::u16string_view> Pairs;
  unsigned char FirstTrailByte;
};

#include "pellow/code_pages.inc"

// Must not be the number of a table: the failed search is what makes `CharsetToUTF8` copy the
// bytes unchanged.
constexpr int NoCodePage = 0;
constexpr int DefaultCodePage = 1252;

struct SortIDs {
  int CodePage;
  uint32_t First;
  uint32_t Last;
};

struct Locales {
  int CodePage;
  std::initializer_list<uint32_t> Numbers;
};

// Both ends belong to a range. The ranges don't overlap, so their order doesn't matter, and an ID
// in a gap, such as 0 or 218, leaves the choice to the locale.
constexpr SortIDs BySortID[] = {
    {437, 30, 34},    {850, 40, 42},    {850, 44, 44},    {850, 49, 49},    {850, 55, 61},    {1252, 50, 54},
    {1252, 71, 75},   {1252, 183, 186}, {1252, 210, 217}, {1250, 80, 96},   {1251, 104, 108}, {1253, 112, 114},
    {1253, 121, 121}, {1253, 124, 124}, {1254, 128, 130}, {1255, 136, 138}, {1256, 144, 146}, {1257, 152, 160},
    {932, 192, 193},  {932, 200, 200},  {949, 194, 195},  {949, 201, 201},  {950, 196, 197},  {950, 202, 202},
    {936, 198, 199},  {936, 203, 203},  {874, 204, 206},
};

constexpr Locales ByLocale[] = {
    {949, {18, 1042}},
    {874, {30, 1054}},
    {1256,
     {1025, 1056, 1065, 2049, 3073, 4097, 5121, 6145, 7169, 8193, 9217, 10241, 11265, 12289, 13313, 14337, 15361,
      16385}},
    {1251, {1026, 1049, 1058, 1059, 1071, 1087, 1092, 2074, 2092, 3098}},
    {950, {1028, 3076, 5124, 31748, 197636}},
    {1250, {1029, 1038, 1045, 1048, 1050, 1051, 1052, 1060, 4174, 66574}},
    {1253, {1032}},
    {1255, {1037}},
    {932, {1041, 66577}},
    {1254, {1055, 1068, 1091}},
    {1257, {1061, 1062, 1063, 2087}},
    {1258, {1066}},
    {936, {2052, 4100, 133124}},
    {NoCodePage, {1081, 1114, 1125}},
};

int NumberOfCodePage(const Collation& collation) {
  // Keeps the language and the sort variant above it and drops the collation's flags: 0x00D00000 |
  // 1049 becomes 1049, while 66577 (0x10411) stays distinct from 1041.
  constexpr uint32_t LocaleBits = 0xFFFFF;
  for (const SortIDs& sorts : BySortID) {
    if (sorts.First <= collation.SortId && collation.SortId <= sorts.Last) {
      return sorts.CodePage;
    }
  }
  for (const Locales& locales : ByLocale) {
    if (std::ranges::count(locales.Numbers, collation.LcidAndFlags & LocaleBits) > 0) {
      return locales.CodePage;
    }
  }
  return DefaultCodePage;
}

char16_t Pair(const CodePage& page, unsigned char lead, unsigned char trail) {
  const std::u16string_view row = page.Pairs[lead - FirstLeadByte];
  // A trail byte below the first gives a huge column, so the one comparison below covers both ends
  // of the row.
  const size_t column = trail - page.FirstTrailByte;  // Wraps around below the first one.
  return column < row.size() ? row[column] : char16_t{text::ReplacementRune};
}

}  // namespace

void CharsetToUTF8(const Collation& collation, std::string_view bytes, std::string& out) {
  const auto isASCII = [](unsigned char byte) { return byte < FirstBeyondASCII; };
  const size_t plain = std::ranges::find_if_not(bytes, isASCII) - bytes.begin();
  out.append(bytes.substr(0, plain));
  bytes.remove_prefix(plain);
  if (bytes.empty()) {
    return;
  }
  const auto* page = std::ranges::find(CodePages, NumberOfCodePage(collation), &CodePage::Number);
  if (page == std::end(CodePages)) {
    out.append(bytes);
    return;
  }

  for (size_t i = 0; i < bytes.size(); ++i) {
    const auto byte = static_cast<unsigned char>(bytes[i]);
    if (isASCII(byte)) {
      out += bytes[i];
      continue;
    }
    char16_t character = page->Singles[byte - FirstBeyondASCII];
    if (character == LeadByte) {
      // The second byte is used up even when the pair is undefined: 0x82, a space and "a" become
      // U+FFFD and "a". A lead byte at the very end gives U+FFFD as well.
      ++i;
      character = i < bytes.size() ? Pair(*page, byte, bytes[i]) : char16_t{text::ReplacementRune};
    }
    text::AppendRune(out, character);
  }
}

}  // namespace lumeris::pellow
