/*
 * Encrypts and decrypts payloads that carry their own salt and vector, so that only the passphrase
 * has to be kept elsewhere. Reading goes in two steps: the marker is cut off and names the
 * algorithm, then the remainder is split by fixed sizes, the key is derived from passphrase and
 * salt, and the cipher is run. Writing produces the unmarked form, which reading takes for
 * "aes-cfb".
 */
#include "pkg/util/encryption.h"

#include "base/crypto/aes.h"
#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/text/strings.h"

namespace lumeris::util {
namespace {

constexpr size_t SaltSize = 8;

// An unknown name gets the size of "aes-cfb", in line with how `DecryptAs` reads it.
size_t VectorSize(std::string_view algorithm) {
  return algorithm == AesGcm ? crypto::GcmNonceSize : crypto::AesBlockSize;
}

std::string KeyToBytes(std::string_view passphrase, std::string_view salt, int iterations) {
  constexpr size_t KeySize = 32;
  return crypto::Pbkdf2(crypto::Algorithm::Sha256, passphrase, salt, iterations, KeySize);
}

}  // namespace

// Base64 has no "*" among its digits, so the second star surely ends the name.
std::string AlgorithmMarker(std::string_view algorithm) {
  return text::Concat("*", crypto::Base64Encode(algorithm, crypto::Base64::StandardUnpadded), "*");
}

// `Rest` points into `payload`, which must outlive the result.
Result<MarkedPayload> CutAlgorithmMarker(std::string_view payload) {
  if (payload.empty()) {
    return errors::New("unable to derive encryption algorithm");
  }
  if (!text::ConsumePrefix(payload, "*")) {
    return MarkedPayload{std::string(AesCfb), payload};
  }
  const auto [encodedName, rest, closed] = text::Cut(payload, "*");
  if (!closed) {
    // The opening star is already gone from `payload` here, so "*" before an unmarked payload does
    // no harm.
    return MarkedPayload{std::string(AesCfb), payload};
  }
  std::string name = TRY(crypto::Base64Decode(encodedName, crypto::Base64::StandardUnpadded));
  return MarkedPayload{std::move(name), rest};
}

Result<std::string> Encrypt(std::string_view plaintext, std::string_view passphrase, int iterations) {
  // A salt of letters and digits can't be mistaken for a marker.
  const std::string salt = crypto::RandomText(SaltSize);
  const std::string iv = crypto::RandomBytes(crypto::AesBlockSize);
  if (plaintext.empty()) {
    return salt + iv;  // Deriving a key takes milliseconds.
  }
  const std::string ciphertext = TRY(crypto::AesCfbEncrypt(KeyToBytes(passphrase, salt, iterations), iv, plaintext));
  return text::Concat(salt, iv, ciphertext);
}

bool IsEmpty(std::string_view algorithm, std::string_view payload) {
  const size_t tagSize = algorithm == AesGcm ? crypto::GcmTagSize : 0;
  // With "aes-cfb" the limit is 8 + 16 = 24 bytes, with "aes-gcm" 8 + 12 + 16 = 36. Payloads too
  // short to be valid count as empty too.
  return payload.size() <= SaltSize + VectorSize(algorithm) + tagSize;
}

Result<std::string> DecryptAs(std::string_view algorithm, std::string_view payload, std::string_view passphrase,
                              int iterations) {
  if (payload.size() < SaltSize) {
    return errors::New("unable to compute salt");
  }
  const size_t ivSize = VectorSize(algorithm);
  if (payload.size() < SaltSize + ivSize) {
    return errors::New("payload too short");
  }
  // Spares the slow key derivation. "aes-gcm" can't take this way out: even an empty text has a
  // tag that must be verified.
  if (algorithm != AesGcm && payload.size() == SaltSize + ivSize) {
    return "";
  }
  const std::string key = KeyToBytes(passphrase, payload.substr(0, SaltSize), iterations);
  const std::string_view iv = payload.substr(SaltSize, ivSize);
  const std::string_view ciphertext = payload.substr(SaltSize + ivSize);
  return algorithm == AesGcm ? crypto::AesGcmOpen(key, iv, ciphertext) : crypto::AesCfbDecrypt(key, iv, ciphertext);
}

Result<std::string> Decrypt(std::string_view payload, std::string_view passphrase) {
  const MarkedPayload marked = TRY(CutAlgorithmMarker(payload));
  // Uses the default iterations; a payload encrypted with another count has to go through
  // `DecryptAs`.
  return DecryptAs(marked.Algorithm, marked.Rest, passphrase);
}

}  // namespace lumeris::util
