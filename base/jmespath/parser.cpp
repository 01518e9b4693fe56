// A parser by operator precedence: each symbol that can continue an expression has a power with which it binds.

#include <algorithm>

#include "base/jmespath/lexer.h"
#include "base/jmespath/tree.h"

namespace lumeris::jmespath {
namespace {

using enum Operation;

// The order of these is the grammar: Read compares them, so moving one regroups expressions. Since
// And stands above Or, "a || b && c" reads as "a || (b && c)". Not stands between Comparison and
// Bracket, so "!a == b" compares "!a", while "!a[0]" negates "a[0]".
enum class Power { None, Pipe, Or, And, Comparison, Flatten, Wildcard, Filter, Dot, Not, Bracket };

struct Infix {
  std::string_view Symbol;
  Power Binds;
  /// For symbols that only join two expressions.
  std::optional<Operation> Joins{};
};

constexpr Infix Infixes[] = {
    {"|", Power::Pipe, Then},
    {"||", Power::Or, Or},
    {"&&", Power::And, And},
    {"==", Power::Comparison, Equal},
    {"!=", Power::Comparison, NotEqual},
    {"<", Power::Comparison, Less},
    {"<=", Power::Comparison, LessOrEqual},
    {">", Power::Comparison, Greater},
    {">=", Power::Comparison, GreaterOrEqual},
    {"[]", Power::Flatten},
    {"[?", Power::Filter},
    {".", Power::Dot},
    {"[", Power::Bracket},
};

// Needs at least one child, as std::max has no answer for an empty list. Children of heights 1 and
// 3 give a node of height 4.
template <class... Children>
Node Make(Operation operation, Children... children) {
  Node node{.Does = operation, .Height = 1 + std::max({children.Height...})};
  (node.Children.push_back(std::move(children)), ...);
  return node;
}

// For nodes whose number of children is known only while reading. Keeps the height one above that
// of the highest child, as Make does.
void Adopt(Node& parent, Node child) {
  parent.Height = std::max(parent.Height, child.Height + 1);
  parent.Children.push_back(std::move(child));
}

// Read takes a start from ReadStart and lets Continue extend it for as long as the next symbol
// binds tightly enough; both call Read again for the parts inside. They share `position`, which
// only moves forward. The tokens must end with an `End` and outlive the parser.
class Parser {
 public:
  explicit Parser(std::span<const Token> tokens) : tokens(tokens) {}

  Result<Node> ReadWhole() {
    Node root = TRY(Read());
    // Read stops at the first token that cannot continue the expression, so "a b" fails here, at
    // "b".
    if (Peek().Is != Token::Kind::End) {
      return Unexpected();
    }
    return root;
  }

 private:
  /// An expression, as far as its symbols bind more tightly than `floor`.
  Result<Node> Read(Power floor = Power::None) {
    ++depth;
    // The depth is checked before going further down, which bounds the call stack. A failure
    // leaves `depth` raised, which does no harm as it ends the parse.
    Node left = TRY(depth > MaxDepth ? TooDeep() : ReadStart());
    for (const Infix* infix = NextInfix(); infix != nullptr && infix->Binds > floor; infix = NextInfix()) {
      // A chain such as "a.b.c" grows in this loop without deeper calls, so `depth` misses it. The
      // height matters because Evaluate recurses along the tree.
      if (left.Height > MaxDepth) {
        return TooDeep();
      }
      left = TRY(Continue(std::move(left), *infix));
    }
    --depth;
    return left;
  }

  Result<Node> ReadStart() {
    const Token& token = Peek();
    if (token.Is == Token::Kind::Name && Peek(1).Text == "(") {
      return ReadCall();
    }
    if (IsName(token) || token.Is == Token::Kind::Literal) {
      return Node{.Does = IsName(token) ? Field : Literal, .Constant = Take().Value};
    }
    if (Accept("@")) {
      return Node();
    }
    if (Accept("*")) {
      return ReadProjection({.Does = Values}, Power::Wildcard);
    }
    if (Accept("!")) {
      return Make(Not, TRY(Read(Power::Not)));
    }
    if (Accept("(")) {
      return ReadThrough(")");
    }
    if (token.Text == "{") {
      return ReadObject();
    }
    // A list and a selector open with the same symbol, so the tokens behind it decide.
    if (token.Text == "[" && !SelectorFollows()) {
      return ReadList();
    }
    // Brackets without a subject apply to the current value. Any other token, the end included,
    // fails there when "[" is expected.
    return ReadBrackets(Node());
  }

  Result<Node> Continue(Node left, const Infix& infix) {
    if (infix.Joins) {
      Take();
      // With the symbol's own power as the floor, an equal symbol ends the right side, so "a || b
      // || c" becomes "(a || b) || c".
      Node right = TRY(Read(infix.Binds));
      return Make(*infix.Joins, std::move(left), std::move(right));
    }
    if (!Accept(".")) {
      return ReadBrackets(std::move(left));
    }
    if (Accept("*")) {
      return ReadProjection(Make(Then, std::move(left), Node{.Does = Values}), Power::Wildcard);
    }
    Node right = TRY(ReadAfterDot(Power::Dot));
    return Make(Then, std::move(left), std::move(right));
  }

  Result<Node> ReadAfterDot(Power floor) {
    // Behind a dot, "[" always opens a list, so "a.[0]" is a syntax error.
    if (Peek().Text == "[") {
      return ReadList();
    }
    if (Peek().Text == "{") {
      return ReadObject();
    }
    return IsName(Peek()) || Peek().Text == "*" ? Read(floor) : Unexpected();
  }

  /// "[]", "[?condition]", "[*]", an index or a slice of `subject`.
  Result<Node> ReadBrackets(Node subject) {
    if (Accept("[]")) {
      // "[]" binds less than the other projections do, so in "a[*].b[]" it ends the first
      // projection and flattens its whole result.
      return ReadProjection(Make(Then, std::move(subject), Node{.Does = Flatten}), Power::Flatten);
    }
    if (Accept("[?")) {
      Node filter = Make(Filter, TRY(ReadThrough("]")));
      return ReadProjection(Make(Then, std::move(subject), std::move(filter)), Power::Filter);
    }
    TRY(Expect("["));
    if (Accept("*")) {
      TRY(Expect("]"));
      return ReadProjection(std::move(subject), Power::Wildcard);
    }
    Node selection = Make(Then, std::move(subject), TRY(ReadIndexOrSlice()));
    // An index gives a single item, whereas a slice starts a projection: "a[0:2].b" takes "b" from
    // each item.
    return selection.Children[1].Does == Slice ? ReadProjection(std::move(selection), Power::Wildcard)
                                               : std::move(selection);
  }

  Result<Node> ReadIndexOrSlice() {
    Node node{.Does = Index};
    // In "[1::2]", the rounds store 1, nothing and 2; SliceOf fills in what is left out. A third
    // ":" is not accepted and fails at the "]" below.
    for (size_t place = 0;; ++place) {
      if (Peek().Is == Token::Kind::Number) {
        node.Numbers[place] = Take().Value.AsInt64();
      }
      if (place + 1 == node.Numbers.size() || !Accept(":")) {
        break;
      }
      node.Does = Slice;
    }
    // Evaluate reads the number of an index without checking that it is there.
    if (node.Does == Index && !node.Numbers[0]) {
      return Unexpected();
    }
    TRY(Expect("]"));
    return node;
  }

  /// What follows `list` and is done to each of its items. "[]" and everything that binds less ends it.
  Result<Node> ReadProjection(Node list, Power floor) {
    // Stays the current value if nothing follows, so that the items pass through as they are,
    // except for nulls.
    Node each;
    if (Accept(".")) {
      each = TRY(ReadAfterDot(floor));
    } else if (Peek().Text == "[" || Peek().Text == "[?") {
      each = TRY(Read(floor));
    }
    return Make(Project, std::move(list), std::move(each));
  }

  Result<Node> ReadList() {
    Take();
    Node list{.Does = List};
    // At least one member is needed, and a comma must be followed by another.
    do {
      Adopt(list, TRY(Read()));
    } while (Accept(","));
    TRY(Expect("]"));
    return list;
  }

  Result<Node> ReadObject() {
    Take();
    Node object{.Does = Object, .Constant = json::Value::Array()};
    do {
      if (!IsName(Peek())) {
        return Unexpected();
      }
      // The key and its child are added in the same round, because Selected pairs them by index.
      object.Constant.Append(Take().Value);
      TRY(Expect(":"));
      Adopt(object, TRY(Read()));
    } while (Accept(","));
    TRY(Expect("}"));
    return object;
  }

  Result<Node> ReadCall() {
    const std::string_view name = Take().Text;
    Take();
    Node call{.Does = Call};
    while (!Accept(")")) {
      if (!call.Children.empty()) {
        TRY(Expect(","));
      }
      const bool isReference = Accept("&");
      Node argument = TRY(Read());
      Adopt(call, isReference ? Make(Reference, std::move(argument)) : std::move(argument));
    }
    // The lookup needs the number of arguments, so it comes last, and a syntax error within them
    // is reported before an unknown function.
    call.Callee = TRY(FindFunction(name, call.Children.size()));
    return call;
  }

  // Starts again from the lowest power and adds no node for the brackets. They still matter:
  // "(a[*].b)[0]" takes the first result, while "a[*].b[0]" indexes each "b".
  Result<Node> ReadThrough(std::string_view closing) {
    Node inner = TRY(Read());
    TRY(Expect(closing));
    return inner;
  }

  /// Whether the "[" at hand opens an index, a slice or a wildcard rather than a list.
  bool SelectorFollows() const {
    // The "*" needs the "]" behind it, since "[*.a]" is a list with a projection as its member.
    return Peek(1).Is == Token::Kind::Number || Peek(1).Text == ":" || (Peek(1).Text == "*" && Peek(2).Text == "]");
  }

  const Infix* NextInfix() const {
    // The `End` has an empty text and matches no row, so it ends every expression.
    const Infix* found = std::ranges::find(Infixes, Peek().Text, &Infix::Symbol);
    return found != std::end(Infixes) ? found : nullptr;
  }

  static bool IsName(const Token& token) {
    return token.Is == Token::Kind::Name || token.Is == Token::Kind::QuotedName;
  }

  // Looking beyond the last token gives the `End` again. Take has no such limit and must follow a
  // check that the token at hand is not the `End`.
  const Token& Peek(size_t ahead = 0) const { return tokens[std::min(position + ahead, tokens.size() - 1)]; }
  const Token& Take() { return tokens[position++]; }

  bool Accept(std::string_view symbol) {
    const bool found = Peek().Text == symbol;
    position += found ? 1 : 0;
    return found;
  }

  Result<> Expect(std::string_view symbol) { return Accept(symbol) ? Result<>() : Unexpected(); }

  Error Unexpected() const {
    const bool atEnd = Peek().Is == Token::Kind::End;
    return SyntaxError(atEnd ? "unexpected end" : text::Format("unexpected %q", Peek().Text), Peek().Offset);
  }

  Error TooDeep() const { return SyntaxError("nested too deeply", Peek().Offset); }

  const std::span<const Token> tokens;
  size_t position = 0;
  size_t depth = 0;
};

}  // namespace

Result<Node> Parse(std::string_view text) {
  const std::vector<Token> tokens = TRY(Tokenize(text));
  return Parser(tokens).ReadWhole();
}

}  // namespace lumeris::jmespath
