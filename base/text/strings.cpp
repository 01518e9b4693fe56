/*
 * Splits, cuts, trims, searches and replaces on views of the caller's bytes, copying only where a
 * function returns strings. The splitting functions share one template, and Replace is a loop over
 * Cut. White space is recognised by decoding whole UTF-8 characters, whereas separators, cutsets
 * and ASCII case work on single bytes. Loops that search again after a match must move past it,
 * which is why several functions treat an empty separator or needle apart.
 */
#include "base/text/strings.h"

#include <algorithm>
#include <limits>

#include "base/text/unicode.h"
#include "base/text/utf8.h"

namespace lumeris::text {
namespace {

constexpr size_t NotFound = std::string_view::npos;
constexpr size_t NoLimit = std::numeric_limits<size_t>::max();

// Piece decides ownership: std::string copies each piece, std::string_view points into `text`.
template <class Piece>
std::vector<Piece> SplitInto(std::string_view text, std::string_view separator, size_t limit) {
  std::vector<Piece> pieces;
  // An empty text with a real separator goes on to the end and gives one empty piece. With an
  // empty separator there are no characters to part, so the result is empty.
  if (limit == 0 || (text.empty() && separator.empty())) {
    return pieces;
  }
  // Keeps one place free for the rest: with limit 2, "a=b=c" is cut once and "b=c" is added uncut.
  while (pieces.size() + 1 < limit) {
    const size_t end = separator.empty() ? DecodeRune(text).Size : text.find(separator);
    // Covers both ways to finish: find gave npos, or an empty separator has reached the last
    // character. That character is then added as the rest, so no empty piece follows it.
    if (end >= text.size()) {
      break;
    }
    pieces.emplace_back(text.substr(0, end));
    text.remove_prefix(end + separator.size());
  }
  pieces.emplace_back(text);
  return pieces;
}

Halves CutAt(std::string_view text, size_t position, size_t separatorSize) {
  if (position == NotFound) {
    return {text, {}, false};
  }
  return {text.substr(0, position), text.substr(position + separatorSize), true};
}

// Steps by decoded characters, because a byte inside a longer character could look like a space by
// itself. Gives the whole size when there is no white space.
size_t LengthBeforeSpace(std::string_view text) {
  size_t length = 0;
  while (length < text.size()) {
    const DecodedRune next = DecodeRune(text.substr(length));
    if (IsSpace(next.Rune)) {
      break;
    }
    length += next.Size;
  }
  return length;
}

bool SameIgnoringCase(char left, char right) {
  return left == right || AsciiLower(left) == AsciiLower(right);
}

}  // namespace

std::vector<std::string> Split(std::string_view text, std::string_view separator) {
  return SplitInto<std::string>(text, separator, NoLimit);
}

std::vector<std::string_view> SplitViews(std::string_view text, std::string_view separator) {
  return SplitInto<std::string_view>(text, separator, NoLimit);
}

std::vector<std::string> SplitN(std::string_view text, std::string_view separator, size_t limit) {
  return SplitInto<std::string>(text, separator, limit);
}

std::vector<std::string> Fields(std::string_view text) {
  std::vector<std::string> fields;
  // After trimming, a text that is not empty starts with something other than white space, so each
  // round takes a field of at least one byte and the loop ends.
  for (text = TrimLeftSpace(text); !text.empty(); text = TrimLeftSpace(text)) {
    const size_t length = LengthBeforeSpace(text);
    fields.emplace_back(text.substr(0, length));
    text.remove_prefix(length);
  }
  return fields;
}

std::vector<std::string> FieldsBy(std::string_view text, std::string_view separators) {
  std::vector<std::string> fields;
  for (text = TrimLeft(text, separators); !text.empty(); text = TrimLeft(text, separators)) {
    // Without a further separator find_first_of gives npos, and substr then takes all that is
    // left.
    const std::string_view field = text.substr(0, text.find_first_of(separators));
    fields.emplace_back(field);
    text.remove_prefix(field.size());
  }
  return fields;
}

// An empty separator is found at position 0, which leaves `Before` empty and the whole text in
// `After`. CutLast finds it at the end, the other way round.
Halves Cut(std::string_view text, std::string_view separator) {
  return CutAt(text, text.find(separator), separator.size());
}

Halves CutLast(std::string_view text, std::string_view separator) {
  return CutAt(text, text.rfind(separator), separator.size());
}

std::string Concat(std::initializer_list<std::string_view> pieces) {
  size_t size = 0;
  for (const std::string_view piece : pieces) {
    size += piece.size();
  }
  std::string whole;
  whole.reserve(size);
  for (const std::string_view piece : pieces) {
    whole += piece;
  }
  return whole;
}

std::string Repeat(std::string_view text, size_t count) {
  std::string repeated;
  repeated.reserve(text.size() * count);
  for (size_t i = 0; i < count; ++i) {
    repeated += text;
  }
  return repeated;
}

std::string_view TrimSpace(std::string_view text) {
  return TrimRightSpace(TrimLeftSpace(text));
}

std::string_view TrimLeftSpace(std::string_view text) {
  // Ends on an exhausted text only because DecodeRune then gives a rune that is not white space.
  // TrimRightSpace needs the same of DecodeLastRune.
  for (DecodedRune first = DecodeRune(text); IsSpace(first.Rune); first = DecodeRune(text)) {
    text.remove_prefix(first.Size);
  }
  return text;
}

std::string_view TrimRightSpace(std::string_view text) {
  for (DecodedRune last = DecodeLastRune(text); IsSpace(last.Rune); last = DecodeLastRune(text)) {
    text.remove_suffix(last.Size);
  }
  return text;
}

std::string_view Trim(std::string_view text, std::string_view cutset) {
  return TrimRight(TrimLeft(text, cutset), cutset);
}

std::string_view TrimLeft(std::string_view text, std::string_view cutset) {
  // When every byte is in the cutset the search gives npos, and substr would throw for a start
  // beyond the end. The minimum turns that into an empty view at the end.
  return text.substr(std::min(text.find_first_not_of(cutset), text.size()));
}

std::string_view TrimRight(std::string_view text, std::string_view cutset) {
  const size_t last = text.find_last_not_of(cutset);
  return text.substr(0, last == NotFound ? 0 : last + 1);
}

std::string_view TrimPrefix(std::string_view text, std::string_view prefix) {
  // `text` is this function's own copy of the view, so shortening it leaves the caller's view as
  // it was.
  ConsumePrefix(text, prefix);
  return text;
}

std::string_view TrimSuffix(std::string_view text, std::string_view suffix) {
  ConsumeSuffix(text, suffix);
  return text;
}

bool ConsumePrefix(std::string_view& text, std::string_view prefix) {
  if (!text.starts_with(prefix)) {
    return false;
  }
  text.remove_prefix(prefix.size());
  return true;
}

bool ConsumeSuffix(std::string_view& text, std::string_view suffix) {
  if (!text.ends_with(suffix)) {
    return false;
  }
  text.remove_suffix(suffix.size());
  return true;
}

std::string Replace(std::string_view text, std::string_view from, std::string_view to, size_t limit) {
  std::string replaced;
  replaced.reserve(text.size());
  // An empty `from` must not get into the loop: Cut would find it at the front each time, and
  // `text` would never grow shorter.
  for (; limit > 0 && !from.empty(); --limit) {
    const auto [before, after, found] = Cut(text, from);
    if (!found) {
      break;
    }
    replaced += before;
    replaced += to;
    // Goes on behind the match, so inserted text is never searched: replacing "aa" by "b" in "aaa"
    // gives "ba".
    text = after;
  }
  replaced += text;
  return replaced;
}

std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to) {
  return Replace(text, from, to, NoLimit);
}

size_t Count(std::string_view text, std::string_view needle) {
  // The search below advances by the needle's size, so an empty needle would be found at the same
  // place forever.
  if (needle.empty()) {
    return 0;
  }
  size_t count = 0;
  for (size_t at = text.find(needle); at != NotFound; at = text.find(needle, at + needle.size())) {
    ++count;
  }
  return count;
}

std::string AsciiLower(std::string_view text) {
  std::string lower(text);
  for (char& byte : lower) {
    byte = AsciiLower(byte);
  }
  return lower;
}

std::string AsciiUpper(std::string_view text) {
  std::string upper(text);
  for (char& byte : upper) {
    byte = AsciiUpper(byte);
  }
  return upper;
}

bool AsciiEqualFold(std::string_view left, std::string_view right) {
  // ASCII case never changes the length. The check also lets std::equal read `right` without an
  // end of its own.
  if (left.size() != right.size()) {
    return false;
  }
  // Texts that differ mostly do so at once, and those that match are mostly spelt alike.
  return left.empty() || (SameIgnoringCase(left.front(), right.front()) &&
                          (left == right || std::equal(left.begin(), left.end(), right.begin(), SameIgnoringCase)));
}

bool AsciiStartsWithFold(std::string_view text, std::string_view prefix) {
  // substr stops at the end of a shorter text, whose size then differs from the prefix, so the
  // answer is false.
  return AsciiEqualFold(text.substr(0, prefix.size()), prefix);
}

size_t AsciiFindFold(std::string_view text, std::string_view needle) {
  const auto* found = std::search(text.begin(), text.end(), needle.begin(), needle.end(), SameIgnoringCase);
  // An empty needle is found at the start, which in an empty text is also the end. Hence the
  // second condition, which gives 0 there instead of npos.
  return found == text.end() && !needle.empty() ? NotFound : static_cast<size_t>(found - text.begin());
}

bool IsAscii(std::string_view text) {
  // No early exit, so that the compiler can take many bytes at a time.
  char allBits = 0;
  // A high bit set in any byte stays set in `allBits`. An empty text leaves 0 and counts as ASCII.
  for (const char byte : text) {
    allBits |= byte;
  }
  return IsAscii(allBits);
}

bool IsAsciiDigits(std::string_view text) {
  return !text.empty() && std::all_of(text.begin(), text.end(), IsAsciiDigit);
}

}  // namespace lumeris::text
