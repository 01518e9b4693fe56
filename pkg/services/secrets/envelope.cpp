/*
 * Splits and joins payloads that name their data key, and holds the parts of the envelope service
 * that need no knowledge of its storage. Parse and Payload are each other's reverse, and
 * LooksEmpty uses Parse to reach the inner text before judging it.
 */
#include "pkg/services/secrets/envelope.h"

#include "base/crypto/encoding.h"
#include "base/text/strings.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/util/encryption.h"

namespace lumeris::secrets {

Result<Envelope> Envelope::Parse(std::string_view payload) {
  // Skips the leading "#", which the caller has checked with Marks. Base64 has no "#", so the next
  // one ends the id even if more follow: "#YWJj#xyz" gives the id "abc" and the inner text "xyz".
  const auto [encodedID, inner, closed] = text::Cut(payload.substr(1), "#");
  if (!closed) {
    return errors::New("could not find valid key id in encrypted payload");
  }
  std::string id = TRY(crypto::Base64Decode(encodedID, crypto::Base64::StandardUnpadded));
  // The id is a copy, but Inner is a view into the payload, which must outlive the envelope.
  return Envelope{std::move(id), inner};
}

std::string Envelope::Payload() const {
  return text::Concat("#", crypto::Base64Encode(KeyID, crypto::Base64::StandardUnpadded), "#", Inner);
}

bool LooksEmpty(std::string_view payload) {
  if (Envelope::Marks(payload)) {
    const Result<Envelope> envelope = Envelope::Parse(payload);
    // If the envelope can't be parsed, the whole payload is judged instead.
    payload = envelope ? envelope->Inner : payload;
  }
  const Result<util::MarkedPayload> marked = util::CutAlgorithmMarker(payload);
  return payload.empty() || (marked && util::IsEmpty(marked->Algorithm, marked->Rest));
}

Result<SecureJsonData> EnvelopeService::EncryptJsonDataWithDBSession(const Context& ctx, const PlainJsonData& values,
                                                                     const EncryptionOptions& options,
                                                                     sqlstore::DBSession* session) {
  return encryption::EncryptEach(
      values, [&](std::string_view value) { return EncryptWithDBSession(ctx, value, options, session); });
}

Result<> EnvelopeService::InitProvidersIfNeeded(const featuremgmt::FeatureToggles& features,
                                                const log::Logger& logger) {
  // The flag is a negative one: while it is off, envelope encryption is on and there is nothing to
  // do here.
  if (!features.IsEnabled(featuremgmt::FlagDisableEnvelopeEncryption)) {
    return {};
  }
  logger.Info("Envelope encryption is not enabled but trying to init providers anyway...");
  Result<> loaded = InitProviders();
  if (!loaded) {
    logger.Error("Envelope encryption providers initialization failed", "error", loaded.Err());
  }
  return loaded;
}

}  // namespace lumeris::secrets
