/*
 * Chooses what is bound for a field when a row is written. `Value2Interface` asks a type's own
 * `ToDB` first and then goes by kind: optionals are unwrapped, times are formatted for the column,
 * collections and records go to their helpers, and the rest goes to `PlainValue`. For collections
 * and records the column's SQL type decides between raw bytes, JSON and a related row's key.
 */
#include "brelko/beans/convert.h"
#include "brelko/beans/field_value.h"
#include "brelko/beans/json.h"
#include "brelko/engine.h"
#include "brelko/error.h"

namespace lumeris::brelko {
namespace {

using records::ConstRef;
using records::Kind;

Result<sql::Value> CollectionValue(const Engine& engine, const Column& column, ConstRef field) {
  // Tested before the kind, so bytes in a text column become JSON too: "ab" is stored as `"YWI="`,
  // quotes included.
  if (column.SQLType.IsText()) {
    return TRY(EncodeJSON(engine, column, field));
  }
  if (!column.SQLType.IsBlob()) {
    return ErrUnSupportedType;
  }
  if (field.type->kind == Kind::Bytes) {
    return *static_cast<const Bytes*>(field.value);
  }
  if (IsByteArray(*field.type)) {
    return sql::Value::FromBytes({static_cast<const char*>(field.value), field.type->length(field.value)});
  }
  return sql::Value::FromBytes(TRY(EncodeJSON(engine, column, field)));
}

Result<sql::Value> RecordValue(Engine& engine, const Column& column, ConstRef field) {
  const records::Type& type = *field.type;
  // A JSON column takes the whole record, so `ToValue` is passed over there.
  if (type.hooks.ToValue != nullptr && !column.SQLType.IsJson()) {
    sql::Value value;
    TRY(type.hooks.ToValue(field.value, value));
    return value;
  }
  if (column.SQLType.IsJson() || type.kind == Kind::Opaque) {
    return TRY(EncodeJSON(engine, column, field));
  }
  const TablePtr related = TRY(engine.AutoMapType(type));
  if (related->PrimaryKeys.size() != 1) {
    return errors::Format("no primary key for col %v", column.Name);
  }
  // A record whose key is 7 is bound as 7.
  return PlainValue(related->PKColumns().front()->Field.In(field));
}

}  // namespace

// What a missing value becomes depends on the column: NULL for binary and JSON columns, the empty
// text for the others.
sql::Value ConvertedValue(const Column& column, std::optional<std::string> stored) {
  if (column.SQLType.IsBlob()) {
    return stored ? sql::Value::FromBytes(*stored) : sql::Value();
  }
  if (!stored && column.SQLType.IsJson()) {
    return {};
  }
  // Not NULL: tables declare such columns NOT NULL and still store absent documents in them.
  return std::move(stored).value_or("");
}

Result<sql::Value> Value2Interface(Engine& engine, const Column& column, ConstRef field) {
  const records::Type& type = *field.type;
  if (IsConversion(type)) {
    return ConvertedValue(column, TRY(type.hooks.ToDB(field.value)));
  }
  switch (type.kind) {
    case Kind::Optional:
      if (type.length(field.value) == 0) {
        // Passes on the optional itself, so the encoder sees that it is absent and writes JSON
        // `null` instead of binding NULL.
        return IsJSONCollection(type.element()) ? CollectionValue(engine, column, field) : sql::Value();
      }
      return Value2Interface(engine, column, {type.element(), type.at(field.value, 0)});
    case Kind::Time:
      return engine.FormatColTime(column, *static_cast<const Time*>(field.value));
    case Kind::Bytes:
    case Kind::Array:
    case Kind::List:
    case Kind::Map:
      return CollectionValue(engine, column, field);
    case Kind::Record:
    case Kind::Opaque:
      return RecordValue(engine, column, field);
    default:
      return PlainValue(field);
  }
}

Result<std::string> EncodeJSON(const Engine& engine, const Column& column, ConstRef field) {
  const records::Type& type = *field.type;
  const bool isCollection = type.kind == Kind::List || type.kind == Kind::Bytes || type.kind == Kind::Map;
  // The owner is tested before the tags are read, so a column without one goes straight to the
  // codec. An array is not among these kinds, as its length is fixed.
  if (isCollection && column.Field.Owner() != nullptr && column.Field.Tags().emptyAsNull &&
      type.length(field.value) == 0) {
    return "null";
  }
  Result<std::string> json = DefaultJSONCodec->Marshal(field);
  if (!json) {
    engine.Logger().Error(json.Err());
  }
  return json;
}

}  // namespace lumeris::brelko
