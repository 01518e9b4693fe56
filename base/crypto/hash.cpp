/*
 * Computes digests, HMACs, derived keys and checksums, largely by passing the data to OpenSSL and
 * zlib. Implementation turns an Algorithm into a digest that is fetched once and shared by the
 * one-shot functions and Hasher. Result strings get their full size beforehand, because the
 * libraries write straight into them. Failures of OpenSSL go through Require, so callers receive
 * no error value.
 */
#include "base/crypto/hash.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <zlib.h>

#include "base/crypto/encoding.h"
#include "base/crypto/library.h"
#include "base/crypto/pbkdf2_sha256.h"

namespace lumeris::crypto {
namespace {

using library::Input;
using library::Length;
using library::Output;
using library::Require;

using DigestContext = std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)>;

/// Fetched only once: given `EVP_sha256()` or its like, the library searches under a shared lock at every use.
template <const EVP_MD* (*Named)()>
const EVP_MD* Fetched() {
  // The static is initialised once, even when several threads arrive together. Each template
  // argument has its own instance and thus its own slot. The digest is not freed, so the pointer
  // stays valid as long as the process.
  static const EVP_MD* const fetched = EVP_MD_fetch(nullptr, EVP_MD_get0_name(Named()), nullptr);
  Require(fetched != nullptr, "finding a digest");
  return fetched;
}

const EVP_MD* Implementation(Algorithm algorithm) {
  switch (algorithm) {
    case Algorithm::Md5:
      return Fetched<EVP_md5>();
    case Algorithm::Sha1:
      return Fetched<EVP_sha1>();
    case Algorithm::Sha256:
      return Fetched<EVP_sha256>();
    case Algorithm::Sha384:
      return Fetched<EVP_sha384>();
    case Algorithm::Sha512:
      break;
  }
  // The switch has no default, so a compiler can warn about an enumerator without a case; one left
  // out would end up here as SHA-512.
  return Fetched<EVP_sha512>();
}

// The size comes from the digest itself: 16 bytes for MD5, 32 for SHA-256.
std::string RoomForDigest(const EVP_MD* implementation) {
  std::string room(static_cast<size_t>(EVP_MD_get_size(implementation)), '\0');
  return room;
}

DigestContext NewDigestContext() {
  DigestContext context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  Require(context != nullptr, "starting a digest");
  return context;
}

}  // namespace

std::string Digest(Algorithm algorithm, std::string_view data) {
  const EVP_MD* implementation = Implementation(algorithm);
  std::string digest = RoomForDigest(implementation);
  Require(EVP_Digest(Input(data), data.size(), Output(digest), nullptr, implementation, nullptr) == 1, "a digest");
  return digest;
}

std::string Md5Hex(std::string_view data) {
  return HexEncode(Digest(Algorithm::Md5, data));
}
std::string Sha1Hex(std::string_view data) {
  return HexEncode(Digest(Algorithm::Sha1, data));
}
std::string Sha256Hex(std::string_view data) {
  return HexEncode(Digest(Algorithm::Sha256, data));
}

// Defined here to keep OpenSSL's types out of the header.
struct Hasher::State {
  DigestContext Context = NewDigestContext();
};

Hasher::Hasher(Algorithm algorithm) : state(std::make_unique<State>()) {
  Require(EVP_DigestInit(state->Context.get(), Implementation(algorithm)) == 1, "starting a digest");
}

// These are defaulted here because unique_ptr can destroy a State only where the type is complete.
// A moved-from Hasher has no state: Update and Sum would follow a null pointer until another
// Hasher is assigned to it.
Hasher::Hasher(Hasher&&) noexcept = default;
Hasher& Hasher::operator=(Hasher&&) noexcept = default;
Hasher::~Hasher() = default;

void Hasher::Update(std::string_view data) {
  Require(EVP_DigestUpdate(state->Context.get(), Input(data), data.size()) == 1, "a digest");
}

std::string Hasher::Sum() const {
  // Finishing uses a context up, so a copy is finished.
  const DigestContext copy = NewDigestContext();
  Require(EVP_MD_CTX_copy_ex(copy.get(), state->Context.get()) == 1, "copying a digest");
  // The copy knows its digest, so Hasher need not store the algorithm.
  std::string digest = RoomForDigest(EVP_MD_CTX_get0_md(copy.get()));
  Require(EVP_DigestFinal_ex(copy.get(), Output(digest), nullptr) == 1, "finishing a digest");
  return digest;
}

std::string Hmac(Algorithm algorithm, std::string_view key, std::string_view data) {
  const EVP_MD* implementation = Implementation(algorithm);
  std::string code = RoomForDigest(implementation);
  // HMAC reports failure by a null pointer, unlike the EVP functions, which return 1 for success.
  Require(
      HMAC(implementation, Input(key), Length(key.size()), Input(data), data.size(), Output(code), nullptr) != nullptr,
      "HMAC");
  return code;
}

std::string Pbkdf2(Algorithm algorithm, std::string_view password, std::string_view salt, int iterations, size_t size) {
  // SHA-256 takes a path of its own, and both paths must yield the same PBKDF2 bytes for the same
  // input.
  if (algorithm == Algorithm::Sha256) {
    return library::Pbkdf2Sha256(password, salt, iterations, size);
  }
  std::string key(size, '\0');
  // Password and salt go in with their lengths, so zero bytes inside them count.
  Require(PKCS5_PBKDF2_HMAC(password.data(), Length(password.size()), Input(salt), Length(salt.size()), iterations,
                            Implementation(algorithm), Length(size), Output(key)) == 1,
          "PBKDF2");
  return key;
}

uint32_t Crc32(std::string_view data) {
  // Unlike crc32, crc32_z takes its length as a size_t, so long data needs no splitting.
  return static_cast<uint32_t>(crc32_z(0, Input(data), data.size()));
}

bool ConstantTimeEqual(std::string_view left, std::string_view right) {
  // The lengths must be compared first, as CRYPTO_memcmp reads equally many bytes from both sides.
  // It goes through all of them wherever they differ, while == may stop at the first difference.
  return left.size() == right.size() && CRYPTO_memcmp(Input(left), Input(right), left.size()) == 0;
}

}  // namespace lumeris::crypto
