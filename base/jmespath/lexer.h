#pragma once

#include <string_view>
#include <vector>

#include "base/jmespath/jmespath.h"

namespace lumeris::jmespath {

struct Token {
  enum class Kind : uint8_t { End, Symbol, Name, QuotedName, Number, Literal };

  Kind Is = Kind::End;
  /// As written, quotes included, so that only a symbol's token equals that symbol.
  std::string_view Text{};
  /// What a name, number or literal stands for.
  json::Value Value{};
  size_t Offset = 0;
};

/// The tokens of `text`, into which they point. The last one is the `End`.
Result<std::vector<Token>> Tokenize(std::string_view text);

Error SyntaxError(std::string_view what, size_t offset);

}  // namespace lumeris::jmespath
