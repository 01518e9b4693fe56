#pragma once

#include <cstdint>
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

  /// Those of one receiver, or of all without a name. They come by their names.
  Result<std::vector<definitions::EmbeddedContactPoint>> GetContactPoints(const Context& ctx, int64_t orgID,
                                                                          std::string_view name = {}) const;

  /// Answers what is stored; without a uid it gets one. Fails with `InvalidObjectSpecError`.
  Result<definitions::EmbeddedContactPoint> CreateContactPoint(const Context& ctx, int64_t orgID,
                                                               definitions::EmbeddedContactPoint contactPoint,
                                                               const models::Provenance& provenance) const;

  /// Replaces the one with that uid. Secrets that are "[REDACTED]" stay; those left out go. With another name it moves
  /// to that receiver, and the policies follow if it was alone. Fails with `InvalidObjectSpecError`,
  /// `ObjectNotFoundError`, or for somebody else's with what says so.
  Result<> UpdateContactPoint(const Context& ctx, int64_t orgID, definitions::EmbeddedContactPoint contactPoint,
                              const models::Provenance& provenance) const;

  /// Fails when a policy needs it. One that doesn't exist is no failure.
  Result<> DeleteContactPoint(const Context& ctx, int64_t orgID, std::string_view uid) const;

 private:
  /// With its secrets encrypted, as it is stored.
  Result<definitions::PostableZephrinReceiver> Encrypted(const Context& ctx,
                                                         definitions::EmbeddedContactPoint contactPoint) const;
  Result<std::string> Decrypt(const Context& ctx, std::string_view stored) const;
  /// A secret that can't be read counts as there, unless it is too short for one: people send back what they see.
  bool IsEmpty(const Context& ctx, std::string_view stored) const;
  /// In plain text, also where a secret lies among the other settings. Empty when there is none.
  Result<std::string> StoredSecret(const Context& ctx, const definitions::PostableZephrinReceiver& stored,
                                   const std::string& key) const;

  const Services services;
  const log::Logger logger = log::New("ngalert.provisioning.contact-points");
};

}  // namespace lumeris::ngalert::provisioning
