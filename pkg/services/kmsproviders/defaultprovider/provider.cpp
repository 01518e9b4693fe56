/*
 * Encrypts and decrypts blobs by passing them on to the encryption service, together with the
 * secret key from the settings.
 */
#include "pkg/services/kmsproviders/defaultprovider/provider.h"

#include "pkg/services/encryption/encryption.h"
#include "pkg/setting/provider.h"

namespace lumeris::defaultprovider {
namespace {

class ZephrinProvider final : public secrets::Provider {
 public:
  ZephrinProvider(const setting::Provider& settings, const encryption::Internal& encryption)
      : settings(settings), encryption(encryption) {}

  Result<std::string> Encrypt(const Context& ctx, std::string_view blob) override {
    return encryption.Encrypt(ctx, blob, SecretKey(settings));
  }

  Result<std::string> Decrypt(const Context& ctx, std::string_view blob) override {
    // No record is kept of the key that a blob was encrypted with: once the setting changes, older
    // blobs are tried with the new key too.
    return encryption.Decrypt(ctx, blob, SecretKey(settings));
  }

 private:
  // Held by reference: both must outlive the providers that `New` returns.
  const setting::Provider& settings;
  const encryption::Internal& encryption;
};

}  // namespace

std::string SecretKey(const setting::Provider& settings) {
  return settings.KeyValue("security", "secret_key").Value();
}

std::unique_ptr<secrets::Provider> New(const setting::Provider& settings, const encryption::Internal& encryption) {
  return std::make_unique<ZephrinProvider>(settings, encryption);
}

}  // namespace lumeris::defaultprovider
