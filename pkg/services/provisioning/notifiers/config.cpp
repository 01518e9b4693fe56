#include "pkg/services/provisioning/notifiers/config.h"

#include "base/text/strings.h"
#include "base/yaml/yaml.h"
#include "pkg/services/provisioning/utils/files.h"
#include "pkg/services/provisioning/values/values.h"

namespace lumeris::provisioning::notifiers {
namespace {

struct NotificationFromConfigV0 {
  values::StringValue UID;
  values::Int64Value OrgID;
  values::StringValue OrgName;
  values::StringValue Name;
  values::StringValue Type;
  values::BoolValue SendReminder;
  values::BoolValue DisableResolveMessage;
  values::StringValue Frequency;
  values::BoolValue IsDefault;
  values::JSONValue Settings;
  values::StringMapValue SecureSettings;
};

struct DeleteNotificationConfigV0 {
  values::StringValue UID;
  values::StringValue Name;
  values::Int64Value OrgID;
  values::StringValue OrgName;
};

struct NotificationsAsConfigV0 {
  std::vector<NotificationFromConfigV0> Notifications;
  std::vector<DeleteNotificationConfigV0> DeleteNotifications;
};

DESCRIBE(NotificationFromConfigV0, FIELD(UID), FIELD(OrgID, .yaml = "org_id"), FIELD(OrgName, .yaml = "org_name"),
         FIELD(Name), FIELD(Type), FIELD(SendReminder, .yaml = "send_reminder"),
         FIELD(DisableResolveMessage, .yaml = "disable_resolve_message"), FIELD(Frequency),
         FIELD(IsDefault, .yaml = "is_default"), FIELD(Settings), FIELD(SecureSettings, .yaml = "secure_settings"));
DESCRIBE(DeleteNotificationConfigV0, FIELD(UID), FIELD(Name), FIELD(OrgID, .yaml = "org_id"),
         FIELD(OrgName, .yaml = "org_name"));
DESCRIBE(NotificationsAsConfigV0, FIELD(Notifications, .yaml = "notifiers"),
         FIELD(DeleteNotifications, .yaml = "delete_notifiers"));

/// Adds a complaint for each name and uid that is missing in the entries.
template <class Entry>
void Complain(std::string_view kind, const std::vector<Entry>& entries, std::vector<std::string>& complaints) {
  for (size_t index = 0; index < entries.size(); ++index) {
    for (const auto& [field, value] :
         {std::pair("name", &entries[index].Name), std::pair("uid", &entries[index].UID)}) {
      if (value->empty()) {
        complaints.push_back(
            text::Format("%s alert notification item %d in configuration doesn't contain required field %s", kind,
                         index + 1, field));
      }
    }
  }
}

}  // namespace

Result<NotificationsAsConfig> ParseNotificationConfig(std::string_view text) {
  NotificationsAsConfigV0 document;
  TRY(yaml::Read(TRY(utils::ParseDocument(text)), document));
  NotificationsAsConfig config;
  for (const NotificationFromConfigV0& entry : document.Notifications) {
    config.Notifications.push_back({.UID = entry.UID.Value(),
                                    .OrgID = entry.OrgID.Value(),
                                    .OrgName = entry.OrgName.Value(),
                                    .Name = entry.Name.Value(),
                                    .Type = entry.Type.Value(),
                                    .SendReminder = entry.SendReminder.Value(),
                                    .DisableResolveMessage = entry.DisableResolveMessage.Value(),
                                    .Frequency = entry.Frequency.Value(),
                                    .IsDefault = entry.IsDefault.Value(),
                                    .Settings = entry.Settings.Value(),
                                    .SecureSettings = entry.SecureSettings.Value()});
  }
  for (const DeleteNotificationConfigV0& entry : document.DeleteNotifications) {
    config.DeleteNotifications.push_back({.UID = entry.UID.Value(),
                                          .Name = entry.Name.Value(),
                                          .OrgID = entry.OrgID.Value(),
                                          .OrgName = entry.OrgName.Value()});
  }
  std::vector<std::string> complaints;
  Complain("Added", config.Notifications, complaints);
  Complain("Deleted", config.DeleteNotifications, complaints);
  if (!complaints.empty()) {
    return errors::New(text::Join(complaints, "\n"));
  }
  return config;
}

}  // namespace lumeris::provisioning::notifiers
