/*
 * Stores a database value in a variable whose type is known only at run time, through its
 * `records::Type`. `ConvertAssign` picks the way: the type's own scan hook first, then numbers by
 * way of their decimal text, then optionals, which come back to it for the value inside, and last
 * the other kinds one by one. Integers from either parser pass through `AssignInteger`, where the
 * range check sits.
 */
#include "base/sql/assign.h"

#include "base/text/numbers.h"

namespace lumeris::sql {
namespace {

using records::Ref;
using FieldKind = records::Kind;

bool IsInteger(FieldKind kind) {
  return records::IsSigned(kind) || records::IsUnsigned(kind);
}

Result<> AssignNumber(Ref destination, const Value& source) {
  const std::string digits = source.String();
  const Result<> parsed =
      IsInteger(destination.type->kind) ? ParseIntegerInto(digits, destination) : ParseFloatInto(digits, destination);
  if (!parsed) {
    // Wraps just the range or the syntax error, so callers can test for either, and the message
    // names the value's kind and text. NULL gets here as the text "<nil>", a syntax error.
    return errors::Format("converting a value of type %s (%q) to %s: %w", KindName(source.Kind()), digits,
                          NumberName(*destination.type), parsed.Is(text::ErrRange) ? text::ErrRange : text::ErrSyntax);
  }
  return {};
}

Result<> AssignOptional(Ref destination, const Value& source) {
  if (source.IsNull()) {
    destination.type->reset(destination.value);
    return {};
  }
  return SetThroughOptional(destination, [&](Ref value) { return ConvertAssign(value, source); });
}

}  // namespace

std::string NumberName(const records::Type& type) {
  const char* family = records::IsFloat(type.kind) ? "float" : records::IsSigned(type.kind) ? "int" : "uint";
  return text::Format("%s%d", family, type.size * 8);
}

Result<> ConvertAssign(Ref destination, const Value& source) {
  const records::Type& type = *destination.type;
  // Comes before the kinds are looked at, so a type with a hook decides for itself, also about
  // NULL.
  if (type.hooks.Scan != nullptr) {
    return type.hooks.Scan(destination.value, source);
  }
  if (IsInteger(type.kind) || records::IsFloat(type.kind)) {
    return AssignNumber(destination, source);
  }
  if (type.kind == FieldKind::Optional) {
    return AssignOptional(destination, source);
  }

  // NULL empties a `Bytes` variable but is refused for a text, and a time is taken only from a
  // time value, not parsed from text.
  if (type.kind == FieldKind::Bool) {
    *static_cast<bool*>(destination.value) = TRY(source.ToBool());
  } else if (type.kind == FieldKind::Text && !source.IsNull()) {
    *static_cast<std::string*>(destination.value) = TRY(source.ToText());
  } else if (type.kind == FieldKind::Bytes) {
    *static_cast<Bytes*>(destination.value) = source.IsNull() ? Bytes() : ToBytes(TRY(source.ToText()));
  } else if (type.kind == FieldKind::Time && source.Kind() == Kind::Time) {
    *static_cast<Time*>(destination.value) = source.Instant();
  } else {
    return errors::Format("unsupported Scan, storing a value of type %s into type %s", KindName(source.Kind()),
                          records::TypeName(type));
  }
  return {};
}

Result<> AssignInteger(Ref destination, int64_t value) {
  // An unsigned 64-bit variable takes the bits as they are: -1 becomes 18446744073709551615.
  if (!(destination.type->kind == FieldKind::Uint64 ? records::SetUnsigned(destination, static_cast<uint64_t>(value))
                                                    : records::SetInteger(destination, value))) {
    return errors::Format("converting %d to %s: %w", value, NumberName(*destination.type), text::ErrRange);
  }
  return {};
}

Result<> ParseIntegerInto(std::string_view digits, Ref destination) {
  // Parsed unsigned, since values from 2^63 on don't fit an int64_t. The cast turns them negative,
  // and `AssignInteger` casts them back unchanged.
  if (destination.type->kind == FieldKind::Uint64 && !digits.starts_with('-')) {
    return AssignInteger(destination, static_cast<int64_t>(TRY(text::ParseUint(digits))));
  }
  return AssignInteger(destination, TRY(text::ParseInt(digits)));
}

Result<> ParseFloatInto(std::string_view digits, Ref destination) {
  records::SetFloat(destination, destination.type->kind == FieldKind::Float32 ? TRY(text::ParseFloat32(digits))
                                                                              : TRY(text::ParseFloat(digits)));
  return {};
}

}  // namespace lumeris::sql
