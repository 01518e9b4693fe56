/*
 * Derives numbers, texts and identifiers from the bytes of FillRandom. RandomBelow and
 * RandomFraction shape numbers that RandomUint64 takes from a supply kept per thread, while texts
 * and UUIDs start from fresh bytes on each call.
 */
#include "base/crypto/random.h"

#include <array>
#include <limits>
#include <utility>

#include "base/crypto/encoding.h"

namespace lumeris::crypto {

std::string RandomBytes(size_t count) {
  std::string bytes(count, '\0');
  FillRandom(std::as_writable_bytes(std::span(bytes)));
  return bytes;
}

uint64_t RandomUint64() {
  // A call of the library costs far more than the bytes that it makes.
  thread_local std::array<uint64_t, 512> supply;
  thread_local size_t left = 0;
  if (left == 0) {
    FillRandom(std::as_writable_bytes(std::span(supply)));
    left = supply.size();
  }
  // Counts down from the end of the supply and overwrites each number with 0 as it leaves, so that
  // no used value stays in memory here.
  return std::exchange(supply[--left], 0);
}

uint64_t RandomBelow(uint64_t bound) {
  if (bound == 0) {
    errors::Fail("crypto: no number is below 0");
  }
  // Without the lowest 2^64 mod bound draws, each remainder is equally frequent.
  const uint64_t surplus = (0 - bound) % bound;
  uint64_t draw = RandomUint64();
  // For a bound of 10, 2^64 mod 10 is 6, so draws of 0 to 5 are repeated. For a power of two the
  // surplus is 0 and the first draw counts.
  while (draw < surplus) {
    draw = RandomUint64();
  }
  return draw % bound;
}

double RandomFraction() {
  constexpr int Bits = std::numeric_limits<double>::digits;
  // A double holds 53 bits exactly, so the largest result is (2^53 - 1) / 2^53 and no rounding
  // reaches 1.
  return static_cast<double>(RandomUint64() >> (64 - Bits)) / static_cast<double>(uint64_t{1} << Bits);
}

std::string RandomText(size_t length, std::string_view alphabet) {
  if (alphabet.empty() || alphabet.size() > 256) {
    errors::Fail("crypto: an alphabet has 1 to 256 characters");
  }
  std::string text = RandomBytes(length);
  for (char& byte : text) {
    byte = alphabet[static_cast<unsigned char>(byte) % alphabet.size()];
  }
  return text;
}

std::string NewUuid() {
  std::string bytes = RandomBytes(16);
  bytes[6] = static_cast<char>((bytes[6] & 0x0F) | 0x40);  // version 4
  bytes[8] = static_cast<char>((bytes[8] & 0x3F) | 0x80);  // the variant of RFC 4122
  std::string uuid = HexEncode(bytes);
  // The positions include the dashes inserted before, so they must stay in ascending order.
  for (const size_t dash : {8U, 13U, 18U, 23U}) {
    uuid.insert(dash, 1, '-');
  }
  return uuid;
}

std::string NewShortId() {
  return RandomText(14, "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_-");
}

}  // namespace lumeris::crypto
