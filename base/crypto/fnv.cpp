/*
 * Computes FNV hashes one byte at a time, relying on unsigned overflow as the modulo that the
 * algorithm asks for. The FNV-1 functions multiply before the XOR, the FNV-1a functions after it;
 * swapping the two steps gives the other hash.
 */
#include "base/crypto/fnv.h"

namespace lumeris::crypto {
namespace {

constexpr uint64_t Prime64 = 0x100000001b3;

}  // namespace

std::string Fnv1a128(std::string_view data) {
  using Wide = __uint128_t;
  // C++ has no 128-bit literals, so the constant is joined from two halves.
  constexpr Wide offsetBasis = (Wide{0x6c62272e07bb0142} << 64U) | 0x62b821756295c58d;
  constexpr Wide prime = (Wide{1} << 88U) | 0x13b;

  Wide hash = offsetBasis;
  for (const char byte : data) {
    // Without the cast, a negative char would be sign-extended and flip all the upper bits.
    hash = (hash ^ static_cast<unsigned char>(byte)) * prime;
  }
  std::string bytes;
  // Shifting from 120 down to 0 puts the highest byte first, whatever the byte order of the
  // machine.
  for (int shift = 120; shift >= 0; shift -= 8) {
    bytes += static_cast<char>(hash >> shift);
  }
  return bytes;
}

uint32_t Fnv1Hash32(std::string_view data, uint32_t hash) {
  constexpr uint32_t prime = 0x01000193;
  for (const char byte : data) {
    hash = (hash * prime) ^ static_cast<unsigned char>(byte);
  }
  return hash;
}

uint64_t Fnv1Hash64(std::string_view data, uint64_t hash) {
  for (const char byte : data) {
    hash = (hash * Prime64) ^ static_cast<unsigned char>(byte);
  }
  return hash;
}

uint64_t Fnv1aHash64(std::string_view data, uint64_t hash) {
  for (const char byte : data) {
    hash = (hash ^ static_cast<unsigned char>(byte)) * Prime64;
  }
  return hash;
}

}  // namespace lumeris::crypto
