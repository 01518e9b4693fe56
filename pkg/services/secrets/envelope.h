#pragma once

#include <string>
#include <string_view>

#include "pkg/services/secrets/secrets.h"

namespace lumeris::featuremgmt {
class FeatureToggles;
}
namespace lumeris::log {
class Logger;
}
namespace lumeris::sqlstore {
class DBSession;
}

namespace lumeris::secrets {

/// A payload that names its data key: "#" base64(id) "#", then what the encryption service made with that key.
struct Envelope {
  std::string KeyID;
  std::string_view Inner;

  /// Any other payload was encrypted with the server's secret key.
  static bool Marks(std::string_view payload) { return payload.starts_with('#'); }

  /// Of a payload that `Marks` accepts.
  static Result<Envelope> Parse(std::string_view payload);

  std::string Payload() const;
};

/// Whether a payload is too short to hold any text. For one that can't be decrypted.
bool LooksEmpty(std::string_view payload);

/// The secrets service with what those need who rewrite stored secrets.
class EnvelopeService : public Service {
 public:
  Result<std::string> Encrypt(const Context& ctx, std::string_view payload, const EncryptionOptions& options) final {
    return EncryptWithDBSession(ctx, payload, options, nullptr);
  }

  /// With a session, data keys are read and made through it as if the context carried it.
  virtual Result<std::string> EncryptWithDBSession(const Context& ctx, std::string_view payload,
                                                   const EncryptionOptions& options, sqlstore::DBSession* session) = 0;
  Result<SecureJsonData> EncryptJsonDataWithDBSession(const Context& ctx, const PlainJsonData& values,
                                                      const EncryptionOptions& options, sqlstore::DBSession* session);

  /// Loads the key providers, which are otherwise missing while envelope encryption is off. Only the first call does
  /// anything, or can fail.
  virtual Result<> InitProviders() = 0;

  /// `InitProviders` while envelope encryption is off, with an account of it in the caller's log.
  Result<> InitProvidersIfNeeded(const featuremgmt::FeatureToggles& features, const log::Logger& logger);
};

}  // namespace lumeris::secrets
