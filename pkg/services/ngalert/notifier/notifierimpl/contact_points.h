#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "alertmanager/notify/integration.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/notifier/channels/factory.h"
#include "pkg/services/ngalert/notifier/notifierimpl/services.h"

namespace lumeris::ngalert::definitions {
struct PostableApiReceiver;
struct PostableZephrinReceiver;
}  // namespace lumeris::ngalert::definitions

namespace lumeris::ngalert::notifier {

/// Whether the database has a contact point just as it is.
using IsStored = std::function<bool(const definitions::PostableZephrinReceiver& contactPoint)>;

/// Builds the contact points of one organisation's configurations.
class ContactPointBuilder {
 public:
  /// All that it is given must outlive the contact points.
  ContactPointBuilder(const Services& services, const http::Client& client, int64_t orgID)
      : services(services), client(client), orgID(orgID), logger(log::New("alertmanager").New("org", orgID)) {}

  std::shared_ptr<const channels::Environment> EnvironmentWith(alertmanager::templates::Template tmpl) const;

  /// Fails with `InvalidReceiverError`. While a secret can't be read, that is no failure: the contact point tries to
  /// read it with each message, and sends without it if it can.
  Result<std::unique_ptr<channels::NotificationChannel>> Build(
      const definitions::PostableZephrinReceiver& config,
      const std::shared_ptr<const channels::Environment>& environment) const;

  /// All receivers by their names, with their contact points. Receivers of one name are one. A contact point that can't
  /// be built is a failure, unless it `isStored`: then it is logged, and only its own notifications fail.
  Result<std::map<std::string, alertmanager::notify::Receiver>> BuildAll(
      const std::vector<definitions::PostableApiReceiver>& receivers,
      const std::shared_ptr<const channels::Environment>& environment, const IsStored& isStored) const;

 private:
  class LateContactPoint;

  /// Notes in `unread` why a secret is missing, if one is.
  Result<std::unique_ptr<channels::NotificationChannel>> TryBuild(
      const Context& ctx, const definitions::PostableZephrinReceiver& config,
      const std::shared_ptr<const channels::Environment>& environment, std::optional<Error>& unread) const;

  const Services& services;
  const http::Client& client;
  const int64_t orgID;
  const log::Logger logger;
};

}  // namespace lumeris::ngalert::notifier
