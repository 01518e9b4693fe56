#pragma once

#include <string>
#include <string_view>

namespace lumeris::crypto {

/// The 128-bit FNV-1a hash as 16 bytes, the most significant first. It shortens keys; it is no defence against
/// somebody who looks for a collision.
std::string Fnv1a128(std::string_view data);

}  // namespace lumeris::crypto
