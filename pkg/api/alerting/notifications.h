#pragma once

#include <map>
#include <optional>
#include <string>

#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace alerting { class AlertNotificationService; class Notifiers; }
namespace encryption { class Internal; }
namespace models { struct AlertNotification; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The notification channels of legacy alerting, and the kinds of notifiers that there are. Secure settings go in and
/// never come out.
class AlertNotificationsAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    alerting::AlertNotificationService& Notifications;
    const encryption::Internal& Encryption;
    const alerting::Notifiers& LegacyNotifiers;
    const alerting::Notifiers& UnifiedNotifiers;
  };

  explicit AlertNotificationsAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetAlertNotifiers(models::ReqContext& c) const;
  response::Response GetAlertNotificationLookup(models::ReqContext& c) const;
  response::Response GetAlertNotifications(models::ReqContext& c) const;
  response::Response GetAlertNotificationByID(models::ReqContext& c) const;
  response::Response GetAlertNotificationByUID(models::ReqContext& c) const;
  response::Response CreateAlertNotification(models::ReqContext& c) const;
  response::Response UpdateAlertNotification(models::ReqContext& c) const;
  response::Response UpdateAlertNotificationByUID(models::ReqContext& c) const;
  response::Response DeleteAlertNotification(models::ReqContext& c) const;
  response::Response DeleteAlertNotificationByUID(models::ReqContext& c) const;
  response::Response NotificationTest(models::ReqContext& c) const;

  using Found = Result<std::optional<models::AlertNotification>>;

  /// Adds the stored settings that the new ones lack. Not called without new ones, for then all stored ones stay.
  Result<> FillWithSecureSettingsData(const Context& ctx, const Found& stored,
                                      std::map<std::string, std::string>& settings) const;

  const Services services;
};

}  // namespace lumeris::api
