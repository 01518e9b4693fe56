#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace lumeris::crypto {

/// The 128-bit FNV-1a hash as 16 bytes, the most significant first. It shortens keys; it is no defence against
/// somebody who looks for a collision.
std::string Fnv1a128(std::string_view data);

/// The 32-bit FNV-1 hash. To hash several texts as one, pass each result on as `hash` with the next text.
uint32_t Fnv1Hash32(std::string_view data, uint32_t hash = 0x811c9dc5);

/// The 64-bit FNV-1 and FNV-1a hashes, which take `hash` likewise.
uint64_t Fnv1Hash64(std::string_view data, uint64_t hash = 0xcbf29ce484222325);
uint64_t Fnv1aHash64(std::string_view data, uint64_t hash = 0xcbf29ce484222325);

}  // namespace lumeris::crypto
