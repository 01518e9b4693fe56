#include "base/crypto/pbkdf2_sha256.h"

// OpenSSL's own PBKDF2 spends most of its time copying digest contexts: each copy allocates, and counts a reference
// that all threads share. The context of its older interface is a plain struct.
#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/sha.h>

#include <cstdint>

#include "base/crypto/hash.h"
#include "base/crypto/library.h"
#include "base/text/byte_order.h"

namespace lumeris::crypto::library {
namespace {

/// A digest, in words so that it is quick to combine.
struct Block {
  uint64_t Words[SHA256_DIGEST_LENGTH / sizeof(uint64_t)];

  unsigned char* Data() { return reinterpret_cast<unsigned char*>(Words); }
  std::string_view Text() const { return {reinterpret_cast<const char*>(Words), sizeof(Words)}; }
};

/// HMAC under one key, whose two pads are hashed only once.
class KeyedHmac {
 public:
  explicit KeyedHmac(std::string_view key) : inner(Padded(key, 0x36)), outer(Padded(key, 0x5c)) {}

  Block Of(std::string_view message) const {
    Block code;
    SHA256_CTX state = inner;
    SHA256_Update(&state, message.data(), message.size());
    SHA256_Final(code.Data(), &state);
    state = outer;
    SHA256_Update(&state, code.Words, sizeof(code.Words));
    SHA256_Final(code.Data(), &state);
    return code;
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
    Block link = hmac.Of(numberedSalt);
    Block sum = link;
    for (int iteration = 1; iteration < iterations; iteration++) {
      link = hmac.Of(link.Text());
      for (size_t word = 0; word < std::size(sum.Words); word++) {
        sum.Words[word] ^= link.Words[word];
      }
    }
    key += sum.Text();
  }
  key.resize(size);
  return key;
}

}  // namespace lumeris::crypto::library
