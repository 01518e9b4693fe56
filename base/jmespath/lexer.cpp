/*
 * Splits an expression into tokens from left to right. Tokenize skips white space, ReadToken
 * chooses the kind by the first bytes, and ReadDelimited takes whatever stands in quotes or
 * backticks. A token holds its text as written beside its decoded value, and the length of that
 * text moves the scan on, so it must cover exactly the bytes that were read.
 */
#include "base/jmespath/lexer.h"

#include <algorithm>

#include "base/json/reader.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::jmespath {
namespace {

/// Longer symbols stand before those that they begin with.
constexpr std::string_view Symbols[] = {"[]", "[?", "||", "&&", "==", "!=", "<=", ">=", "[", "]", "{", "}",
                                        "(",  ")",  ".",  ",",  ":",  "*",  "@",  "|",  "&", "!", "<", ">"};

bool IsNameByte(char byte) {
  return text::IsAsciiAlphanumeric(byte) || byte == '_';
}

/// The first byte, and those behind it that belong.
std::string_view Run(std::string_view rest, bool (*belongs)(char)) {
  // Needs at least one byte. The first is taken untested, which lets "-12]" give "-12".
  return {rest.begin(), std::find_if_not(rest.begin() + 1, rest.end(), belongs)};
}

/// Up to and including the mark that closes the one at the start; empty when there is none.
std::string_view Delimited(std::string_view rest) {
  // A backslash skips the byte behind it, so 'a\'b' ends at its last quote.
  for (size_t at = 1; at < rest.size(); at += rest[at] == '\\' ? 2 : 1) {
    if (rest[at] == rest[0]) {
      return rest.substr(0, at + 1);
    }
  }
  return {};
}

Result<Token> ReadDelimited(std::string_view rest, size_t offset) {
  const std::string_view written = Delimited(rest);
  if (written.empty()) {
    return SyntaxError(text::Concat("unclosed ", rest.substr(0, 1)), offset);
  }
  // A closed text has at least its two marks, so the length cannot wrap around; '' gives empty
  // content.
  const std::string_view content = written.substr(1, written.size() - 2);
  if (rest[0] == '\'') {
    // Only \' is an escape here; other backslashes stay as they are.
    return Token{Token::Kind::Literal, written, text::ReplaceAll(content, "\\'", "'"), offset};
  }
  const bool isName = rest[0] == '"';
  // A quoted name keeps its quotes and is parsed as a JSON string, so its value is always a
  // string. Between backticks, any JSON may stand.
  const json::Value value = TRY_OR(json::Parse(isName ? std::string(written) : text::ReplaceAll(content, "\\`", "`")),
                                   SyntaxError(text::Format("invalid JSON (%v)", error), offset));
  return Token{isName ? Token::Kind::QuotedName : Token::Kind::Literal, written, value, offset};
}

Result<Token> ReadToken(std::string_view rest, size_t offset) {
  if (text::IsAsciiDigit(rest[0]) || (rest[0] == '-' && text::IsAsciiDigits(rest.substr(1, 1)))) {
    const std::string_view digits = Run(rest, text::IsAsciiDigit);
    return Token{Token::Kind::Number, digits, text::ParseIntClamped(digits), offset};
  }
  if (IsNameByte(rest[0])) {
    const std::string_view name = Run(rest, IsNameByte);
    return Token{Token::Kind::Name, name, name, offset};
  }
  if (rest[0] == '"' || rest[0] == '\'' || rest[0] == '`') {
    return ReadDelimited(rest, offset);
  }
  // The first match wins. "[]" is one token but "[ ]" is two, and only the former flattens.
  for (const std::string_view symbol : Symbols) {
    if (rest.starts_with(symbol)) {
      return Token{Token::Kind::Symbol, symbol, nullptr, offset};
    }
  }
  return SyntaxError(text::Format("unexpected %q", rest.substr(0, 1)), offset);
}

}  // namespace

Result<std::vector<Token>> Tokenize(std::string_view text) {
  constexpr std::string_view Space = " \t\r\n";
  std::vector<Token> tokens;
  for (size_t at = text.find_first_not_of(Space); at != std::string_view::npos;
       at = text.find_first_not_of(Space, at + tokens.back().Text.size())) {
    tokens.push_back(TRY(ReadToken(text.substr(at), at)));
  }
  // The parser's lookahead relies on this token, and its offset places the error "unexpected end".
  tokens.push_back({.Offset = text.size()});
  return tokens;
}

Error SyntaxError(std::string_view what, size_t offset) {
  return errors::Format("%w: %s at offset %d", ErrSyntax, what, offset);
}

}  // namespace lumeris::jmespath
