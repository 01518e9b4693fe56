/*
 * Builds a slug in one pass: the title is trimmed, and each character is lower-cased and then
 * spelt in ASCII by a short switch or the included tables. The bytes of that spelling are
 * filtered, so whatever is neither alphanumeric nor "_" ends up as at most one hyphen in a row.
 */
#include "base/text/slug.h"

#include <iterator>

#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "base/text/utf8.h"

namespace lumeris::text {
namespace {

#include "base/text/slug_tables.inc"

constexpr char32_t BlockSize = 256;

std::string_view Transliterate(char32_t rune) {
  if (rune / BlockSize >= std::size(SpellingBlocks)) {
    return {};
  }
  std::string_view spellings = SpellingBlocks[rune / BlockSize];
  // Position in the block is found by counting spaces, so an unspelt character must keep its empty
  // place. For U+0102, block 1 is cut twice and its third spelling remains.
  for (char32_t i = 0; i < rune % BlockSize; ++i) {
    spellings = Cut(spellings, " ").After;
  }
  return Cut(spellings, " ").Before;
}

std::string SpellInAscii(char32_t rune) {
  switch (rune) {
    case '"':
    case '\'':
    case U'\u2019':
      return "";
    case U'\u2012':
    case U'\u2013':
    case U'\u2014':
    case U'\u2015':
      return "-";
    case '&':
      return "and";
    case '@':
      return "at";
    default:
      return rune < 0x80 ? EncodeRune(rune) : std::string(Transliterate(rune));
  }
}

}  // namespace

std::string Slugify(std::string_view title) {
  std::string slug;
  for (const char32_t rune : Runes(TrimSpace(title))) {
    for (const char byte : SpellInAscii(ToLower(rune))) {
      if (IsAsciiAlphanumeric(byte) || byte == '_') {
        slug += byte;
      } else if (!slug.ends_with('-')) {
        slug += '-';
      }
    }
  }
  return std::string(Trim(slug, "-_"));
}

}  // namespace lumeris::text
