/*
 * Moves keys and plain values between text, integers, bound SQL values and typed fields without
 * needing a column. To read a key as a value, `Str2PK` makes a temporary field of the key's type,
 * `Str2PKValue` parses into it, which applies that type's range, and `PlainValue` turns the result
 * into a value. Optionals are unwrapped by recursion, both when reading a field and when storing
 * an integer.
 */
#include "brelko/beans/convert.h"

#include "base/sql/assign.h"
#include "base/text/numbers.h"
#include "brelko/error.h"

namespace lumeris::brelko {
namespace {

using records::Kind;
using records::Ref;

bool IsIntegerKind(Kind kind) {
  return records::IsSigned(kind) || records::IsUnsigned(kind);
}

}  // namespace

Result<sql::Value> PlainValue(records::ConstRef field) {
  const records::Type& type = *field.type;
  switch (type.kind) {
    case Kind::Bool:
      return *static_cast<const bool*>(field.value);
    case Kind::Float32:
    case Kind::Float64:
      return records::GetFloat(field);
    case Kind::Text:
      return *static_cast<const std::string*>(field.value);
    case Kind::Bytes:
      return *static_cast<const Bytes*>(field.value);
    case Kind::Time:
      return *static_cast<const Time*>(field.value);
    case Kind::Optional:
      return type.length(field.value) == 0 ? sql::Value() : PlainValue({type.element(), type.at(field.value, 0)});
    default:
      if (!IsIntegerKind(type.kind)) {
        return ErrUnSupportedType;
      }
      return records::GetInteger(field);
  }
}

Result<sql::Value> AsKind(const sql::Value& value) {
  switch (value.Kind()) {
    case sql::Kind::Int:
    case sql::Kind::Text:
      return value;
    case sql::Kind::Bytes:
      // Bytes that spell "42" become the integer 42, so the key equals the same key scanned as an
      // integer. Bytes that spell no integer are an error.
      return TRY(text::ParseInt(value.Text()));
    default:
      return errors::Format("unsupported primary key type: %v, %v", KindName(value.Kind()), value);
  }
}

Result<> Str2PKValue(std::string_view text, Ref key) {
  if (key.type->kind == Kind::Text) {
    *static_cast<std::string*>(key.value) = text;
    return {};
  }
  if (!IsIntegerKind(key.type->kind)) {
    return errors::New("unsupported convert type");
  }
  TRY_OR(sql::ParseIntegerInto(text, key),
         errors::Format("convert %s as %s: %w", text, sql::NumberName(*key.type), error));
  return {};
}

Result<sql::Value> Str2PK(std::string_view text, const records::Type& type) {
  const records::Box key(type);
  TRY(Str2PKValue(text, key.Get()));
  return PlainValue(key.Get());
}

Result<> Int64ToIntValue(int64_t value, Ref field) {
  const Kind kind = field.type->kind;
  if (kind == Kind::Optional) {
    // A failure inside leaves the optional as it was: storing 300 into an optional int8 that holds
    // 1 fails, and it still holds 1.
    return sql::SetThroughOptional(field, [&](Ref inner) { return Int64ToIntValue(value, inner); });
  }
  return IsIntegerKind(kind) ? sql::AssignInteger(field, value) : ErrUnSupportedType;
}

}  // namespace lumeris::brelko
