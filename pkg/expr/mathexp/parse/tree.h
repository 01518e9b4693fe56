#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "pkg/expr/mathexp/parse/lexer.h"
#include "pkg/expr/mathexp/parse/return_type.h"

namespace lumeris::mathexp::parse {

/// A function of the language. It takes one value, or none.
struct Func {
  std::string_view Name;
  bool HasArgument = false;
  /// Null is a certain NaN; see mathexp/numbers.h.
  double (*Apply)(double argument) = nullptr;
};

enum class NodeType { Func, Binary, Unary, String, Number, Variable };

struct Node {
  NodeType Type;
  ReturnType Return;
  size_t First;           ///< The index of the first node of its subtree, which ends with the node itself.
  std::string_view Text;  ///< As written: the name, the operator, the number.
  ItemType Operator{};
  const Func* Function = nullptr;
  double Number = 0;
  std::string_view Variable;  ///< Its name without "$" and braces.
};

/// A checked expression, such as `$A * 2 + abs($B)`. Any number of tasks may read it.
///
/// It is no tree of pointers but a list in which the operands stand before their operator: 1 2 + 3 + for `1 + 2 + 3`.
/// A sum is as deep as it is long, and whatever walks a list needs no recursion.
class Tree {
 public:
  /// How deep parentheses, calls and unary operators may be nested.
  static constexpr int MaxDepth = 1000;

  /// `functions` must outlive the tree. The text of an error begins with "expr: ".
  static Result<Tree> Parse(std::string_view text, std::span<const Func> functions);

  std::span<const Node> Nodes() const { return nodes; }
  /// In the order of the text, with repetitions.
  std::vector<std::string> VarNames() const;

 private:
  friend class Parser;

  Tree() = default;

  /// A part of the expression for messages: its spaces are set evenly, and its parentheses are missing.
  std::string String(size_t root) const;
  Result<> Check() const;
  Result<> CheckNode(size_t index) const;
  /// The operands or arguments of a node, the last one first.
  std::vector<size_t> ChildrenBackwards(size_t index) const;

  std::vector<char> text;  // Unlike a string's, its bytes stay where they are when it moves.
  std::vector<Node> nodes;
};

}  // namespace lumeris::mathexp::parse
