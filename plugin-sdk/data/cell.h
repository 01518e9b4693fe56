#pragma once

// The C++ types behind the field types. An element is one of the fourteen kinds of value; a cell is what a row of a
// field holds: an element, or in a nullable field an `Optional` of one.

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/time/time.h"
#include "plugin-sdk/data/field_type.h"
#include "plugin-sdk/data/optional.h"

namespace lumeris::data {

/// The text of a JSON document, neither parsed nor checked. Copies share the bytes.
class RawMessage {
 public:
  RawMessage() = default;
  explicit RawMessage(std::string text)
      : bytes(text.empty() ? nullptr : std::make_shared<std::string>(std::move(text))) {}

  std::string_view String() const { return bytes ? std::string_view(*bytes) : std::string_view(); }
  /// A change to them is seen through every copy.
  std::span<char> SharedBytes() const { return bytes ? std::span<char>(*bytes) : std::span<char>(); }

  friend bool operator==(const RawMessage& left, const RawMessage& right) { return left.String() == right.String(); }

 private:
  std::shared_ptr<std::string> bytes;
};

/// The type of the fields whose cells are of type C; no type when there are none.
template <class C>
inline constexpr FieldType FieldTypeOf{};

// clang-format off
template <> inline constexpr FieldType FieldTypeOf<int8_t> = types::Int8;
template <> inline constexpr FieldType FieldTypeOf<int16_t> = types::Int16;
template <> inline constexpr FieldType FieldTypeOf<int32_t> = types::Int32;
template <> inline constexpr FieldType FieldTypeOf<int64_t> = types::Int64;
template <> inline constexpr FieldType FieldTypeOf<uint8_t> = types::Uint8;
template <> inline constexpr FieldType FieldTypeOf<uint16_t> = types::Uint16;
template <> inline constexpr FieldType FieldTypeOf<uint32_t> = types::Uint32;
template <> inline constexpr FieldType FieldTypeOf<uint64_t> = types::Uint64;
template <> inline constexpr FieldType FieldTypeOf<float> = types::Float32;
template <> inline constexpr FieldType FieldTypeOf<double> = types::Float64;
template <> inline constexpr FieldType FieldTypeOf<std::string> = types::String;
template <> inline constexpr FieldType FieldTypeOf<bool> = types::Bool;
template <> inline constexpr FieldType FieldTypeOf<Time> = types::Time;
template <> inline constexpr FieldType FieldTypeOf<RawMessage> = types::JSON;
// clang-format on

template <class E>
concept Element = FieldTypeOf<E>.Valid() && !FieldTypeOf<E>.Nullable();

template <Element E>
inline constexpr FieldType FieldTypeOf<Optional<E>> = FieldTypeOf<E>.NullableType();

template <class C>
concept Cell = FieldTypeOf<C>.Valid();

template <class E>
concept NumericElement = Element<E> && FieldTypeOf<E>.Numeric();

/// The element in a cell, or null. Lets one loop serve a plain field and its nullable twin.
template <Element E>
const E* ElementIn(const E& cell) {
  return &cell;
}

template <Element E>
const E* ElementIn(const Optional<E>& cell) {
  return cell.Get();
}

template <Cell C>
using ElementOf = std::remove_cvref_t<decltype(*ElementIn(std::declval<const C&>()))>;

/// Whether a list is one that `NewField` takes.
template <class List>
constexpr bool ValidFieldType(const List& /*values*/) {
  return requires {
    requires Cell<typename List::value_type> && std::same_as<List, std::vector<typename List::value_type>>;
  };
}

/// Calls `visit.operator()<E>()` with the element type of a plain or nullable field type, which must be valid.
template <class Visitor>
decltype(auto) VisitElementType(FieldType type, Visitor&& visit) {
  switch (type.NonNullableType().Number()) {
    case types::Int8.Number():
      return visit.template operator()<int8_t>();
    case types::Int16.Number():
      return visit.template operator()<int16_t>();
    case types::Int32.Number():
      return visit.template operator()<int32_t>();
    case types::Int64.Number():
      return visit.template operator()<int64_t>();
    case types::Uint8.Number():
      return visit.template operator()<uint8_t>();
    case types::Uint16.Number():
      return visit.template operator()<uint16_t>();
    case types::Uint32.Number():
      return visit.template operator()<uint32_t>();
    case types::Uint64.Number():
      return visit.template operator()<uint64_t>();
    case types::Float32.Number():
      return visit.template operator()<float>();
    case types::Float64.Number():
      return visit.template operator()<double>();
    case types::String.Number():
      return visit.template operator()<std::string>();
    case types::Bool.Number():
      return visit.template operator()<bool>();
    case types::Time.Number():
      return visit.template operator()<Time>();
    default:
      return visit.template operator()<RawMessage>();
  }
}

/// Like `VisitElementType`, but with the cell type.
template <class Visitor>
decltype(auto) VisitCellType(FieldType type, Visitor&& visit) {
  return VisitElementType(type, [&]<class E>() -> decltype(auto) {
    if (type.Nullable()) {
      return visit.template operator()<Optional<E>>();
    }
    return visit.template operator()<E>();
  });
}

}  // namespace lumeris::data
