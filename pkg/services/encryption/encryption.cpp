/*
 * Builds the operations on whole maps from the virtual Encrypt and Decrypt. Each method binds the
 * context and the secret into a lambda and leaves the walk over the map to the helpers of
 * json_data.
 */
#include "pkg/services/encryption/encryption.h"

namespace lumeris::encryption {

Result<SecureJsonData> Internal::EncryptJsonData(const Context& ctx, const PlainJsonData& values,
                                                 std::string_view secret) const {
  // Capturing by reference is enough, because EncryptEach calls the lambda only before it returns
  // and doesn't keep it.
  return EncryptEach(values, [&](std::string_view value) { return Encrypt(ctx, value, secret); });
}

Result<PlainJsonData> Internal::DecryptJsonData(const Context& ctx, const SecureJsonData& values,
                                                std::string_view secret) const {
  return DecryptEach(values, [&](std::string_view value) { return Decrypt(ctx, value, secret); });
}

std::string Internal::GetDecryptedValue(const Context& ctx, const SecureJsonData& values, const std::string& key,
                                        std::string_view fallback, std::string_view secret) const {
  return DecryptOne(values, key, fallback, [&](std::string_view value) { return Decrypt(ctx, value, secret); });
}

}  // namespace lumeris::encryption
