#pragma once

#include <cstddef>
#include <string>
#include <string_view>

/// UTF-8. A rune is a Unicode code point. No input is refused: each byte that does not begin a well-formed sequence
/// (overlong forms and surrogates are not) reads as one ReplacementRune.
namespace lumeris::text {

inline constexpr char32_t ReplacementRune = 0xFFFD;
inline constexpr char32_t MaxRune = 0x10FFFF;

struct DecodedRune {
  char32_t Rune = ReplacementRune;
  /// The bytes it took: 0 only for an empty text.
  size_t Size = 0;

  /// Tells a bad byte from a real U+FFFD in the text.
  constexpr bool IsValid() const { return Rune != ReplacementRune || Size == 3; }
};

/// The first, or the last, rune of the text.
DecodedRune DecodeRune(std::string_view text);
DecodedRune DecodeLastRune(std::string_view text);

constexpr bool IsSurrogate(char32_t rune) {
  return rune >= 0xD800 && rune <= 0xDFFF;
}
constexpr bool IsValidRune(char32_t rune) {
  return rune <= MaxRune && !IsSurrogate(rune);
}

/// False for the continuation bytes of a sequence.
constexpr bool IsRuneStart(char byte) {
  return (static_cast<unsigned char>(byte) & 0xC0U) != 0x80U;
}

/// Encodes a rune; one that is not valid becomes ReplacementRune.
void AppendRune(std::string& out, char32_t rune);
std::string EncodeRune(char32_t rune);

bool IsValidUtf8(std::string_view text);

/// The text with each bad byte replaced by ReplacementRune.
std::string ToValidUtf8(std::string_view text);

/// The text after the byte order mark with which some editors begin a file.
std::string_view SkipByteOrderMark(std::string_view text);

size_t RuneCount(std::string_view text);

/// The first `count` runes of the text, or all of it.
std::string_view FirstRunes(std::string_view text, size_t count);

/// The longest beginning of the text that takes at most `size` bytes and cuts no rune in two.
std::string_view FirstBytes(std::string_view text, size_t size);

/// The runes of a text, which must outlive the loop: `for (char32_t rune : text::Runes(title))`.
class Runes {
 public:
  struct End {};

  class Iterator {
   public:
    explicit Iterator(std::string_view text) : rest(text), current(DecodeRune(text)) {}

    char32_t operator*() const { return current.Rune; }
    Iterator& operator++() { return *this = Iterator(rest.substr(current.Size)); }
    bool operator==(End /*end*/) const { return rest.empty(); }

   private:
    std::string_view rest;
    DecodedRune current;
  };

  explicit Runes(std::string_view text) : encoded(text) {}

  Iterator begin() const { return Iterator(encoded); }
  End end() const { return {}; }

 private:
  std::string_view encoded;
};

}  // namespace lumeris::text
