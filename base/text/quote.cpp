#include "base/text/quote.h"

#include <charconv>
#include <cstdint>

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "base/text/utf8.h"

namespace lumeris::text {
namespace {

// Each character with a short escape, and the letter that stands for it.
constexpr std::string_view EscapedCharacters = "\a\b\f\n\r\t\v\\";
constexpr std::string_view EscapeLetters = "abfnrtv\\";

enum class Keep { Printable, PrintableAscii };

void AppendHexEscape(std::string& out, char letter, char32_t value, unsigned digits) {
  out += '\\';
  out += letter;
  while (digits-- > 0) {
    out += LowerHexDigit(value >> (4 * digits));
  }
}

void AppendEscape(std::string& out, char32_t rune) {
  if (rune >= 0x10000) {
    AppendHexEscape(out, 'U', rune, 8);
  } else if (rune >= 0x80) {
    AppendHexEscape(out, 'u', rune, 4);
  } else if (const size_t index = EscapedCharacters.find(static_cast<char>(rune)); index != std::string_view::npos) {
    out += '\\';
    out += EscapeLetters[index];
  } else {
    AppendHexEscape(out, 'x', rune, 2);
  }
}

std::string Literal(std::string_view text, char quote, Keep keep) {
  std::string literal;
  literal.reserve(text.size() + 2);
  literal += quote;
  while (!text.empty()) {
    const char first = text.front();
    const DecodedRune next = DecodeRune(text);
    if (!next.IsValid()) {
      AppendHexEscape(literal, 'x', static_cast<unsigned char>(first), 2);
    } else if (first == quote || first == '\\') {
      literal += '\\';
      literal += first;
    } else if (IsPrint(next.Rune) && (keep == Keep::Printable || IsAscii(first))) {
      literal += text.substr(0, next.Size);
    } else {
      AppendEscape(literal, next.Rune);
    }
    text.remove_prefix(next.Size);
  }
  literal += quote;
  return literal;
}

Result<uint32_t> ConsumeDigits(std::string_view& text, size_t count, int base) {
  uint32_t value = 0;
  if (text.size() < count ||
      std::from_chars(text.data(), text.data() + count, value, base).ptr != text.data() + count) {
    return ErrSyntax;
  }
  text.remove_prefix(count);
  return value;
}

Result<> UnescapeByte(std::string_view& text, size_t digits, int base, std::string& out) {
  const uint32_t value = TRY(ConsumeDigits(text, digits, base));
  if (value > 0xFF) {
    return ErrSyntax;
  }
  out += static_cast<char>(value);
  return {};
}

Result<> UnescapeRune(std::string_view& text, size_t digits, std::string& out) {
  const char32_t rune = TRY(ConsumeDigits(text, digits, 16));
  if (!IsValidRune(rune)) {
    return ErrSyntax;
  }
  AppendRune(out, rune);
  return {};
}

/// Reads what follows a backslash.
Result<> Unescape(std::string_view& text, char quote, std::string& out) {
  if (text.empty()) {
    return ErrSyntax;
  }
  const char letter = text.front();
  if (IsAsciiDigit(letter)) {
    return UnescapeByte(text, 3, 8, out);
  }
  text.remove_prefix(1);
  if (letter == 'x') {
    return UnescapeByte(text, 2, 16, out);
  }
  if (letter == 'u' || letter == 'U') {
    return UnescapeRune(text, letter == 'u' ? 4 : 8, out);
  }
  const size_t index = EscapeLetters.find(letter);
  if (index == std::string_view::npos && letter != quote) {
    return ErrSyntax;
  }
  out += letter == quote ? quote : EscapedCharacters[index];
  return {};
}

Result<std::string> UnescapeAll(std::string_view body, char quote) {
  std::string value;
  while (!body.empty()) {
    if (body.front() == quote || body.front() == '\n') {
      return ErrSyntax;
    }
    if (ConsumePrefix(body, "\\")) {
      TRY(Unescape(body, quote, value));
    } else {
      const DecodedRune next = DecodeRune(body);
      AppendRune(value, next.Rune);
      body.remove_prefix(next.Size);
    }
  }
  return value;
}

}  // namespace

std::string Quote(std::string_view text) {
  return Literal(text, '"', Keep::Printable);
}

std::string QuoteToAscii(std::string_view text) {
  return Literal(text, '"', Keep::PrintableAscii);
}

std::string QuoteRune(char32_t rune) {
  return Literal(EncodeRune(rune), '\'', Keep::Printable);
}

Result<std::string> Unquote(std::string_view literal) {
  if (literal.size() < 2 || literal.front() != literal.back()) {
    return ErrSyntax;
  }
  const char quote = literal.front();
  const std::string_view body = literal.substr(1, literal.size() - 2);
  if (quote == '`' && !body.contains('`')) {
    return ReplaceAll(body, "\r", "");
  }
  if (quote != '"' && quote != '\'') {
    return ErrSyntax;
  }
  std::string value = TRY(UnescapeAll(body, quote));
  if (quote == '\'' && RuneCount(value) != 1) {
    return ErrSyntax;
  }
  return value;
}

}  // namespace lumeris::text
