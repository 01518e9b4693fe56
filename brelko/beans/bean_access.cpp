/*
 * Reads, copies and changes values whose types are known only at run time, through the functions
 * that each `records::Type` carries. Optionals are treated as lists of at most one element, so the
 * same element access serves both, and the copying and the setters for times build on it.
 * References do not own what they point to; only the boxes returned by the copying functions do.
 */
#include "brelko/beans/bean_access.h"

#include "brelko/beans/field_value.h"
#include "brelko/builder/arguments.h"
#include "brelko/error.h"

namespace lumeris::brelko {
namespace {

using records::ConstRef;
using records::Kind;
using records::Ref;

// `each` takes a plain function and an untyped pointer, so the visitor travels as the address of
// this call's parameter and is cast back inside.
template <class Visitor>
void ForEachEntry(ConstRef map, Visitor visit) {
  map.type->each(map.value, &visit, [](void* visitor, const void* key, const void* element) {
    (*static_cast<Visitor*>(visitor))(key, element);
  });
}

/// The insides of an opaque value cannot be walked, but one that stores itself can be copied by way of its text.
bool CopyThroughStoredForm(Ref to, ConstRef from) {
  if (!IsConversion(*from.type)) {
    return false;
  }
  const auto stored = from.type->hooks.ToDB(from.value);
  // On an error or a NULL the answer is false, and `DeepCopy` falls back to plain assignment.
  return stored.Ok() && stored->has_value() && to.type->hooks.FromDB(to.value, **stored).Ok();
}

// Unsigned arithmetic wraps without undefined behaviour, for signed fields too: a byte of 255
// becomes 0.
template <class Unsigned>
void Increment(void* integer) {
  ++*static_cast<Unsigned*>(integer);
}

}  // namespace

// Opens one level only; an optional within an optional stays closed.
Ref Pointee(Ref value) {
  return value.type->kind == Kind::Optional && !IsAbsent(value) ? ElementAt(value, 0) : value;
}

ConstRef Pointee(ConstRef value) {
  return Pointee(Ref(*value.type, const_cast<void*>(value.value)));
}

Ref MakePointee(Ref value) {
  return IsAbsent(value) ? AppendElement(value) : Pointee(value);
}

Ref ElementAt(Ref list, size_t index) {
  return {list.type->element(), list.type->at(list.value, index)};
}

Ref AppendElement(Ref list) {
  return {list.type->element(), list.type->append(list.value)};
}

std::shared_ptr<records::Box> ShallowCopy(ConstRef value) {
  auto copy = std::make_shared<records::Box>(*value.type);
  value.type->copy(copy->Get().value, value.value);
  return copy;
}

void DeepCopy(Ref to, ConstRef from) {
  const records::Type& type = *from.type;
  // Lists and maps must start empty, since elements are added below. `to` and `from` must be
  // different values, or the source would be lost here.
  type.reset(to.value);
  switch (type.kind) {
    case Kind::Record:
      for (const records::Field& field : type.fields) {
        DeepCopy(to[field], from[field]);
      }
      return;
    case Kind::Array:
    case Kind::List:
    case Kind::Optional:
      for (size_t i = 0; i < type.length(from.value); ++i) {
        // An array already has its elements after the reset and is filled in place, while a list
        // or an optional grows by one each time.
        const Ref element = i < type.length(to.value) ? ElementAt(to, i) : AppendElement(to);
        DeepCopy(element, {type.element(), type.at(from.value, i)});
      }
      return;
    case Kind::Map:
      ForEachEntry(from, [&](const void* key, const void* element) {
        DeepCopy({type.element(), type.insert(to.value, key)}, {type.element(), element});
      });
      return;
    default:
      // Opaque values first try their stored form, because assignment might leave the two sharing
      // their insides.
      if (type.kind != Kind::Opaque || !CopyThroughStoredForm(to, from)) {
        type.copy(to.value, from.value);
      }
  }
}

std::shared_ptr<records::Box> DeepCopy(ConstRef value) {
  auto copy = std::make_shared<records::Box>(*value.type);
  DeepCopy(copy->Get(), value);
  return copy;
}

Result<ValueMap> ToValueMap(ConstRef map) {
  if (map.type->kind != Kind::Map || map.type->key().kind != Kind::Text) {
    return ErrParamsType;
  }
  // Collected first because `TRY` has to return from this function, which it could not do from
  // within the visitor. The first entry that fails ends the conversion with its error.
  std::vector<std::pair<const std::string*, ConstRef>> entries;
  ForEachEntry(map, [&](const void* key, const void* element) {
    entries.emplace_back(static_cast<const std::string*>(key), ConstRef(map.type->element(), element));
  });
  ValueMap values;
  for (const auto& [name, element] : entries) {
    values[*name] = TRY(builder::ToValue(element));
  }
  return values;
}

bool IsUnassignedId(ConstRef field) {
  if (IsInteger(*field.type)) {
    return records::GetInteger(field) == 0;
  }
  if (field.type->kind == Kind::Text) {
    return static_cast<const std::string*>(field.value)->empty();
  }
  // An optional is judged only by whether it holds something.
  return IsAbsent(field);
}

void SetColumnTime(Ref field, const Time& time) {
  // The type inside an optional is looked at before anything is made, so an absent field of an
  // unsuitable type stays absent.
  const records::Type& type = WithoutOptional(*field.type);
  if (type.kind == Kind::Time) {
    *static_cast<Time*>(MakePointee(field).value) = time;
  } else if (IsInteger(type) && type.size >= sizeof(int32_t)) {
    // The row is written by now; a field that is too narrow for these seconds keeps what it held.
    std::ignore = records::SetInteger(MakePointee(field), time.Unix());
  }
}

void IncrVersionFieldValue(Ref field) {
  if (!IsInteger(*field.type)) {
    return;
  }
  // Signed fields are incremented as the unsigned type of the same width.
  switch (field.type->size) {
    case sizeof(uint8_t):
      return Increment<uint8_t>(field.value);
    case sizeof(uint16_t):
      return Increment<uint16_t>(field.value);
    case sizeof(uint32_t):
      return Increment<uint32_t>(field.value);
    default:
      return Increment<uint64_t>(field.value);
  }
}

}  // namespace lumeris::brelko
