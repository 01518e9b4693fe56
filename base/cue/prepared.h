#pragma once

#include <deque>
#include <map>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/cue/graph.h"

namespace lumeris::cue {

/// What a schema asks of one value of a document. As a document is complete data, it fits if each of its values fits
/// for itself, and nothing needs to be unified.
struct Shape {
  struct Field {
    const Shape* Value = nullptr;
    const Part* Refusal = nullptr;
  };

  /// The schema's node, evaluated without data, for messages.
  Node* Template = nullptr;
  bool AllowsAll = false;
  Kind Kinds = Kind::Top;
  const Expr* Scalar = nullptr;
  std::vector<const Expr*> Requirements;
  /// If there are any, one of them must fit, and nothing else counts.
  std::vector<const Shape*> Alternatives;

  std::unordered_map<std::string_view, Field> Fields;
  /// The fields that can have but one value. They tell alternatives apart.
  std::vector<std::pair<std::string_view, const Shape*>> Constants;
  /// For names that aren't in Fields.
  Field Others;
  /// What such a name must be for `Matching` to count.
  const Shape* Pattern = nullptr;
  Field Matching;
  bool AllowsAllFields = false;

  std::vector<const Shape*> Elements;
  const Shape* Further = nullptr;  ///< elements; null in a closed list

  const Field& FieldOf(std::string_view name) const;
  const Shape& ElementAt(size_t index) const;
  bool AllowsLength(size_t count) const;
};

bool Accepts(const Shape& shape, const Expr& scalar);

/// A schema made ready for documents. Never changes.
struct Prepared {
  Prepared(const Context& context, const Node& schema);

  /// The root; null when fields of the schema depend on each other, so that documents must be unified with it.
  const Shape* Root = nullptr;

  /// Everything that is wrong with a document; empty if nothing is.
  std::vector<Failure> Check(const Expr& document) const;

 private:
  /// The parts of a node. Nodes with equal keys have one shape, which is how recursive schemas end.
  using Key = std::vector<std::pair<std::pair<const Expr*, const Scope*>, size_t>>;

  const Shape* ShapeOf(Node& node);
  void Fill(Shape& shape, Node& node);
  void AddFields(Shape& shape, Node& node);
  void AddElements(Shape& shape, Node& node);
  static Key KeyOf(const Node& node);

  Graph nodes;
  std::deque<Shape> shapes;
  std::map<Key, const Shape*> known;
  size_t depth = 0;
  bool isGeneral = false;
};

}  // namespace lumeris::cue
