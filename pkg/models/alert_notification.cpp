#include "pkg/models/alert_notification.h"

namespace lumeris::models {

DESCRIBE(AlertNotification, FIELD(Id, .json = "id"), FIELD(Uid, .json = "-"), FIELD(OrgId, .json = "-"),
         FIELD(Name, .json = "name"), FIELD(Type, .json = "type"), FIELD(SendReminder, .json = "sendReminder"),
         FIELD(DisableResolveMessage, .json = "disableResolveMessage"), FIELD(Frequency, .json = "frequency"),
         FIELD(IsDefault, .json = "isDefault"), FIELD(Settings, .json = "settings"),
         FIELD(SecureSettings, .json = "secureSettings"), FIELD(Created, .json = "created"),
         FIELD(Updated, .json = "updated"));

}  // namespace lumeris::models
