/*
 * Cuts a source into tokens in one pass from front to back. Run alternates between skipping blanks
 * and comments and taking one token, and puts in a comma where a line ends behind something that
 * can end a value. The steps share one offset into the text and one token list, and a step leaves
 * the offset behind what it took. The first error ends the pass.
 */
#include "base/cue/lexer.h"

#include <algorithm>
#include <array>
#include <string>

#include "base/text/ascii.h"
#include "base/text/quote.h"

namespace lumeris::cue {
namespace {

// Digits count too, so Next has to test for a number before it tests for a name.
bool IsNameByte(char byte) {
  return text::IsAsciiAlphanumeric(byte) || byte == '_' || byte == '$' || byte == '#';
}

// Names, numbers and symbols are views into the source's text, so the source must outlive the
// tokens.
class Lexer {
 public:
  explicit Lexer(Source& source) : source(source), input(source.Text) {}

  Result<std::vector<Token>> Run() {
    while (true) {
      const bool lineEnded = SkipSpace();
      // For `a: 1`, a line break and `}`, the 1 can end a value, so a comma goes between it and
      // the brace. Further blank lines add none, since the last token is then a comma.
      if ((lineEnded || at == input.size()) && EndsValue()) {
        Push(Token::Kind::Comma, at, at);
      }
      if (at == input.size()) {
        Push(Token::Kind::End, at, at);
        return std::move(tokens);
      }
      TRY(Next());
    }
  }

 private:
  /// Returns whether a line ended.
  bool SkipSpace() {
    bool lineEnded = false;
    for (; at < input.size(); ++at) {
      if (input.substr(at, 2) == "//") {
        // Stops on the line break itself, so that the test below counts it.
        at = std::min(input.find('\n', at), input.size());
        if (at == input.size()) {
          return true;
        }
      }
      if (input[at] == '\n') {
        lineEnded = true;
      } else if (input[at] != ' ' && input[at] != '\t' && input[at] != '\r') {
        break;
      }
    }
    return lineEnded;
  }

  bool EndsValue() const {
    if (tokens.empty()) {
      return false;
    }
    const Token& last = tokens.back();
    // Leans on the order of Kind, where End and Comma come before Name. An operator doesn't count,
    // so `a +` goes on in the next line.
    return last.Is >= Token::Kind::Name && (last.Is != Token::Kind::Symbol || last.Text == ")" || last.Text == "]" ||
                                            last.Text == "}" || last.Text == "..." || last.Text == "_|_");
  }

  void Push(Token::Kind kind, size_t begin, size_t end) {
    tokens.push_back({.Is = kind, .Place = static_cast<uint32_t>(begin), .Text = input.substr(begin, end - begin)});
  }

  Result<> Next() {
    const char byte = input[at];
    if (byte == '@') {
      return SkipAttribute();
    }
    if (byte == '"') {
      return TakeString();
    }
    if (text::IsAsciiDigit(byte)) {
      return TakeNumber();
    }
    // `_|_` begins with a name byte and would otherwise be read as the name `_`.
    if (input.substr(at, 3) != "_|_" && IsNameByte(byte)) {
      size_t end = at;
      while (end < input.size() && IsNameByte(input[end])) {
        ++end;
      }
      Push(Token::Kind::Name, at, end);
      at = end;
      return {};
    }
    if (byte == ',') {
      Push(Token::Kind::Comma, at, at + 1);
      ++at;
      return {};
    }
    // The first match wins, so a longer symbol must stand before its own beginning: with `<` ahead
    // of `<=`, the text `<=` would become two tokens.
    static constexpr std::array<std::string_view, 27> Symbols = {"_|_", "...", "&&", "||", "==", "!=", "<=", ">=", "=~",
                                                                 "{",   "}",   "[",  "]",  "(",  ")",  ":",  "?",  "&",
                                                                 "|",   "=",   "<",  ">",  "+",  "-",  "*",  "/",  "."};
    for (const std::string_view symbol : Symbols) {
      if (input.substr(at, symbol.size()) == symbol) {
        Push(Token::Kind::Symbol, at, at + symbol.size());
        at += symbol.size();
        return {};
      }
    }
    return SyntaxError(source, at, "unexpected character");
  }

  /// "@name(...)": texts in it may hold parentheses.
  Result<> SkipAttribute() {
    const size_t begin = at;
    // In `@a(b(c))` the depth goes 1, 2, 1, 0, and the attribute ends at the last parenthesis.
    size_t depth = 0;
    for (; at < input.size(); ++at) {
      if (input[at] == '"') {
        at = input.find('"', at + 1);
        if (at == std::string_view::npos) {
          break;
        }
      } else if (input[at] == '(') {
        ++depth;
      } else if (input[at] == ')' && --depth == 0) {
        ++at;
        return {};
      }
    }
    return SyntaxError(source, begin, "unterminated attribute");
  }

  Result<> TakeNumber() {
    size_t end = at;
    bool isFloat = false;
    // In `1...` the points belong to the ellipsis, so the number ends after the 1.
    while (end < input.size() &&
           (text::IsAsciiDigit(input[end]) || (input[end] == '.' && input.substr(end, 3) != "..."))) {
      isFloat |= input[end] == '.';
      ++end;
    }
    // Refuses `12ab`, which would otherwise become a number and a name.
    if (end < input.size() && IsNameByte(input[end])) {
      return SyntaxError(source, at, "malformed number");
    }
    Push(isFloat ? Token::Kind::Float : Token::Kind::Integer, at, end);
    at = end;
    return {};
  }

  Result<> TakeString() {
    const size_t begin = at;
    for (++at; at < input.size() && input[at] != '"'; ++at) {
      // Steps over the byte behind a backslash, so an escaped quote doesn't end the string.
      at += input[at] == '\\' ? 1 : 0;
    }
    at = std::min(at + 1, input.size());
    const std::string value =
        TRY_OR(text::Unquote(input.substr(begin, at - begin)), SyntaxError(source, begin, "malformed string"));
    // The unquoted text lives in a local string, so the token needs a copy in the source's memory.
    tokens.push_back(
        {.Is = Token::Kind::String, .Place = static_cast<uint32_t>(begin), .Text = source.Memory.Copy(value)});
    return {};
  }

  Source& source;
  std::string_view input;
  size_t at = 0;
  std::vector<Token> tokens;
};

}  // namespace

Result<std::vector<Token>> Tokenize(Source& source) {
  return Lexer(source).Run();
}

Error SyntaxError(const Source& source, size_t place, std::string_view message) {
  return errors::Format("%s: %s", source.PositionOf(static_cast<uint32_t>(place)).String(), message);
}

}  // namespace lumeris::cue
