#include "base/text/loose_key.h"

#include <unictype.h>
#include <uninorm.h>

#include <array>
#include <span>
#include <utility>

#include "base/text/unicode.h"
#include "base/text/utf8.h"

namespace lumeris::text {
namespace {

using Decomposition = std::array<uint32_t, UC_DECOMPOSITION_MAX_LENGTH>;

std::span<const uint32_t> Decompose(uint32_t rune, Decomposition& buffer) {
  size_t size = buffer.size();
  u32_normalize(UNINORM_NFKD, &rune, 1, buffer.data(), &size);
  return {buffer.data(), size};
}

/// Accents, controls, and what is no character. Vowel signs of Asian scripts are marks too, but tell names apart.
bool IsOverlooked(char32_t rune) {
  constexpr uint32_t marks = UC_CATEGORY_MASK_Mn | UC_CATEGORY_MASK_Me;
  return rune == ReplacementRune || uc_is_general_category_withtable(rune, UC_CATEGORY_MASK_C) ||
         uc_is_property_default_ignorable_code_point(rune) || uc_combining_class(rune) != UC_CCC_NR ||
         (uc_is_general_category_withtable(rune, marks) && !uc_is_property_alphabetic(rune));
}

}  // namespace

std::string LooseKey(std::string_view text, size_t maxRunes) {
  std::string key;
  size_t runes = 0;
  bool isAfterSpace = false;
  Decomposition buffer;
  for (const char32_t rune : Runes(text)) {
    if (runes >= maxRunes) {
      break;
    }
    // One by one, since only accents would have to be sorted afterwards.
    for (const char32_t part : Decompose(rune, buffer)) {
      if (IsSpace(part)) {
        isAfterSpace = runes > 0;
      } else if (!IsOverlooked(part)) {
        if (std::exchange(isAfterSpace, false)) {
          AppendRune(key, ' ');
          ++runes;
        }
        AppendRune(key, part);
        ++runes;
      }
    }
  }
  return Fold(FirstRunes(key, maxRunes));
}

}  // namespace lumeris::text
