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

/// Vowel signs and viramas of Asian scripts are marks like accents, but tell names apart.
bool IsAccent(char32_t rune) {
  const int position = uc_combining_class(rune);
  // Vowel signs of Telugu, Thai, Lao and Tibetan have classes of their own. The points of Hebrew and Arabic have lower
  // ones, and are left out in writing.
  const bool mayBeVowelSign = position == UC_CCC_NR || (position >= 84 && position <= 132);
  if (position == UC_CCC_VR || (mayBeVowelSign && uc_is_property_alphabetic(rune))) {
    return false;
  }
  return position != UC_CCC_NR || uc_is_general_category_withtable(rune, UC_CATEGORY_MASK_Mn | UC_CATEGORY_MASK_Me);
}

/// Accents, controls, and what is no character.
bool IsOverlooked(char32_t rune) {
  return rune == ReplacementRune || uc_is_general_category_withtable(rune, UC_CATEGORY_MASK_C) ||
         uc_is_property_default_ignorable_code_point(rune) || IsAccent(rune);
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
    // Rune by rune, which doesn't sort the marks of a letter: hardly any has several that aren't accents.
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
