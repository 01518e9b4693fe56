#pragma once

#include "pkg/services/encryption/encryption.h"
#include "pkg/util/encryption.h"

namespace lumeris::encryption::provider {

/// "aes-cfb" in both directions; "aes-gcm" only to read what was written elsewhere.
class Provider final : public encryption::Provider {
 public:
  /// Any other number of iterations can't read what is stored. Fuzzers take a small one.
  explicit Provider(int keyIterations = util::KeyIterations) : keyIterations(keyIterations) {}

  Ciphers ProvideCiphers() const override;
  Deciphers ProvideDeciphers() const override;

 private:
  int keyIterations;
};

}  // namespace lumeris::encryption::provider
