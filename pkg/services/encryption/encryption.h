#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "base/context/context.h"
#include "pkg/services/encryption/json_data.h"

/// Encryption with a secret that the caller brings. Whoever only wants to store a secret takes `secrets::Service`.
/// Payloads and secrets are raw bytes. Everything here is safe to use from any thread.
namespace lumeris::encryption {

class Cipher {
 public:
  virtual ~Cipher() = default;

  virtual Result<std::string> Encrypt(const Context& ctx, std::string_view payload, std::string_view secret) const = 0;
};

class Decipher {
 public:
  virtual ~Decipher() = default;

  virtual Result<std::string> Decrypt(const Context& ctx, std::string_view payload, std::string_view secret) const = 0;
};

using Ciphers = std::map<std::string, std::unique_ptr<const Cipher>, std::less<>>;
using Deciphers = std::map<std::string, std::unique_ptr<const Decipher>, std::less<>>;

/// The algorithms, by their names.
class Provider {
 public:
  virtual ~Provider() = default;

  virtual Ciphers ProvideCiphers() const = 0;
  virtual Deciphers ProvideDeciphers() const = 0;
};

/// Encrypts with the configured algorithm, and names it in front of the payload: "*" base64(algorithm) "*". Each call
/// derives a key, which takes milliseconds. Failures are logged here.
class Internal {
 public:
  virtual ~Internal() = default;

  virtual Result<std::string> Encrypt(const Context& ctx, std::string_view payload, std::string_view secret) const = 0;

  /// A payload that names no algorithm is "aes-cfb", which verifies nothing: a wrong secret gives wrong bytes, not an
  /// error.
  virtual Result<std::string> Decrypt(const Context& ctx, std::string_view payload, std::string_view secret) const = 0;

  Result<SecureJsonData> EncryptJsonData(const Context& ctx, const PlainJsonData& values,
                                         std::string_view secret) const;
  Result<PlainJsonData> DecryptJsonData(const Context& ctx, const SecureJsonData& values,
                                        std::string_view secret) const;

  /// `fallback` when the key is missing or its value can't be decrypted.
  std::string GetDecryptedValue(const Context& ctx, const SecureJsonData& values, const std::string& key,
                                std::string_view fallback, std::string_view secret) const;
};

}  // namespace lumeris::encryption
