#pragma once

#include <cstdint>

#include "base/records/records.h"

namespace lumeris::user {

/// The help items that a user has dismissed. The browser chooses the bits; the server only tests, sets and stores them.
struct HelpFlags1 {
  uint64_t Bits = 0;

  /// Whether any bit of `flag` is set.
  constexpr bool HasFlag(HelpFlags1 flag) const { return (Bits & flag.Bits) != 0; }
  constexpr void AddFlag(HelpFlags1 flag) { Bits |= flag.Bits; }

  bool operator==(const HelpFlags1&) const = default;
};
RECORD(HelpFlags1);

}  // namespace lumeris::user
