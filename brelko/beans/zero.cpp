/*
 * Decides whether described values count as zero, with IsZero as the test for a single value.
 * IsStructZero walks the fields of a record through IsFieldZero, and these two call each other to
 * go down into nested records.
 */
#include "brelko/beans/zero.h"

#include <algorithm>

namespace lumeris::brelko {
namespace {

using records::ConstRef;
using records::Kind;

bool IsFieldZero(ConstRef field) {
  if (field.type->kind == Kind::Optional) {
    if (field.type->length(field.value) == 0) {
      return true;
    }
    // A present optional is zero only around a zero record: one that holds 0 counts as set, unlike
    // a plain 0.
    field = {field.type->element(), field.type->at(field.value, 0)};
    return field.type->kind == Kind::Record && IsStructZero(field);
  }
  return field.type->kind == Kind::Record ? IsStructZero(field) : IsZero(field);
}

}  // namespace

bool IsZero(ConstRef value) {
  const records::Type& type = *value.type;
  if (type.hooks.IsZero != nullptr) {
    return type.hooks.IsZero(value.value);
  }
  // Comes after the hook, so a declared type without a hook is never zero, even at 0.
  if (type.declared) {
    return false;
  }
  if (type.kind == Kind::Text) {
    return static_cast<const std::string*>(value.value)->empty();
  }
  if (records::IsFloat(type.kind)) {
    return records::GetFloat(value) == 0;
  }
  const bool integral = type.kind == Kind::Bool || records::IsSigned(type.kind) || records::IsUnsigned(type.kind);
  return integral && records::GetInteger(value) == 0;
}

bool IsZeroValue(ConstRef value) {
  const Kind kind = value.type->kind;
  if (kind == Kind::Optional || kind == Kind::List || kind == Kind::Bytes || kind == Kind::Map) {
    // For a container with elements, IsZero can be true only through the type's hook.
    return value.type->length(value.value) == 0 || IsZero(value);
  }
  return IsZero(value);
}

bool IsStructZero(ConstRef record) {
  return std::ranges::all_of(record.type->fields,
                             [&](const records::Field& field) { return IsFieldZero(record[field]); });
}

bool IsArrayValueZero(ConstRef list) {
  const size_t length = list.type->length(list.value);
  for (size_t i = 0; i < length; ++i) {
    if (!IsZero({list.type->element(), list.type->at(list.value, i)})) {
      return false;
    }
  }
  return true;
}

}  // namespace lumeris::brelko
