/*
 * Moves values between their database form and the fields of described types. ConvertAssign takes
 * a scanned value and picks a route by the destination: the type's own hook, its text for numbers,
 * the element for optionals, or a direct store. Integers from text and new ids both end in
 * Int64ToIntValue, which holds the range check. PlainValue goes the other way, and Str2PK joins
 * the two directions to turn the text of a key into a database value.
 */
#include "brelko/convert.h"

#include "base/text/numbers.h"
#include "brelko/error.h"

namespace lumeris::brelko {
namespace {

using records::Kind;
using records::Ref;

bool IsInteger(Kind kind) {
  return records::IsSigned(kind) || records::IsUnsigned(kind);
}

/// "int8" also for an enumeration over it.
std::string NumberName(const records::Type& type) {
  const char* family = records::IsFloat(type.kind) ? "float" : records::IsSigned(type.kind) ? "int" : "uint";
  return text::Format("%s%d", family, type.size * 8);
}

// Goes through the printed text, so that a source of another kind is parsed and range-checked like
// a text. The error wraps either ErrRange or ErrSyntax: 300 for an int8 field gives ErrRange,
// "abc" gives ErrSyntax.
Result<> AssignNumber(Ref destination, const sql::Value& source) {
  const std::string digits = AsString(source);
  const Result<> parsed =
      IsInteger(destination.type->kind) ? ParseIntegerInto(digits, destination) : ParseFloatInto(digits, destination);
  if (!parsed) {
    return errors::Format("converting a value of type %s (%q) to %s: %w", KindName(source.Kind()), digits,
                          NumberName(*destination.type), parsed.Is(text::ErrRange) ? text::ErrRange : text::ErrSyntax);
  }
  return {};
}

// NULL empties the optional. Other values are converted for its element, and a failure there
// leaves the old content in place.
Result<> AssignOptional(Ref destination, const sql::Value& source) {
  if (source.IsNull()) {
    destination.type->reset(destination.value);
    return {};
  }
  return SetThroughOptional(destination, [&](Ref value) { return ConvertAssign(value, source); });
}

}  // namespace

std::string_view KindName(sql::Kind kind) {
  // Indexed by the enumerator's number, so the order must follow sql::Kind, and a new kind needs a
  // name here.
  constexpr std::string_view names[] = {"NULL", "int64", "float64", "bool", "string", "bytes", "Time", "special"};
  return names[static_cast<size_t>(kind)];
}

std::string AsString(const sql::Value& value) {
  switch (value.Kind()) {
    case sql::Kind::Text:
    case sql::Kind::Bytes:
      return value.Text();
    case sql::Kind::Float:
      return text::FormatFloat(value.Float(), text::FloatLayout::General);
    default:
      return value.String();
  }
}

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
    // An empty optional becomes NULL. A filled one is read through its element, so an optional
    // holding 5 gives the same value as a plain 5.
    case Kind::Optional:
      return type.length(field.value) == 0 ? sql::Value() : PlainValue({type.element(), type.at(field.value, 0)});
    default:
      if (!IsInteger(type.kind)) {
        return ErrUnSupportedType;
      }
      return records::GetInteger(field);
  }
}

Result<> ConvertAssign(Ref destination, const sql::Value& source) {
  const records::Type& type = *destination.type;
  // Must come first: an integer type with its own Scan would otherwise be parsed as a number and
  // its hook never called.
  if (type.hooks.Scan != nullptr) {
    return type.hooks.Scan(destination.value, source);
  }
  if (IsInteger(type.kind) || records::IsFloat(type.kind)) {
    return AssignNumber(destination, source);
  }
  if (type.kind == Kind::Optional) {
    return AssignOptional(destination, source);
  }

  const auto asText = [&] {
    return source.Kind() == sql::Kind::Time ? source.Instant().Format(layouts::RFC3339Nano) : AsString(source);
  };
  // NULL is treated by kind: bytes become empty, while a text falls through to the error at the
  // end, as does a time given anything but a time.
  if (type.kind == Kind::Bool) {
    *static_cast<bool*>(destination.value) = TRY(source.ToBool());
  } else if (type.kind == Kind::Text && !source.IsNull()) {
    *static_cast<std::string*>(destination.value) = asText();
  } else if (type.kind == Kind::Bytes) {
    *static_cast<Bytes*>(destination.value) = source.IsNull() ? Bytes() : ToBytes(asText());
  } else if (type.kind == Kind::Time && source.Kind() == sql::Kind::Time) {
    *static_cast<Time*>(destination.value) = source.Instant();
  } else {
    return errors::Format("unsupported Scan, storing a value of type %s into type %s", KindName(source.Kind()),
                          records::TypeName(type));
  }
  return {};
}

Result<sql::Value> AsKind(const sql::Value& value) {
  switch (value.Kind()) {
    case sql::Kind::Int:
    case sql::Kind::Text:
      return value;
    case sql::Kind::Bytes:
      // Bytes "42" become the integer 42, so the key equals one that was scanned as an integer.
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
  if (!IsInteger(key.type->kind)) {
    return errors::New("unsupported convert type");
  }
  TRY_OR(ParseIntegerInto(text, key), errors::Format("convert %s as %s: %w", text, NumberName(*key.type), error));
  return {};
}

Result<sql::Value> Str2PK(std::string_view text, const records::Type& type) {
  // A scratch field of the key's type applies that type's range, so "300" fails for an int8 key.
  const records::Box key(type);
  TRY(Str2PKValue(text, key.Get()));
  return PlainValue(key.Get());
}

Result<> Int64ToIntValue(int64_t value, Ref field) {
  const Kind kind = field.type->kind;
  if (kind == Kind::Optional) {
    return SetThroughOptional(field, [&](Ref inner) { return Int64ToIntValue(value, inner); });
  }
  if (!IsInteger(kind)) {
    return ErrUnSupportedType;
  }
  // A uint64 takes the bits unchecked, so -1 is stored as 18446744073709551615. The other kinds go
  // through the range check.
  if (!(kind == Kind::Uint64 ? records::SetUnsigned(field, static_cast<uint64_t>(value))
                             : records::SetInteger(field, value))) {
    return errors::Format("converting %d to %s: %w", value, NumberName(*field.type), text::ErrRange);
  }
  return {};
}

Result<> ParseIntegerInto(std::string_view digits, Ref field) {
  // ParseInt would refuse the upper half of the uint64 range. "18446744073709551615" is read
  // unsigned, passes through int64 as -1, and gets its bits back in Int64ToIntValue. A text with a
  // minus sign takes the signed path below.
  if (field.type->kind == Kind::Uint64 && !digits.starts_with('-')) {
    return Int64ToIntValue(static_cast<int64_t>(TRY(text::ParseUint(digits))), field);
  }
  return Int64ToIntValue(TRY(text::ParseInt(digits)), field);
}

Result<> ParseFloatInto(std::string_view digits, Ref field) {
  // Parsed at the field's own width: 1e39 fits a double but no float32, and must fail there
  // instead of being narrowed.
  records::SetFloat(
      field, field.type->kind == Kind::Float32 ? TRY(text::ParseFloat32(digits)) : TRY(text::ParseFloat(digits)));
  return {};
}

}  // namespace lumeris::brelko
