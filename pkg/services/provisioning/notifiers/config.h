#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/json/value.h"

namespace lumeris::provisioning::notifiers {

struct NotificationFromConfig {
  std::string UID;
  int64_t OrgID = 0;  ///< Once the files are checked, 0 stands for an organisation that doesn't exist.
  std::string OrgName;
  std::string Name;
  std::string Type;
  bool SendReminder = false;
  bool DisableResolveMessage = false;
  std::string Frequency;
  bool IsDefault = false;
  json::Value Settings;
  std::map<std::string, std::string> SecureSettings;  ///< In the clear.
};

struct DeleteNotificationConfig {
  std::string UID;
  std::string Name;
  int64_t OrgID = 0;
  std::string OrgName;
};

struct NotificationsAsConfig {
  std::string Path;
  std::vector<NotificationFromConfig> Notifications;
  std::vector<DeleteNotificationConfig> DeleteNotifications;
};

/// Refuses a file with an entry that lacks its uid or name.
Result<NotificationsAsConfig> ParseNotificationConfig(std::string_view text);

}  // namespace lumeris::provisioning::notifiers
