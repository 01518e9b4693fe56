/*
 * Turns a problem found on a node into a Failure with source positions, a path from the root, both
 * sides as text, and a message. Describe handles one problem and relies on its order: the first
 * conjunct fills the schema's side, the second the data's. Failures::Text later joins the finished
 * failures, one to a line.
 */
#include <algorithm>

#include "base/cue/graph.h"
#include "base/text/format.h"
#include "base/text/numbers.h"

namespace lumeris::cue {
namespace {

void AddPosition(std::vector<Position>& positions, const Expr* expr, bool ofKey = false) {
  if (expr != nullptr && expr->Source != nullptr) {
    positions.push_back(ofKey ? expr->Source->KeyPositionOf(expr->Place) : expr->Source->PositionOf(expr->Place));
  }
}

}  // namespace

std::string TextOf(const Label& label) {
  return label.Kind == LabelKind::Element ? text::FormatUint(label.Index) : std::string(label.Name);
}

std::vector<std::string> PathOf(const Node& node) {
  std::vector<std::string> path;
  // The root has no parent, so its label is left out and its own path is empty. Labels come
  // innermost first: for element 0 of b in a they are 0, b, a, hence the reversal.
  for (const Node* one = &node; one->Parent != nullptr; one = one->Parent) {
    path.push_back(TextOf(one->Label));
  }
  std::ranges::reverse(path);
  return path;
}

/// As the source has it, but with the alternatives that or() takes from a list.
std::string Graph::WrittenForm(const Conjunct& conjunct) {
  const Expr& expr = *conjunct.Expr;
  // TextOf would print just {...} here, so the node's scalar is shown if it has one.
  if (expr.Type == Type::Given) {
    const Node& value = *Evaluated(*expr.Node);
    return value.Scalar == nullptr ? TextOf(expr) : TextOf(*value.Scalar);
  }
  if (expr.Type != Type::Or && expr.Op != Op::OneOf) {
    return TextOf(expr);
  }
  std::string alternatives;
  // Each option brings its own conjunct, so nested alternatives are expanded in turn.
  for (const Option& option : OptionsOf(conjunct)) {
    alternatives += alternatives.empty() ? "" : " | ";
    alternatives += WrittenForm(option.Of);
  }
  return alternatives;
}

Failure Graph::Describe(Problem problem, std::vector<std::string> path) {
  const auto isData = [](const Expr* expr) {
    return expr != nullptr && expr->Source != nullptr && expr->Source->IsDocument();
  };
  if (problem.Why == Failure::Reason::Conflict && isData(problem.First.Expr) && !isData(problem.Second.Expr)) {
    std::swap(problem.First, problem.Second);  // A condition may have brought the schema's side late.
  }
  // The given message lasts only for Reason::Other; the cases below replace it.
  Failure failure{.Why = problem.Why, .Path = std::move(path), .Message = std::string(problem.Message)};
  AddPosition(failure.Positions, problem.First.Expr);
  // If a field isn't allowed, its name is at fault, so the position is that of the key.
  AddPosition(failure.Positions, problem.Second.Expr, problem.Why == Failure::Reason::NotAllowed);
  switch (problem.Why) {
    case Failure::Reason::Conflict:
      failure.Schema = WrittenForm(problem.First);
      failure.Data = WrittenForm(problem.Second);
      failure.SchemaKind = KindsOf(problem.First);
      failure.DataKind = KindsOf(problem.Second);
      failure.Message = text::Format("conflicting values %s and %s", failure.Schema, failure.Data);
      break;
    case Failure::Reason::NotAllowed:
      failure.Data = TextOf(*problem.Second.Expr);
      failure.Message = "field not allowed";
      break;
    case Failure::Reason::Incomplete:
      failure.Schema = WrittenForm(problem.First);
      failure.SchemaKind = KindsOf(problem.First);
      failure.Message = text::Format("incomplete value %s", failure.Schema);
      break;
    case Failure::Reason::Other:
      break;
  }
  return failure;
}

std::string Failures::Text() const {
  std::string all;
  for (const Failure& failure : All) {
    all += all.empty() ? "" : "\n";
    for (const std::string& label : failure.Path) {
      // Compares addresses, not text, so that equal labels, as in a.a, still get their dot.
      all += &label == failure.Path.data() ? "" : ".";
      all += label;
    }
    all += failure.Path.empty() ? "" : ": ";
    all += failure.Message;
  }
  return all;
}

}  // namespace lumeris::cue
