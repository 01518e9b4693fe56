#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/cue/syntax.h"

namespace lumeris::cue {

struct Token {
  enum class Kind : uint8_t { End, Comma, Name, Integer, Float, String, Symbol };

  Token::Kind Is = Kind::End;
  uint32_t Place = 0;
  /// A string without its quotes and escapes.
  std::string_view Text;

  bool IsSymbol(std::string_view symbol) const { return Is == Kind::Symbol && Text == symbol; }
  bool IsName(std::string_view name) const { return Is == Kind::Name && Text == name; }
};

/// The tokens of a source, the last being an End. A line's end counts as a comma where one may stand. Comments and
/// attributes are left out.
Result<std::vector<Token>> Tokenize(Source& source);

Error SyntaxError(const Source& source, size_t place, std::string_view message);

}  // namespace lumeris::cue
