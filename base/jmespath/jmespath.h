#pragma once

#include <memory>
#include <string_view>

#include "base/errors/result.h"
#include "base/json/value.h"

/// JMESPath, the query language for JSON, with all its functions:
///
///   contains(groups[*], 'ops') && 'Editor' || 'Viewer'
namespace lumeris::jmespath {

// Every failure is one of these, with details in its text. The first three are found when compiling.
inline constexpr errors::Named ErrSyntax{"syntax error"};
inline constexpr errors::Named ErrUnknownFunction{"unknown function"};
inline constexpr errors::Named ErrInvalidArity{"invalid arity"};
inline constexpr errors::Named ErrInvalidType{"invalid type"};
inline constexpr errors::Named ErrInvalidValue{"invalid value"};

struct Node;

/// Immutable, cheap to copy and safe to share between threads.
///
/// Documents may come from anybody. Expressions should not: their depth is bounded, but a short one can double its
/// result with every step.
class Expression {
 public:
  static Result<Expression> Compile(std::string_view text);

  /// Null where nothing is found. The result shares its lists and objects with the document and with the literals of
  /// the expression: edit only a `DeepCopy`. The members of an object come in the order of their keys.
  Result<json::Value> Search(const json::Value& document) const;

 private:
  explicit Expression(std::shared_ptr<const Node> root) : root(std::move(root)) {}

  std::shared_ptr<const Node> root;
};

/// For an expression that is used once.
Result<json::Value> Search(std::string_view expression, const json::Value& document);

}  // namespace lumeris::jmespath
