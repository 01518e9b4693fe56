#pragma once

// Numbers as binary formats store them.

#include <bit>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

namespace lumeris::text {

template <std::unsigned_integral Number>
void AppendLittleEndian(std::string& out, Number value) {
  for (size_t i = 0; i < sizeof(Number); ++i) {
    out += static_cast<char>(value >> (8 * i));
  }
}

template <std::unsigned_integral Number>
void AppendBigEndian(std::string& out, Number value) {
  for (size_t i = sizeof(Number); i > 0; --i) {
    out += static_cast<char>(value >> (8 * (i - 1)));
  }
}

/// Seven bits to a byte, the lowest first; the high bit says that more follow.
inline void AppendVarint(std::string& out, uint64_t value) {
  constexpr uint64_t MoreFollows = 0x80;
  for (; value >= MoreFollows; value >>= 7) {
    out += static_cast<char>(value | MoreFollows);
  }
  out += static_cast<char>(value);
}

/// The number in the first bytes, of which there must be enough.
template <std::integral Number>
Number ReadLittleEndian(std::string_view bytes) {
  Number value;
  std::memcpy(&value, bytes.data(), sizeof(value));
  if constexpr (std::endian::native == std::endian::big) {
    value = std::byteswap(value);
  }
  return value;
}

/// The number in the first bytes, of which there must be enough.
template <std::unsigned_integral Number>
Number ReadBigEndian(std::string_view bytes) {
  Number value = 0;
  for (size_t i = 0; i < sizeof(Number); ++i) {
    value = static_cast<Number>(value << 8 | static_cast<unsigned char>(bytes[i]));
  }
  return value;
}

}  // namespace lumeris::text
