#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace lumeris {

/// Binary data, where a codec must tell it from text: a BLOB column, base64 in JSON. Elsewhere std::string holds bytes.
using Bytes = std::vector<uint8_t>;

inline Bytes ToBytes(std::string_view text) {
  return Bytes(text.begin(), text.end());
}

inline std::string_view AsText(const Bytes& bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

}  // namespace lumeris
