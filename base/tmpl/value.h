#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/json/value.h"
#include "base/records/records.h"
#include "base/tmpl/budget.h"

namespace lumeris::tmpl {

class Function;
class Value;

using List = std::vector<Value>;
using Map = std::map<std::string, Value>;

/// Refuses more than 1,000 levels of lists, maps and records. Values are printed and destroyed by recursion.
Result<> CheckValueDepth(size_t depth);

/// Texts that the program vouches for, as fields of records or results of functions. HTML templates insert each
/// unescaped where its language is spoken, and treat it as any text elsewhere. A trusted URL may have any scheme.
/// In an attribute or a title, what `text::EscapeHtml` wrote into trusted HTML is not escaped a second time.
struct Html {
  std::string Text;
};
struct Url {
  std::string Text;
};
struct Script {
  std::string Text;
};
struct Style {
  std::string Text;
};
RECORD(Html);
RECORD(Url);
RECORD(Script);
RECORD(Style);

/// Whatever a template handles: a scalar, a list, a map, a JSON document, a function or any described type, whose
/// fields are read when the template selects them. Copies share texts, lists and maps.
class Value {
 public:
  enum class Kind : uint8_t {
    Missing,  ///< what an absent key and JSON's null give
    Nil,      ///< the constant, and absent optionals
    Bool,
    Int,
    Uint,  ///< only beyond the range of `Int`
    Float,
    Text,
    List,
    Map,
    Record,  ///< also times and opaque types
    Function,
  };

  Value() = default;
  Value(std::nullptr_t) : kind(Kind::Nil) {}
  template <std::integral Integer>
  Value(Integer number)
      : kind(std::is_same_v<Integer, bool> ? Kind::Bool : Kind::Int), integer(static_cast<int64_t>(number)) {
    if (std::is_unsigned_v<Integer> && integer < 0) {
      kind = Kind::Uint;
    }
  }
  Value(double number) : kind(Kind::Float), real(number) {}
  Value(std::string text);
  Value(std::string_view text) : Value(std::string(text)) {}
  Value(const char* text) : Value(std::string(text)) {}
  Value(List items);
  Value(Map entries);
  Value(const json::Value& document);
  /// What it captures is not measured, so it must not keep a template's lists, maps or functions.
  explicit Value(Function function);

  /// Refers to a described value, which must outlive this one and everything selected from it.
  template <class T>
  static Value Of(const T& described) {
    return Describe(records::ConstRef::To(described), nullptr);
  }

  /// Keeps a described value.
  template <class T>
  static Value Own(T described) {
    auto kept = std::make_shared<T>(std::move(described));
    return Keep(records::ConstRef::To(*kept), kept);
  }

  Kind GetKind() const { return kind; }
  bool IsAbsent() const { return kind <= Kind::Nil; }
  bool IsNumber() const { return kind >= Kind::Int && kind <= Kind::Float; }

  /// Charges for handling this copy and, the first time, for the memory of what was newly made for it. Fails too if it
  /// is nested too deeply. An execution does this to every value that it comes by.
  Result<> ChargeTo(Budget& budget);
  /// A copy whose making costs an execution nothing.
  Value AsGiven() const;

  /// False for what is absent, false, zero or empty.
  bool IsTrue() const;

  // Each is for the kinds that its name says; `Float` is for all numbers.
  bool Bool() const { return integer != 0; }
  int64_t Int() const { return integer; }
  uint64_t Uint() const { return static_cast<uint64_t>(integer); }
  double Float() const;
  const std::string& Text() const { return *static_cast<const std::string*>(source.value); }
  const Function& Callable() const;

  /// The described value behind this one if it is a T, else null.
  template <class T>
  const T* As() const {
    return source.type == &records::TypeOf<T>() ? static_cast<const T*>(source.value) : nullptr;
  }

  /// The entries of a value that was made from a `Map`, for functions that store into their argument; else null.
  Map* EditableMap() const;

  /// The bytes of a text, the elements of a list or a map; 0 for other kinds.
  size_t Length() const;
  /// An element of a list, which must exist.
  Value At(size_t index) const;
  /// A part of a text or a list, within its length. A list keeps its type and so its methods.
  Value Slice(size_t first, size_t end) const;
  /// The element of a map or the field of a record.
  std::optional<Value> Find(std::string_view name) const;
  /// What stands for an absent key of a map: zero or the empty text where the map holds those, otherwise missing.
  Value ZeroElement() const;
  /// The keys and elements of a map, keys ascending, all charged.
  Result<std::vector<std::pair<Value, Value>>> Entries(Budget& budget) const;
  /// The fields of a record in their order; a base class is one of them.
  size_t FieldCount() const { return source.type->fields.size(); }
  Value FieldAt(size_t index) const { return Inner(source[source.type->fields[index]]); }

  /// The method of that name (see `Methods`) and, in `receiver`, its first argument; null if there is none.
  const Function* FindMethod(std::string_view name, Value& receiver) const;

  /// Stores into a described type of a kind that fits.
  Result<> AssignTo(records::Ref target, Budget& budget) const;

  /// The printed form: a type's own, "[a b]", "map[k:v]", "{a b}", "<nil>". What is too large or too deep for an
  /// execution is cut off with "...".
  std::string String() const;
  bool HasOwnText() const { return source.type != nullptr && source.type->hooks.String != nullptr; }
  std::string OwnText() const { return source.type->hooks.String(source.value); }
  std::string TypeName() const;
  Result<> WriteJSON(json::Writer& writer) const;

 private:
  class Extent;

  /// Describes and measures what was newly made.
  static Value Keep(records::ConstRef ref, std::shared_ptr<const void> owner);
  static Value Describe(records::ConstRef ref, std::shared_ptr<const void> owner);
  static Value Plain(records::ConstRef ref);
  Value Inner(records::ConstRef ref) const;
  size_t TextSize() const { return kind == Kind::Text ? Text().size() : 0; }
  bool AssignScalarTo(records::Ref target) const;

  Kind kind = Kind::Missing;
  bool editable = false;
  uint32_t depth = 0;      // of all that `owner` keeps alive
  size_t unpaidBytes = 0;  // newly made, and not charged yet
  int64_t integer = 0;
  double real = 0;
  records::ConstRef source;           // a text, or what it was made from if that is described
  std::shared_ptr<const void> owner;  // keeps the source, or the function, alive
};
RECORD(Value);

}  // namespace lumeris::tmpl
