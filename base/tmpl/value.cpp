/*
 * Gives templates one type of value for scalars, texts, JSON documents, functions and C++ objects
 * described by records. Describe picks the kind and remembers the object in source, and readers
 * such as At, Find and Entries go back to that object through its type. Parts taken out by Inner
 * share the owner, so a part keeps the whole object alive. Keep measures new objects with Extent
 * and notes their bytes as unpaid; ChargeTo later books them on a budget and refuses what is
 * nested too deeply. AssignTo goes the other way, from a value into a described object.
 */
#include "base/tmpl/value.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/json/json.h"
#include "base/records/keyed_fields.h"
#include "base/records/map_keys.h"
#include "base/text/strings.h"
#include "base/tmpl/function.h"
#include "base/tmpl/print.h"
#include "base/tmpl/times.h"

namespace lumeris::tmpl {
namespace {

using records::ConstRef;
using TypeKind = records::Kind;

constexpr size_t MaxValueDepth = json::MaxDepth;

/// The first float that is too large for an integer.
constexpr double MaxInteger = 0x1p63;

/// What a map needs for an entry besides its key and its element.
constexpr size_t MapNodeBytes = 48;

/// The method of a type or, failing that, of its base classes; `receiver` becomes the part that has it.
const Function* MethodOf(ConstRef& receiver, std::string_view name) {
  // A table declared by the type itself replaces the built-in one for times. If the name isn't
  // there, embedded bases are searched depth first in field order, and the first hit counts. The
  // receiver changes only on a hit.
  const auto* declared = receiver.type->FindFacet<Methods>();
  if (const Methods* methods = declared != nullptr ? declared : MethodsOfTimes(*receiver.type)) {
    if (const auto found = methods->ByName.find(name); found != methods->ByName.end()) {
      return &found->second;
    }
  }
  for (const records::Field& field : receiver.type->fields) {
    if (!field.IsEmbedded()) {
      continue;
    }
    ConstRef base = receiver[field];
    if (const Function* method = MethodOf(base, name)) {
      receiver = base;
      return method;
    }
  }
  return nullptr;
}

Value ScalarOf(const json::Value& document) {
  if (document.IsBool()) {
    return *document.AsBool();
  }
  if (document.IsString()) {
    return *document.AsString();
  }
  if (!document.IsNumber()) {
    return {};
  }
  // The signed reading is tried first, so that the unsigned one is left for numbers beyond its
  // range, such as 9223372036854775808.
  if (!document.IsDouble() && document.AsInt64()) {
    return *document.AsInt64();
  }
  if (!document.IsDouble() && document.AsUint64()) {
    return *document.AsUint64();
  }
  return document.AsDouble().value_or(0);
}

}  // namespace

DESCRIBE_AS(Html, std::string);
DESCRIBE_AS(Url, std::string);
DESCRIBE_AS(Script, std::string);
DESCRIBE_AS(Style, std::string);
DESCRIBE_OPAQUE(Value);

Result<> CheckValueDepth(size_t depth) {
  if (depth > MaxValueDepth) {
    return errors::Format("value nested deeper than %d levels", MaxValueDepth);
  }
  return {};
}

/// The memory and the depth of a described value. The `Value`s in it know their own and are not entered, so measuring
/// takes no longer than making it did, however much they share.
class Value::Extent {
 public:
  // The object's own bytes are counted here once; Add must then count only what lies outside them.
  explicit Extent(ConstRef ref) : Size(ref.type->size) { Add(ref); }

  size_t Size;
  size_t Depth = 0;

 private:
  /// Adds what lies beyond the object's own bytes.
  void Add(ConstRef ref) {
    const records::Type& type = *ref.type;
    if (type.kind == TypeKind::Text) {
      Size += static_cast<const std::string*>(ref.value)->size();
    } else if (&type == &records::TypeOf<Value>()) {
      const auto& value = *static_cast<const Value*>(ref.value);
      Size += value.TextSize() + value.unpaidBytes;
      // level is the depth of the place where the value sits: a list of depth 1 inside another
      // list gives 1 + 1 = 2.
      Depth = std::max(Depth, level + value.depth);
    } else if (&type == &records::TypeOf<json::Value>()) {
      AddDocument(*static_cast<const json::Value*>(ref.value));
    } else if (type.kind == TypeKind::Record || type.length != nullptr) {
      Below([&] { AddParts(ref); });
    }
  }

  void AddParts(ConstRef ref) {
    const records::Type& type = *ref.type;
    if (type.kind == TypeKind::Record) {
      for (const records::Field& field : type.fields) {
        Add(ref[field]);
      }
    } else if (type.kind == TypeKind::Map) {
      auto addEntry = [&](const void* key, const void* element) {
        Size += MapNodeBytes + type.key().size + type.element().size;
        Add({type.key(), key});
        Add({type.element(), element});
      };
      type.each(ref.value, &addEntry, [](void* state, const void* key, const void* element) {
        (*static_cast<decltype(addEntry)*>(state))(key, element);
      });
    } else {
      for (size_t i = 0, length = type.length(ref.value); i < length; ++i) {
        Size += type.element().size;
        Add({type.element(), type.at(ref.value, i)});
      }
    }
  }

  void AddDocument(const json::Value& document) {
    if (!document.IsArray() && !document.IsObject()) {
      Size += document.AsString().value_or("").size();
      return;
    }
    Below([&] {
      for (const json::Value& item : document.Items()) {
        Size += sizeof(item);
        AddDocument(item);
      }
      for (const json::Member& member : document.Members()) {
        Size += sizeof(member) + member.Key().size();
        AddDocument(member.GetValue());
      }
    });
  }

  /// Once it is too deep, the rest makes no difference.
  template <class Step>
  void Below(Step step) {
    // Depth is raised before the check, so a descent past the limit leaves a figure that
    // CheckValueDepth refuses, and the recursion here stays bounded too.
    Depth = std::max(Depth, ++level);
    if (Depth <= MaxValueDepth) {
      step();
    }
    --level;
  }

  size_t level = 0;
};

Value::Value(std::string text) : kind(Kind::Text) {
  auto kept = std::make_shared<const std::string>(std::move(text));
  // The reference is taken before the move; the text stays at its heap address while the ownership
  // changes hands.
  source = ConstRef::To(*kept);
  owner = std::move(kept);
}

Value::Value(List items) : Value(Own(std::move(items))) {}

Value::Value(Map entries) : Value(Own(std::move(entries))) {
  // Own made this map as a non-const object, which is what lets EditableMap cast the const away.
  // Copies share the map, so a store shows in all of them.
  editable = true;
}

Value::Value(const json::Value& document) : Value(ScalarOf(document)) {
  if (document.IsArray() || document.IsObject()) {
    kind = document.IsArray() ? Kind::List : Kind::Map;
  } else if (document.IsLiteralNumber()) {
    unpaidBytes = document.NumberText().size();  // All of it was read.
  } else {
    return;
  }
  // Containers are read from the document, and numbers print as they were written.
  auto kept = std::make_shared<json::Value>(document);
  source = ConstRef::To(*kept);
  owner = std::move(kept);
}

Value::Value(Function function) : kind(Kind::Function), owner(std::make_shared<Function>(std::move(function))) {}

Value Value::Keep(ConstRef ref, std::shared_ptr<const void> owner) {
  const Extent extent(ref);
  Value value = Describe(ref, std::move(owner));
  // Describe may return a Value found inside the object, with a depth of its own, so the larger
  // depth counts. AsGiven has set that Value's unpaid bytes to zero, but Extent has already
  // included them.
  value.depth = std::max(value.depth, static_cast<uint32_t>(extent.Depth));
  value.unpaidBytes += extent.Size;
  return value;
}

Value Value::Inner(ConstRef ref) const {
  Value inner = Describe(ref, owner);
  // depth speaks for everything the owner keeps alive, so a part with the same owner gets the full
  // figure. A nested Value or a document can bring another owner and keeps its own depth.
  if (inner.owner == owner) {
    inner.depth = depth;
  }
  return inner;
}

Value Value::AsGiven() const {
  Value given = *this;
  // Copies carry the unpaid bytes along. Without this, each read of an element could charge again
  // for memory that was counted when its container was made.
  given.unpaidBytes = 0;
  return given;
}

Result<> Value::ChargeTo(Budget& budget) {
  TRY(CheckValueDepth(depth));
  TRY(budget.Charge(1));
  // The exchange makes new memory count once, while a text's length is charged at every call. A
  // new list costs its bytes the first time and no bytes afterwards.
  return budget.ChargeBytes(TextSize() + std::exchange(unpaidBytes, 0));
}

Value Value::Describe(ConstRef ref, std::shared_ptr<const void> owner) {
  const records::Type& type = *ref.type;
  if (type.kind == TypeKind::Optional) {
    return type.length(ref.value) == 0 ? Value(nullptr)
                                       : Describe({type.element(), type.at(ref.value, 0)}, std::move(owner));
  }
  if (type.kind == TypeKind::Opaque) {
    if (&type == &records::TypeOf<Value>()) {
      return static_cast<const Value*>(ref.value)->AsGiven();
    }
    if (&type == &records::TypeOf<json::Value>()) {
      return *static_cast<const json::Value*>(ref.value);
    }
    // What can show itself only as JSON is a document.
    if (type.hooks.String == nullptr) {
      // If the conversion fails, the object goes on as an opaque record. If it succeeds, the new
      // document is kept on its own and no longer needs the owner of the original.
      if (const Result<json::Value> document = json::ToValue(ref)) {
        return Own(*document);
      }
    }
  }
  Value value = Plain(ref);
  // Scalars keep their source as well, so that methods, type names and JSON follow the declared
  // type and not just the number.
  value.source = ref;
  value.owner = std::move(owner);
  return value;
}

// Sets the kind and the number only. A text or a container has no source yet, so the result must
// not be read before Describe fills it in.
Value Value::Plain(ConstRef ref) {
  Value value;
  switch (ref.type->kind) {
    case TypeKind::Bool:
      return records::GetInteger(ref) != 0;
    case TypeKind::Uint64:
      // The cast back to unsigned lets the constructor choose Uint when the top bit is set; as
      // signed it would be a negative Int.
      return static_cast<uint64_t>(records::GetInteger(ref));
    case TypeKind::Float32:
    case TypeKind::Float64:
      return records::GetFloat(ref);
    case TypeKind::Text:
      value.kind = Kind::Text;
      return value;
    case TypeKind::Bytes:
    case TypeKind::Array:
    case TypeKind::List:
      value.kind = Kind::List;
      return value;
    case TypeKind::Map:
      value.kind = records::HasTextualKeys(*ref.type) ? Kind::Map : Kind::Record;
      return value;
    case TypeKind::Time:
    case TypeKind::Record:
    case TypeKind::Opaque:
      value.kind = Kind::Record;
      return value;
    default:
      return records::GetInteger(ref);
  }
}

bool Value::IsTrue() const {
  switch (kind) {
    case Kind::Bool:
    case Kind::Int:
    case Kind::Uint:
      return integer != 0;
    case Kind::Float:
      return real != 0;
    case Kind::Record:
    case Kind::Function:
      return true;
    default:
      return Length() > 0;
  }
}

double Value::Float() const {
  if (kind == Kind::Float) {
    return real;
  }
  // A Uint is stored in the signed integer, so it is cast back first: 2^63 would otherwise come
  // out negative.
  return kind == Kind::Uint ? static_cast<double>(Uint()) : static_cast<double>(integer);
}

const Function& Value::Callable() const {
  return *static_cast<const Function*>(owner.get());
}

Map* Value::EditableMap() const {
  return editable ? const_cast<Map*>(As<Map>()) : nullptr;
}

size_t Value::Length() const {
  if (kind != Kind::List && kind != Kind::Map) {
    return TextSize();
  }
  const auto* document = As<json::Value>();
  return document != nullptr ? document->Size() : source.type->length(source.value);
}

Value Value::At(size_t index) const {
  if (const auto* document = As<json::Value>()) {
    return document->At(index);
  }
  return Inner({source.type->element(), source.type->at(source.value, index)});
}

Value Value::Slice(size_t first, size_t end) const {
  if (kind == Kind::Text) {
    return Text().substr(first, end - first);
  }
  const records::Type& type = *source.type;
  // Documents, byte strings and arrays become a plain List of values; a described list is copied
  // into a new box of its own type.
  if (type.kind != TypeKind::List) {
    List items;
    for (size_t i = first; i < end; ++i) {
      items.push_back(At(i));
    }
    return items;
  }
  const auto part = std::make_shared<records::Box>(type);
  for (size_t i = first; i < end; ++i) {
    type.element().copy(type.append(part->Get().value), type.at(source.value, i));
  }
  return Keep(part->Get(), part);
}

std::optional<Value> Value::Find(std::string_view name) const {
  if (const auto* document = As<json::Value>()) {
    const json::Value* member = document->Find(name);
    // A member that holds null gives a missing value inside a filled optional, unlike an absent
    // member, which gives an empty one.
    return member != nullptr ? std::optional<Value>(*member) : std::nullopt;
  }
  ConstRef found;
  if (kind == Kind::Map) {
    found = records::FindEntry(source, name);
  } else if (kind == Kind::Record) {
    const auto& fields = records::KeyedFields(*source.type, records::Naming::Declared);
    const auto field = std::ranges::find(fields, name, &records::KeyedField::Key);
    found = field != fields.end() ? field->Find(source) : ConstRef();
  }
  return found.value != nullptr ? std::optional(Inner(found)) : std::nullopt;
}

Value Value::ZeroElement() const {
  if (kind != Kind::Map || As<json::Value>() != nullptr) {
    return {};
  }
  const auto zero = std::make_shared<records::Box>(source.type->element());
  // A map of integers gives 0 here. A map of Values gives a missing one, as that is what a new
  // Value is.
  return Describe(zero->Get(), zero);
}

Result<std::vector<std::pair<Value, Value>>> Value::Entries(Budget& budget) const {
  std::vector<std::pair<Value, Value>> entries;
  // Charged before reserve, so that a map too large for the budget is refused before the memory is
  // taken.
  TRY(budget.ChargeBytes(Length() * 2 * sizeof(Value)));
  entries.reserve(Length());
  const auto add = [&](Value key, Value element) -> Result<> {
    TRY(key.ChargeTo(budget));
    TRY(element.ChargeTo(budget));
    entries.emplace_back(std::move(key), std::move(element));
    return {};
  };
  if (const auto* document = As<json::Value>()) {
    for (const json::Member& member : document->Members()) {
      TRY(add(member.Key(), member.GetValue()));
    }
    return entries;
  }
  for (const records::MapEntry& entry : records::SortedEntries(source)) {
    TRY(add(Inner(entry.Key), Inner(entry.Element)));
  }
  if (source.type->key().kind != TypeKind::Text) {
    // Keys that are not text go by number, so 9 comes before 10. The sort is stable because large
    // integers can turn into the same double and then keep their order.
    std::ranges::stable_sort(entries, {}, [](const auto& entry) { return entry.first.Float(); });
  }
  return entries;
}

const Function* Value::FindMethod(std::string_view name, Value& receiver) const {
  ConstRef part = source;
  const Function* method = part.type != nullptr ? MethodOf(part, name) : nullptr;
  if (method != nullptr) {
    receiver = Inner(part);
  }
  return method;
}

Result<> Value::AssignTo(records::Ref target, Budget& budget) const {
  const records::Type& type = *target.type;
  // Equal types are copied whole. This must come first: the cases below would take lists and maps
  // apart and refuse records.
  if (source.type == &type) {
    TRY(budget.ChargeBytes(Extent(source).Size));
    type.copy(target.value, source.value);
    return {};
  }
  if (&type == &records::TypeOf<Value>()) {
    *static_cast<Value*>(target.value) = *this;
    return {};
  }
  if (type.kind == TypeKind::Optional) {
    return IsAbsent() ? Result<>() : AssignTo(records::OwnValue(target), budget);
  }
  if (kind == Kind::List && type.kind == TypeKind::List) {
    // The room for all elements is charged up front. The target isn't emptied, so elements are
    // appended to what it holds.
    TRY(budget.ChargeBytes(Length() * type.element().size));
    for (size_t i = 0; i < Length(); ++i) {
      Value element = At(i);
      TRY(element.ChargeTo(budget));
      TRY(element.AssignTo({type.element(), type.append(target.value)}, budget));
    }
    return {};
  }
  if (kind == Kind::Map && type.kind == TypeKind::Map && type.key().kind == TypeKind::Text) {
    const auto entries = TRY(Entries(budget));
    for (const auto& [key, element] : entries) {
      TRY(element.AssignTo(records::NewEntry(target, key.String()), budget));
    }
    return {};
  }
  if (!AssignScalarTo(target)) {
    return errors::Format("wrong type for value; expected %s; got %s", records::TypeName(type), TypeName());
  }
  return {};
}

bool Value::AssignScalarTo(records::Ref target) const {
  const TypeKind wanted = target.type->kind;
  if (kind == Kind::Text && wanted == TypeKind::Text) {
    *static_cast<std::string*>(target.value) = Text();
  } else if (kind == Kind::Bool && wanted == TypeKind::Bool) {
    *static_cast<bool*>(target.value) = Bool();
  } else if (IsNumber() && records::IsFloat(wanted)) {
    records::SetFloat(target, Float());
  } else if (records::IsSigned(wanted) || records::IsUnsigned(wanted)) {
    // NaN is not equal to itself, 1.5 differs from its whole part, and infinity is out of range,
    // so all three are refused. The range must be checked before the cast, which is undefined for
    // floats beyond int64_t.
    if (kind == Kind::Float) {
      // A whole number may be written as a float, such as 28800e9.
      return std::trunc(real) == real && std::abs(real) < MaxInteger &&
             records::SetInteger(target, static_cast<int64_t>(real));
    }
    return kind == Kind::Int ? records::SetInteger(target, integer)
                             : kind == Kind::Uint && records::SetUnsigned(target, Uint());
  } else {
    return false;
  }
  return true;
}

std::string Value::String() const {
  Budget budget(DefaultMaxWork);
  std::string printed;
  if (!AppendPrinted(printed, *this, budget)) {
    printed += "...";
  }
  return printed;
}

std::string Value::TypeName() const {
  // Indexed by Kind, so both must keep the same order.
  static constexpr std::string_view Names[] = {"missing value", "nil",  "bool", "int64",  "uint64",  "float64",
                                               "string",        "list", "map",  "record", "function"};
  // A JSON document is named by its kind, such as "list", and not by its C++ type.
  const bool named = source.type != nullptr && As<json::Value>() == nullptr;
  return named ? records::TypeName(*source.type) : std::string(Names[std::to_underlying(kind)]);
}

Result<> Value::WriteJSON(json::Writer& writer) const {
  // What has no source is a bare scalar, a missing value, nil or a function, and the last three
  // are written as null.
  if (source.type != nullptr) {
    return json::Write(writer, source);
  }
  switch (kind) {
    case Kind::Bool:
      return writer.Bool(Bool()).Status();
    case Kind::Int:
      return writer.Int(integer).Status();
    case Kind::Uint:
      return writer.Uint(Uint()).Status();
    case Kind::Float:
      return writer.Double(real).Status();
    default:
      return writer.Null().Status();
  }
}

}  // namespace lumeris::tmpl
