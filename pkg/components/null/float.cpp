#include "pkg/components/null/float.h"

#include <cmath>

#include "base/json/json.h"
#include "base/sql/value.h"
#include "base/text/numbers.h"

namespace lumeris::null {

DESCRIBE(Float, FIELD(Float64), FIELD(Valid));

std::string Float::String() const {
  return Valid ? text::FormatFixed(Float64, 3) : "null";
}

std::string Float::FullString() const {
  return Valid ? text::FormatFixed(Float64, 6) : "null";
}

std::string Float::MarshalText() const {
  return Valid ? text::FormatFloat(Float64, text::FloatLayout::Plain) : "";
}

Result<> Float::UnmarshalText(std::string_view text) {
  Valid = false;
  if (!text.empty() && text != "null") {
    *this = FloatFrom(TRY(text::ParseFloat(text)));
  }
  return {};
}

Result<> Float::WriteJSON(json::Writer& writer) const {
  return (Valid && std::isfinite(Float64) ? writer.Number(MarshalText()) : writer.Null()).Status();
}

Result<> Float::ReadJSON(json::Reader& reader) {
  const json::Kind kind = reader.Peek();
  const Result<> read = kind == json::Kind::Number ? json::Read(reader, Float64) : json::ReadWithoutHook(reader, *this);
  Valid = read.Ok() && kind != json::Kind::Null;
  return read;
}

Result<> Float::ToValue(sql::Value& value) const {
  value = Valid ? sql::Value(Float64) : sql::Value();
  return {};
}

Result<> Float::Scan(const sql::Value& source) {
  *this = {};
  if (!source.IsNull()) {
    *this = FloatFrom(TRY(source.ToFloat()));
  }
  return {};
}

}  // namespace lumeris::null
