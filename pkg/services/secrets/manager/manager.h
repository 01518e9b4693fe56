#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "base/tasks/mutex.h"
#include "pkg/infra/log/log.h"
#include "pkg/infra/usagestats/usagestats.h"
#include "pkg/registry/registry.h"
#include "pkg/services/secrets/envelope.h"
#include "pkg/services/secrets/manager/cache.h"
#include "pkg/services/secrets/store.h"

namespace lumeris::encryption {
class Internal;
}
namespace lumeris::featuremgmt {
class FeatureToggles;
}
namespace lumeris::kmsproviders {
class Service;
}
namespace lumeris::setting {
class Provider;
}

namespace lumeris::secrets::manager {

struct Dependencies {
  secrets::Store& Store;
  const kmsproviders::Service& KMSProviders;
  const encryption::Internal& Encryption;
  const setting::Provider& Settings;
  const featuremgmt::FeatureToggles& Features;
  usagestats::Service& UsageStats;
  prom::Registry& Metrics;
  tasks::Clock& Clock;
};

/// `Run` sweeps the cache of data keys, and runs the providers that have work of their own.
class SecretsService final : public EnvelopeService, public registry::BackgroundService {
 public:
  Result<std::string> EncryptWithDBSession(const Context& ctx, std::string_view payload,
                                           const EncryptionOptions& options, sqlstore::DBSession* session) override;
  Result<std::string> Decrypt(const Context& ctx, std::string_view payload) override;
  Result<bool> IsEmpty(const Context& ctx, std::string_view payload) override;
  Result<> RotateDataKeys(const Context& ctx) override;
  Result<> ReEncryptDataKeys(const Context& ctx) override;
  Result<> InitProviders() override;
  Result<> Run(const Context& ctx) override;

  /// Empty until `InitProviders` has succeeded.
  const Providers& GetProviders() const;

 private:
  friend Result<std::unique_ptr<SecretsService>> ProvideSecretsService(const Dependencies& dependencies);

  explicit SecretsService(const Dependencies& dependencies);

  Result<> Start();
  bool EnvelopeEncryptionEnabled() const;
  Result<usagestats::Figures> UsageFigures() const;

  Result<std::string> EncryptInEnvelope(const Context& ctx, std::string_view payload, const std::string& scope);
  Result<std::string> DecryptEitherForm(const Context& ctx, std::string_view payload);

  /// What the encryption service needs to read a payload.
  struct Sealed {
    std::string_view Payload;
    std::string Key;
  };
  Result<Sealed> FindKey(const Context& ctx, std::string_view payload);

  // data_keys.cpp
  Result<PlainDataKey> CurrentDataKey(const Context& ctx, const std::string& label, const std::string& scope);
  Result<PlainDataKey> DataKeyByLabel(const Context& ctx, const std::string& label);
  Result<PlainDataKey> DataKeyById(const Context& ctx, const std::string& id);
  Result<PlainDataKey> NewDataKey(const Context& ctx, const std::string& label, const std::string& scope);
  Result<PlainDataKey> UnwrapAndCache(const Context& ctx, const DataKey& row, DataKeyCache::Generation since);

  const Dependencies services;
  const std::string secretKeyAtStart;
  const ProviderID currentProviderID;
  const std::shared_ptr<prom::CounterVec> operations;
  const log::Logger logger = log::New("secrets");

  DataKeyCache dataKeyCache;
  /// Keeps the choice or making of a current key apart from others and from rotations. Its holder may wait for the
  /// database's lock, so a transaction, which may have that lock, must never wait for this one.
  tasks::Mutex currentKeyMutex;

  std::once_flag providersOnce;
  std::atomic<bool> providersLoaded = false;
  Providers providers;  ///< Not to be read before `providersLoaded`, and never changed after.
};

/// Fails when envelope encryption is on and [security] encryption_provider names no provider.
Result<std::unique_ptr<SecretsService>> ProvideSecretsService(const Dependencies& dependencies);

}  // namespace lumeris::secrets::manager
