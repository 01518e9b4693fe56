/*
 * Fills in the secrets that a posted configuration leaves out, and encrypts and decrypts single
 * values. `LoadSecureSettings` matches contact points by uid with the latest stored configuration
 * of the organisation and copies over the decrypted settings that are missing. Stored values are
 * Base64 text around the encrypted bytes, so reading them takes two steps.
 */
#include "pkg/services/ngalert/notifier/notifierimpl/crypto.h"

#include "base/crypto/encoding.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"
#include "pkg/services/ngalert/notifier/notifierimpl/load.h"
#include "pkg/services/ngalert/store/alert_configurations.h"
#include "pkg/services/secrets/secrets.h"

namespace lumeris::ngalert::notifier {

Result<> AlertmanagerCrypto::LoadSecureSettings(const Context& ctx, int64_t orgID,
                                                std::vector<definitions::PostableApiReceiver>& receivers) {
  // Stays empty when nothing is stored or the stored text can't be loaded. New contact points then
  // still pass, but any with a uid is unknown. Other database errors end the call, since they
  // don't show that nothing is stored.
  definitions::PostableUserConfig stored;
  if (const Result<models::AlertConfiguration> row = configs.GetLatestAlertmanagerConfiguration(ctx, orgID); row) {
    if (Result<definitions::PostableUserConfig> config = Load(row->AlertmanagerConfiguration); config) {
      stored = std::move(*config);
    } else {
      logger.Warn("last known alertmanager configuration was invalid. Overwriting...", "err", config.Err());
    }
  } else if (!row.Err().Is(store::ErrAlertmanagerConfigurationNotFound)) {
    return errors::Format("failed to get latest configuration: %w", row.Err());
  }

  // Holds pointers into `stored`, which must stay unchanged while they are used.
  const std::map<std::string, const definitions::PostableZephrinReceiver*> known = stored.GetZephrinReceiverMap();
  for (definitions::PostableApiReceiver& receiver : receivers) {
    for (definitions::PostableZephrinReceiver& posted : receiver.ZephrinManagedReceivers) {
      // Without a uid the contact point is new and has no stored secrets.
      if (posted.UID.empty()) {
        continue;
      }
      const auto found = known.find(posted.UID);
      if (found == known.end()) {
        return errors::Of(UnknownReceiverError{posted.UID});
      }
      for (const auto& [name, value] : found->second->SecureSettings) {
        // Presence counts, not content: a setting posted as empty is kept. With "a" and "b" stored
        // and "a" posted, only "b" is added.
        if (!posted.SecureSettings.contains(name)) {
          posted.SecureSettings[name] = TRY_OR(
              Decrypt(ctx, value), errors::Format("failed to decrypt stored secure setting: %s: %w", name, error));
        }
      }
    }
  }
  return {};
}

// Adds no Base64 encoding, though `Decrypt` and `IsEmpty` expect it, so the result must be encoded
// before they can read it.
Result<std::string> AlertmanagerCrypto::Encrypt(const Context& ctx, std::string_view value) {
  return secrets.Encrypt(ctx, value, secrets::RootScope);
}

Result<std::string> AlertmanagerCrypto::Decrypt(const Context& ctx, std::string_view stored) const {
  return secrets.Decrypt(ctx, TRY(crypto::Base64Decode(stored)));
}

Result<bool> AlertmanagerCrypto::IsEmpty(const Context& ctx, std::string_view stored) const {
  return secrets.IsEmpty(ctx, TRY(crypto::Base64Decode(stored)));
}

}  // namespace lumeris::ngalert::notifier
