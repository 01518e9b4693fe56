// The evaluator.

#include "base/jmespath/jmespath.h"

#include <algorithm>
#include <limits>

#include "base/jmespath/tree.h"

namespace lumeris::jmespath {
namespace {

using json::Value;
using enum Operation;

/// False are null, false and what is empty; 0 is true.
bool IsTrue(const Value& value) {
  if (value.IsArray() || value.IsObject()) {
    return value.Size() > 0;
  }
  return !value.IsNull() && value.AsBool() != false && value.AsString() != "";
}

Value ItemAt(const Value& list, int64_t index) {
  // With three items, -1 becomes 2, and -4 becomes -1, which lies before the list and gives null.
  const int64_t place = index < 0 ? index + std::ssize(list.Items()) : index;
  return place < 0 ? Value() : list.At(static_cast<size_t>(place));
}

Result<Value> SliceOf(const Node& node, const Value& list) {
  const int64_t size = std::ssize(list.Items());
  // No step needs to be longer than the list, and so none overflows.
  const int64_t step = std::clamp(node.Numbers[2].value_or(1), -size - 1, size + 1);
  // The clamp allows -1 to 1 even for an empty list, so a nonzero step never turns into 0. A step
  // of 0 would keep the loop below from moving.
  if (step == 0) {
    return errors::Format("%w: the step of a slice is 0", ErrInvalidValue);
  }
  // Backwards, the range shifts down by one: for five items it is -1 to 4, where -1 is the end
  // just before the first item.
  const int64_t lowest = step < 0 ? -1 : 0;
  const int64_t highest = size + lowest;
  const auto bound = [&](std::optional<int64_t> given, int64_t fallback) {
    // The fallback skips the conversion of negative bounds. Otherwise the end of "[::-1]", which
    // is -1, would become 4 for five items and leave the slice empty.
    return given ? std::clamp(*given < 0 ? *given + size : *given, lowest, highest) : fallback;
  };
  const int64_t end = bound(node.Numbers[1], step < 0 ? lowest : highest);
  Value slice = Value::Array();
  // For five items, "[::-2]" visits 4, 2 and 0 and stops at -2. Both bounds are clamped, so `at`
  // is a real index whenever the body runs.
  for (int64_t at = bound(node.Numbers[0], step < 0 ? highest : lowest); step < 0 ? at > end : at < end; at += step) {
    slice.Append(list.At(static_cast<size_t>(at)));
  }
  return slice;
}

Value Flattened(const Value& list) {
  Value flat = Value::Array();
  for (const Value& item : list.Items()) {
    // An item that is no list counts as a list of one. Only one level is opened: [1,[2,[3]]]
    // becomes [1,2,[3]].
    for (const Value& inner : item.IsArray() ? item.Items() : std::span(&item, 1)) {
      flat.Append(inner);
    }
  }
  return flat;
}

Value ValuesOf(const Value& object) {
  Value values = Value::Array();
  for (const json::Member& member : object.Members()) {
    values.Append(member.GetValue());
  }
  return values;
}

Result<Value> Projected(const Node& node, const Value& current) {
  const Value list = TRY(Evaluate(node.Children[0], current));
  if (!list.IsArray()) {
    return Value();
  }
  Value results = Value::Array();
  for (const Value& item : list.Items()) {
    // Null results are dropped, so "[*].a" on [{"a":1},{}] gives [1]. The first failure ends the
    // whole projection.
    if (Value result = TRY(Evaluate(node.Children[1], item)); !result.IsNull()) {
      results.Append(std::move(result));
    }
  }
  return results;
}

Result<Value> Filtered(const Node& condition, const Value& list) {
  Value kept = Value::Array();
  for (const Value& item : list.Items()) {
    if (IsTrue(TRY(Evaluate(condition, item)))) {
      kept.Append(item);
    }
  }
  return kept;
}

/// A list or an object with the result of each child.
Result<Value> Selected(const Node& node, const Value& current) {
  Value selection = node.Does == List ? Value::Array() : Value::Object();
  for (size_t index = 0; index < node.Children.size(); ++index) {
    Value result = TRY(Evaluate(node.Children[index], current));
    if (node.Does == List) {
      selection.Append(std::move(result));
    } else {
      // ReadObject adds a key and a child in the same round, so one index fits both. Null results
      // are kept here, unlike in a projection.
      selection.Set(*node.Constant.At(index).AsString(), std::move(result));
    }
  }
  return selection;
}

/// "|", ".", "||" and "&&", in which the first result decides how it goes on.
Result<Value> Chained(const Node& node, const Value& current) {
  const Value first = TRY(Evaluate(node.Children[0], current));
  if (node.Does == Then) {
    return Evaluate(node.Children[1], first);
  }
  // "||" returns a true first result and "&&" a false one, unchanged rather than as a boolean:
  // with an empty list in a, "a && b" gives that list. The second child is then not evaluated, so
  // it cannot fail. When it is, it sees `current`, not `first` as after "|".
  return IsTrue(first) == (node.Does == Or) ? first : Evaluate(node.Children[1], current);
}

Result<Value> Negated(const Node& operand, const Value& current) {
  return Value(!IsTrue(TRY(Evaluate(operand, current))));
}

Result<Value> Compared(const Node& node, const Value& current) {
  const Value left = TRY(Evaluate(node.Children[0], current));
  const Value right = TRY(Evaluate(node.Children[1], current));
  if (node.Does == Equal || node.Does == NotEqual) {
    return Value((left == right) == (node.Does == Equal));
  }
  if (!left.IsNumber() || !right.IsNumber()) {
    return Value();
  }
  const std::partial_ordering order = NumberOf(left) <=> NumberOf(right);
  // An unordered pair, as with NaN, falls through to the last line, where both tests are false.
  if (std::is_eq(order)) {
    return Value(node.Does == LessOrEqual || node.Does == GreaterOrEqual);
  }
  return Value(node.Does == Less || node.Does == LessOrEqual ? std::is_lt(order) : std::is_gt(order));
}

Result<Value> Called(const Node& node, const Value& current) {
  std::vector<Argument> arguments;
  for (const Node& child : node.Children) {
    Argument& argument = arguments.emplace_back();
    if (child.Does == Reference) {
      // The parser gives a reference exactly one child, so this points at the expression itself,
      // which stays unevaluated. The pointer holds only as long as the tree.
      argument.Reference = child.Children.data();
    } else {
      argument.Value = TRY(Evaluate(child, current));
    }
  }
  return node.Callee->Call(arguments);
}

}  // namespace

double NumberOf(const Value& number) {
  return number.AsDouble().value_or(std::numeric_limits<double>::quiet_NaN());
}

// Walks down the tree, passing each child the value that it applies to. The type checks made here
// let helpers such as SliceOf and ValuesOf rely on a list or an object; other types give null
// instead of a failure.
Result<Value> Evaluate(const Node& node, const Value& current) {
  switch (node.Does) {
    case Current:
      return current;
    case Literal:
      return node.Constant;
    case Field:
      return current[*node.Constant.AsString()];
    case Index:
      return ItemAt(current, *node.Numbers[0]);
    case Slice:
      return current.IsArray() ? SliceOf(node, current) : Value();
    case Flatten:
      return current.IsArray() ? Flattened(current) : Value();
    case Values:
      return current.IsObject() ? ValuesOf(current) : Value();
    case Project:
      return Projected(node, current);
    case Filter:
      return current.IsArray() ? Filtered(node.Children[0], current) : Value();
    case List:
    case Object:
      // Null gives null rather than a list of nulls, so that a surrounding projection can drop it.
      return current.IsNull() ? Value() : Selected(node, current);
    case Then:
    case Or:
    case And:
      return Chained(node, current);
    case Not:
      return Negated(node.Children[0], current);
    case Equal:
    case NotEqual:
    case Less:
    case LessOrEqual:
    case Greater:
    case GreaterOrEqual:
      return Compared(node, current);
    case Call:
      return Called(node, current);
    case Reference:
      break;
  }
  // Called unwraps references without evaluating them, and the parser makes them only as arguments
  // of a call.
  errors::Fail("jmespath: a reference outside a call");
}

Result<Expression> Expression::Compile(std::string_view text) {
  return Expression(std::make_shared<const Node>(TRY(Parse(text))));
}

Result<Value> Expression::Search(const Value& document) const {
  return Evaluate(*root, document);
}

Result<Value> Search(std::string_view expression, const Value& document) {
  return Evaluate(TRY(Parse(expression)), document);
}

}  // namespace lumeris::jmespath
