/*
 * Implements the template language's built-in functions and gathers them in one table by name. A
 * call enters through Function's call operator, which checks the number of arguments before the
 * implementation runs. Wrong kinds of values come back as errors that name the type. The
 * comparison functions all rest on Compare, and equality adds absent values and booleans to it.
 */
#include "base/tmpl/builtins.h"

#include <algorithm>
#include <compare>

#include "base/text/html.h"
#include "base/tmpl/escape.h"
#include "base/tmpl/print.h"
#include "base/url/escape.h"

namespace lumeris::tmpl {
namespace {

using Kind = Value::Kind;

Result<size_t> Length(const Value& value) {
  const Kind kind = value.GetKind();
  if (kind != Kind::Text && kind != Kind::List && kind != Kind::Map) {
    return errors::Format("%s has no length", value.TypeName());
  }
  return value.Length();
}

/// An index below `bound`.
Result<size_t> IndexOf(const Value& index, size_t bound) {
  // A float is refused even when it is whole.
  if (index.GetKind() != Kind::Int && index.GetKind() != Kind::Uint) {
    return errors::Format("cannot index with %s", index.TypeName());
  }
  if (index.Uint() >= bound) {
    return errors::Format("index out of range: %v", index);
  }
  return index.Uint();
}

Result<Value> ElementOf(const Value& collection, const Value& index) {
  switch (collection.GetKind()) {
    case Kind::List:
      return collection.At(TRY(IndexOf(index, collection.Length())));
    case Kind::Text:
      // The element of a text is a byte as a number. Going through unsigned char keeps it from
      // being negative: byte 0xC3 gives 195, not -61.
      return static_cast<unsigned char>(collection.Text()[TRY(IndexOf(index, collection.Length()))]);
    case Kind::Map:
      if (index.GetKind() != Kind::Text && !index.IsNumber()) {
        return errors::Format("cannot index a map with %s", index.TypeName());
      }
      // Map keys are texts, so a number is looked up in its printed form. A missing key is no
      // error but gives the map's zero element.
      return collection.Find(index.IsNumber() ? index.String() : index.Text()).value_or(collection.ZeroElement());
    default:
      return errors::Format("cannot index %s", collection.TypeName());
  }
}

Result<Value> Index(Budget& budget, Value collection, Arguments indexes) {
  // Each index applies to the result of the one before, so indexes 1 and 2 mean element 2 of
  // element 1. Without indexes the collection itself comes back.
  for (const Value& index : indexes) {
    collection = TRY(ElementOf(collection, index));
    TRY(collection.ChargeTo(budget));
  }
  return collection;
}

Result<Value> Slice(const Value& whole, Arguments bounds) {
  if (whole.GetKind() != Kind::Text && whole.GetKind() != Kind::List) {
    return errors::Format("cannot slice %s", whole.TypeName());
  }
  if (bounds.size() > (whole.GetKind() == Kind::Text ? 2 : 3)) {
    return errors::Format("too many slice indexes: %d", bounds.size());
  }
  // Bounds that are not given keep these defaults: the start, and the length twice.
  size_t limits[] = {0, whole.Length(), whole.Length()};
  for (size_t i = 0; i < bounds.size(); ++i) {
    // A bound may equal the length, hence the one more: a text of 5 bytes can be sliced from 5,
    // which gives an empty text.
    limits[i] = TRY(IndexOf(bounds[i], whole.Length() + 1));
  }
  // For length 5, bounds 3 and 2 give 3, 2, 5 and fail. A third bound takes part only in this
  // check and does not change the result.
  if (!std::ranges::is_sorted(limits)) {
    return errors::Format("slice indexes out of order");
  }
  return whole.Slice(limits[0], limits[1]);
}

/// Prints its arguments and escapes them for a language.
template <class Language>
Function Escaper(std::string (*escape)(std::string_view)) {
  return [escape](Budget& budget, Arguments values) -> Result<Language> {
    const std::string printed = TRY(Print(budget, values));
    // Charged before the escaping, so that an exhausted budget stops it.
    TRY(ChargeEscaping(budget, printed));
    return Language{escape(printed)};
  };
}

Error Incomparable(const Value& left, const Value& right) {
  return errors::Format("cannot compare %s with %s", left.TypeName(), right.TypeName());
}

// The order is partial because of floats: NaN is unordered with everything, so with it "lt", "le",
// "gt", "ge" and "eq" are false and "ne" is true.
Result<std::partial_ordering> Compare(const Value& left, const Value& right) {
  if (left.GetKind() == Kind::Text && right.GetKind() == Kind::Text) {
    return left.Text() <=> right.Text();
  }
  if (!left.IsNumber() || !right.IsNumber()) {
    return Incomparable(left, right);
  }
  if (left.GetKind() == Kind::Float || right.GetKind() == Kind::Float) {
    return left.Float() <=> right.Float();
  }
  // Every Uint is above every Int.
  if (left.GetKind() != right.GetKind()) {
    // This compares the enumerators themselves, so Int must stay declared before Uint.
    return left.GetKind() <=> right.GetKind();
  }
  return left.Int() <=> right.Int();
}

Result<bool> Equal(const Value& left, const Value& right) {
  // An absent value equals only another absent one, and comparing it with anything else is not an
  // error.
  if (left.IsAbsent() || right.IsAbsent()) {
    return left.IsAbsent() && right.IsAbsent();
  }
  // Booleans can be equal but have no order, so they are settled here and not in Compare.
  if (left.GetKind() == Kind::Bool && right.GetKind() == Kind::Bool) {
    return left.Bool() == right.Bool();
  }
  return std::is_eq(TRY(Compare(left, right)));
}

Result<bool> EqualsAny(const Value& subject, const Value& first, Arguments others) {
  bool equal = TRY(Equal(subject, first));
  for (const Value& other : others) {
    // Once a match is found, the rest is not compared and cannot fail: 1 against 1 and "a" is
    // true, while 1 against 2 and "a" is an error.
    equal = equal || TRY(Equal(subject, other));
  }
  return equal;
}

Result<bool> NotEqual(const Value& left, const Value& right) {
  return !TRY(Equal(left, right));
}

Function Ordering(bool (*holds)(std::partial_ordering)) {
  return [holds](const Value& left, const Value& right) -> Result<bool> { return holds(TRY(Compare(left, right))); };
}

Result<Value> Call(Budget& budget, const Value& function, Arguments arguments) {
  if (function.GetKind() != Kind::Function) {
    return errors::Format("cannot call %s", function.TypeName());
  }
  return function.Callable()(budget, arguments);
}

}  // namespace

Result<Value> Function::operator()(Budget& budget, Arguments arguments, size_t receivers) const {
  if (arguments.size() < fixedCount || (arguments.size() > fixedCount && !variadic)) {
    // Receivers are counted in both numbers but left out of the message. With three fixed
    // parameters, one receiver and two arguments in all, it says that 2 are wanted and 1 was
    // given. Neither number may be smaller than `receivers`, as the subtraction is unsigned.
    return errors::Format("wrong number of arguments: want %s%d, got %d", variadic ? "at least " : "",
                          fixedCount - receivers, arguments.size() - receivers);
  }
  return call(budget, arguments);
}

const FuncMap& BuiltInFunctions() {
  static const FuncMap functions = {
      {"not", [](const Value& value) { return !value.IsTrue(); }},
      {"len", Length},
      {"index", Index},
      {"slice", Slice},
      {"print", Print},
      {"printf", PrintFormatted},
      {"println", PrintLine},
      {"html", Escaper<Html>(text::EscapeHtml)},
      {"js", Escaper<ScriptString>(EscapeScriptString)},
      {"urlquery", Escaper<Url>(url::QueryEscape)},
      {"eq", EqualsAny},
      {"ne", NotEqual},
      {"lt", Ordering([](std::partial_ordering order) { return std::is_lt(order); })},
      {"le", Ordering([](std::partial_ordering order) { return std::is_lteq(order); })},
      {"gt", Ordering([](std::partial_ordering order) { return std::is_gt(order); })},
      {"ge", Ordering([](std::partial_ordering order) { return std::is_gteq(order); })},
      {"call", Call},
  };
  return functions;
}

}  // namespace lumeris::tmpl
