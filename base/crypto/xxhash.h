#pragma once

#include <cstdint>
#include <string_view>

namespace lumeris::crypto {

/// The XXH64 hash with seed 0: quick, and the same on every machine. It is no defence against somebody who looks for a
/// collision.
uint64_t XxHash64(std::string_view data);

}  // namespace lumeris::crypto
