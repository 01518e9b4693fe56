#pragma once

#include <cstddef>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/ascii.h"

/// Splitting, joining, trimming and replacing. Texts are bytes, usually UTF-8. Every `string_view` that a function
/// returns points into its first argument: copy it before that text goes away.
namespace lumeris::text {

/// The pieces between the occurrences of `separator`, empty ones included: an empty text is one empty piece.
/// An empty separator cuts between the characters.
std::vector<std::string> Split(std::string_view text, std::string_view separator);
std::vector<std::string_view> SplitViews(std::string_view text, std::string_view separator);

/// Like Split, in at most `limit` pieces; the last one is the uncut rest.
std::vector<std::string> SplitN(std::string_view text, std::string_view separator, size_t limit);

/// The runs of characters between Unicode white space. None is empty.
std::vector<std::string> Fields(std::string_view text);

/// The runs of bytes between any of the bytes in `separators`. None is empty.
std::vector<std::string> FieldsBy(std::string_view text, std::string_view separators);

/// A text cut in two at a separator. Without the separator, `Before` is the whole text.
struct Halves {
  std::string_view Before;
  std::string_view After;
  bool Found = false;
};

/// Cuts at the first, or the last, occurrence: `auto [key, value, found] = text::Cut(line, "=");`
Halves Cut(std::string_view text, std::string_view separator);
Halves CutLast(std::string_view text, std::string_view separator);

/// The texts that `toText` makes of the items, with `separator` between them.
template <class Items, class ToText>
std::string Join(const Items& items, std::string_view separator, ToText toText) {
  std::string joined;
  std::string_view glue;
  for (const auto& item : items) {
    joined += glue;
    joined += toText(item);
    glue = separator;
  }
  return joined;
}

/// The texts of any container, or of a list in braces, with `separator` between them.
template <class Texts = std::initializer_list<std::string_view>>
std::string Join(const Texts& texts, std::string_view separator) {
  return Join(texts, separator, [](std::string_view piece) { return piece; });
}

/// The pieces run together, in one allocation.
std::string Concat(std::initializer_list<std::string_view> pieces);

template <typename... Pieces>
std::string Concat(const Pieces&... pieces) {
  return Concat({std::string_view(pieces)...});
}

std::string Repeat(std::string_view text, size_t count);

/// Without Unicode white space at both ends, at the start, at the end.
std::string_view TrimSpace(std::string_view text);
std::string_view TrimLeftSpace(std::string_view text);
std::string_view TrimRightSpace(std::string_view text);

/// Without any of the ASCII characters in `cutset` at both ends, at the start, at the end.
std::string_view Trim(std::string_view text, std::string_view cutset);
std::string_view TrimLeft(std::string_view text, std::string_view cutset);
std::string_view TrimRight(std::string_view text, std::string_view cutset);

/// Without one `prefix` or `suffix`; unchanged when it is not there.
std::string_view TrimPrefix(std::string_view text, std::string_view prefix);
std::string_view TrimSuffix(std::string_view text, std::string_view suffix);

/// Takes `prefix` or `suffix` off `text` and tells whether it was there.
bool ConsumePrefix(std::string_view& text, std::string_view prefix);
bool ConsumeSuffix(std::string_view& text, std::string_view suffix);

/// Replaces the first `limit` occurrences, or all, from left to right and without overlap. An empty `from` occurs
/// nowhere.
std::string Replace(std::string_view text, std::string_view from, std::string_view to, size_t limit);
std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to);

/// How often `needle` occurs without overlap. An empty needle occurs nowhere.
size_t Count(std::string_view text, std::string_view needle);

/// Case for protocols and keywords: only A to Z take part. For human text see unicode.h.
std::string AsciiLower(std::string_view text);
std::string AsciiUpper(std::string_view text);
bool AsciiEqualFold(std::string_view left, std::string_view right);
bool AsciiStartsWithFold(std::string_view text, std::string_view prefix);
/// Where `needle` first occurs in any case, or `npos`.
size_t AsciiFindFold(std::string_view text, std::string_view needle);

bool IsAscii(std::string_view text);

/// Whether the text is one or more ASCII digits and nothing else.
bool IsAsciiDigits(std::string_view text);

}  // namespace lumeris::text
