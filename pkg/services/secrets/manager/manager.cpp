/*
 * Encrypts and decrypts secrets with data keys whose ids travel in front of the payloads, while a
 * payload without that mark is read with the secret key itself. Encryption picks its key by a
 * label made of date, scope and provider; decryption goes by the id in the payload. Both look
 * through one cache over the store, so rotation and re-encryption change the stored keys first and
 * flush the cache afterwards. ProvideSecretsService hands out a service after Start has succeeded,
 * and Run then sweeps the cache until shutdown.
 */
#include "pkg/services/secrets/manager/manager.h"

#include "base/tasks/group.h"
#include "base/tasks/ticker.h"
#include "base/text/numbers.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/infra/metrics/metricutil/metricutil.h"
#include "pkg/services/encryption/encryption.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/kmsproviders/defaultprovider/provider.h"
#include "pkg/services/kmsproviders/kmsproviders.h"
#include "pkg/services/sqlstore/db_session.h"
#include "pkg/setting/provider.h"
#include "pkg/util/encryption.h"

namespace lumeris::secrets::manager {
namespace {

constexpr std::string_view SectionName = "security.encryption";

// The setting may be in quotes or lack a key name. Both forms end as the normalized id, which
// Start looks up among the providers.
ProviderID ConfiguredProvider(const setting::Provider& settings) {
  const std::string name = settings.KeyValue("security", "encryption_provider").MustString(kmsproviders::Default);
  return kmsproviders::NormalizeProviderID(ProviderID(std::string(ini::BareWord(name))));
}

Duration CleanupInterval(const setting::Provider& settings) {
  constexpr Duration Default = 1min;
  const Duration interval = settings.KeyValue(SectionName, "data_keys_cache_cleanup_interval").MustDuration(Default);
  // Zero and negative intervals fall back too, so the ticker in Run gets a positive period: "0s"
  // gives one minute.
  return interval > 0s ? interval : Default;
}

}  // namespace

Result<std::unique_ptr<SecretsService>> ProvideSecretsService(const Dependencies& dependencies) {
  // The constructor is private, which rules out make_unique. When Start fails, the half-started
  // service is destroyed here.
  std::unique_ptr<SecretsService> service(new SecretsService(dependencies));
  TRY(service->Start());
  return service;
}

// Later initializers read from services, which works because it is the first member declared. The
// counters start at zero so that each pairing of outcome and operation is exposed before its first
// use.
SecretsService::SecretsService(const Dependencies& dependencies)
    : services(dependencies),
      secretKeyAtStart(defaultprovider::SecretKey(services.Settings)),
      currentProviderID(ConfiguredProvider(services.Settings)),
      operations(metricutil::NewCounterVecStartingAtZero(
          {.Namespace = metrics::Namespace,
           .Name = "encryption_ops_total",
           .Help = "A counter for encryption operations"},
          {"success", "operation"}, {{"success", {"true", "false"}}, {"operation", {"encrypt", "decrypt"}}})),
      dataKeyCache(services.Settings.KeyValue(SectionName, "data_keys_cache_ttl").MustDuration(15min), services.Clock,
                   services.Metrics) {
  MUST(services.Metrics.Register(operations));
}

Result<> SecretsService::Start() {
  const bool enabled = EnvelopeEncryptionEnabled();
  // With envelopes off the providers stay unloaded, and a provider other than the default gets a
  // warning instead of an error, since encryption then uses the secret key.
  if (enabled) {
    TRY(InitProviders());
    if (!GetProviders().contains(currentProviderID)) {
      return errors::Format("missing configuration for current encryption provider %s", currentProviderID);
    }
  } else if (currentProviderID.String() != kmsproviders::Default) {
    logger.Warn("Changing encryption provider requires enabling envelope encryption feature");
  }
  logger.Info("Envelope encryption state", "enabled", enabled, "current provider", currentProviderID);
  // The callback keeps this, so it is registered after the last step that can fail; otherwise a
  // failed start would leave it pointing at a destroyed service.
  services.UsageStats.RegisterMetricsFunc([this](const Context&) { return UsageFigures(); });
  return {};
}

bool SecretsService::EnvelopeEncryptionEnabled() const {
  return !services.Features.IsEnabled(featuremgmt::FlagDisableEnvelopeEncryption);
}

Result<> SecretsService::InitProviders() {
  Result<> outcome;
  std::call_once(providersOnce, [&] {
    Result<Providers> provided = services.KMSProviders.Provide();
    outcome = provided.Status();
    providers = std::move(provided).Or({});
    // Set after the map is filled: this atomic store publishes the map to threads that call
    // GetProviders without a lock.
    providersLoaded = true;
  });
  return outcome;
}

const Providers& SecretsService::GetProviders() const {
  // Static because a reference is returned. Callers can iterate or search before the providers are
  // loaded and simply find nothing.
  static const Providers none;
  return providersLoaded ? providers : none;
}

Result<std::string> SecretsService::EncryptWithDBSession(const Context& ctx, std::string_view payload,
                                                         const EncryptionOptions& options,
                                                         sqlstore::DBSession* session) {
  if (!EnvelopeEncryptionEnabled()) {
    return services.Encryption.Encrypt(ctx, payload, secretKeyAtStart);
  }
  Result<std::string> encrypted =
      EncryptInEnvelope(session != nullptr ? ctx.With(sqlstore::ContextSessionKey, session) : ctx, payload, options());
  operations->With({text::FormatBool(encrypted.Ok()), "encrypt"}).Inc();
  return encrypted;
}

Result<std::string> SecretsService::EncryptInEnvelope(const Context& ctx, std::string_view payload,
                                                      const std::string& scope) {
  const std::string label = KeyLabel(scope, currentProviderID, services.Clock.Now());
  const Result<PlainDataKey> key = CurrentDataKey(ctx, label, scope);
  if (!key) {
    logger.Error("Failed to get current data key", "error", key.Err(), "label", label);
    return key.Err();
  }
  const Result<std::string> inner = services.Encryption.Encrypt(ctx, payload, key->Key);
  if (!inner) {
    logger.Error("Failed to encrypt secret", "error", inner.Err());
    return inner.Err();
  }
  // The id stays readable in front of the encrypted part, because FindKey needs it before it has a
  // key: id "id" gives "#aWQ#" and then the inner payload.
  return Envelope{key->ID, *inner}.Payload();
}

Result<std::string> SecretsService::Decrypt(const Context& ctx, std::string_view payload) {
  Result<std::string> decrypted = DecryptEitherForm(ctx, payload);
  // Counts failures from before the cipher as well, such as an empty payload or an absent key.
  // IsEmpty calls FindKey directly and leaves this counter alone.
  operations->With({text::FormatBool(decrypted.Ok()), "decrypt"}).Inc();
  if (!decrypted) {
    logger.Error("Failed to decrypt secret", "error", decrypted.Err());
  }
  return decrypted;
}

Result<std::string> SecretsService::DecryptEitherForm(const Context& ctx, std::string_view payload) {
  const Sealed sealed = TRY(FindKey(ctx, payload));
  return services.Encryption.Decrypt(ctx, sealed.Payload, sealed.Key);
}

Result<bool> SecretsService::IsEmpty(const Context& ctx, std::string_view payload) {
  const Sealed sealed = TRY(FindKey(ctx, payload));
  const util::MarkedPayload marked = TRY(util::CutAlgorithmMarker(sealed.Payload));
  // AES-CFB ciphertext is as long as its text, so a non-empty one is settled without decryption.
  // The key was looked up before this, so a lost key is an error here and not an answer.
  if (marked.Algorithm == util::AesCfb && !util::IsEmpty(marked.Algorithm, marked.Rest)) {
    return false;
  }
  return TRY(services.Encryption.Decrypt(ctx, sealed.Payload, sealed.Key)).empty();
}

// Sealed holds a view of the payload and not a copy, so the caller's bytes must outlive the
// result.
Result<SecretsService::Sealed> SecretsService::FindKey(const Context& ctx, std::string_view payload) {
  if (payload.empty()) {
    return errors::New("unable to decrypt empty payload");
  }
  if (!Envelope::Marks(payload)) {
    return Sealed{payload, defaultprovider::SecretKey(services.Settings)};
  }
  // Maintenance can load the providers while envelopes are off, and enveloped payloads are
  // readable from then on. The flag alone is therefore no reason to refuse.
  if (!EnvelopeEncryptionEnabled() && GetProviders().empty()) {
    return errors::New(
        "failed to decrypt a secret encrypted with envelope encryption: envelope encryption is disabled");
  }
  const Envelope envelope = TRY(Envelope::Parse(payload));
  const Result<PlainDataKey> key = DataKeyById(ctx, envelope.KeyID);
  if (!key) {
    logger.Error("Failed to lookup data key by id", "id", envelope.KeyID, "error", key.Err());
    return key.Err();
  }
  return Sealed{envelope.Inner, key->Key};
}

Result<> SecretsService::RotateDataKeys(const Context& ctx) {
  logger.Info("Data keys rotation triggered, acquiring lock...");
  // Held until return, so no current key is chosen or made between disabling the rows and flushing
  // the cache.
  const auto lock = TRY(currentKeyMutex.Lock(ctx));
  logger.Info("Data keys rotation started");
  if (Result<> disabled = services.Store.DisableDataKeys(ctx); !disabled) {
    logger.Error("Data keys rotation failed", "error", disabled.Err());
    return disabled;
  }
  // Must follow the change in the store: after an earlier flush, a key read in between would be
  // cached again as active.
  dataKeyCache.Flush();
  logger.Info("Data keys rotation finished successfully");
  return {};
}

Result<> SecretsService::ReEncryptDataKeys(const Context& ctx) {
  logger.Info("Data keys re-encryption triggered");
  TRY(InitProvidersIfNeeded(services.Features, logger));
  const Result<> done = services.Store.ReEncryptDataKeys(ctx, GetProviders(), currentProviderID);
  // Flushed before the outcome is checked, so that a failure part of the way leaves no entries
  // from before it.
  dataKeyCache.Flush();
  if (!done) {
    logger.Error("Data keys re-encryption failed", "error", done.Err());
    return done;
  }
  logger.Info("Data keys re-encryption finished successfully");
  return {};
}

Result<> SecretsService::Run(const Context& ctx) {
  tasks::Ticker ticker(services.Clock, CleanupInterval(services.Settings));
  tasks::Group group(ctx);
  for (const auto& [id, provider] : GetProviders()) {
    if (auto* background = dynamic_cast<BackgroundProvider*>(provider.get())) {
      group.Start([background](const Context& running) { return background->Run(running); });
    }
  }
  // The group's context ends when ctx does or when a background provider fails, and either one
  // stops the sweeping.
  while (ticker.Wait(group.GetContext())) {
    logger.Debug("Removing expired data keys from cache...");
    dataKeyCache.RemoveExpired();
    logger.Debug("Removing expired data keys from cache finished successfully");
  }
  logger.Debug("Lumeris is shutting down; stopping...");
  Result<> ended = group.Wait();
  // Cancellation is the normal end and counts as success; a provider's own failure is passed on.
  return ended.Is(ErrCanceled) ? Result<>() : ended;
}

Result<usagestats::Figures> SecretsService::UsageFigures() const {
  usagestats::Figures figures;
  figures["stats.encryption.envelope_encryption_enabled.count"] = EnvelopeEncryptionEnabled() ? 1 : 0;
  const std::string currentKind = TRY(currentProviderID.Kind());
  figures[text::Format("stats.encryption.current_provider.%s.count", currentKind)] = 1;

  std::map<std::string, int64_t> countByKind;
  for (const auto& [id, provider] : GetProviders()) {
    // Providers are counted by kind, without the key name: "secretKey.v1" and "secretKey.v2" would
    // give a count of 2 for secretKey. An id that has no kind fails the whole report.
    countByKind[TRY(id.Kind())]++;
  }
  for (const auto& [kind, count] : countByKind) {
    figures[text::Format("stats.encryption.providers.%s.count", kind)] = count;
  }
  return figures;
}

}  // namespace lumeris::secrets::manager
