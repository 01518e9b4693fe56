/*
 * Fills the maps from which the encryption service picks an algorithm by name. Each call builds
 * new objects and hands them to the caller, who owns them. They carry their own copy of the number
 * of iterations and don't refer back to the provider.
 */
#include "pkg/services/encryption/provider/provider.h"

namespace lumeris::encryption::provider {
namespace {

class AesCfbCipher final : public Cipher {
 public:
  explicit AesCfbCipher(int keyIterations) : keyIterations(keyIterations) {}

  Result<std::string> Encrypt(const Context&, std::string_view payload, std::string_view secret) const override {
    return util::Encrypt(payload, secret, keyIterations);
  }

 private:
  const int keyIterations;
};

// Serves both algorithms: the name given at construction is passed on to util::DecryptAs with each
// payload.
class AesDecipher final : public Decipher {
 public:
  AesDecipher(std::string_view algorithm, int keyIterations) : algorithm(algorithm), keyIterations(keyIterations) {}

  Result<std::string> Decrypt(const Context&, std::string_view payload, std::string_view secret) const override {
    return util::DecryptAs(algorithm, payload, secret, keyIterations);
  }

 private:
  // A copy, so the decipher doesn't depend on how long the caller's text lives.
  const std::string algorithm;
  const int keyIterations;
};

}  // namespace

// Without "aes-gcm" here, the service refuses it as the configured algorithm but still opens
// payloads that are marked with it.
Ciphers Provider::ProvideCiphers() const {
  Ciphers ciphers;
  ciphers.emplace(util::AesCfb, std::make_unique<AesCfbCipher>(keyIterations));
  return ciphers;
}

Deciphers Provider::ProvideDeciphers() const {
  Deciphers deciphers;
  for (const std::string_view algorithm : {util::AesCfb, util::AesGcm}) {
    deciphers.emplace(algorithm, std::make_unique<AesDecipher>(algorithm, keyIterations));
  }
  return deciphers;
}

}  // namespace lumeris::encryption::provider
