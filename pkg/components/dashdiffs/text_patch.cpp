#include "pkg/components/dashdiffs/text_patch.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/format.h"
#include "base/text/utf8.h"

namespace lumeris::dashdiffs {
namespace {

size_t Utf16Length(std::string_view text) {
  constexpr char32_t firstInTwoUnits = 0x10000;
  size_t length = 0;
  for (const char32_t rune : text::Runes(text)) {
    length += rune < firstInTwoUnits ? 1 : 2;
  }
  return length;
}

/// Counted from 1, but an empty range stands behind the unit that it names.
std::string Range(size_t start, size_t length) {
  return text::Format("%d,%d", length == 0 ? start : start + 1, length);
}

void AppendLine(std::string& patch, char sign, std::string_view changed) {
  // Readers undo no other escapes, and a plus sign stands for itself.
  constexpr std::string_view literal = " ;,/?:@&=+$-_.!~*'()#";
  if (changed.empty()) {
    return;
  }
  patch += sign;
  for (const char byte : changed) {
    if (text::IsAsciiAlphanumeric(byte) || literal.contains(byte)) {
      patch += byte;
    } else {
      patch += text::Format("%%%02X", static_cast<unsigned char>(byte));
    }
  }
  patch += '\n';
}

/// How many of the bytes at the start of both texts are the same, in whole runes.
size_t CommonStart(std::string_view one, std::string_view other) {
  size_t length = std::ranges::mismatch(one, other).in1 - one.begin();
  while (length < one.size() && !text::IsRuneStart(one[length])) {
    --length;
  }
  return length;
}

size_t CommonEnd(std::string_view one, std::string_view other) {
  const auto mismatch = std::mismatch(one.rbegin(), one.rend(), other.rbegin(), other.rend());
  size_t length = mismatch.first - one.rbegin();
  while (length > 0 && !text::IsRuneStart(one[one.size() - length])) {
    --length;
  }
  return length;
}

std::string_view LastRunes(std::string_view text, size_t count) {
  size_t length = 0;
  for (; count > 0; --count) {
    length += text::DecodeLastRune(text.substr(0, text.size() - length)).Size;
  }
  return text.substr(text.size() - length);
}

}  // namespace

std::string TextPatch(std::string_view before, std::string_view after) {
  // Readers take a hunk with less for one at the start or the end of the text.
  constexpr size_t runesOfContext = 4;

  const size_t start = CommonStart(before, after);
  const std::string_view head = before.substr(0, start);
  before.remove_prefix(start);
  after.remove_prefix(start);
  const size_t end = CommonEnd(before, after);
  const std::string_view tail = before.substr(before.size() - end);
  before.remove_suffix(end);
  after.remove_suffix(end);

  const std::string_view leading = LastRunes(head, runesOfContext);
  const std::string_view trailing = text::FirstRunes(tail, runesOfContext);
  const size_t context = Utf16Length(leading) + Utf16Length(trailing);
  const size_t place = Utf16Length(head) - Utf16Length(leading);
  std::string patch = text::Format("@@ -%s +%s @@\n", Range(place, context + Utf16Length(before)),
                                   Range(place, context + Utf16Length(after)));
  AppendLine(patch, ' ', leading);
  AppendLine(patch, '-', before);
  AppendLine(patch, '+', after);
  AppendLine(patch, ' ', trailing);
  return patch;
}

}  // namespace lumeris::dashdiffs
