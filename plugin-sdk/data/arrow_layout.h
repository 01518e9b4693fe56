#pragma once

// What the writer and the reader of Arrow files share. A file is:
//
//   "ARROW1", padding | messages, each with its body | end-of-stream mark | footer, its length | "ARROW1"
//
// and a message is the continuation mark, a length, and that many bytes of a FlatBuffer and padding.

#include <bit>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "plugin-sdk/data/cell.h"

namespace lumeris::data::ipc {

static_assert(std::endian::native == std::endian::little, "numbers are copied to and from files as they are");

inline constexpr std::string_view Magic = "ARROW1";
inline constexpr std::string_view ContinuationMark = "\xff\xff\xff\xff";

inline constexpr std::string_view NameKey = "name";
inline constexpr std::string_view RefIDKey = "refId";
inline constexpr std::string_view MetaKey = "meta";
inline constexpr std::string_view LabelsKey = "labels";
inline constexpr std::string_view ConfigKey = "config";

/// Every column has a validity bitmap and a buffer of values. For elements of variable length the values are 32-bit
/// offsets, one more than there are rows, into a third buffer.
template <class E>
concept VariableLength = std::same_as<E, std::string> || std::same_as<E, RawMessage>;

constexpr size_t BitmapSize(size_t rows) {
  return (rows + 7) / 8;
}

/// The bytes of a column's buffer of values.
template <Element E>
constexpr size_t ValuesSize(size_t rows) {
  if constexpr (VariableLength<E>) {
    return (rows + 1) * sizeof(int32_t);
  } else if constexpr (std::same_as<E, bool>) {
    return BitmapSize(rows);
  } else if constexpr (std::same_as<E, Time>) {
    return rows * sizeof(int64_t);
  } else {
    return rows * sizeof(E);
  }
}

}  // namespace lumeris::data::ipc
