/*
 * Encrypts with the configured algorithm and marks the result with its name, and decrypts with
 * whatever algorithm the payload names. A changed setting therefore affects new payloads only. The
 * public Encrypt and Decrypt wrap private methods that do the work, so that each failure is logged
 * in one place. ProvideEncryptionService checks the setting before it hands out a service, and
 * Validate applies the same check to a section it is given.
 */
#include "pkg/services/encryption/service/service.h"

#include "pkg/infra/usagestats/usagestats.h"
#include "pkg/util/encryption.h"

namespace lumeris::encryption::service {
namespace {

constexpr std::string_view SectionName = "security.encryption";

// An absent key means "aes-cfb". A value in quotes, such as "\"aes-cfb\"", counts as the bare
// name.
std::string AlgorithmIn(const setting::Section& section) {
  return std::string(ini::BareWord(section.KeyValue("algorithm").MustString(util::AesCfb)));
}

std::string ConfiguredAlgorithm(const setting::Provider& settings) {
  return AlgorithmIn(settings.Section(SectionName));
}

void RegisterUsageMetrics(usagestats::Service& usageMetrics, const setting::Provider& settings) {
  // The setting is read when the figures are collected, so the name in the report follows a
  // change. The figure is always 1, and the algorithm is told by the metric's name. The lambda
  // holds a reference, so `settings` must outlive its use.
  usageMetrics.RegisterMetricsFunc([&settings](const Context&) -> Result<usagestats::Figures> {
    return usagestats::Figures{{text::Format("stats.encryption.%s.count", ConfiguredAlgorithm(settings)), 1}};
  });
}

}  // namespace

Result<std::string> Service::Encrypt(const Context& ctx, std::string_view payload, std::string_view secret) const {
  Result<std::string> encrypted = EncryptAndMark(ctx, payload, secret);
  if (!encrypted) {
    logger.Error("Encryption failed", "error", encrypted.Err());
  }
  return encrypted;
}

Result<std::string> Service::EncryptAndMark(const Context& ctx, std::string_view payload,
                                            std::string_view secret) const {
  // Read on each call, so a setting that went bad after the service was made fails here and not at
  // the start.
  const std::string algorithm = ConfiguredAlgorithm(settings);
  const auto cipher = ciphers.find(algorithm);
  if (cipher == ciphers.end()) {
    return errors::Format("no cipher available for algorithm '%s'", algorithm);
  }
  const std::string encrypted = TRY(cipher->second->Encrypt(ctx, payload, secret));
  // For "aes-cfb" the marker is "*YWVzLWNmYg*", 12 characters. DecryptAsMarked needs it to find
  // the decipher once the setting has changed.
  return util::AlgorithmMarker(algorithm) + encrypted;
}

Result<std::string> Service::Decrypt(const Context& ctx, std::string_view payload, std::string_view secret) const {
  Result<std::string> decrypted = DecryptAsMarked(ctx, payload, secret);
  if (!decrypted) {
    logger.Error("Decryption failed", "error", decrypted.Err());
  }
  return decrypted;
}

Result<std::string> Service::DecryptAsMarked(const Context& ctx, std::string_view payload,
                                             std::string_view secret) const {
  util::MarkedPayload marked = TRY(util::CutAlgorithmMarker(payload));
  // The marker "**" names nothing and is read as "aes-cfb", with a warning.
  if (marked.Algorithm.empty()) {
    logger.Warn("Encryption algorithm derivation found an empty string", "error", "");
    marked.Algorithm = util::AesCfb;
  }
  const auto decipher = deciphers.find(marked.Algorithm);
  if (decipher == deciphers.end()) {
    return errors::Format("no decipher available for algorithm '%s'", marked.Algorithm);
  }
  // The decipher gets only what follows the marker, since the marker is no part of what the cipher
  // wrote.
  return decipher->second->Decrypt(ctx, marked.Rest, secret);
}

// Judges the section that is passed in, not what `settings` holds.
Result<> Service::Validate(const setting::Section& section) {
  logger.Debug("Validating encryption config");
  return CheckEncryptionAlgorithm(AlgorithmIn(section));
}

Result<> Service::CheckEncryptionAlgorithm(std::string_view algorithm) const {
  // Both directions are needed, or the service would write what it can't read. "aes-gcm" has only
  // a decipher, so it fails.
  if (ciphers.contains(algorithm) && deciphers.contains(algorithm)) {
    return {};
  }
  const Error error = errors::New("no cipher registered for encryption algorithm configured");
  logger.Error("Wrong security encryption configuration", "algorithm", algorithm, "error", error);
  return error;
}

Result<std::unique_ptr<Service>> ProvideEncryptionService(const Provider& provider, usagestats::Service& usageMetrics,
                                                          setting::Provider& settings) {
  auto service = std::make_unique<Service>(provider, settings);
  // This goes before both registrations: a failure destroys the service, and a handler registered
  // by then would refer to a dead object.
  TRY(service->CheckEncryptionAlgorithm(ConfiguredAlgorithm(settings)));
  // Moving the unique_ptr to the caller leaves the object at its address, so the reference given
  // here stays good.
  settings.RegisterReloadHandler(SectionName, *service);
  RegisterUsageMetrics(usageMetrics, settings);
  return service;
}

}  // namespace lumeris::encryption::service
