/*
 * Decodes, encodes, counts and cuts UTF-8 text. DecodeRune holds the rules for what is well
 * formed, and the functions that walk a text advance by the Size it returns. That is at least 1
 * for a text that is not empty, so their loops end. AppendRune goes the other way, and ToValidUtf8
 * joins the two.
 */
#include "base/text/utf8.h"

#include <algorithm>
#include <bit>

#include "base/text/strings.h"

namespace lumeris::text {
namespace {

constexpr size_t LongestSequence = 4;
constexpr DecodedRune BadByte{ReplacementRune, 1};

constexpr size_t EncodedSize(char32_t rune) {
  if (rune < 0x80) {
    return 1;
  }
  if (rune < 0x800) {
    return 2;
  }
  return rune < 0x10000 ? 3 : 4;
}

}  // namespace

DecodedRune DecodeRune(std::string_view text) {
  if (text.empty()) {
    return {};
  }
  const auto lead = static_cast<unsigned char>(text.front());
  if (lead < 0x80) {
    return {lead, 1};
  }
  // The leading one bits of the first byte give the length: 0xE2 is 11100010, so 3. A count of 1
  // means a stray continuation byte.
  const auto size = static_cast<size_t>(std::countl_one(lead));
  if (size < 2 || size > LongestSequence || size > text.size()) {
    return BadByte;
  }
  char32_t rune = lead & (0x7FU >> size);
  for (const char byte : text.substr(1, size - 1)) {
    if (IsRuneStart(byte)) {
      return BadByte;
    }
    rune = rune << 6U | (static_cast<unsigned char>(byte) & 0x3FU);
  }
  // Refuses overlong forms by encoding backwards: C0 AF yields 0x2F, which needs one byte and not
  // two.
  return IsValidRune(rune) && EncodedSize(rune) == size ? DecodedRune{rune, size} : BadByte;
}

DecodedRune DecodeLastRune(std::string_view text) {
  if (text.empty()) {
    return {};
  }
  size_t size = 1;
  while (size < std::min(LongestSequence, text.size()) && !IsRuneStart(text[text.size() - size])) {
    ++size;
  }
  const DecodedRune last = DecodeRune(text.substr(text.size() - size));
  // In "a\x80" the walk back stops at "a" with size 2, but the rune there takes 1, so the last
  // byte belongs to nothing.
  return last.Size == size ? last : BadByte;
}

void AppendRune(std::string& out, char32_t rune) {
  if (!IsValidRune(rune)) {
    rune = ReplacementRune;
  }
  const size_t size = EncodedSize(rune);
  if (size == 1) {
    out += static_cast<char>(rune);
    return;
  }
  size_t shift = 6 * (size - 1);
  // The cast keeps the low byte: for size 3, 0xFF00 >> 3 is 0x1FE0, which leaves the lead bits
  // 0xE0.
  out += static_cast<char>(0xFF00U >> size | rune >> shift);
  while (shift > 0) {
    shift -= 6;
    out += static_cast<char>(0x80U | (rune >> shift & 0x3FU));
  }
}

std::string EncodeRune(char32_t rune) {
  std::string encoded;
  AppendRune(encoded, rune);
  return encoded;
}

bool IsValidUtf8(std::string_view text) {
  if (IsAscii(text)) {
    return true;
  }
  while (!text.empty()) {
    const DecodedRune next = DecodeRune(text);
    if (!next.IsValid()) {
      return false;
    }
    text.remove_prefix(next.Size);
  }
  return true;
}

std::string ToValidUtf8(std::string_view text) {
  std::string valid;
  // Enough for valid text. A bad byte grows to the three bytes of ReplacementRune.
  valid.reserve(text.size());
  for (const char32_t rune : Runes(text)) {
    AppendRune(valid, rune);
  }
  return valid;
}

std::string_view SkipByteOrderMark(std::string_view text) {
  return TrimPrefix(text, "\xEF\xBB\xBF");
}

size_t RuneCount(std::string_view text) {
  size_t count = 0;
  for (; !text.empty(); text.remove_prefix(DecodeRune(text).Size)) {
    ++count;
  }
  return count;
}

std::string_view FirstRunes(std::string_view text, size_t count) {
  size_t length = 0;
  for (; count > 0 && length < text.size(); --count) {
    length += DecodeRune(text.substr(length)).Size;
  }
  return text.substr(0, length);
}

std::string_view FirstBytes(std::string_view text, size_t size) {
  if (text.size() <= size) {
    return text;
  }
  // Only a rune that begins in the last three bytes before the cut can cross it. Starting inside a
  // rune does no harm, as a continuation byte decodes with size 1.
  for (size_t start = size - std::min(size, LongestSequence - 1); start < size; ++start) {
    if (start + DecodeRune(text.substr(start)).Size > size) {
      return text.substr(0, start);
    }
  }
  return text.substr(0, size);
}

}  // namespace lumeris::text
