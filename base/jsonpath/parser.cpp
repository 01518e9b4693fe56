/*
 * Parses the text of a path into a Query by recursive descent. The methods eat `rest` from the
 * front, while `start` keeps the whole text for messages; the first error is passed up and ends
 * the parse. A query is a row of segments, each with its selectors; a filter selector holds a tree
 * of tests, whose operands can be queries again, so the grammar loops back on itself and Nested
 * bounds the depth.
 */
#include "base/jsonpath/parser.h"

#include <algorithm>

#include "base/json/reader.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::jsonpath {
namespace {

// Bounds the recursion, and with it the use of the stack, for filters, parentheses and `!`
// together.
constexpr int MaxDepth = 100;

bool IsNameByte(char byte) {
  // Bytes from 0x80 on belong to longer UTF-8 characters, so `$.é` needs no quotes.
  return text::IsAsciiLetter(byte) || text::IsAsciiDigit(byte) || byte == '_' || byte == '-' ||
         static_cast<unsigned char>(byte) >= 0x80;
}

// Maps six signs to three kinds of test: `a > b` becomes `b < a` by swapping, and `!=` becomes the
// negation of `==`.
struct Comparison {
  std::string_view Sign;
  TestKind Kind;
  bool IsSwapped = false;
  bool IsNegated = false;
};

/// Longer signs stand before those that they begin with.
constexpr Comparison Comparisons[] = {
    {"==", TestKind::Equal},       {"!=", TestKind::Equal, false, true},
    {"<=", TestKind::LessOrEqual}, {">=", TestKind::LessOrEqual, true},
    {"<", TestKind::Less},         {">", TestKind::Less, true},
};

class Parser {
 public:
  explicit Parser(std::string_view text) : start(text), rest(text) {}

  Result<Query> ParseWhole() {
    Query query = TRY(ParseQuery());
    // ParseQuery stops at the first byte it cannot use and also accepts `@`, which has a meaning
    // only inside filters. Both are ruled out here for a whole path.
    return rest.empty() && query.IsFromRoot ? Result<Query>(std::move(query)) : Unexpected();
  }

 private:
  Result<Query> ParseQuery() {
    Query query{.IsFromRoot = Take("$"), .Segments = {}};
    if (!query.IsFromRoot && !Take("@")) {
      return Unexpected();
    }
    while (rest.starts_with('.') || rest.starts_with('[')) {
      query.Segments.push_back(TRY(ParseSegment()));
    }
    return query;
  }

  Result<Segment> ParseSegment() {
    // Two dots are tried before one, or `..` would be read as a single dot with a stray one behind
    // it. The dot is optional because a bracket can follow directly, as in `$[0]`.
    Segment segment{.IsDeep = Take(".."), .Selectors = {}};
    if (!segment.IsDeep) {
      Take(".");
    }
    if (Take("[")) {
      do {
        SkipSpaces();
        segment.Selectors.push_back(TRY(ParseSelector()));
        SkipSpaces();
      } while (Take(","));
      return Take("]") ? Result<Segment>(std::move(segment)) : Unexpected();
    }
    if (Take("*")) {
      segment.Selectors.emplace_back(AllSelector());
      return segment;
    }
    const std::string_view name = TakeWhile(IsNameByte);
    if (name.empty()) {
      return Unexpected();
    }
    segment.Selectors.emplace_back(std::string(name));
    return segment;
  }

  Result<Selector> ParseSelector() {
    if (Take("*")) {
      return Selector(AllSelector());
    }
    if (Take("?")) {
      Test test = TRY(Nested(&Parser::ParseTest));
      return Selector(FilterSelector(std::make_shared<const Test>(std::move(test))));
    }
    if (rest.starts_with('\'') || rest.starts_with('"')) {
      std::string name = TRY(ParseQuoted());
      return Selector(std::move(name));
    }
    const std::optional<int64_t> first = TRY(ParseIndex());
    if (!Take(":")) {
      // Without a colon the number is an index and must be there. With one, each part can be
      // missing, as in `[:2]` or `[::2]`.
      return first ? Result<Selector>(Selector(*first)) : Unexpected();
    }
    SliceSelector slice{.Start = first};
    slice.End = TRY(ParseIndex());
    if (Take(":")) {
      slice.Step = TRY(ParseIndex()).value_or(1);
    }
    return Selector(slice);
  }

  /// A number with the spaces around it, if there is one.
  Result<std::optional<int64_t>> ParseIndex() {
    SkipSpaces();
    // A minus is taken at any place; whether the run is a number, and fits, is left to ParseInt.
    const std::string_view digits = TakeWhile([](char byte) { return text::IsAsciiDigit(byte) || byte == '-'; });
    SkipSpaces();
    return digits.empty() ? std::nullopt : std::optional(TRY(text::ParseInt(digits)));
  }

  /// In single or double quotes, with the escapes of JSON and `\'`.
  Result<std::string> ParseQuoted() {
    const char quote = rest.front();
    // The text is rebuilt as a JSON string in double quotes, so that the JSON parser resolves the
    // escapes and refuses unknown ones.
    std::string literal = "\"";
    size_t at = 1;
    for (; at < rest.size() && rest[at] != quote; ++at) {
      if (rest[at] == '\\' && at + 1 < rest.size()) {
        // The escaped character is stepped over here, so an escaped quote does not end the loop.
        // JSON has no `\'`, so its backslash is dropped: `'c\'d'` becomes `"c'd"`. A bare double
        // quote gains one instead: `'a"b'` becomes `"a\"b"`.
        literal += rest[++at] == '\'' ? "" : "\\";
      } else if (rest[at] == '"') {
        literal += '\\';
      }
      literal += rest[at];
    }
    if (at >= rest.size()) {
      return errors::Format("JSONPath %q: missing closing quote", start);
    }
    rest.remove_prefix(at + 1);
    return TRY(json::Parse(literal + '"')).String();
  }

  // Alternatives are made of conjunctions, so `&&` binds tighter: `a || b && c` groups as `a || (b
  // && c)`.
  Result<Test> ParseTest() { return ParseList("||", TestKind::Or, &Parser::ParseConjunction); }

  Result<Test> ParseConjunction() { return ParseList("&&", TestKind::And, &Parser::ParseTerm); }

  Result<Test> ParseList(std::string_view glue, TestKind kind, Result<Test> (Parser::*parsePart)()) {
    Test list{.Kind = kind, .Operands = {}, .Parts = {}};
    do {
      list.Parts.push_back(TRY((this->*parsePart)()));
      SkipSpaces();
    } while (Take(glue));
    // A single part is returned as it is, without an And or Or around it.
    return list.Parts.size() > 1 ? std::move(list) : Test(std::move(list.Parts.front()));
  }

  Result<Test> ParseTerm() {
    SkipSpaces();
    if (Take("!")) {
      // Takes one term, which includes a whole comparison: `!@.a == 1` negates the comparison,
      // while in `!(x) && y` only `x` is negated.
      return Not(TRY(Nested(&Parser::ParseTerm)));
    }
    if (Take("(")) {
      Test test = TRY(Nested(&Parser::ParseTest));
      return Take(")") ? Result<Test>(std::move(test)) : Unexpected();
    }
    return ParseComparison();
  }

  Result<Test> Nested(Result<Test> (Parser::*parse)()) {
    // Counts the levels that are open now, not all that were seen, so many filters side by side do
    // not add up.
    if (++depth > MaxDepth) {
      return errors::Format("JSONPath %q: nested too deeply", start);
    }
    Result<Test> test = (this->*parse)();
    --depth;
    return test;
  }

  Result<Test> ParseComparison() {
    Operand left = TRY(ParseOperand());
    SkipSpaces();
    // The first sign that fits wins, which is why the order of the table matters: `<` before `<=`
    // would leave a `=` behind.
    for (const Comparison& comparison : Comparisons) {
      if (Take(comparison.Sign)) {
        Operand right = TRY(ParseOperand());
        if (comparison.IsSwapped) {
          std::swap(left, right);
        }
        Test test{.Kind = comparison.Kind, .Operands = {}, .Parts = {}};
        test.Operands.push_back(std::move(left));
        test.Operands.push_back(std::move(right));
        return comparison.IsNegated ? Not(std::move(test)) : std::move(test);
      }
    }
    // A constant alone tests nothing, so `[?(1)]` is refused; a path alone asks whether it finds
    // something.
    if (std::holds_alternative<json::Value>(left)) {
      return Unexpected();
    }
    // Sets no kind, so it relies on a new Test being one of existence.
    Test exists;
    exists.Operands.push_back(std::move(left));
    return exists;
  }

  static Test Not(Test test) {
    Test opposite{.Kind = TestKind::Not, .Operands = {}, .Parts = {}};
    opposite.Parts.push_back(std::move(test));
    return opposite;
  }

  Result<Operand> ParseOperand() {
    SkipSpaces();
    if (rest.starts_with('@') || rest.starts_with('$')) {
      Query query = TRY(ParseQuery());
      return Operand(std::move(query));
    }
    if (rest.starts_with('\'') || rest.starts_with('"')) {
      const std::string text = TRY(ParseQuoted());
      return Operand(json::Value(text));
    }
    // Takes whatever could belong to a number or a word such as `true` or `null`, and leaves the
    // verdict to the JSON parser. An empty run is refused there too.
    const std::string_view literal =
        TakeWhile([](char byte) { return IsNameByte(byte) || byte == '.' || byte == '+'; });
    json::Value value = TRY_OR(json::Parse(literal), Unexpected());
    return Operand(std::move(value));
  }

  void SkipSpaces() {
    TakeWhile([](char byte) { return byte == ' '; });
  }

  // The result points into the text of the path, so it stays valid after `rest` has moved on.
  template <class Test>
  std::string_view TakeWhile(Test test) {
    const auto end = std::ranges::find_if_not(rest, test);
    const std::string_view taken(rest.begin(), end);
    rest.remove_prefix(taken.size());
    return taken;
  }

  // Moves `rest` only when the text is there, so callers can try one alternative after another.
  bool Take(std::string_view text) { return text::ConsumePrefix(rest, text); }

  Error Unexpected() const {
    return rest.empty() ? errors::Format("JSONPath %q: unexpected end", start)
                        : errors::Format("JSONPath %q: unexpected %q", start, rest.substr(0, 1));
  }

  const std::string_view start;
  std::string_view rest;
  int depth = 0;
};

}  // namespace

Result<Query> ParsePath(std::string_view text) {
  return Parser(text).ParseWhole();
}

}  // namespace lumeris::jsonpath
