#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace lumeris::tmpl {

enum class TokenKind : uint8_t {
  Text,
  Open,   ///< the left delimiter
  Close,  ///< the right delimiter
  Word,   ///< a keyword or a function's name
  Field,  ///< .Name
  Dot,
  Variable,  ///< $ or $name
  String,
  RawString,
  Character,
  Number,
  Declare,  ///< :=
  Assign,   ///< =
  Comma,
  Pipe,
  OpenParen,
  CloseParen,
  End,
  Invalid,  ///< its text says what is wrong
};

struct Token {
  TokenKind Kind;
  std::string_view Text;
  int Line;
  bool AfterSpace;
};

/// Cuts a template into tokens that point into it. Comments are dropped and trim markers applied.
/// The last token is `End` or `Invalid`.
std::vector<Token> Tokenize(std::string_view source, std::string_view leftDelimiter, std::string_view rightDelimiter);

}  // namespace lumeris::tmpl
