#pragma once

#include <string>
#include <string_view>

#include "base/records/records.h"
#include "base/sql/value.h"

/// Conversions of keys and plain fields that need no column.
namespace lumeris::brelko {

/// The value of a boolean, number, text, bytes or time field as it is, or of an optional one. Unsigned values keep
/// their bits. `ErrUnSupportedType` for other kinds.
Result<sql::Value> PlainValue(records::ConstRef field);

/// A scanned value as a key: an integer or a text as it is, bytes as the decimal integer that they spell.
Result<sql::Value> AsKind(const sql::Value& value);

/// Reads the text of a key into an integer or text field.
Result<> Str2PKValue(std::string_view text, records::Ref key);

/// Reads the text of a key as the value that a field of that type would have.
Result<sql::Value> Str2PK(std::string_view text, const records::Type& type);

/// Stores an integer, such as a new id, into an integer field or an optional one.
Result<> Int64ToIntValue(int64_t value, records::Ref field);

}  // namespace lumeris::brelko
