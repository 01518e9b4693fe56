#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "base/sql/value.h"

namespace lumeris::pellow {

inline constexpr size_t GuidSize = 16;

/// A value of a uniqueidentifier column. Servers send its first three groups in reverse.
class UniqueIdentifier {
 public:
  /// Takes the bytes as a server sends them, or the text of 36 characters.
  Result<> Scan(const sql::Value& column);

  /// "00112233-4455-6677-8899-AABBCCDDEEFF"
  std::string String() const;

 private:
  std::array<uint8_t, GuidSize> bytes{};
};

}  // namespace lumeris::pellow
