/*
 * Rewrites the placeholders of a statement, and recognizes and quotes names. ParseParams makes the
 * text valid UTF-8, then a Parser walks it once from left to right, copying plain text, replacing
 * placeholders and keeping count of numbers and names. The functions for names share no state with
 * it.
 */
#include "pellow/query_text.h"

#include <algorithm>
#include <set>

#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "base/text/utf8.h"

namespace lumeris::pellow {
namespace {

/// Far beyond what a statement can have, and far from overflowing.
constexpr int64_t LargestNumber = 100'000'000'000'000'000;

// Good for one call of `Parse`, which moves the output away. The text must outlive the parser,
// because `names` holds views into it.
class Parser {
 public:
  explicit Parser(std::string_view text) : text(text) {}

  ParsedQuery Parse() {
    while (position < text.size()) {
      const char sign = text[position];
      if (sign == '?') {
        ++position;
        WriteOrdinalParameter();
      } else if ((sign == '$' || sign == ':') && text::IsAsciiDigit(Next())) {
        ++position;
        WriteOrdinalParameter();
      } else if ((sign == '$' || sign == ':') && text::IsAsciiLetter(Next())) {
        ++position;
        WriteNamedParameter();
      } else {
        // Something left unclosed gives `npos`, which becomes the end of the text here.
        const size_t end = std::min(EndOfPlainText(sign), text.size());
        out += text.substr(position, end - position);
        position = end;
      }
    }
    // The highest number counts, not how many there are: "?3" alone gives 3. Names count once
    // each, and case matters: ":id and $Id and :id" gives 2.
    return {std::move(out), static_cast<int64_t>(names.size()) + largest};
  }

 private:
  char Next() const { return position + 1 < text.size() ? text[position + 1] : '\0'; }

  std::string_view TakeWhile(bool (*accepts)(char)) {
    const auto begin = text.begin() + position;
    const std::string_view taken(begin, std::find_if_not(begin, text.end(), accepts));
    position += taken.size();
    return taken;
  }

  void WriteOrdinalParameter() {
    int64_t number = 0;
    for (const char digit : TakeWhile(text::IsAsciiDigit)) {
      // The cap at each digit keeps the next step in range: 10^17 * 10 + 9 still fits into 64
      // bits.
      number = std::min(number * 10 + (digit - '0'), LargestNumber);
    }
    // No digits, or only zeros, take the next unnumbered place. Explicit numbers don't move that
    // counter: "? ?5 ?" becomes 1, 5 and 2.
    if (number == 0) {
      number = ++unnumbered;
    }
    largest = std::max(largest, number);
    out += "@p";
    text::AppendInt(out, number);
  }

  void WriteNamedParameter() {
    const std::string_view name = TakeWhile(text::IsAsciiAlphanumeric);
    names.insert(name);
    out += '@';
    out += name;
  }

  /// The end of the literal, quoted name or comment that `sign` begins, or else the position behind `sign`.
  size_t EndOfPlainText(char sign) const {
    switch (sign) {
      case '\'':
      case '"':
        // A doubled quote needs no care: the first ends one literal and the second begins another
        // at once.
        return After(text.find(sign, position + 1));
      case '[':
        return EndOfBracket();
      case '-':
        return Next() == '-' ? After(text.find('\n', position)) : position + 1;
      case '/':
        return Next() == '*' ? EndOfComment() : position + 1;
      default:
        return position + 1;
    }
  }

  static size_t After(size_t found) { return found == std::string_view::npos ? found : found + 1; }

  // Doubled brackets must be skipped, since a lone `]` opens nothing. In "[c?]]d?]" the first
  // search ends at 4, where another `]` stands; the next one, from 5, ends at 8.
  size_t EndOfBracket() const {
    size_t end = After(text.find(']', position));
    while (end < text.size() && text[end] == ']') {
      end = After(text.find(']', end + 1));
    }
    return end;
  }

  size_t EndOfComment() const {
    int depth = 1;
    for (size_t i = position + 2; i + 1 < text.size(); ++i) {
      const std::string_view pair = text.substr(i, 2);
      if (pair == "/*") {
        ++depth;
        ++i;
      } else if (pair == "*/" && --depth == 0) {
        return i + 2;
      }
    }
    return text.size();
  }

  const std::string_view text;
  size_t position = 0;
  std::string out;
  int64_t unnumbered = 0;
  int64_t largest = 0;
  std::set<std::string_view> names;
};

bool IsRegularName(std::string_view name) {
  const auto isPart = [](char sign) { return text::IsAsciiAlphanumeric(sign) || sign == '_'; };
  return !name.empty() && !text::IsAsciiDigit(name[0]) && std::ranges::all_of(name, isPart);
}

}  // namespace

ParsedQuery ParseParams(std::string_view text) {
  const std::string valid = text::ToValidUtf8(text);
  return Parser(valid).Parse();
}

bool IsProc(std::string_view text) {
  // "dbo.[my procedure]" goes from Name to Outside at the dot and to Brackets at `[`, where spaces
  // are allowed. A `]` directly after a closing one reopens the brackets, as it was a doubled one.
  enum class Place : uint8_t { Outside, Name, Brackets } place = Place::Outside;
  char32_t previous = 0;
  for (const char32_t rune : text::Runes(text)) {
    if (rune == '\n' || rune == '\r' || rune == '\'' || rune == ';') {
      return false;
    }
    if (place == Place::Brackets) {
      place = rune == ']' ? Place::Outside : Place::Brackets;
    } else if (text::IsSpace(rune)) {
      return false;
    } else if (place == Place::Name) {
      place = rune == '.' ? Place::Outside : Place::Name;
    } else if (rune == '[' || (rune == ']' && previous == ']')) {
      place = Place::Brackets;
    } else if (text::IsLetter(rune)) {
      place = Place::Name;
    }
    previous = rune;
  }
  return !text.empty();
}

std::string BracketName(std::string_view name) {
  return "[" + text::ReplaceAll(name, "]", "]]") + "]";
}

std::string QuoteName(std::string_view name) {
  return IsRegularName(name) ? std::string(name) : BracketName(name);
}

}  // namespace lumeris::pellow
