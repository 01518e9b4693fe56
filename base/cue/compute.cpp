/*
 * Evaluates the expressions of a CUE graph. Resolve finds the node that an expression stands for,
 * Concrete settles that node and takes its scalar, and Compute applies operators to such scalars
 * through Calculate. These methods depend on one another, because the base or index of a look-up
 * may itself be an expression. A null result means that there is no usable value, whereas a Bottom
 * expression carries the message of a failed operation. Expand unrolls comprehensions, and KindsOf
 * judges an expression by itself.
 */
#include <algorithm>
#include <cmath>

#include "base/cue/graph.h"
#include "base/text/numbers.h"
#include "base/text/utf8.h"

namespace lumeris::cue {
namespace {

// `order` is negative, zero or positive, as Compare gives it. An operator without a case of its
// own counts as `>=`, so callers must rule out those that don't compare.
bool Holds(Op op, int order) {
  switch (op) {
    case Op::Equal:
      return order == 0;
    case Op::Unequal:
      return order != 0;
    case Op::Less:
      return order < 0;
    case Op::LessEqual:
      return order <= 0;
    case Op::Greater:
      return order > 0;
    default:
      return order >= 0;
  }
}

bool IsNumber(const Expr& expr) {
  return expr.Type == Type::Integer || expr.Type == Type::Float;
}

/// Numbers by value, texts by their bytes; nothing for other pairs.
std::optional<int> Compare(const Expr& left, const Expr& right) {
  // Integers and floats share one scale, so 1 and 1.0 compare as equal.
  if (IsNumber(left) && IsNumber(right)) {
    const long double difference = NumberOf(left) - NumberOf(right);
    return difference == 0 ? 0 : (difference < 0 ? -1 : 1);
  }
  if (left.Type == Type::String && right.Type == Type::String) {
    return left.Text().compare(right.Text());
  }
  return std::nullopt;
}

}  // namespace

// Tests a scalar against a single requirement: the range of a basic type, a least number of runes,
// or a bound. It does not judge the kind: a basic type without a range accepts whatever scalar it
// is given, as does a requirement of another type.
bool Fulfils(const Expr& scalar, const Expr& requirement) {
  if (requirement.Type == Type::Basic) {
    const BasicType& basic = BasicTypes()[requirement.Up];
    if (!basic.Bounded) {
      return true;
    }
    const long double number = NumberOf(scalar);
    return number >= basic.Least && number <= basic.Greatest;
  }
  if (requirement.Type == Type::Call) {
    return text::RuneCount(scalar.Text()) >= NumberOf(requirement.Items()[0]);
  }
  if (requirement.Type != Type::Bound) {
    return true;
  }
  const Expr& operand = requirement.Items()[0];
  if (requirement.Op == Op::Matches) {
    return operand.Regex->Matches(scalar.Text());
  }
  if (requirement.Op == Op::Unequal) {
    // A pair without an order, such as null and a text, counts as unequal unless SameScalar finds
    // both the same.
    return Compare(scalar, operand).value_or(SameScalar(scalar, operand) ? 0 : 1) != 0;
  }
  // A bound fails for a pair without an order: a text does not fulfil `>3`.
  const std::optional<int> order = Compare(scalar, operand);
  return order && Holds(requirement.Op, *order);
}

// Returns null when a step of the look-up finds nothing. The bases of selectors and indexes are
// settled on the way, but the result is not, so a caller that needs its value must settle it.
Node* Graph::Resolve(const Expr& expr, const Scope* scope) {
  switch (expr.Type) {
    case Type::Reference: {
      for (uint32_t up = expr.Up; up != 0; --up) {
        scope = scope->Up;
      }
      // A slot holds its node directly, as Expand sets it up for the variables of a `for`, so no
      // name is looked up.
      if (expr.Flag != Expr::NoSlot) {
        return scope->Slots[expr.Flag];
      }
      // Once set by a reference to a regular field in a struct that this graph owns, the flag
      // stays set.
      HasInnerReferences |= expr.Kind == LabelKind::Regular && scope->Struct->Owner == this;
      return Find(*scope->Struct, {.Name = expr.Text(), .Kind = expr.Kind});
    }
    case Type::Selector: {
      Node* base = Resolve(expr.Items()[0], scope);
      base = base == nullptr ? nullptr : Settle(*base);
      const Expr& label = expr.Items()[1];
      return base == nullptr ? nullptr : Find(*base, {.Name = label.Text(), .Kind = label.Kind});
    }
    case Type::Index: {
      Node* base = Resolve(expr.Items()[0], scope);
      base = base == nullptr ? nullptr : Settle(*base);
      const Expr* index = Concrete(expr.Items()[1], scope);
      if (base == nullptr || index == nullptr) {
        return nullptr;
      }
      return Find(*base,
                  index->Type == Type::String
                      ? Label{.Name = index->Text()}
                      : Label{.Index = static_cast<uint32_t>(std::clamp<long double>(NumberOf(*index), 0, UINT32_MAX)),
                              .Kind = LabelKind::Element});
    }
    case Type::Given:
      return expr.Node;
    default:
      // Gives a literal or an operation a node of its own, so that it can be settled and selected
      // from like a field. The node points to `expr`, which must outlive it.
      return NewNode(nullptr, {}, {.Expr = &expr, .Scope = scope, .Group = Memory.New<Group>()});
  }
}

const Expr* Graph::Concrete(const Expr& expr, const Scope* scope) {
  if (expr.IsScalar()) {
    return &expr;
  }
  Node* node = Resolve(expr, scope);
  node = node == nullptr ? nullptr : Settle(*node);
  // A node with a problem gives null just as one without a scalar does, so callers can't tell the
  // two apart here.
  return node == nullptr || node->Problem != nullptr ? nullptr : node->Scalar;
}

// The result takes over the place and source of `expr`, so that positions lead to the operation
// and not to an operand.
const Expr* Graph::Truth(const Expr& expr, bool value) {
  return NewExpr(
      {.Type = Type::Bool, .Flag = static_cast<uint8_t>(value ? 1 : 0), .Place = expr.Place, .Source = expr.Source});
}

const Expr* Graph::Number(const Expr& expr, Type type, long double value) {
  Expr* number = NewExpr({.Type = type, .Place = expr.Place, .Source = expr.Source});
  number->SetText(Memory.Copy(type == Type::Integer
                                  ? text::FormatInt(static_cast<int64_t>(value))
                                  : text::FormatFloat(static_cast<double>(value), text::FloatLayout::Plain)));
  return number;
}

// Unlike the texts in Number and Calculate, the message does not go through Memory.Copy; the
// callers here pass literals.
const Expr* Graph::Wrong(const Expr& expr, std::string_view message) {
  Expr* wrong = NewExpr({.Type = Type::Bottom, .Place = expr.Place, .Source = expr.Source});
  wrong->SetText(message);
  return wrong;
}

/// The value of an operation, a Bottom for one that can't be done, or null while an operand isn't concrete.
const Expr* Graph::Compute(const Expr& expr, const Scope* scope) {
  const std::span<const Expr> items = expr.Items();
  if (expr.Op == Op::Len) {
    Node* node = Resolve(items[0], scope);
    node = node == nullptr ? nullptr : Settle(*node);
    if (node == nullptr || node->Problem != nullptr) {
      return nullptr;
    }
    if (node->Scalar != nullptr && node->Scalar->Type == Type::String) {
      // A text is measured in bytes, not in runes: len("é") is 2 in UTF-8.
      return Number(expr, Type::Integer, static_cast<long double>(node->Scalar->Text().size()));
    }
    // While something in the node is unresolved, its number of arcs may still change, so the
    // length stays open.
    const bool isKnown = (node->Kinds == Kind::List || node->Kinds == Kind::Struct) && !node->IsUnresolved;
    return isKnown ? Number(expr, Type::Integer, static_cast<long double>(node->Arcs.Size())) : nullptr;
  }
  if (expr.Type == Type::Binary && (items[0].Type == Type::Bottom || items[1].Type == Type::Bottom)) {
    // `x != _|_` asks whether x is there.
    const Expr& asked = items[0].Type == Type::Bottom ? items[1] : items[0];
    Node* node = Resolve(asked, scope);
    node = node == nullptr ? nullptr : Settle(*node);
    // A node that is still unresolved counts as present once it has a scalar.
    const bool isThere =
        node != nullptr && node->Problem == nullptr && !(node->IsUnresolved && node->Scalar == nullptr);
    // If x is there, `x != _|_` compares true with true and holds, while `x == _|_` compares true
    // with false and does not.
    return Truth(expr, isThere == (expr.Op == Op::Unequal));
  }
  const Expr* left = Concrete(items[0], scope);
  if (left == nullptr) {
    return nullptr;
  }
  if (expr.Type == Type::Unary) {
    // A sign is computed as an operation on zero: -5 is 0 - 5. The zero may live on the stack,
    // since Calculate returns new expressions and not its operands.
    const Expr zero{.Type = Type::Integer, .Source = expr.Source, .Count = 1, .Characters = "0"};
    return Calculate(expr, zero, *left);
  }
  if (expr.Op == Op::Both || expr.Op == Op::Either) {
    if (left->Type != Type::Bool) {
      return Wrong(expr, "not a bool");
    }
    // The right side is computed only when it counts, since the left one may be what makes it valid.
    return (left->Flag != 0) == (expr.Op == Op::Either) ? left : Concrete(items[1], scope);
  }
  // The right side is not computed: its expression already carries the regular expression.
  if (expr.Op == Op::Matches) {
    return left->Type == Type::String ? Truth(expr, items[1].Regex->Matches(left->Text()))
                                      : Wrong(expr, "not a string");
  }
  const Expr* right = Concrete(items[1], scope);
  return right == nullptr ? nullptr : Calculate(expr, *left, *right);
}

const Expr* Graph::Calculate(const Expr& expr, const Expr& left, const Expr& right) {
  // Relies on the order of Op: the comparisons come last, and Equal and Unequal come first among
  // them.
  if (expr.Op >= Op::Equal) {
    const std::optional<int> order = Compare(left, right);
    if (order) {
      return Truth(expr, Holds(expr.Op, *order));
    }
    return expr.Op <= Op::Unequal ? Truth(expr, SameScalar(left, right) == (expr.Op == Op::Equal))
                                  : Wrong(expr, "values of these kinds have no order");
  }
  if (left.Type == Type::String && right.Type == Type::String && expr.Op == Op::Add) {
    Expr* joined = NewExpr({.Type = Type::String, .Place = expr.Place, .Source = expr.Source});
    joined->SetText(Memory.Copy(std::string(left.Text()) + std::string(right.Text())));
    return joined;
  }
  if (!IsNumber(left) || !IsNumber(right)) {
    return Wrong(expr, "not numbers");
  }
  // Division gives a float even for whole operands, so 4 / 2 is a Float. One float operand is
  // enough to make the other results floats too.
  const bool isWhole = left.Type == Type::Integer && right.Type == Type::Integer && expr.Op != Op::Divide;
  const Type type = isWhole ? Type::Integer : Type::Float;
  const long double one = NumberOf(left);
  const long double other = NumberOf(right);
  switch (expr.Op) {
    case Op::Add:
      return Number(expr, type, one + other);
    case Op::Subtract:
      return Number(expr, type, one - other);
    case Op::Multiply:
      return Number(expr, type, one * other);
    default:
      return other == 0 ? Wrong(expr, "division by zero") : Number(expr, type, one / other);
  }
}

// Follows the chain of clauses, each of which holds the rest as its second item, and calls `visit`
// for the body once per combination that passes. False means that some clause can't be decided
// yet; bodies visited before that stay visited.
bool Graph::Expand(const Conjunct& comprehension, const std::function<void(const Conjunct&)>& visit) {
  const Expr& clause = *comprehension.Expr;
  if (clause.Type != Type::For && clause.Type != Type::If) {
    visit(comprehension);
    return true;
  }
  Conjunct rest = comprehension;
  rest.Expr = &clause.Items()[1];
  if (clause.Type == Type::If) {
    const Expr* condition = Concrete(clause.Items()[0], comprehension.Scope);
    if (condition == nullptr || condition->Type != Type::Bool) {
      return false;
    }
    // A false condition is a complete answer: nothing is visited, yet the result is true.
    return condition->Flag == 0 || Expand(rest, visit);
  }
  Node* range = Resolve(clause.Items()[0], comprehension.Scope);
  range = range == nullptr ? nullptr : Settle(*range);
  if (range == nullptr || range->Problem != nullptr || (range->Kinds != Kind::List && range->Kinds != Kind::Struct)) {
    return false;
  }
  bool isKnown = !range->IsUnresolved;
  for (size_t i = 0; i < range->Arcs.Size() && Charge(); ++i) {
    Node* arc = range->Arcs[i];
    // Arcs with labels of other kinds are passed over, so a `for` sees regular fields and list
    // elements.
    if (arc->Label.Kind != LabelKind::Regular && arc->Label.Kind != LabelKind::Element) {
      continue;
    }
    Expr* key = NewExpr({.Type = Type::String, .Place = clause.Place, .Source = clause.Source});
    key->SetText(arc->Label.Name);
    const bool isElement = arc->Label.Kind == LabelKind::Element;
    // Slot 0 is the key and slot 1 the value. Each round needs its own array, because the scope
    // given to `visit` points to it and may be kept.
    Node** slots = Memory.Array<Node*>(2);
    slots[0] = NewNode(
        nullptr, {},
        {.Expr = isElement ? Number(clause, Type::Integer, arc->Label.Index) : key, .Group = comprehension.Group});
    slots[1] = arc;
    // The scope has no struct, so its variables can be reached by slot but not by name.
    rest.Scope = Memory.New<Scope>(comprehension.Scope, nullptr, slots);
    // `&=` does not stop at an undecided element, so the later ones are still expanded.
    isKnown &= Expand(rest, visit);
  }
  return isKnown;
}

/// What an expression allows, judged without the rest of its node.
Kind Graph::KindsOf(const Conjunct& conjunct) {
  const Expr& expr = *conjunct.Expr;
  switch (expr.Type) {
    case Type::Basic:
      return BasicTypes()[expr.Up].Kind;
    case Type::Call:
      if (expr.Op == Op::MinRunes) {
        return Kind::String;
      }
      [[fallthrough]];
    case Type::Or: {
      // Starts from the empty set and adds the kinds of each option: `int | string` gives Int and
      // String.
      Kind kinds = Kind::Bottom;
      for (const Option& option : OptionsOf(conjunct)) {
        kinds = kinds | KindsOf(option.Of);
      }
      return kinds;
    }
    case Type::Bound: {
      const Expr* operand = expr.Op == Op::Matches ? nullptr : Concrete(expr.Items()[0], conjunct.Scope);
      if (expr.Op == Op::Unequal) {
        // Excluding one value leaves values of every kind.
        return Kind::Top;
      }
      // `>3` allows Int and Float, while `<"b"` and a match allow String.
      return operand != nullptr && IsNumber(*operand) ? Kind::Number : Kind::String;
    }
    case Type::Reference:
    case Type::Selector:
    case Type::Index:
    case Type::Given:
    case Type::And: {
      Node* node = Resolve(expr, conjunct.Scope);
      // A reference that leads nowhere rules nothing out, hence Top.
      return node == nullptr ? Kind::Top : Evaluated(*node)->Kinds;
    }
    default:
      return KindOf(expr.Type);
  }
}

}  // namespace lumeris::cue
