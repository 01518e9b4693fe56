#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/records/records.h"

namespace lumeris::data {

/// What a field holds: one of fourteen kinds of element, plain (an odd number) or nullable (the even number after it).
/// The default, 0, is no type. In JSON it is its item-type string.
class FieldType {
 public:
  static constexpr int Count = 28;

  constexpr FieldType() = default;
  constexpr explicit FieldType(int number) : number(number) {}

  constexpr int Number() const { return number; }

  constexpr bool Valid() const { return number >= 1 && number <= Count; }
  constexpr bool Nullable() const { return Valid() && number % 2 == 0; }
  constexpr bool Numeric() const { return number >= 1 && number <= 20; }
  constexpr bool Time() const { return number == 25 || number == 26; }
  constexpr bool JSON() const { return number == 27 || number == 28; }

  /// The nullable and the plain type of the same element. Both throw for a type that is not valid.
  constexpr FieldType NullableType() const { return FieldType(NonNullableType().number + 1); }
  constexpr FieldType NonNullableType() const {
    if (!Valid()) {
      FailUnsupported();
    }
    return FieldType(Nullable() ? number - 1 : number);
  }

  /// "float64", "*time.Time".
  std::string_view ItemTypeString() const;
  /// The form for messages: "[]float64", "[]*time.Time".
  std::string String() const;

  Result<> WriteJSON(json::Writer& writer) const;
  Result<> ReadJSON(json::Reader& reader);

  friend constexpr bool operator==(FieldType, FieldType) = default;

 private:
  [[noreturn]] void FailUnsupported() const;

  int number = 0;
};
RECORD(FieldType);

/// The type with this item-type string. Also knows "int", "float", "double", "boolean", "time" and "json".
std::optional<FieldType> FieldTypeFromItemTypeString(std::string_view text);

namespace types {
inline constexpr FieldType Int8{1}, NullableInt8{2};
inline constexpr FieldType Int16{3}, NullableInt16{4};
inline constexpr FieldType Int32{5}, NullableInt32{6};
inline constexpr FieldType Int64{7}, NullableInt64{8};
inline constexpr FieldType Uint8{9}, NullableUint8{10};
inline constexpr FieldType Uint16{11}, NullableUint16{12};
inline constexpr FieldType Uint32{13}, NullableUint32{14};
inline constexpr FieldType Uint64{15}, NullableUint64{16};
inline constexpr FieldType Float32{17}, NullableFloat32{18};
inline constexpr FieldType Float64{19}, NullableFloat64{20};
inline constexpr FieldType String{21}, NullableString{22};
inline constexpr FieldType Bool{23}, NullableBool{24};
inline constexpr FieldType Time{25}, NullableTime{26};
inline constexpr FieldType JSON{27}, NullableJSON{28};
}  // namespace types

}  // namespace lumeris::data
