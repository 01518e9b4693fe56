#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/models/provenance.h"
#include "pkg/services/ngalert/provisioning/stores.h"

// clang-format off
namespace lumeris::ngalert::definitions { struct EmbeddedContactPoint; struct PostableZephrinReceiver; }
namespace lumeris::secrets { class Service; }
namespace lumeris::setting { struct NotificationServicesSettings; }
// clang-format on

namespace lumeris::ngalert::provisioning {

/// The contact points. Each is one integration of the receiver whose name it has. Their secrets go in as plain text and
/// come out as "[REDACTED]". Safe to use from any thread.
class ContactPointService {
 public:
  struct Services {
    provisioning::Stores Stores;
    secrets::Service& Secrets;
    const setting::NotificationServicesSettings& NotificationServices;
  };

  explicit ContactPointService(const Services& services) : services(services) {}

  /// The contact points of the receiver `name`, or all without a name, sorted by their names.
  Result<std::vector<definitions::EmbeddedContactPoint>> GetContactPoints(const Context& ctx, int64_t orgID,
                                                                          std::string_view name = {}) const;

  /// Returns what is stored; without a uid it gets one. Fails with `InvalidObjectSpecError`, also when a secret is
  /// "[REDACTED]", unless the contact point comes from a file.
  Result<definitions::EmbeddedContactPoint> CreateContactPoint(const Context& ctx, int64_t orgID,
                                                               definitions::EmbeddedContactPoint contactPoint,
                                                               const models::Provenance& provenance) const;

  /// Replaces the contact point with that uid. Secrets that are "[REDACTED]" stay; those left out go. With another name
  /// it moves to that receiver, and so do the policies if its old one has no other contact point. Fails with
  /// `InvalidObjectSpecError` or `ObjectNotFoundError`, and if another provenance owns it.
  Result<> UpdateContactPoint(const Context& ctx, int64_t orgID, definitions::EmbeddedContactPoint contactPoint,
                              const models::Provenance& provenance) const;

  /// Fails when a policy needs it. One that doesn't exist is no failure.
  Result<> DeleteContactPoint(const Context& ctx, int64_t orgID, std::string_view uid) const;

 private:
  /// With its secrets encrypted, as it is stored. Those of `kept` stay as they were encrypted before.
  Result<definitions::PostableZephrinReceiver> Encrypted(const Context& ctx,
                                                         definitions::EmbeddedContactPoint contactPoint,
                                                         const std::map<std::string, std::string>& kept = {}) const;
  Result<std::string> Decrypt(const Context& ctx, std::string_view stored) const;
  bool IsSecret(const Context& ctx, std::string_view stored, std::string_view value) const;
  /// An unreadable secret counts as set unless too short for one: clients that don't see it would remove it on saving.
  bool IsEmpty(const Context& ctx, std::string_view stored) const;
  /// In plain text, also where a secret lies among the other settings. Empty when there is none.
  Result<std::string> StoredSecret(const Context& ctx, const definitions::PostableZephrinReceiver& stored,
                                   const std::string& key) const;

  const Services services;
  const log::Logger logger = log::New("ngalert.provisioning.contact-points");
};

}  // namespace lumeris::ngalert::provisioning
