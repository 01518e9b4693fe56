#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/components/simplejson/simplejson.h"

namespace lumeris::models {

/// A notification channel of legacy alerting: a row of the table "alert_notification".
struct AlertNotification {
  int64_t Id = 0;
  std::string Uid;
  int64_t OrgId = 0;
  std::string Name;
  std::string Type;  ///< The kind of notifier, such as "email".
  bool SendReminder = false;
  bool DisableResolveMessage = false;
  Duration Frequency{};  ///< Of the reminders.
  bool IsDefault = false;
  simplejson::Json Settings;
  std::map<std::string, Bytes> SecureSettings;  ///< Each value encrypted.
  Time Created;
  Time Updated;
};
RECORD(AlertNotification);

inline constexpr errors::Named ErrAlertNotificationNotFound{"alert notification not found"};
inline constexpr errors::Named ErrAlertNotificationWithSameNameExists{
    "alert notification with same name already exists"};
inline constexpr errors::Named ErrAlertNotificationWithSameUIDExists{"alert notification with same uid already exists"};

struct CreateAlertNotificationCommand {
  std::string Uid;  ///< Empty for a new one.
  std::string Name;
  std::string Type;
  bool SendReminder = false;
  bool DisableResolveMessage = false;
  std::string Frequency;  ///< Such as "1h30m".
  bool IsDefault = false;
  simplejson::Json Settings;
  std::map<std::string, std::string> SecureSettings;  ///< In the clear.

  // Not of the JSON form.
  int64_t OrgId = 0;
};
RECORD(CreateAlertNotificationCommand);

struct UpdateAlertNotificationCommand {
  int64_t Id = 0;
  std::string Uid;
  std::string Name;
  std::string Type;
  bool SendReminder = false;
  bool DisableResolveMessage = false;
  std::string Frequency;
  bool IsDefault = false;
  simplejson::Json Settings;
  std::map<std::string, std::string> SecureSettings;  ///< In the clear; when empty, the stored ones are kept.

  // Not of the JSON form.
  int64_t OrgId = 0;
};
RECORD(UpdateAlertNotificationCommand);

struct UpdateAlertNotificationWithUidCommand {
  std::string NewUid;  ///< Empty keeps `Uid`.
  std::string Name;
  std::string Type;
  bool SendReminder = false;
  bool DisableResolveMessage = false;
  std::string Frequency;
  bool IsDefault = false;
  simplejson::Json Settings;
  std::map<std::string, std::string> SecureSettings;  ///< In the clear; when empty, the stored ones are kept.

  // Not of the JSON form.
  std::string Uid;
  int64_t OrgId = 0;
};
RECORD(UpdateAlertNotificationWithUidCommand);

}  // namespace lumeris::models
