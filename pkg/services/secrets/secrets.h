#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/context/context.h"
#include "pkg/services/encryption/json_data.h"

namespace lumeris::secrets {

using encryption::PlainJsonData;
using encryption::SecureJsonData;

/// Names the scope of an encryption. Each scope has data keys of its own.
using EncryptionOptions = std::function<std::string()>;

/// The scope of everything that the server stores: `secrets.Encrypt(ctx, password, secrets::RootScope)`.
inline std::string RootScope() {
  return "root";
}

/// How the server stores secrets. A secret is encrypted with a data key, which lies in the database wrapped by a key
/// provider, and which the payload names: "#" base64(id) "#". There is a new data key every day and after a rotation.
/// With the toggle "disableEnvelopeEncryption" the server's secret key is used instead.
///
/// Payloads are raw bytes. Safe to use from any thread. A transaction that the context carries is joined; inside one
/// that it does not carry, don't encrypt, for a new data key may have to be written. Each value costs milliseconds.
/// Failures are logged here.
class Service {
 public:
  virtual ~Service() = default;

  virtual Result<std::string> Encrypt(const Context& ctx, std::string_view payload,
                                      const EncryptionOptions& options) = 0;

  /// Also reads what was encrypted with the server's secret key. Nothing is verified: a damaged payload may give wrong
  /// bytes instead of an error.
  virtual Result<std::string> Decrypt(const Context& ctx, std::string_view payload) = 0;

  /// Whether the plain text is empty. Hardly ever decrypts, and so costs little. Fails where `Decrypt` does for want of
  /// a key.
  virtual Result<bool> IsEmpty(const Context& ctx, std::string_view payload) = 0;

  Result<SecureJsonData> EncryptJsonData(const Context& ctx, const PlainJsonData& values,
                                         const EncryptionOptions& options);
  Result<PlainJsonData> DecryptJsonData(const Context& ctx, const SecureJsonData& values);

  /// `fallback` when the key is missing or its value can't be decrypted.
  std::string GetDecryptedValue(const Context& ctx, const SecureJsonData& values, const std::string& key,
                                std::string_view fallback);

  /// Retires all data keys. They still decrypt what they have encrypted.
  virtual Result<> RotateDataKeys(const Context& ctx) = 0;

  /// Wraps every data key anew with the current provider. Fails after all were tried if any is still as it was.
  virtual Result<> ReEncryptDataKeys(const Context& ctx) = 0;
};

/// Rewrites every secret in the database. Both operations go on past a row that fails, log it, and then return false.
class Migrator {
 public:
  virtual ~Migrator() = default;

  /// With the current data key.
  virtual Result<bool> ReEncryptSecrets(const Context& ctx) = 0;

  /// With the server's secret key. The data keys that nothing needs any more are deleted.
  virtual Result<bool> RollBackSecrets(const Context& ctx) = 0;
};

}  // namespace lumeris::secrets
