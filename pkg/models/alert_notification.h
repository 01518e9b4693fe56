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

}  // namespace lumeris::models
