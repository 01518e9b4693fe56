#include "pkg/services/ngalert/provisioning/contact_points.h"

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "pkg/services/ngalert/definitions/provisioning.h"
#include "pkg/services/ngalert/provisioning/configuration.h"
#include "pkg/services/ngalert/provisioning/errors.h"
#include "pkg/services/ngalert/store/provenances.h"
#include "pkg/services/secrets/envelope.h"
#include "pkg/util/shortid.h"

namespace lumeris::ngalert::provisioning {
namespace {

using definitions::EmbeddedContactPoint;
using definitions::PostableApiReceiver;
using definitions::PostableZephrinReceiver;
using models::Provenance;

using Receivers = std::vector<PostableApiReceiver>;

/// Stands for a secret that is stored.
constexpr std::string_view RedactedValue = "[REDACTED]";

EmbeddedContactPoint ToEmbedded(const PostableZephrinReceiver& stored) {
  return {.UID = stored.UID,
          .Name = stored.Name,
          .Type = stored.Type,
          .Settings = stored.Settings,
          .DisableResolveMessage = stored.DisableResolveMessage};
}

/// Refuses a new contact point that was copied from a shown one, and has "[REDACTED]" for a secret.
Result<> RequireSecrets(const EmbeddedContactPoint& contactPoint) {
  for (const std::string& key : contactPoint.SecretKeys().Or({})) {
    if (contactPoint.Settings.Get(key).MustString() == RedactedValue) {
      return InvalidObjectSpec(errors::Format("setting '%s' is '%s' in place of the secret", key, RedactedValue));
    }
  }
  return {};
}

/// Puts the contact point into the receiver whose name it has, which is made if there is none.
void Join(Receivers& receivers, PostableZephrinReceiver contactPoint) {
  PostableApiReceiver* receiver = FindNamed(receivers, contactPoint.Name);
  if (receiver == nullptr) {
    receiver = &receivers.emplace_back();
    receiver->Name = contactPoint.Name;
  }
  receiver->ZephrinManagedReceivers.push_back(std::move(contactPoint));
}

void ReplaceReferences(definitions::Route& policy, const std::string& oldName, const std::string& newName) {
  if (policy.Receiver == oldName) {
    policy.Receiver = newName;
  }
  for (definitions::Route& child : policy.Routes) {
    ReplaceReferences(child, oldName, newName);
  }
}

/// Puts the contact point in the place of the stored one with its uid, or moves it to the receiver of its new name.
void StitchReceiver(definitions::PostableApiAlertingConfig& config, PostableZephrinReceiver changed) {
  Receivers& receivers = config.Receivers;
  for (auto receiver = receivers.begin(); receiver != receivers.end(); ++receiver) {
    std::vector<PostableZephrinReceiver>& siblings = receiver->ZephrinManagedReceivers;
    const auto stored = std::ranges::find(siblings, changed.UID, &PostableZephrinReceiver::UID);
    if (stored == siblings.end()) {
      continue;
    }
    if (receiver->Name == changed.Name) {
      *stored = std::move(changed);
      return;
    }
    const bool isAlone = siblings.size() == 1;
    if (isAlone) {
      ReplaceReferences(*config.Route, receiver->Name, changed.Name);
    }
    if (isAlone && FindNamed(receivers, changed.Name) == nullptr) {
      receiver->Name = changed.Name;
      *stored = std::move(changed);
      return;
    }
    siblings.erase(stored);
    if (isAlone) {
      receivers.erase(receiver);
    }
    Join(receivers, std::move(changed));
    return;
  }
}

}  // namespace

Result<std::vector<EmbeddedContactPoint>> ContactPointService::GetContactPoints(const Context& ctx, int64_t orgID,
                                                                                std::string_view name) const {
  const CfgRevision revision = TRY(GetLastConfiguration(ctx, services.Stores, orgID));
  const std::map<std::string, Provenance> provenances =
      TRY(services.Stores.Provenances.GetProvenances(ctx, orgID, EmbeddedContactPoint::ResourceType()));
  std::vector<EmbeddedContactPoint> shown;
  for (const auto& [uid, stored] : revision.Cfg.GetZephrinReceiverMap()) {
    if (!name.empty() && name != stored->Name) {
      continue;
    }
    EmbeddedContactPoint& contactPoint = shown.emplace_back(ToEmbedded(*stored));
    if (const auto found = provenances.find(uid); found != provenances.end()) {
      contactPoint.Provenance = found->second;
    }
    for (const auto& [key, value] : stored->SecureSettings) {
      if (!IsEmpty(ctx, value)) {
        contactPoint.Settings.Set(key, RedactedValue);
      }
    }
    // Whoever posts a whole configuration may have put secrets among the other settings.
    for (const std::string& key : contactPoint.SecretKeys().Or({})) {
      if (!contactPoint.Settings.Get(key).MustString().empty()) {
        contactPoint.Settings.Set(key, RedactedValue);
      }
    }
  }
  std::ranges::stable_sort(shown, {}, &EmbeddedContactPoint::Name);
  return shown;
}

Result<EmbeddedContactPoint> ContactPointService::CreateContactPoint(const Context& ctx, int64_t orgID,
                                                                     EmbeddedContactPoint contactPoint,
                                                                     const Provenance& provenance) const {
  TRY_OR(contactPoint.Valid(services.NotificationServices), InvalidObjectSpec(error));
  CfgRevision revision = TRY(GetLastConfiguration(ctx, services.Stores, orgID));
  if (contactPoint.UID.empty()) {
    contactPoint.UID = util::GenerateShortUID();
  }
  const auto contactPoints = revision.Cfg.GetZephrinReceiverMap();
  if (const auto other = contactPoints.find(contactPoint.UID); other != contactPoints.end()) {
    return errors::Format(
        "receiver configuration with UID '%s' already exist in contact point '%s'. Please use unique identifiers for "
        "receivers across all contact points",
        contactPoint.UID, other->second->Name);
  }
  // Otherwise the server would no longer start with a file that it has accepted so far.
  if (provenance != models::ProvenanceFile) {
    TRY(RequireSecrets(contactPoint));
  }
  PostableZephrinReceiver encrypted = TRY(Encrypted(ctx, contactPoint));

  EmbeddedContactPoint created = ToEmbedded(encrypted);
  created.Settings = created.Settings.DeepCopy();
  for (const auto& [key, value] : encrypted.SecureSettings) {
    created.Settings.Set(key, RedactedValue);
  }
  created.Provenance = provenance;
  Join(revision.Cfg.AlertmanagerConfig.Receivers, std::move(encrypted));
  TRY(PersistConfig(ctx, services.Stores, revision, created, provenance));
  return created;
}

Result<> ContactPointService::UpdateContactPoint(const Context& ctx, int64_t orgID, EmbeddedContactPoint contactPoint,
                                                 const Provenance& provenance) const {
  if (contactPoint.Settings.IsZero()) {
    return InvalidObjectSpec(errors::New("settings should not be empty"));
  }
  CfgRevision revision = TRY(GetLastConfiguration(ctx, services.Stores, orgID));
  const auto contactPoints = revision.Cfg.GetZephrinReceiverMap();
  const auto stored = contactPoints.find(contactPoint.UID);
  if (stored == contactPoints.end()) {
    return errors::Format("%w: contact point with uid '%s' not found", ObjectNotFoundError, contactPoint.UID);
  }
  contactPoint.Settings = contactPoint.Settings.DeepCopy();
  std::map<std::string, std::string> kept;  // Stored secrets: encrypted anew under a wrong key, they would be lost.
  for (const std::string& key : TRY_OR(contactPoint.SecretKeys(), InvalidObjectSpec(error))) {
    const std::string given = contactPoint.Settings.Get(key).MustString();
    if (given == RedactedValue) {
      contactPoint.Settings.Set(key, TRY(StoredSecret(ctx, *stored->second, key)));
    }
    const auto secret = stored->second->SecureSettings.find(key);
    if (secret != stored->second->SecureSettings.end() &&
        (given == RedactedValue || IsSecret(ctx, secret->second, given))) {
      kept.insert(*secret);
    }
  }
  TRY_OR(contactPoint.Valid(services.NotificationServices), InvalidObjectSpec(error));
  const Provenance owner = TRY(services.Stores.Provenances.GetProvenance(ctx, contactPoint, orgID));
  if (!MayChange(owner, provenance)) {
    return errors::Format("cannot changed provenance from '%s' to '%s'", owner, provenance);
  }
  StitchReceiver(revision.Cfg.AlertmanagerConfig, TRY(Encrypted(ctx, contactPoint, kept)));
  return PersistConfig(ctx, services.Stores, revision, contactPoint, provenance);
}

Result<> ContactPointService::DeleteContactPoint(const Context& ctx, int64_t orgID, std::string_view uid) const {
  CfgRevision revision = TRY(GetLastConfiguration(ctx, services.Stores, orgID));
  Receivers& receivers = revision.Cfg.AlertmanagerConfig.Receivers;
  for (auto receiver = receivers.begin(); receiver != receivers.end();) {
    std::vector<PostableZephrinReceiver>& contactPoints = receiver->ZephrinManagedReceivers;
    const bool isInIt = std::erase_if(contactPoints, [&](const auto& each) { return each.UID == uid; }) > 0;
    if (!isInIt || !contactPoints.empty()) {
      ++receiver;
      continue;
    }
    const std::string name = receiver->Name;
    receiver = receivers.erase(receiver);
    if (FindNamed(receivers, name) == nullptr &&
        AnyPolicy(*revision.Cfg.AlertmanagerConfig.Route,
                  [&](const auto& policy) { return policy.Receiver == name; })) {
      return errors::Format("contact point '%s' is currently used by a notification policy", name);
    }
  }
  return PersistConfig(ctx, services.Stores, revision, EmbeddedContactPoint{.UID = std::string(uid)},
                       models::ProvenanceNone);
}

Result<PostableZephrinReceiver> ContactPointService::Encrypted(const Context& ctx, EmbeddedContactPoint contactPoint,
                                                               const std::map<std::string, std::string>& kept) const {
  std::map<std::string, std::string> secrets = TRY(contactPoint.ExtractSecrets());
  for (auto& [key, value] : secrets) {
    if (const auto stored = kept.find(key); stored != kept.end()) {
      value = stored->second;
      continue;
    }
    value = crypto::Base64Encode(TRY_OR(services.Secrets.Encrypt(ctx, value, secrets::RootScope),
                                        errors::Format("failed to encrypt secure settings: %w", error)));
  }
  return PostableZephrinReceiver{.UID = std::move(contactPoint.UID),
                                 .Name = std::move(contactPoint.Name),
                                 .Type = std::move(contactPoint.Type),
                                 .DisableResolveMessage = contactPoint.DisableResolveMessage,
                                 .Settings = std::move(contactPoint.Settings),
                                 .SecureSettings = std::move(secrets)};
}

Result<std::string> ContactPointService::Decrypt(const Context& ctx, std::string_view stored) const {
  return services.Secrets.Decrypt(ctx, TRY(crypto::Base64Decode(stored)));
}

bool ContactPointService::IsSecret(const Context& ctx, std::string_view stored, std::string_view value) const {
  const Result<std::string> known = Decrypt(ctx, stored);
  return known && crypto::ConstantTimeEqual(*known, value);
}

bool ContactPointService::IsEmpty(const Context& ctx, std::string_view stored) const {
  const std::string payload = crypto::Base64Decode(stored).Or(std::string(stored));
  const Result<bool> isEmpty = services.Secrets.IsEmpty(ctx, payload);
  if (!isEmpty.Ok()) {
    logger.Warn("decrypting value failed", "err", isEmpty.Err());
  }
  return isEmpty.Or(secrets::LooksEmpty(payload));
}

Result<std::string> ContactPointService::StoredSecret(const Context& ctx, const PostableZephrinReceiver& stored,
                                                      const std::string& key) const {
  if (const auto secret = stored.SecureSettings.find(key); secret != stored.SecureSettings.end()) {
    return TRY_OR(Decrypt(ctx, secret->second),
                  errors::Format("failed to decrypt stored secure setting: %s: %w", key, error));
  }
  return stored.Settings.Get(key).MustString();
}

}  // namespace lumeris::ngalert::provisioning
