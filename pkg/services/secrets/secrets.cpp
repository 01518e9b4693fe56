/*
 * Extends the single-value operations of the service to whole maps of settings. Each method hands
 * a callback to the shared helpers of the encryption package, and the callback carries the context
 * and, for encryption, the scope into the virtual Encrypt or Decrypt.
 */
#include "pkg/services/secrets/secrets.h"

namespace lumeris::secrets {

Result<SecureJsonData> Service::EncryptJsonData(const Context& ctx, const PlainJsonData& values,
                                                const EncryptionOptions& options) {
  return encryption::EncryptEach(values, [&](std::string_view value) { return Encrypt(ctx, value, options); });
}

Result<PlainJsonData> Service::DecryptJsonData(const Context& ctx, const SecureJsonData& values) {
  return encryption::DecryptEach(values, [&](std::string_view value) { return Decrypt(ctx, value); });
}

std::string Service::GetDecryptedValue(const Context& ctx, const SecureJsonData& values, const std::string& key,
                                       std::string_view fallback) {
  return encryption::DecryptOne(values, key, fallback, [&](std::string_view value) { return Decrypt(ctx, value); });
}

}  // namespace lumeris::secrets
