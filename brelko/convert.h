#pragma once

#include <string>
#include <string_view>

#include "base/records/records.h"
#include "base/sql/value.h"

/// Conversions between database values and plain fields that need no column. A number that does not fit its field is
/// an error that `Is(text::ErrRange)`, and leaves the field alone; only 64-bit fields take the bits of the other sign.
namespace lumeris::brelko {

/// What messages call a kind of value.
std::string_view KindName(sql::Kind kind);

/// The printed form of a value; floats get an exponent from 1e+06 on.
std::string AsString(const sql::Value& value);

/// The value of a boolean, number, text, bytes or time field as it is, or of an optional one. Unsigned values keep
/// their bits. `ErrUnSupportedType` for other kinds.
Result<sql::Value> PlainValue(records::ConstRef field);

/// Stores a scanned value into a plain or optional destination, by way of its text where the kinds differ.
Result<> ConvertAssign(records::Ref destination, const sql::Value& source);

/// A scanned value as a key: an integer or a text as it is, bytes as the decimal integer that they spell.
Result<sql::Value> AsKind(const sql::Value& value);

/// Reads the text of a key into an integer or text field.
Result<> Str2PKValue(std::string_view text, records::Ref key);

/// The same as the value that a field of that type would have.
Result<sql::Value> Str2PK(std::string_view text, const records::Type& type);

/// Stores an integer, such as a new id, into an integer field or an optional one.
Result<> Int64ToIntValue(int64_t value, records::Ref field);

/// Read a decimal text into an integer field, and into a float field.
Result<> ParseIntegerInto(std::string_view digits, records::Ref field);
Result<> ParseFloatInto(std::string_view digits, records::Ref field);

/// Has `Result<> fill(records::Ref)` fill a new value, which becomes the optional's only if that succeeds.
template <class Fill>
Result<> SetThroughOptional(records::Ref optional, Fill fill) {
  const records::Type& type = *optional.type;
  const records::Box fresh(type);
  TRY(fill(records::Ref(type.element(), type.append(fresh.Get().value))));
  type.copy(optional.value, fresh.Get().value);
  return {};
}

}  // namespace lumeris::brelko
