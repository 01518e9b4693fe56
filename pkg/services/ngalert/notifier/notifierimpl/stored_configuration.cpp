/*
 * Turns an organisation's stored alert manager configuration into the form that readers get, and
 * puts a posted one in its place. On the way out, secure settings shrink to flags and provenances
 * are merged in from their own store. On the way in, the latest stored row is the base of the
 * attempt: the guard compares its shown form with the post, its contact points supply the secrets
 * that the post leaves out, and its hash goes along with the save. If the hash no longer matches,
 * the attempt starts over from a fresh read.
 */
#include "pkg/services/ngalert/definitions/alertmanager_config.h"
#include "pkg/services/ngalert/notifier/notifierimpl/load.h"
#include "pkg/services/ngalert/notifier/notifierimpl/org_alertmanager.h"
#include "pkg/services/ngalert/notifier/notifierimpl/registry.h"
#include "pkg/services/ngalert/store/alert_configurations.h"
#include "pkg/services/ngalert/store/provenances.h"

namespace lumeris::ngalert::notifier {
namespace {

Result<definitions::GettableZephrinReceiver> ToGettable(const Context& ctx, const AlertmanagerCrypto& crypto,
                                                        definitions::PostableZephrinReceiver stored) {
  definitions::GettableZephrinReceiver shown{.UID = std::move(stored.UID),
                                             .Name = std::move(stored.Name),
                                             .Type = std::move(stored.Type),
                                             .DisableResolveMessage = stored.DisableResolveMessage,
                                             .Settings = std::move(stored.Settings)};
  for (const auto& [name, value] : stored.SecureSettings) {
    // Only a flag leaves this function, never the value, and an empty value gets no flag at all.
    // The type of the error matters: `TryToApply` tells an unreadable configuration from other
    // failures by it.
    if (!TRY_OR(crypto.IsEmpty(ctx, value),
                errors::Of(UnreadableConfigurationError{"failed to decrypt stored secure setting", error}))) {
      shown.SecureFields[name] = true;
    }
  }
  return shown;
}

Result<definitions::GettableUserConfig> ToGettable(const Context& ctx, const AlertmanagerCrypto& crypto,
                                                   definitions::PostableUserConfig stored) {
  definitions::GettableUserConfig shown;
  shown.TemplateFiles = std::move(stored.TemplateFiles);
  // Moves only the part that both forms share. The receivers belong to the derived type and stay
  // in `stored`, which is why the loop below can still take them from there.
  static_cast<definitions::Config&>(shown.AlertmanagerConfig) = std::move(stored.AlertmanagerConfig);
  for (definitions::PostableApiReceiver& receiver : stored.AlertmanagerConfig.Receivers) {
    definitions::GettableApiReceiver& shownReceiver = shown.AlertmanagerConfig.Receivers.emplace_back();
    shownReceiver.Name = std::move(receiver.Name);
    for (definitions::PostableZephrinReceiver& contactPoint : receiver.ZephrinManagedReceivers) {
      // One contact point with an unreadable secret fails the whole conversion, not just its own
      // entry.
      shownReceiver.ZephrinManagedReceivers.push_back(TRY(ToGettable(ctx, crypto, std::move(contactPoint))));
    }
  }
  return shown;
}

Result<> MergeProvenance(const Context& ctx, store::ProvisioningStore& provenances, int64_t orgID,
                         definitions::GettableUserConfig& config) {
  if (config.AlertmanagerConfig.Route) {
    definitions::Route& route = *config.AlertmanagerConfig.Route;
    route.Provenance = TRY(provenances.GetProvenance(ctx, route, orgID));
  }
  // One query fetches the provenances of all contact points, which are then matched by uid. A
  // contact point without an entry keeps the value it was made with.
  const auto ofContactPoints = TRY(provenances.GetProvenances(ctx, orgID, "contactPoint"));
  for (definitions::GettableApiReceiver& receiver : config.AlertmanagerConfig.Receivers) {
    for (definitions::GettableZephrinReceiver& contactPoint : receiver.ZephrinManagedReceivers) {
      if (const auto found = ofContactPoints.find(contactPoint.UID); found != ofContactPoints.end()) {
        contactPoint.Provenance = found->second;
      }
    }
  }
  config.TemplateFileProvenances = TRY(provenances.GetProvenances(ctx, orgID, "template"));
  config.AlertmanagerConfig.MuteTimeProvenances = TRY(provenances.GetProvenances(ctx, orgID, "muteTimeInterval"));
  return {};
}

using ContactPoints = std::map<std::string, const definitions::PostableZephrinReceiver*>;

/// A secure setting that a posted contact point leaves out, as it is stored.
struct KeptSecret {
  // Refers into the posted configuration, so its receivers and contact points must not be added,
  // removed or moved while a `KeptSecret` is in use.
  definitions::PostableZephrinReceiver& ContactPoint;
  std::string Name;
  std::string Value;
};

// Finds what the post leaves out by comparing names under the same uid. If "a" is stored with
// `url` and `token` and posted with `token` alone, the result is one entry: "a", `url` and the
// stored value, still encrypted. A name that is posted with an empty value counts as posted, so
// its stored value isn't kept.
std::vector<KeptSecret> KeptSecrets(const ContactPoints& stored,
                                    std::vector<definitions::PostableApiReceiver>& posted) {
  std::vector<KeptSecret> kept;
  for (definitions::PostableApiReceiver& receiver : posted) {
    for (definitions::PostableZephrinReceiver& contactPoint : receiver.ZephrinManagedReceivers) {
      // A contact point without a uid is new, though that of the default configuration has none either.
      const auto found = contactPoint.UID.empty() ? stored.end() : stored.find(contactPoint.UID);
      if (found == stored.end()) {
        continue;
      }
      for (const auto& [name, value] : found->second->SecureSettings) {
        if (!contactPoint.SecureSettings.contains(name)) {
          kept.push_back({contactPoint, name, value});
        }
      }
    }
  }
  return kept;
}

/// Whether a contact point, ready for the database, is stored with the same settings.
bool Has(const ContactPoints& stored, const definitions::PostableZephrinReceiver& contactPoint) {
  // Secure settings are compared in their encrypted form. A kept secret matches because it was
  // copied over unchanged, without a new encryption.
  const auto found = stored.find(contactPoint.UID);
  return found != stored.end() && found->second->Type == contactPoint.Type &&
         found->second->Settings == contactPoint.Settings &&
         found->second->SecureSettings == contactPoint.SecureSettings;
}

/// Refuses time zones that this machine doesn't know, unless the replaced configuration has them, too.
Result<> CheckZones(const definitions::Config& replaced, const definitions::Config& posted) {
  // Gathered over all stored intervals, regardless of their names, so an interval with an unknown
  // zone can be renamed, or its zone used in another one, without being refused.
  std::set<std::string> present;
  for (const alertmanager::config::MuteTimeInterval& timing : replaced.MuteTimeIntervals) {
    present.merge(timing.UnknownZones());
  }
  for (const alertmanager::config::MuteTimeInterval& timing : posted.MuteTimeIntervals) {
    for (const std::string& zone : timing.UnknownZones()) {
      if (!present.contains(zone)) {
        return errors::Format("mute time interval %q: unknown time zone %s", timing.Name, zone);
      }
    }
  }
  return {};
}

}  // namespace

Result<definitions::GettableUserConfig> Registry::GetAlertmanagerConfiguration(const Context& ctx, int64_t orgID) {
  // The cause stays wrapped in the error, so callers can still recognise it, for example when
  // there is no configuration yet.
  return ToGettable(ctx, TRY_OR(services.Configurations.GetLatestAlertmanagerConfiguration(ctx, orgID),
                                errors::Format("failed to get latest configuration: %w", error)));
}

Result<definitions::GettableUserConfig> Registry::ToGettable(const Context& ctx,
                                                             const models::AlertConfiguration& row) const {
  definitions::PostableUserConfig stored =
      TRY_OR(Load(row.AlertmanagerConfiguration),
             errors::Of(UnreadableConfigurationError{"failed to unmarshal alertmanager configuration", error}));
  // The namespace is needed: inside the class, the plain name finds the member `ToGettable` and
  // hides the free functions.
  definitions::GettableUserConfig shown = TRY(notifier::ToGettable(ctx, crypto, std::move(stored)));
  TRY(MergeProvenance(ctx, services.Provenances, row.OrgID, shown));
  return shown;
}

Result<> Registry::ApplyAlertmanagerConfiguration(const Context& ctx, int64_t orgID,
                                                  const definitions::PostableUserConfig& config,
                                                  const ConfigurationGuard& guard) {
  // Ends at the first result that isn't a hash mismatch, be it success or failure. `TryToApply`
  // takes its own copy of the configuration, so the secrets that one attempt encrypts or fills in
  // don't carry over into the next.
  while (true) {
    Result<> applied = TryToApply(ctx, orgID, config, guard);
    if (!applied.Is(store::ErrConfigurationHashMismatch)) {
      return applied;
    }
  }
}

Result<> Registry::TryToApply(const Context& ctx, int64_t orgID, definitions::PostableUserConfig config,
                              const ConfigurationGuard& guard) {
  const Result<models::AlertConfiguration> replaced =
      services.Configurations.GetLatestAlertmanagerConfiguration(ctx, orgID);
  // A missing configuration is no failure here: the post then becomes the organisation's first.
  if (!replaced && !replaced.Is(store::ErrAlertmanagerConfigurationNotFound)) {
    return errors::Format("failed to get latest configuration: %w", replaced.Err());
  }
  if (replaced && guard) {
    // The guard is asked only if there is a stored configuration that can be read. An unreadable
    // one can be replaced without it, while other failures, such as one of the provenance store,
    // end the attempt.
    if (const auto current = ToGettable(ctx, *replaced)) {
      TRY(guard(*current, config));
    } else if (current.Err().As<UnreadableConfigurationError>() == nullptr) {
      return current.Err();
    }
  }
  // Empty if nothing is stored or it can't be parsed. There are then no secrets to keep and no
  // unknown zones to tolerate. It must live as long as `storedContactPoints`, which holds pointers
  // into it.
  const definitions::PostableUserConfig stored =
      replaced ? Load(replaced->AlertmanagerConfiguration).Or({}) : definitions::PostableUserConfig();
  TRY_OR(CheckZones(stored.AlertmanagerConfig, config.AlertmanagerConfig),
         errors::Of(AlertmanagerConfigRejectedError{error}));

  const ContactPoints storedContactPoints = stored.GetZephrinReceiverMap();
  // Must come before the calls below work on the posted receivers, while an absent name still
  // means that the post left the setting out.
  std::vector<KeptSecret> kept = KeptSecrets(storedContactPoints, config.AlertmanagerConfig.Receivers);
  TRY(crypto.LoadSecureSettings(ctx, orgID, config.AlertmanagerConfig.Receivers));
  // Encrypts the posted secrets. The kept ones are encrypted already, so they go in only
  // afterwards.
  TRY_OR(config.ProcessConfig(
             ctx, [this](const Context& task, std::string_view value) { return crypto.Encrypt(task, value); }),
         errors::Format("failed to post process Alertmanager configuration: %w", error));
  // Decrypted and encrypted again under a wrong secret key, they would be lost for good.
  for (KeptSecret& secret : kept) {
    secret.ContactPoint.SecureSettings[secret.Name] = std::move(secret.Value);
  }
  // Holds references to locals of this function, so it is good only for the duration of the call
  // below.
  const auto isStored = [&](const auto& contactPoint) { return Has(storedContactPoints, contactPoint); };
  // The shared pointer keeps the alert manager alive until the call below is done, even if the
  // registry lets go of it meanwhile.
  const std::shared_ptr<OrgAlertmanager> alertmanager = Find(orgID);
  if (alertmanager == nullptr) {
    return ErrOrgAlertmanagerMissing;
  }
  // The hash names the row that the guard and the kept secrets were based on. It lets the save
  // fail when another post got in between, and the caller then tries again.
  if (const Result<> applied =
          alertmanager->SaveAndApplyConfig(ctx, config, replaced ? replaced->ConfigurationHash : "", isStored);
      !applied) {
    logger.Error("unable to save and apply alertmanager configuration", "err", applied.Err());
    return errors::Of(AlertmanagerConfigRejectedError{applied.Err()});
  }
  return {};
}

}  // namespace lumeris::ngalert::notifier
