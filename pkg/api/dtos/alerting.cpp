#include "pkg/api/dtos/alerting.h"

#include "base/text/format.h"

namespace lumeris::dtos {
namespace {

std::string FormatShort(Duration span) {
  using namespace std::chrono_literals;
  const auto part = [](int64_t count, std::string_view unit) {
    return count > 0 ? text::Format("%d%s", count, unit) : "";
  };
  return part(span / 1h, "h") + part(span % 1h / 1min, "m") + part(span % 1min / 1s, "s");
}

}  // namespace

DESCRIBE(AlertNotification, FIELD(Id, .json = "id"), FIELD(Uid, .json = "uid"), FIELD(Name, .json = "name"),
         FIELD(Type, .json = "type"), FIELD(IsDefault, .json = "isDefault"),
         FIELD(SendReminder, .json = "sendReminder"), FIELD(DisableResolveMessage, .json = "disableResolveMessage"),
         FIELD(Frequency, .json = "frequency"), FIELD(Created, .json = "created"), FIELD(Updated, .json = "updated"),
         FIELD(Settings, .json = "settings"), FIELD(SecureFields, .json = "secureFields"));

AlertNotification NewAlertNotification(const models::AlertNotification& channel) {
  AlertNotification view{
      .Id = channel.Id,
      .Uid = channel.Uid,
      .Name = channel.Name,
      .Type = channel.Type,
      .IsDefault = channel.IsDefault,
      .SendReminder = channel.SendReminder,
      .DisableResolveMessage = channel.DisableResolveMessage,
      .Frequency = FormatShort(channel.Frequency),
      .Created = channel.Created,
      .Updated = channel.Updated,
      .Settings = channel.Settings,
  };
  for (const auto& [key, encrypted] : channel.SecureSettings) {
    view.SecureFields[key] = true;
  }
  return view;
}

}  // namespace lumeris::dtos
