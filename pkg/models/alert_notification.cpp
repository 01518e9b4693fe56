#include "pkg/models/alert_notification.h"

namespace lumeris::models {

DESCRIBE(AlertNotification, FIELD(Id, .json = "id"), FIELD(Uid, .json = "-"), FIELD(OrgId, .json = "-"),
         FIELD(Name, .json = "name"), FIELD(Type, .json = "type"), FIELD(SendReminder, .json = "sendReminder"),
         FIELD(DisableResolveMessage, .json = "disableResolveMessage"), FIELD(Frequency, .json = "frequency"),
         FIELD(IsDefault, .json = "isDefault"), FIELD(Settings, .json = "settings"),
         FIELD(SecureSettings, .json = "secureSettings"), FIELD(Created, .json = "created"),
         FIELD(Updated, .json = "updated"));

DESCRIBE(CreateAlertNotificationCommand, FIELD(Uid, .json = "uid"), FIELD(Name, .json = "name", .binding = "Required"),
         FIELD(Type, .json = "type", .binding = "Required"), FIELD(SendReminder, .json = "sendReminder"),
         FIELD(DisableResolveMessage, .json = "disableResolveMessage"), FIELD(Frequency, .json = "frequency"),
         FIELD(IsDefault, .json = "isDefault"), FIELD(Settings, .json = "settings"),
         FIELD(SecureSettings, .json = "secureSettings"), FIELD(OrgId, .json = "-"));

DESCRIBE(UpdateAlertNotificationCommand, FIELD(Id, .json = "id", .binding = "Required"), FIELD(Uid, .json = "uid"),
         FIELD(Name, .json = "name", .binding = "Required"), FIELD(Type, .json = "type", .binding = "Required"),
         FIELD(SendReminder, .json = "sendReminder"), FIELD(DisableResolveMessage, .json = "disableResolveMessage"),
         FIELD(Frequency, .json = "frequency"), FIELD(IsDefault, .json = "isDefault"),
         FIELD(Settings, .json = "settings", .binding = "Required"), FIELD(SecureSettings, .json = "secureSettings"),
         FIELD(OrgId, .json = "-"));

DESCRIBE(UpdateAlertNotificationWithUidCommand, FIELD(NewUid, .json = "uid"),
         FIELD(Name, .json = "name", .binding = "Required"), FIELD(Type, .json = "type", .binding = "Required"),
         FIELD(SendReminder, .json = "sendReminder"), FIELD(DisableResolveMessage, .json = "disableResolveMessage"),
         FIELD(Frequency, .json = "frequency"), FIELD(IsDefault, .json = "isDefault"),
         FIELD(Settings, .json = "settings", .binding = "Required"), FIELD(SecureSettings, .json = "secureSettings"),
         FIELD(Uid, .json = "-"), FIELD(OrgId, .json = "-"));

}  // namespace lumeris::models
