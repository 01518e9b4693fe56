/*
 * Turns SQL Server's column values and errors into what the SQL engine hands on, with a converter
 * for each type that needs one and a general text for failed connections.
 */
#include "pkg/tsdb/mssql/result_transformer.h"

#include <array>

#include "base/text/strings.h"
#include "pellow/unique_identifier.h"

namespace lumeris::mssql {
namespace {

// Scan puts the stored bytes into the order in which identifiers are written. If it fails, nothing
// is pushed.
Result<> AppendUniqueIdentifier(const sql::Value& value, const sql::Column& /*column*/, data::Field& field) {
  pellow::UniqueIdentifier identifier;
  TRY(identifier.Scan(value));
  field.Push(identifier.String());
  return {};
}

}  // namespace

std::span<const sqlutil::Converter> MSSQLQueryResultTransformer::GetConverterList() const {
  // Static, because the returned span only points to the array.
  static const std::array<sqlutil::Converter, 4> converters{{
      {.InputTypeName = "MONEY", .FrameConverter = sqlutil::ConverterTo(data::types::NullableFloat64)},
      {.InputTypeName = "SMALLMONEY", .FrameConverter = sqlutil::ConverterTo(data::types::NullableFloat64)},
      {.InputTypeName = "DECIMAL", .FrameConverter = sqlutil::ConverterTo(data::types::NullableFloat64)},
      {.InputTypeName = "UNIQUEIDENTIFIER", .FrameConverter = {data::types::NullableString, AppendUniqueIdentifier}},
  }};
  return converters;
}

Error MSSQLQueryResultTransformer::TransformQueryError(const Error& error) const {
  if (!text::AsciiStartsWithFold(error.Text(), "unable to open tcp connection with host")) {
    return error;
  }
  // The caller gets a general text, so the cause is kept here.
  logger.Error("query error", "err", error);
  return sqleng::ErrConnectionFailed;
}

}  // namespace lumeris::mssql
