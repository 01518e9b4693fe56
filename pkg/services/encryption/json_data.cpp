/*
 * Applies a transform to the values of a map and copies the keys unchanged, so the names of
 * settings stay readable beside their encrypted values.
 */
#include "pkg/services/encryption/json_data.h"

namespace lumeris::encryption {

Result<SecureJsonData> EncryptEach(const PlainJsonData& values, const Transform& encrypt) {
  SecureJsonData encrypted;
  for (const auto& [key, value] : values) {
    // TRY leaves the function on a failure, so the caller never gets a map that is only partly
    // encrypted.
    encrypted[key] = ToBytes(TRY(encrypt(value)));
  }
  return encrypted;
}

Result<PlainJsonData> DecryptEach(const SecureJsonData& values, const Transform& decrypt) {
  PlainJsonData decrypted;
  for (const auto& [key, value] : values) {
    decrypted[key] = TRY(decrypt(AsText(value)));
  }
  return decrypted;
}

std::string DecryptOne(const SecureJsonData& values, const std::string& key, std::string_view fallback,
                       const Transform& decrypt) {
  const auto found = values.find(key);
  // A value that decrypts to "" is a success and gives "", not the fallback.
  return found != values.end() ? decrypt(AsText(found->second)).Or(std::string(fallback)) : std::string(fallback);
}

}  // namespace lumeris::encryption
