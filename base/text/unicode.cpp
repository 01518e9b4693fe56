/*
 * Answers questions of class and case by binary search in included tables, with a shortcut for
 * ASCII in most functions. Class tests look for a range around the character, and case mapping
 * looks for a run and adds its distance. The functions on whole texts decode, map and encode one
 * character at a time through MapRunes, and the two that title words keep their state in the
 * lambda they pass to it.
 */
#include "base/text/unicode.h"

#include <algorithm>
#include <cstdint>
#include <span>

#include "base/text/ascii.h"
#include "base/text/utf8.h"

namespace lumeris::text {
namespace {

// Both ends belong to the range.
struct RuneRange {
  char32_t First;
  char32_t Last;
};

/// Every `Step`th character from `First` to `Last` maps to the one `Distance` further on.
struct CaseRun {
  char32_t First;
  char32_t Last;
  uint32_t Step;
  int32_t Distance;
};

#include "base/text/unicode_tables.inc"

// Needs a table sorted by `Last` whose entries do not overlap. The search finds the first entry
// that does not end before `rune`; if that one starts after it, the character lies in a gap and
// the result is null.
template <class Entry>
const Entry* EntryAround(std::span<const Entry> table, char32_t rune) {
  const auto entry =
      std::partition_point(table.begin(), table.end(), [rune](const Entry& each) { return each.Last < rune; });
  return entry != table.end() && entry->First <= rune ? &*entry : nullptr;
}

bool IsIn(std::span<const RuneRange> table, char32_t rune) {
  return EntryAround(table, rune) != nullptr;
}

char32_t MapCase(std::span<const CaseRun> table, char32_t rune) {
  const CaseRun* run = EntryAround(table, rune);
  // With First 0x100, Step 2 and Distance 1, 0x102 becomes 0x103, while 0x101 is not in the run
  // and stays as it is.
  if (run == nullptr || (rune - run->First) % run->Step != 0) {
    return rune;
  }
  // Added as signed numbers, since a mapping may also go to a lower code point.
  return static_cast<char32_t>(static_cast<int32_t>(rune) + run->Distance);
}

constexpr bool IsAsciiRune(char32_t rune) {
  return rune < 0x80;
}
constexpr char AsByte(char32_t rune) {
  return static_cast<char>(rune);
}

// ASCII folds to lower case, so the table has to lead characters such as U+212A to the small
// letter "k" for the two to meet.
char32_t FoldRune(char32_t rune) {
  return IsAsciiRune(rune) ? ToLower(rune) : MapCase(Folding, rune);
}

template <class Mapping>
std::string MapRunes(std::string_view text, Mapping mapping) {
  std::string mapped;
  // Only a first guess: a mapped character can take more or fewer bytes than the one it replaces.
  mapped.reserve(text.size());
  for (const char32_t rune : Runes(text)) {
    AppendRune(mapped, mapping(rune));
  }
  return mapped;
}

bool SeparatesWords(char32_t rune) {
  return IsAsciiRune(rune) ? !IsAsciiAlphanumeric(AsByte(rune)) && rune != '_' : IsSpace(rune);
}

bool BelongsToWord(char32_t rune) {
  return IsLetter(rune) || IsDigit(rune) || rune == '_' || IsIn(Marks, rune);
}

bool MayStandInsideWord(char32_t rune) {
  return rune == '\'' || rune == '.' || rune == ':' || rune == U'\u00B7' || rune == U'\u2019';
}

}  // namespace

bool IsLetter(char32_t rune) {
  return IsAsciiRune(rune) ? IsAsciiLetter(AsByte(rune)) : IsIn(Letters, rune);
}
bool IsUpper(char32_t rune) {
  return IsAsciiRune(rune) ? IsAsciiUpper(AsByte(rune)) : IsIn(UpperCaseLetters, rune);
}
bool IsLower(char32_t rune) {
  return IsAsciiRune(rune) ? IsAsciiLower(AsByte(rune)) : IsIn(LowerCaseLetters, rune);
}
bool IsDigit(char32_t rune) {
  return IsAsciiRune(rune) ? IsAsciiDigit(AsByte(rune)) : IsIn(Digits, rune);
}
bool IsSpace(char32_t rune) {
  return IsAsciiRune(rune) ? IsAsciiSpace(AsByte(rune)) : IsIn(Spaces, rune);
}
bool IsPrint(char32_t rune) {
  return IsAsciiRune(rune) ? rune >= ' ' && rune <= '~' : IsIn(Printables, rune);
}

char32_t ToLower(char32_t rune) {
  return IsAsciiRune(rune) ? static_cast<char32_t>(AsciiLower(AsByte(rune))) : MapCase(LowerCasing, rune);
}

char32_t ToUpper(char32_t rune) {
  return IsAsciiRune(rune) ? static_cast<char32_t>(AsciiUpper(AsByte(rune))) : MapCase(UpperCasing, rune);
}

char32_t ToTitle(char32_t rune) {
  // Has no ASCII shortcut, so the title case table must cover a to z too.
  return MapCase(TitleCasing, rune);
}

std::string ToLower(std::string_view text) {
  return MapRunes(text, [](char32_t rune) { return ToLower(rune); });
}

std::string ToUpper(std::string_view text) {
  return MapRunes(text, [](char32_t rune) { return ToUpper(rune); });
}

std::string Fold(std::string_view text) {
  return MapRunes(text, FoldRune);
}

bool EqualFold(std::string_view left, std::string_view right) {
  while (!left.empty() && !right.empty()) {
    const DecodedRune fromLeft = DecodeRune(left);
    const DecodedRune fromRight = DecodeRune(right);
    if (FoldRune(fromLeft.Rune) != FoldRune(fromRight.Rune)) {
      return false;
    }
    // Each side advances by its own size, because equal characters may differ in length: "K" takes
    // one byte, U+212A three.
    left.remove_prefix(fromLeft.Size);
    right.remove_prefix(fromRight.Size);
  }
  // If one text ran out first, it is only a beginning of the other and they are not equal.
  return left.empty() && right.empty();
}

std::string CapitalizeWords(std::string_view text) {
  // The state carries over from one character to the next, so this relies on MapRunes going
  // through the text in order with a single copy of the lambda.
  return MapRunes(text, [atWordStart = true](char32_t rune) mutable {
    const char32_t mapped = atWordStart ? ToTitle(rune) : rune;
    atWordStart = SeparatesWords(rune);
    return mapped;
  });
}

std::string TitleCase(std::string_view text) {
  return MapRunes(text, [wordHasLetter = false, previous = U' '](char32_t rune) mutable {
    // In "ADMIN's" the apostrophe follows a letter, so the word goes on and "s" stays small. In
    // "..." the second full stop follows another one, which ends the word.
    const bool wordGoesOn = BelongsToWord(rune) || (MayStandInsideWord(rune) && BelongsToWord(previous));
    const char32_t mapped = wordHasLetter ? ToLower(rune) : ToTitle(rune);
    // Digits continue a word without using up its capital: "3d" becomes "3D".
    wordHasLetter = wordGoesOn && (wordHasLetter || IsLetter(rune));
    previous = rune;
    return mapped;
  });
}

}  // namespace lumeris::text
