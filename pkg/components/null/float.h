#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/records/records.h"

namespace lumeris::null {

/// A number that may be null, in JSON and in a database column. Null, or made by `FloatFrom`.
struct Float {
  constexpr Float() = default;  // Without this, `{100}` would be a null with a number in it.

  double Float64 = 0;
  bool Valid = false;

  bool IsZero() const { return !Valid; }

  /// "null", or the number with three and with six decimals.
  std::string String() const;
  std::string FullString() const;

  /// Empty, or the shortest form without an exponent. "null" reads as null too.
  std::string MarshalText() const;
  Result<> UnmarshalText(std::string_view text);

  /// A number without an exponent; null also for NaN and the infinities. An object of the two fields is read too.
  Result<> WriteJSON(json::Writer& writer) const;
  Result<> ReadJSON(json::Reader& reader);

  Result<> ToValue(sql::Value& value) const;
  Result<> Scan(const sql::Value& source);

  friend bool operator==(const Float&, const Float&) = default;
};
RECORD(Float);

constexpr Float FloatFrom(double number) {
  Float made;
  made.Float64 = number;
  made.Valid = true;
  return made;
}

}  // namespace lumeris::null
