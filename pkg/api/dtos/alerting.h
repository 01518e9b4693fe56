#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "pkg/models/alert_notification.h"

/// The records that the API reads from requests and writes as answers.
namespace lumeris::dtos {

/// A notification channel of legacy alerting as the API shows it.
struct AlertNotification {
  int64_t Id = 0;
  std::string Uid;
  std::string Name;
  std::string Type;
  bool IsDefault = false;
  bool SendReminder = false;
  bool DisableResolveMessage = false;
  std::string Frequency;  ///< Such as "1h30m"; empty below one second.
  Time Created;
  Time Updated;
  simplejson::Json Settings;
  /// Which secure settings are set. Their values never leave the server.
  std::map<std::string, bool> SecureFields;
};
RECORD(AlertNotification);

AlertNotification NewAlertNotification(const models::AlertNotification& channel);

}  // namespace lumeris::dtos
