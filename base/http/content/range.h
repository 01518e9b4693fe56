#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::http {

inline constexpr errors::Named ErrInvalidRange{"invalid range"};
inline constexpr errors::Named ErrNoOverlap{"invalid range: failed to overlap"};

/// A part of some content; never empty.
struct ByteRange {
  int64_t Start = 0;
  int64_t Length = 0;
};

/// The parts that a "Range" field asks for in content of `size` bytes (RFC 9110, section 14). None means "send it
/// all": for no field, another unit than bytes, empty content, and a list that would cost more than the whole.
Result<std::vector<ByteRange>> ParseRange(std::string_view field, int64_t size);

}  // namespace lumeris::http
