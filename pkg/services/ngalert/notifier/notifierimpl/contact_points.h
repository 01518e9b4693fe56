#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "alertmanager/notify/integration.h"
#include "pkg/services/ngalert/notifier/channels/factory.h"
#include "pkg/services/ngalert/notifier/notifierimpl/services.h"

namespace lumeris::ngalert::definitions {
struct PostableApiReceiver;
struct PostableZephrinReceiver;
}  // namespace lumeris::ngalert::definitions

namespace lumeris::ngalert::notifier {

/// Builds the contact points of one organisation's configurations.
class ContactPointBuilder {
 public:
  /// All that it is given must outlive the contact points.
  ContactPointBuilder(const Services& services, const http::Client& client, int64_t orgID)
      : services(services), client(client), orgID(orgID) {}

  std::shared_ptr<const channels::Environment> EnvironmentWith(alertmanager::templates::Template tmpl) const;

  /// Fails with `InvalidReceiverError`.
  Result<std::unique_ptr<channels::NotificationChannel>> Build(
      const definitions::PostableZephrinReceiver& config,
      const std::shared_ptr<const channels::Environment>& environment) const;

  /// All receivers by their names, with their contact points. Receivers of one name are one.
  Result<std::map<std::string, alertmanager::notify::Receiver>> BuildAll(
      const std::vector<definitions::PostableApiReceiver>& receivers,
      const std::shared_ptr<const channels::Environment>& environment) const;

 private:
  Result<std::unique_ptr<channels::NotificationChannel>> TryBuild(
      const definitions::PostableZephrinReceiver& config,
      const std::shared_ptr<const channels::Environment>& environment) const;

  const Services& services;
  const http::Client& client;
  const int64_t orgID;
};

}  // namespace lumeris::ngalert::notifier
