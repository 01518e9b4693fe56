#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "pkg/models/alert_notification.h"

namespace lumeris::alerting {

struct GetAlertNotificationsQuery {
  std::string Name;
  int64_t Id = 0;
  int64_t OrgId = 0;
};

struct GetAlertNotificationsWithUidQuery {
  std::string Uid;
  int64_t OrgId = 0;
};

struct DeleteAlertNotificationCommand {
  int64_t Id = 0;
  int64_t OrgId = 0;
};

struct DeleteAlertNotificationWithUidCommand {
  std::string Uid;
  int64_t OrgId = 0;
};

struct NotificationTestCommand {
  int64_t OrgID = 0;
  int64_t ID = 0;
  std::string Name;
  std::string Type;
  simplejson::Json Settings;
  std::map<std::string, std::string> SecureSettings;  ///< In the clear.
};

/// The notification channels of legacy alerting. What is wrong with one is a `ValidationError`. Safe to use from any
/// thread.
class AlertNotificationService {
 public:
  virtual ~AlertNotificationService() = default;

  /// By name.
  virtual Result<std::vector<models::AlertNotification>> GetAllAlertNotifications(const Context& ctx,
                                                                                  int64_t orgID) = 0;

  // Nothing when there is none.

  virtual Result<std::optional<models::AlertNotification>> GetAlertNotifications(
      const Context& ctx, const GetAlertNotificationsQuery& query) = 0;
  virtual Result<std::optional<models::AlertNotification>> GetAlertNotificationsWithUid(
      const Context& ctx, const GetAlertNotificationsWithUidQuery& query) = 0;

  /// Succeeds when a channel can have these settings; creating one checks the same.
  virtual Result<> CheckSettings(const Context& ctx, const models::CreateAlertNotificationCommand& command) = 0;

  /// `models::ErrAlertNotificationWithSameNameExists` or `models::ErrAlertNotificationWithSameUIDExists` when the name
  /// or the uid is taken.
  virtual Result<models::AlertNotification> CreateAlertNotificationCommand(
      const Context& ctx, const models::CreateAlertNotificationCommand& command) = 0;

  // `models::ErrAlertNotificationNotFound` when there is none.

  virtual Result<> UpdateAlertNotification(const Context& ctx,
                                           const models::UpdateAlertNotificationCommand& command) = 0;
  virtual Result<> UpdateAlertNotificationWithUid(const Context& ctx,
                                                  const models::UpdateAlertNotificationWithUidCommand& command) = 0;
  virtual Result<> DeleteAlertNotification(const Context& ctx, const DeleteAlertNotificationCommand& command) = 0;
  /// Returns the id of the deleted channel.
  virtual Result<int64_t> DeleteAlertNotificationWithUid(const Context& ctx,
                                                         const DeleteAlertNotificationWithUidCommand& command) = 0;

  /// Sends the notification of an alert that is made up. `models::ErrSmtpNotConfigured` when it needs mail.
  virtual Result<> HandleNotificationTestCommand(const Context& ctx, const NotificationTestCommand& command) = 0;
};

}  // namespace lumeris::alerting
