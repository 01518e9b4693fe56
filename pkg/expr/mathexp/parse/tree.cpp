/*
 * Turns the text of an expression into a checked list of nodes, operands before their operator.
 * Tree::Parse copies the text, lets the Parser fill the list through one pass over the lexer's
 * items, and then runs Check over the result, so a fault of syntax is reported before one of
 * types. The two halves meet in the node's First: the parser notes where each subtree begins, and
 * ChildrenBackwards finds the operands from that alone. Walking the finished list uses a stack of
 * its own instead of recursion, while the parser recurses and therefore counts its depth.
 */
#include "pkg/expr/mathexp/parse/tree.h"

#include <algorithm>

#include "base/text/numbers.h"
#include "base/text/quote.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::mathexp::parse {
namespace {

template <class... Args>
Error Failure(text::FormatFor<Args...> format, const Args&... args) {
  return errors::New("expr: " + text::Format(format, args...));
}

Error Unexpected(const Item& item, std::string_view context) {
  // The limit is compared with bytes, but the cut is made in runes so that no character is split.
  constexpr size_t Longest = 10;
  const std::string shown = item.Type == ItemType::End     ? "EOF"
                            : item.Type == ItemType::Error ? text::Concat(item.Problem, text::ToValidUtf8(item.Text))
                            : item.Text.size() <= Longest  ? text::Quote(item.Text)
                                                           : text::Quote(text::FirstRunes(item.Text, Longest)) + "...";
  return Failure("unexpected %s in %s", shown, context);
}

/// How tightly a binary operator binds; 0 for any other item.
int Precedence(ItemType type) {
  switch (type) {
    case ItemType::Or:
      return 1;
    case ItemType::And:
      return 2;
    case ItemType::Greater:
    case ItemType::Less:
    case ItemType::GreaterEqual:
    case ItemType::LessEqual:
    case ItemType::Equal:
    case ItemType::NotEqual:
      return 3;
    case ItemType::Plus:
    case ItemType::Minus:
      return 4;
    case ItemType::Multiply:
    case ItemType::Divide:
    case ItemType::Modulo:
      return 5;
    case ItemType::Power:
      return 6;
    default:
      return 0;
  }
}

bool IsNumeric(ReturnType type) {
  return type == ReturnType::Scalar || type == ReturnType::NumberSet || type == ReturnType::SeriesSet;
}

Result<double> ParseNumber(std::string_view text) {
  // Whole numbers come first because this way understands prefixes such as "0x". What it refuses,
  // such as "1.5", is tried as a floating-point number.
  if (const Result<uint64_t> whole = text::ParseUint(text, text::BaseFromPrefix); whole.Ok()) {
    return static_cast<double>(*whole);
  }
  return TRY_OR(text::ParseFloat(text), Failure("illegal number syntax: %q", text));
}

}  // namespace

std::string_view String(ReturnType type) {
  switch (type) {
    case ReturnType::String:
      return "string";
    case ReturnType::Scalar:
      return "scalar";
    case ReturnType::NumberSet:
      return "numberSet";
    case ReturnType::SeriesSet:
      return "seriesSet";
    case ReturnType::Variant:
      return "variant";
    case ReturnType::NoData:
      return "noData";
  }
  return "unknown";
}

/// Reads an expression from left to right, with one item of look-ahead, and adds each node once its operands are there.
class Parser {
 public:
  // The lexer reads the tree's own copy of the text, so the views in the nodes stay valid as long
  // as the tree. The lexer must be declared before the look-ahead item, which is read from it
  // during construction.
  Parser(Tree& tree, std::span<const Func> functions)
      : tree(tree), functions(functions), lexer({tree.text.data(), tree.text.size()}), next(lexer.Next()) {}

  Result<> ParseAll() {
    TRY(ParseBinary(1));
    return Expect(ItemType::End, "root input");
  }

 private:
  static constexpr std::string_view InOperand = "input: F()";

  Item Take() { return std::exchange(next, next.Type == ItemType::End ? Item() : lexer.Next()); }

  Result<> Expect(ItemType type, std::string_view context) {
    if (next.Type != type) {
      return Unexpected(next, context);
    }
    Take();
    return {};
  }

  /// Operands joined by operators that bind at least so tightly.
  Result<> ParseBinary(int precedence) {
    // The subtree of the left operand starts here, and so does that of every operator this call
    // adds, because the result so far is always the left operand of the next.
    const size_t first = tree.nodes.size();
    TRY(ParseOperand());
    // Other items have precedence 0, and callers pass at least 1, so they end the loop.
    while (Precedence(next.Type) >= precedence) {
      const Item symbol = Take();
      // The last node is the root of the left operand only until the right one is parsed.
      const ReturnType left = tree.nodes.back().Return;
      // One more than its own precedence makes equal operators group to the left: "1 - 2 - 3"
      // becomes 1 2 - 3 -, and "**" does likewise. In "1 + 2 * 3" the call for the right side of
      // "+" asks for 5, which "*" has, so it takes "2 * 3" whole and the list is 1 2 3 * +.
      TRY(ParseBinary(Precedence(symbol.Type) + 1));
      const ReturnType right = tree.nodes.back().Return;
      Add({NodeType::Binary, std::max(left, right), first, symbol.Text, symbol.Type});
    }
    return {};
  }

  Result<> ParseOperand() {
    const size_t first = tree.nodes.size();
    const Item item = Take();
    switch (item.Type) {
      case ItemType::Number: {
        const double number = TRY(ParseNumber(item.Text));
        Add({.Type = NodeType::Number,
             .Return = ReturnType::Scalar,
             .First = first,
             .Text = item.Text,
             .Number = number});
        return {};
      }
      case ItemType::Variable: {
        std::string_view name = item.Text.substr(1);
        // "${A B}" has become "{A B}" by now; of its 5 bytes the 3 in the middle remain. The lexer
        // emits no variable without its closing brace.
        name = name.starts_with('{') ? name.substr(1, name.size() - 2) : name;
        Add({.Type = NodeType::Variable,
             .Return = ReturnType::SeriesSet,
             .First = first,
             .Text = item.Text,
             .Variable = name});
        return {};
      }
      case ItemType::Not:
      case ItemType::Minus:
        TRY(Enter());
        // Only an operand follows, not a binary expression, so the sign binds more tightly than
        // any binary operator: "-2 ** 2" is the square of -2.
        TRY(ParseOperand());
        // A failure leaves the depth raised, which doesn't matter because it ends the parsing.
        --depth;
        Add({NodeType::Unary, tree.nodes.back().Return, first, item.Text, item.Type});
        return {};
      case ItemType::LeftParenthesis:
        TRY(Enter());
        // Parentheses add no node; they show only in the order of the list.
        TRY(ParseBinary(1));
        --depth;
        return Expect(ItemType::RightParenthesis, InOperand);
      case ItemType::Function:
        return ParseCall(item.Text);
      default:
        return Unexpected(item, InOperand);
    }
  }

  /// The arguments stand side by side, without commas.
  Result<> ParseCall(std::string_view name) {
    const size_t first = tree.nodes.size();
    const auto function = std::ranges::find(functions, name, &Func::Name);
    if (function == functions.end()) {
      return Failure("non existent function %s", name);
    }
    TRY(Expect(ItemType::LeftParenthesis, "func"));
    TRY(Enter());
    // Only its first argument tells what a function of one value returns.
    ReturnType returned = function->HasArgument ? ReturnType::String : ReturnType::Scalar;
    // A missing parenthesis doesn't keep the loop going, for the end of the text is refused as an
    // operand. Too many or too few arguments pass here and are found by CheckNode.
    while (next.Type != ItemType::RightParenthesis) {
      const bool isFirst = tree.nodes.size() == first;
      if (next.Type == ItemType::String) {
        // This only checks the quoting. The node keeps the text as written.
        TRY_OR(text::Unquote(next.Text), Failure("Unquoting error: %s", error));
        Add({NodeType::String, ReturnType::String, tree.nodes.size(), Take().Text});
      } else {
        TRY(ParseBinary(1));
      }
      if (isFirst && function->HasArgument) {
        returned = tree.nodes.back().Return;
      }
    }
    Take();
    --depth;
    Add({.Type = NodeType::Func, .Return = returned, .First = first, .Text = name, .Function = &*function});
    return {};
  }

  Result<> Enter() {
    // Counting before going deeper bounds the recursion, and with it the stack, whatever the
    // length of the text.
    if (++depth > Tree::MaxDepth) {
      return Failure("parentheses, calls and unary operators are nested more than %d deep", Tree::MaxDepth);
    }
    return {};
  }

  void Add(Node node) { tree.nodes.push_back(node); }

  Tree& tree;
  const std::span<const Func> functions;
  Lexer lexer;
  Item next;
  int depth = 0;
};

Result<Tree> Tree::Parse(std::string_view text, std::span<const Func> functions) {
  Tree tree;
  tree.text.assign(text.begin(), text.end());
  TRY(Parser(tree, functions).ParseAll());
  TRY(tree.Check());
  return tree;
}

std::vector<std::string> Tree::VarNames() const {
  std::vector<std::string> names;
  for (const Node& node : nodes) {
    if (node.Type == NodeType::Variable) {
      names.emplace_back(node.Variable);
    }
  }
  return names;
}

std::vector<size_t> Tree::ChildrenBackwards(size_t index) const {
  std::vector<size_t> children;
  // The last child ends right before the node, and each earlier one right before the start of its
  // neighbour. For 1 2 3 * + the node at 4 has its first child at 3, whose subtree starts at 1, so
  // the other is at 0. A leaf starts at itself and has none.
  for (size_t end = index; end > nodes[index].First; end = nodes[end - 1].First) {
    children.push_back(end - 1);
  }
  return children;
}

std::string Tree::String(size_t root) const {
  struct Part {
    size_t Node = 0;
    std::string_view Text;
  };
  std::string out;
  // A stack, so what is to be read first must be pushed last. A part with text is written out as
  // it is; one without stands for a node.
  std::vector<Part> pending{{root}};
  while (!pending.empty()) {
    const Part part = pending.back();
    pending.pop_back();
    if (!part.Text.empty()) {
      out += part.Text;
      continue;
    }
    const Node& node = nodes[part.Node];
    const std::vector<size_t> children = ChildrenBackwards(part.Node);
    if (node.Type == NodeType::Binary) {
      // The right operand, children[0], goes in first and comes out last.
      pending.insert(pending.end(), {{children[0]}, {0, " "}, {0, node.Text}, {0, " "}, {children[1]}});
      continue;
    }
    out += node.Text;
    if (node.Type == NodeType::Func) {
      out += "(";
      pending.push_back({0, ")"});
    }
    for (const size_t child : children) {
      pending.push_back({child});
      if (child != children.back()) {
        pending.push_back({0, ", "});
      }
    }
  }
  return out;
}

/// Of several faults it finds the outermost, and among those the first.
Result<> Tree::Check() const {
  // The root is the last node. There is at least one, since parsing succeeded.
  std::vector<size_t> pending{nodes.size() - 1};
  while (!pending.empty()) {
    const size_t index = pending.back();
    pending.pop_back();
    TRY(CheckNode(index));
    // The last child is pushed first, so the first is checked first, together with all below it,
    // before its neighbours.
    std::ranges::copy(ChildrenBackwards(index), std::back_inserter(pending));
  }
  return {};
}

Result<> Tree::CheckNode(size_t index) const {
  const Node& node = nodes[index];
  // The operand's root stands directly before its operator.
  if (node.Type == NodeType::Unary && !IsNumeric(nodes[index - 1].Return)) {
    return Failure("parse: type error in %s, expected \"number\", got %s", String(index), nodes[index - 1].Return);
  }
  if (node.Type != NodeType::Func) {
    return {};
  }
  const size_t wanted = node.Function->HasArgument ? 1 : 0;
  const size_t given = ChildrenBackwards(index).size();
  if (given != wanted) {
    return Failure("parse: %s arguments for %s", given < wanted ? "not enough" : "too many", node.Text);
  }
  // The count has been checked, so the node before this one is the root of the only argument.
  if (wanted == 1 && !IsNumeric(nodes[index - 1].Return)) {
    return Failure("parse: expected %v or %v for argument 0, got %v", ReturnType::NumberSet, ReturnType::SeriesSet,
                   nodes[index - 1].Return);
  }
  return {};
}

}  // namespace lumeris::mathexp::parse
