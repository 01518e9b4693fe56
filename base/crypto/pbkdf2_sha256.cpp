#include "base/crypto/pbkdf2_sha256.h"

// OpenSSL's own PBKDF2 spends most of its time copying digest contexts: each copy allocates, and counts a reference
// that all threads share. The context of its older interface is a plain struct.
#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/sha.h>

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <functional>

#include "base/crypto/hash.h"
#include "base/crypto/library.h"
#include "base/text/byte_order.h"

namespace lumeris::crypto::library {
namespace {

constexpr uint32_t BigEndian(uint32_t word) {
  return std::endian::native == std::endian::big ? word : std::byteswap(word);
}

/// The second of the two blocks that SHA-256 makes of a pad followed by a digest.
struct DigestBlock {
  uint32_t Digest[SHA256_DIGEST_LENGTH / sizeof(uint32_t)];
  uint32_t End = BigEndian(1U << 31);
  uint32_t Zeros[6] = {};
  uint32_t LengthInBits = BigEndian((SHA256_CBLOCK + SHA256_DIGEST_LENGTH) * 8);
};
static_assert(sizeof(DigestBlock) == SHA256_CBLOCK);

/// HMAC of digests under one key, whose two pads are hashed only once.
class KeyedHmac {
 public:
  explicit KeyedHmac(std::string_view key) : inner(Padded(key, 0x36)), outer(Padded(key, 0x5c)) {}

  /// Puts the HMAC of the block's digest in the digest's place.
  void Replace(DigestBlock& block) const {
    HashAfter(inner, block);
    HashAfter(outer, block);
  }

 private:
  static SHA256_CTX Padded(std::string_view key, char pad) {
    std::string block = key.size() > SHA256_CBLOCK ? Digest(Algorithm::Sha256, key) : std::string(key);
    block.resize(SHA256_CBLOCK);
    for (char& byte : block) {
      byte = static_cast<char>(byte ^ pad);
    }
    SHA256_CTX state;
    SHA256_Init(&state);
    SHA256_Update(&state, block.data(), block.size());
    return state;
  }

  static void HashAfter(SHA256_CTX pad, DigestBlock& block) {
    SHA256_Transform(&pad, reinterpret_cast<const unsigned char*>(&block));
    std::ranges::transform(pad.h, block.Digest, BigEndian);
  }

  const SHA256_CTX inner;
  const SHA256_CTX outer;
};

}  // namespace

std::string Pbkdf2Sha256(std::string_view password, std::string_view salt, int iterations, size_t size) {
  Require(iterations > 0, "PBKDF2");
  const KeyedHmac hmac(password);
  std::string key;
  for (uint32_t number = 1; key.size() < size; number++) {
    std::string numberedSalt(salt);
    text::AppendBigEndian(numberedSalt, number);
    DigestBlock link;
    std::memcpy(link.Digest, Hmac(Algorithm::Sha256, password, numberedSalt).data(), sizeof(link.Digest));
    DigestBlock sum = link;
    for (int iteration = 1; iteration < iterations; iteration++) {
      hmac.Replace(link);
      std::ranges::transform(sum.Digest, link.Digest, sum.Digest, std::bit_xor());
    }
    key.append(reinterpret_cast<const char*>(sum.Digest), sizeof(sum.Digest));
  }
  key.resize(size);
  return key;
}

}  // namespace lumeris::crypto::library
