#include "pkg/util/encryption.h"

#include "base/crypto/aes.h"
#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/text/strings.h"

namespace lumeris::util {
namespace {

constexpr size_t SaltSize = 8;

enum class Cipher { AesCfb, AesGcm };

std::string DeriveKey(std::string_view passphrase, std::string_view salt) {
  constexpr int Iterations = 10000;
  constexpr size_t KeySize = 32;
  return crypto::Pbkdf2(crypto::Algorithm::Sha256, passphrase, salt, Iterations, KeySize);
}

/// Takes the algorithm's marker off the payload, if it has one.
Result<Cipher> ConsumeMarker(std::string_view& payload) {
  if (payload.empty()) {
    return errors::New("unable to derive encryption algorithm");
  }
  if (!text::ConsumePrefix(payload, "*")) {
    return Cipher::AesCfb;
  }
  const auto [encodedName, rest, closed] = text::Cut(payload, "*");
  if (!closed) {
    return Cipher::AesCfb;
  }
  payload = rest;
  const std::string name = TRY(crypto::Base64Decode(encodedName, crypto::Base64::StandardUnpadded));
  return name == "aes-gcm" ? Cipher::AesGcm : Cipher::AesCfb;
}

}  // namespace

Result<std::string> Encrypt(std::string_view plaintext, std::string_view passphrase) {
  // A salt of letters and digits can't be mistaken for a marker.
  const std::string salt = crypto::RandomText(SaltSize);
  const std::string iv = crypto::RandomBytes(crypto::AesBlockSize);
  const std::string ciphertext = TRY(crypto::AesCfbEncrypt(DeriveKey(passphrase, salt), iv, plaintext));
  return text::Concat(salt, iv, ciphertext);
}

Result<std::string> Decrypt(std::string_view payload, std::string_view passphrase) {
  const Cipher cipher = TRY(ConsumeMarker(payload));
  if (payload.size() < SaltSize) {
    return errors::New("unable to compute salt");
  }
  const size_t ivSize = cipher == Cipher::AesGcm ? crypto::GcmNonceSize : crypto::AesBlockSize;
  if (payload.size() < SaltSize + ivSize) {
    return errors::New("payload too short");
  }
  const std::string key = DeriveKey(passphrase, payload.substr(0, SaltSize));
  const std::string_view iv = payload.substr(SaltSize, ivSize);
  const std::string_view ciphertext = payload.substr(SaltSize + ivSize);
  return cipher == Cipher::AesGcm ? crypto::AesGcmOpen(key, iv, ciphertext)
                                  : crypto::AesCfbDecrypt(key, iv, ciphertext);
}

}  // namespace lumeris::util
