#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/time/time.h"
#include "brelko/mapping/table.h"

/// The stored forms of fields: what is bound for a field of a bean, and how a column's text is read back into one.
namespace lumeris::brelko {

class Engine;

/// The argument that INSERT and UPDATE bind for a field: what its `ToDB` gives (an empty text if that gives nothing), a
/// time in the form of the column's type, JSON for lists and maps (null for an absent one), for a record of another
/// table that record's key, and NULL for any other absent optional.
Result<sql::Value> Value2Interface(Engine& engine, const Column& column, records::ConstRef field);

/// The value that a column stores for what a field's `ToDB` returned.
sql::Value ConvertedValue(const Column& column, std::optional<std::string> stored);

/// Reads the row with that key into `related`, a new record, and returns whether there is one.
using CascadeLoader = std::function<Result<bool>(records::Ref related, const sql::Value& key)>;

/// Decodes the text of a column that is not NULL into a field, which a failure leaves alone. A field that stands for
/// a row of another table is filled by `cascade`; an empty one means that cascading is off.
Result<> Bytes2Value(Engine& engine, const Column& column, records::Ref field, std::string_view bytes,
                     const CascadeLoader& cascade);

/// Fills a record field, or an optional one, with the row of its table that has the key. A zero key loads nothing.
Result<> LoadRelated(Engine& engine, records::Ref field, const sql::Value& key, const CascadeLoader& cascade);

/// Reads a stored time in the column's zone, or else the database's, and shows it in the engine's.
Result<Time> Str2Time(const Engine& engine, const Column& column, std::string_view text);

/// The JSON text of a field. A failure is also logged.
Result<std::string> EncodeJSON(const Engine& engine, const Column& column, records::ConstRef field);

/// Replaces a field by what the JSON text says; an empty text leaves it alone. A failure is also logged.
Result<> DecodeJSON(const Engine& engine, std::string_view json, records::Ref field);

/// Whether a type stores itself, through `FromDB` and `ToDB`.
inline bool IsConversion(const records::Type& type) {
  return type.hooks.FromDB != nullptr && type.hooks.ToDB != nullptr;
}

/// Whether a type is a list or map that is stored as JSON. An optional around it only tells absent from empty.
inline bool IsJSONCollection(const records::Type& type) {
  return (type.kind == records::Kind::List || type.kind == records::Kind::Map) && !IsConversion(type);
}

/// Whether a type is a fixed number of bytes, which a binary column holds as they are.
inline bool IsByteArray(const records::Type& type) {
  return type.kind == records::Kind::Array && &type.element() == &records::TypeOf<uint8_t>();
}

}  // namespace lumeris::brelko
