/*
 * Compiles a glob by rewriting it as a regular expression and leaves the matching to the regex
 * engine. `Translator` consumes the pattern from the front, one element at a time, and appends the
 * equivalent piece of expression. The methods share `rest`, the part not yet read, and
 * `openBraces`, which decides whether a comma or closing brace is syntax or plain text.
 */
#include "base/text/glob.h"

#include <utility>

#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::text {
namespace {

constexpr errors::Named ErrUnfinished{"unexpected end of input"};
constexpr int MaxNesting = 100;

/// Stands for the character itself, both inside and outside a class.
std::string Literal(char32_t rune) {
  // Escaping by number spares a list of special characters: "*" becomes \x{2a}, which no regex
  // syntax can claim.
  return Format("\\x{%x}", static_cast<uint32_t>(rune));
}

/// Rewrites a glob as a regular expression.
class Translator {
 public:
  Translator(std::string_view pattern, std::string_view separators) : rest(pattern) {
    if (!separators.empty()) {
      // Separators "/." give [^\x{2f}\x{2e}], which then serves for both "?" and "*".
      notSeparator = Concat("[^", Join(Runes(separators), "", Literal), "]");
    }
  }

  Result<std::string> Translate() {
    // Lets the dot match a newline too, which "**" relies on, as do "*" and "?" when there are no
    // separators.
    std::string expression = "(?s)";
    while (!rest.empty()) {
      expression += TRY(NextElement());
    }
    if (openBraces > 0) {
      return ErrUnfinished;
    }
    return expression;
  }

 private:
  bool Skip(std::string_view token) { return ConsumePrefix(rest, token); }

  Result<std::string> NextElement() {
    // Has to be tried before "*", which would otherwise take the first star and stop at
    // separators.
    if (Skip("**")) {
      return std::string(".*");
    }
    if (Skip("*")) {
      return notSeparator + "*";
    }
    if (Skip("?")) {
      return notSeparator;
    }
    if (Skip("[")) {
      return RestOfClass();
    }
    if (Skip("{")) {
      // Counts the depth at this point, not all braces: each closing brace lowers it again.
      if (++openBraces > MaxNesting) {
        return errors::New("alternatives are nested too deeply");
      }
      return std::string("(?:");
    }
    if (openBraces > 0 && Skip(",")) {
      return std::string("|");
    }
    if (openBraces > 0 && Skip("}")) {
      --openBraces;
      return std::string(")");
    }
    return Literal(TRY(NextCharacter()));
  }

  Result<std::string> RestOfClass() {
    const bool negated = Skip("!");
    std::string members;
    // An unclosed class ends through `NextCharacter`, which fails once the pattern is used up.
    while (!Skip("]")) {
      members += TRY(NextClassMember());
    }
    if (members.empty()) {
      return errors::New("empty character class");
    }
    return Concat(negated ? "[^" : "[", members, "]");
  }

  Result<std::string> NextClassMember() {
    const char32_t first = TRY(NextCharacter());
    // A dash just before the closing bracket is a member itself, so [a-] holds "a" and "-". It
    // stays in `rest` for the next round.
    if (rest.starts_with("-]") || !Skip("-")) {
      return Literal(first);
    }
    const char32_t last = TRY(NextCharacter());
    if (last < first) {
      return errors::Format("character range %s-%s runs backwards", EncodeRune(first), EncodeRune(last));
    }
    return Concat(Literal(first), "-", Literal(last));
  }

  Result<char32_t> NextCharacter() {
    // What follows a backslash is taken as it is, and a backslash at the very end fails below.
    Skip("\\");
    if (rest.empty()) {
      return ErrUnfinished;
    }
    const DecodedRune next = DecodeRune(rest);
    rest.remove_prefix(next.Size);
    return next.Rune;
  }

  std::string_view rest;
  std::string notSeparator = ".";
  int openBraces = 0;
};

}  // namespace

Glob::Glob(regex::Regex compiled) : expression(std::move(compiled)) {}

Result<Glob> Glob::Compile(std::string_view pattern, std::string_view separators) {
  const std::string translated = TRY(Translator(pattern, separators).Translate());
  return Glob(TRY(regex::Regex::Compile(translated)));
}

bool Glob::Matches(std::string_view text) const {
  return expression.MatchesWhole(text);
}

}  // namespace lumeris::text
