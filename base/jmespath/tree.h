#pragma once

// What the parser, the evaluator and the functions share.

#include <array>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/jmespath/jmespath.h"

namespace lumeris::jmespath {

/// Of the tree and of the parser's recursion. Each "||" or "." of a chain is a level.
inline constexpr size_t MaxDepth = 500;

struct Function;

enum class Operation : uint8_t {
  Current,
  Literal,
  Field,
  Index,
  Slice,
  Flatten,
  Values,
  /// The second child on the result of the first: both "." and "|".
  Then,
  /// The second child on each item of the first one's list.
  Project,
  /// The items for which the child holds.
  Filter,
  List,
  Object,
  Or,
  And,
  Not,
  Equal,
  NotEqual,
  Less,
  LessOrEqual,
  Greater,
  GreaterOrEqual,
  Call,
  /// An argument with "&", which the function evaluates as it sees fit.
  Reference,
};

struct Node {
  Operation Does = Operation::Current;
  /// A literal's value, a field's name, or the list of an object's keys.
  json::Value Constant{};
  /// The index, or the start, end and step of a slice.
  std::array<std::optional<int64_t>, 3> Numbers{};
  const Function* Callee = nullptr;
  std::vector<Node> Children{};
  size_t Height = 1;
};

struct Argument {
  json::Value Value;
  /// Set in place of the value for an argument with "&".
  const Node* Reference = nullptr;
};

using Arguments = std::span<const Argument>;

struct Function {
  std::string_view Name;
  /// For each parameter, the bits of the types that it takes.
  std::vector<unsigned> Parameters;
  Result<json::Value> (*Body)(Arguments);
  /// The last parameter may be repeated.
  bool Variadic = false;

  /// Checks the types of the arguments, whose number has been checked.
  Result<json::Value> Call(Arguments arguments) const;
};

Result<Node> Parse(std::string_view text);
Result<const Function*> FindFunction(std::string_view name, size_t argumentCount);
Result<json::Value> Evaluate(const Node& node, const json::Value& current);

/// NaN for a number that no double can hold.
double NumberOf(const json::Value& number);

}  // namespace lumeris::jmespath
