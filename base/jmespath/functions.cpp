/*
 * Holds the built-in functions of JMESPath as a table of names, parameter types and bodies.
 * `FindFunction` picks an entry and checks the number of arguments; `Function::Call` then checks
 * the type of each and runs the body. The bodies therefore take count and types for granted and
 * index or dereference their arguments without a test. An argument is either a value or an
 * expression, which bodies evaluate once per list item.
 */
#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/jmespath/tree.h"
#include "base/json/json.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::jmespath {
namespace {

using json::Value;
using Outcome = Result<Value>;

// One bit per kind, so that a parameter can accept several kinds by joining their bits.
constexpr unsigned BitOf(json::Kind kind) {
  return 1U << static_cast<unsigned>(kind);
}

// The types of parameters.
constexpr unsigned Number = BitOf(json::Kind::Number);
constexpr unsigned Text = BitOf(json::Kind::String);
constexpr unsigned List = BitOf(json::Kind::Array);
constexpr unsigned Object = BitOf(json::Kind::Object);
constexpr unsigned Any = BitOf(json::Kind::Null) | BitOf(json::Kind::Bool) | Number | Text | List | Object;
// These are not kinds of value but further demands on an argument. Their bits must stay clear of
// those from `BitOf`, so `json::Kind` has to stay below 8.
constexpr unsigned Numbers = 1U << 8;
constexpr unsigned Texts = 1U << 9;
constexpr unsigned Reference = 1U << 10;

// An empty list fits both `Numbers` and `Texts`, as there is no item to fail the test. A mixed
// list such as [1, "a"] fits neither, though it fits `List`.
bool Fits(const Value& value, unsigned types) {
  const auto isListOf = [&](auto test) { return value.IsArray() && std::ranges::all_of(value.Items(), test); };
  return (types & BitOf(value.GetKind())) != 0 || ((types & Numbers) != 0 && isListOf(&Value::IsNumber)) ||
         ((types & Texts) != 0 && isListOf(&Value::IsString));
}

std::string_view TextOf(const Value& text) {
  // Only for strings; the result is dereferenced without a test.
  return *text.AsString();
}

/// For two numbers or two texts.
bool IsBefore(const Value& left, const Value& right) {
  // Texts compare byte by byte, which for UTF-8 is the order of the code points.
  return left.IsString() ? TextOf(left) < TextOf(right) : NumberOf(left) < NumberOf(right);
}

double Total(const Value& numbers) {
  double total = 0;
  for (const Value& number : numbers.Items()) {
    total += NumberOf(number);
  }
  return total;
}

// Gives one result per item in the same order, so an index into the results also finds the item.
// The first expression that fails ends it.
Outcome Mapped(const Node& expression, const Value& list) {
  Value results = Value::Array();
  for (const Value& item : list.Items()) {
    results.Append(TRY(Evaluate(expression, item)));
  }
  return results;
}

/// What each item of the first argument is ordered by: the result of the second argument, or else the item itself.
Outcome SortKeys(Arguments given) {
  if (given.size() == 1) {
    return given[0].Value;
  }
  Value keys = TRY(Mapped(*given[1].Reference, given[0].Value));
  // `Call` has checked the list of plain `sort`, `max` and `min`, but what an expression yields is
  // known only now. One null among the keys, say from an item without the field, is enough to
  // fail.
  if (!Fits(keys, Numbers | Texts)) {
    return errors::Format("%w: only numbers or only strings can be ordered", ErrInvalidType);
  }
  return keys;
}

Outcome Sort(Arguments given) {
  const Value keys = TRY(SortKeys(given));
  // Sorts positions rather than items, because the keys lie in a list of their own. Items with the
  // keys 3, 1, 2 give the order 1, 2, 0.
  std::vector<size_t> order(keys.Size());
  std::iota(order.begin(), order.end(), 0);
  // Stable, so items with equal keys stay in the order in which they were given.
  std::ranges::stable_sort(order, [&](size_t left, size_t right) { return IsBefore(keys.At(left), keys.At(right)); });
  Value sorted = Value::Array();
  for (const size_t index : order) {
    sorted.Append(given[0].Value.At(index));
  }
  return sorted;
}

// `Find` is the algorithm for the smallest or the largest element. It runs over the keys, and its
// position there picks the item to return; among equals both algorithms find the first.
template <auto& Find>
Outcome Extreme(Arguments given) {
  const Value keys = TRY(SortKeys(given));
  return given[0].Value.At(static_cast<size_t>(Find(keys.Items(), IsBefore) - keys.Items().begin()));
}

Outcome Average(Arguments given) {
  const Value& numbers = given[0].Value;
  // An empty list has no average and gives null, which also avoids dividing by zero.
  return numbers.Size() == 0 ? Value() : Value(Total(numbers) / static_cast<double>(numbers.Size()));
}

Outcome Contains(Arguments given) {
  const Value& subject = given[0].Value;
  const Value& wanted = given[1].Value;
  if (subject.IsString()) {
    // Looking for something other than a string in a string is not an error, just false.
    return Value(wanted.IsString() && TextOf(subject).contains(TextOf(wanted)));
  }
  return Value(std::ranges::find(subject.Items(), wanted) != subject.Items().end());
}

// `Part` is the accessor to call on each member. Names and values both follow the order of
// `Members()`, so the results of `keys` and `values` line up.
template <auto Part>
Outcome OfEachMember(Arguments given) {
  Value parts = Value::Array();
  for (const json::Member& member : given[0].Value.Members()) {
    parts.Append((member.*Part)());
  }
  return parts;
}

Outcome Length(Arguments given) {
  const Value& subject = given[0].Value;
  // A string is measured in code points, not bytes: "é" takes two bytes in UTF-8 and has length 1.
  return Value(subject.IsString() ? text::RuneCount(TextOf(subject)) : subject.Size());
}

Outcome Merge(Arguments given) {
  Value merged = Value::Object();
  // Goes from left to right, so for a name that several objects have, the value of the last one is
  // set last.
  for (const Argument& object : given) {
    for (const json::Member& member : object.Value.Members()) {
      merged.Set(member.Key(), member.GetValue());
    }
  }
  return merged;
}

Outcome FirstNotNull(Arguments given) {
  // The arguments are already evaluated here, so one that fails is not skipped by an earlier one
  // that is not null. If all are null, so is the result.
  const auto found = std::ranges::find_if_not(given, &Value::IsNull, &Argument::Value);
  return found != given.end() ? found->Value : Value();
}

Outcome Reverse(Arguments given) {
  const Value& subject = given[0].Value;
  if (subject.IsArray()) {
    return Value(std::vector<Value>(subject.Items().rbegin(), subject.Items().rend()));
  }
  std::string reversed;
  // Takes whole code points off the end, since reversing the bytes would break those of more than
  // one.
  for (std::string_view rest = TextOf(subject); !rest.empty();) {
    const text::DecodedRune last = text::DecodeLastRune(rest);
    text::AppendRune(reversed, last.Rune);
    rest.remove_suffix(last.Size);
  }
  return Value(reversed);
}

Outcome ToArray(Arguments given) {
  return given[0].Value.IsArray() ? given[0].Value : Value::Array({given[0].Value});
}

Outcome ToNumber(Arguments given) {
  const Value& subject = given[0].Value;
  // A string is read as JSON, and one that does not parse becomes null. Text such as "true" does
  // parse, so the kind still has to be tested below.
  const Value read = subject.IsString() ? json::Parse(TextOf(subject)).Or(nullptr) : subject;
  return read.IsNumber() ? read : Value();
}

Outcome ToString(Arguments given) {
  // Returned as it is, because writing it as JSON would put quotes around it.
  if (given[0].Value.IsString()) {
    return given[0].Value;
  }
  return Value(TRY_OR(json::Marshal(given[0].Value, {.Escape = json::Escaping::Plain}),
                      errors::Format("%w: %v", ErrInvalidValue, error)));
}

// An entry lists the name, the types by position, the body and, if true, that the last type may
// repeat. The table is built on first use and not changed afterwards, so pointers to its entries
// stay valid.
const std::vector<Function>& Functions() {
  static const std::vector<Function> functions{
      {"abs", {Number}, [](Arguments given) -> Outcome { return std::abs(NumberOf(given[0].Value)); }},
      {"avg", {Numbers}, Average},
      {"ceil", {Number}, [](Arguments given) -> Outcome { return std::ceil(NumberOf(given[0].Value)); }},
      {"contains", {List | Text, Any}, Contains},
      {"ends_with",
       {Text, Text},
       [](Arguments given) -> Outcome { return TextOf(given[0].Value).ends_with(TextOf(given[1].Value)); }},
      {"floor", {Number}, [](Arguments given) -> Outcome { return std::floor(NumberOf(given[0].Value)); }},
      {"join",
       {Text, Texts},
       [](Arguments given) -> Outcome { return text::Join(given[1].Value.Items(), TextOf(given[0].Value), TextOf); }},
      {"keys", {Object}, OfEachMember<&json::Member::Key>},
      {"length", {List | Text | Object}, Length},
      {"map", {Reference, List}, [](Arguments given) { return Mapped(*given[0].Reference, given[1].Value); }},
      {"max", {Numbers | Texts}, Extreme<std::ranges::max_element>},
      {"max_by", {List, Reference}, Extreme<std::ranges::max_element>},
      {"merge", {Object}, Merge, true},
      {"min", {Numbers | Texts}, Extreme<std::ranges::min_element>},
      {"min_by", {List, Reference}, Extreme<std::ranges::min_element>},
      {"not_null", {Any}, FirstNotNull, true},
      {"reverse", {List | Text}, Reverse},
      {"sort", {Numbers | Texts}, Sort},
      {"sort_by", {List, Reference}, Sort},
      {"starts_with",
       {Text, Text},
       [](Arguments given) -> Outcome { return TextOf(given[0].Value).starts_with(TextOf(given[1].Value)); }},
      {"sum", {Numbers}, [](Arguments given) -> Outcome { return Total(given[0].Value); }},
      {"to_array", {Any}, ToArray},
      {"to_number", {Any}, ToNumber},
      {"to_string", {Any}, ToString},
      {"type", {Any}, [](Arguments given) -> Outcome { return json::KindName(given[0].Value.GetKind()); }},
      {"values", {Object}, OfEachMember<&json::Member::GetValue>},
  };
  return functions;
}

}  // namespace

Result<const Function*> FindFunction(std::string_view name, size_t argumentCount) {
  const auto function = std::ranges::find(Functions(), name, &Function::Name);
  if (function == Functions().end()) {
    return errors::Format("%w: %s()", ErrUnknownFunction, name);
  }
  const size_t wanted = function->Parameters.size();
  // A variadic function needs at least its listed parameters: `merge` fails with no argument and
  // takes one, two or more.
  if (argumentCount < wanted || (argumentCount > wanted && !function->Variadic)) {
    return errors::Format("%w: %s() does not take %d arguments", ErrInvalidArity, name, argumentCount);
  }
  return &*function;
}

Result<Value> Function::Call(Arguments arguments) const {
  for (size_t index = 0; index < arguments.size(); ++index) {
    const Argument& argument = arguments[index];
    // Further arguments of a variadic function are held to the last type. Each entry of the table
    // has a parameter, so the subtraction does not wrap.
    const unsigned types = Parameters[std::min(index, Parameters.size() - 1)];
    // An expression fits only a parameter that is exactly `Reference`; even `Any` refuses it. A
    // value in the place of an expression fails in `Fits`, which has no case for that bit.
    if (argument.Reference != nullptr ? types != Reference : !Fits(argument.Value, types)) {
      return errors::Format("%w: %s() does not take this %s as argument %d", ErrInvalidType, Name,
                            argument.Reference != nullptr ? "expression" : json::KindName(argument.Value.GetKind()),
                            index + 1);
    }
  }
  return Body(arguments);
}

}  // namespace lumeris::jmespath
