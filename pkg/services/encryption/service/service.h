/*
 * Declares the encryption service that chooses its cipher by the setting and its decipher by the
 * payload. The maps are filled once in the constructor and stay constant, so calls share them
 * without a lock. Only the name of the algorithm can change later, and it is never stored here.
 */
#pragma once

#include <memory>

#include "pkg/infra/log/log.h"
#include "pkg/services/encryption/encryption.h"
#include "pkg/setting/provider.h"

namespace lumeris::usagestats {
class Service;
}

namespace lumeris::encryption::service {

/// Reads [security.encryption] algorithm whenever it needs it.
class Service final : public Internal, public setting::ReloadHandler {
 public:
  // Takes the maps and doesn't keep the provider, so a temporary one will do. The algorithm isn't
  // checked here; ProvideEncryptionService does that.
  Service(const Provider& provider, const setting::Provider& settings)
      : settings(settings), ciphers(provider.ProvideCiphers()), deciphers(provider.ProvideDeciphers()) {}

  Result<std::string> Encrypt(const Context& ctx, std::string_view payload, std::string_view secret) const override;
  Result<std::string> Decrypt(const Context& ctx, std::string_view payload, std::string_view secret) const override;

  Result<> Validate(const setting::Section& section) override;
  // Nothing to do, as the next Encrypt reads the setting anew.
  Result<> Reload(const setting::Section&) override { return {}; }

  /// Whether the algorithm can both write and read.
  Result<> CheckEncryptionAlgorithm(std::string_view algorithm) const;

 private:
  Result<std::string> EncryptAndMark(const Context& ctx, std::string_view payload, std::string_view secret) const;
  Result<std::string> DecryptAsMarked(const Context& ctx, std::string_view payload, std::string_view secret) const;

  // Not owned, and must outlive the service.
  const setting::Provider& settings;
  const Ciphers ciphers;
  const Deciphers deciphers;
  const log::Logger logger = log::New("encryption");
};

/// Fails when the configured algorithm is not one of the provider's.
Result<std::unique_ptr<Service>> ProvideEncryptionService(const Provider& provider, usagestats::Service& usageMetrics,
                                                          setting::Provider& settings);

}  // namespace lumeris::encryption::service
