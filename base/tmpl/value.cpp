#include "base/tmpl/value.h"

#include <algorithm>
#include <utility>

#include "base/json/json.h"
#include "base/records/keyed_fields.h"
#include "base/records/map_keys.h"
#include "base/text/strings.h"
#include "base/tmpl/function.h"

namespace lumeris::tmpl {
namespace {

using records::ConstRef;
using TypeKind = records::Kind;

/// The method of a type or, failing that, of its base classes; `receiver` becomes the part that has it.
const Function* MethodOf(ConstRef& receiver, std::string_view name) {
  if (const auto* methods = receiver.type->FindFacet<Methods>()) {
    if (const auto found = methods->ByName.find(name); found != methods->ByName.end()) {
      return &found->second;
    }
  }
  for (const records::Field& field : receiver.type->fields) {
    ConstRef base = receiver[field];
    if (const Function* method = field.IsEmbedded() ? MethodOf(base, name) : nullptr) {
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

Value::Value(List items) : Value(Own(std::move(items))) {}

Value::Value(Map entries) : Value(Own(std::move(entries))) {
  editable = true;
}

Value::Value(const json::Value& document) : Value(ScalarOf(document)) {
  if (document.IsArray() || document.IsObject()) {
    kind = document.IsArray() ? Kind::List : Kind::Map;
  } else if (!document.IsLiteralNumber()) {
    return;
  }
  // Containers are read from the document, and numbers print as they were written.
  auto kept = std::make_shared<json::Value>(document);
  source = ConstRef::To(*kept);
  owner = std::move(kept);
}

Value::Value(Function function) : kind(Kind::Function), owner(std::make_shared<Function>(std::move(function))) {}

Value Value::Describe(ConstRef ref, std::shared_ptr<const void> owner) {
  const records::Type& type = *ref.type;
  if (&type == &records::TypeOf<Value>()) {
    return *static_cast<const Value*>(ref.value);
  }
  if (&type == &records::TypeOf<json::Value>()) {
    return *static_cast<const json::Value*>(ref.value);
  }
  if (type.kind == TypeKind::Optional) {
    return type.length(ref.value) == 0 ? Value(nullptr)
                                       : Describe({type.element(), type.at(ref.value, 0)}, std::move(owner));
  }
  // An opaque type that can show itself only as JSON is a document.
  if (type.kind == TypeKind::Opaque && type.hooks.String == nullptr) {
    if (const Result<json::Value> document = json::ToValue(ref)) {
      return *document;
    }
  }
  Value value = Plain(ref);
  value.source = ref;
  value.owner = std::move(owner);
  return value;
}

Value Value::Plain(ConstRef ref) {
  Value value;
  switch (ref.type->kind) {
    case TypeKind::Bool:
      return records::GetInteger(ref) != 0;
    case TypeKind::Uint64:
      return static_cast<uint64_t>(records::GetInteger(ref));
    case TypeKind::Float32:
    case TypeKind::Float64:
      return records::GetFloat(ref);
    case TypeKind::Text:
      return *static_cast<const std::string*>(ref.value);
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
    return text.size();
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
    return text.substr(first, end - first);
  }
  const records::Type& type = *source.type;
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
  return Describe(part->Get(), part);
}

std::optional<Value> Value::Find(std::string_view name) const {
  if (const auto* document = As<json::Value>()) {
    const json::Value* member = document->Find(name);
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
  return Describe(zero->Get(), zero);
}

std::vector<std::pair<Value, Value>> Value::Entries() const {
  std::vector<std::pair<Value, Value>> entries;
  if (const auto* document = As<json::Value>()) {
    for (const json::Member& member : document->Members()) {
      entries.emplace_back(member.Key(), member.GetValue());
    }
    return entries;
  }
  for (const records::MapEntry& entry : records::SortedEntries(source)) {
    entries.emplace_back(Inner(entry.Key), Inner(entry.Element));
  }
  if (source.type->key().kind != TypeKind::Text) {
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

Result<> Value::AssignTo(records::Ref target) const {
  const records::Type& type = *target.type;
  if (source.type == &type) {
    type.copy(target.value, source.value);
    return {};
  }
  if (&type == &records::TypeOf<Value>()) {
    *static_cast<Value*>(target.value) = *this;
    return {};
  }
  if (type.kind == TypeKind::Optional) {
    return IsAbsent() ? Result<>() : AssignTo(records::OwnValue(target));
  }
  if (kind == Kind::List && type.kind == TypeKind::List) {
    for (size_t i = 0; i < Length(); ++i) {
      TRY(At(i).AssignTo({type.element(), type.append(target.value)}));
    }
    return {};
  }
  if (kind == Kind::Map && type.kind == TypeKind::Map && type.key().kind == TypeKind::Text) {
    for (const auto& [key, element] : Entries()) {
      TRY(element.AssignTo(records::NewEntry(target, key.String())));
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
    *static_cast<std::string*>(target.value) = text;
  } else if (kind == Kind::Bool && wanted == TypeKind::Bool) {
    *static_cast<bool*>(target.value) = Bool();
  } else if (IsNumber() && records::IsFloat(wanted)) {
    records::SetFloat(target, Float());
  } else if (records::IsSigned(wanted) || records::IsUnsigned(wanted)) {
    return kind == Kind::Int ? records::SetInteger(target, integer)
                             : kind == Kind::Uint && records::SetUnsigned(target, Uint());
  } else {
    return false;
  }
  return true;
}

std::string Value::String() const {
  if (HasOwnText()) {
    return source.type->hooks.String(source.value);
  }
  std::vector<std::string> parts;
  switch (kind) {
    case Kind::Missing:
    case Kind::Nil:
      return "<nil>";
    case Kind::Bool:
      return text::ToString(Bool());
    case Kind::Int:
      return text::ToString(integer);
    case Kind::Uint:
      return text::ToString(Uint());
    case Kind::Float:
      return As<float>() != nullptr ? text::ToString(*As<float>()) : text::ToString(real);
    case Kind::Text:
      return text;
    case Kind::Function:
      return "<function>";
    case Kind::List:
      for (size_t i = 0; i < Length(); ++i) {
        parts.push_back(At(i).String());
      }
      return text::Concat("[", text::Join(parts, " "), "]");
    case Kind::Map:
      for (const auto& [key, element] : Entries()) {
        parts.push_back(text::Concat(key.String(), ":", element.String()));
      }
      return text::Concat("map[", text::Join(parts, " "), "]");
    case Kind::Record:
      for (const records::Field& field : source.type->fields) {
        parts.push_back(Inner(source[field]).String());
      }
  }
  return text::Concat("{", text::Join(parts, " "), "}");
}

std::string Value::TypeName() const {
  static constexpr std::string_view Names[] = {"missing value", "nil",  "bool", "int64",  "uint64",  "float64",
                                               "string",        "list", "map",  "record", "function"};
  const bool named = source.type != nullptr && As<json::Value>() == nullptr;
  return named ? records::TypeName(*source.type) : std::string(Names[std::to_underlying(kind)]);
}

Result<> Value::WriteJSON(json::Writer& writer) const {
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
    case Kind::Text:
      return writer.String(text).Status();
    default:
      return writer.Null().Status();
  }
}

}  // namespace lumeris::tmpl
