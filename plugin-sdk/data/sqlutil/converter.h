#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/regex/regex.h"
#include "base/sql/types.h"
#include "base/sql/value.h"
#include "plugin-sdk/data/field.h"

namespace lumeris::sqlutil {

/// How the values of a column become the cells of a field.
struct FrameConverter {
  data::FieldType FieldType;
  /// Adds one row to the field. The value is never NULL: that is null in a nullable field, and an error in any other.
  ///
  /// It comes as the driver delivers it, a number mostly as a number, so that no text is made for a cell. Any number of
  /// tasks may call this at once.
  Result<> (*Append)(const sql::Value& value, const sql::Column& column, data::Field& field) = nullptr;
};

/// Takes numbers, times and texts, and turns them into what the field holds: a text is parsed, a time is written as
/// RFC 3339. What doesn't fit is an error, and a time without a zone is in UTC. Not for JSON fields.
FrameConverter ConverterTo(data::FieldType type);

/// A converter for the columns that it names, be it by the whole type in the server's words, by a part of that, or by
/// the column's name: `{.InputTypeName = "NUMERIC", .FrameConverter = ConverterTo(data::types::NullableFloat64)}`.
struct Converter {
  std::string InputTypeName;
  std::optional<regex::Regex> InputTypeRegex;
  std::string InputColumnName;
  sqlutil::FrameConverter FrameConverter;
  /// One such converter makes `FrameFromRows` go by the values alone, whatever the driver says about the columns.
  bool Dynamic = false;
};

}  // namespace lumeris::sqlutil
