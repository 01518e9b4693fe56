/*
 * Maps the alerting records to their JSON keys and turns a stored notification channel into the
 * view that the API shows. NewAlertNotification copies the plain fields, has FormatShort write the
 * frequency as text, and reduces the secure settings to their names. The DESCRIBE tables then fix
 * the keys for requests and answers alike, so renaming a key changes the API even where the member
 * keeps its name.
 */
#include "pkg/api/dtos/alerting.h"

#include "base/text/format.h"

namespace lumeris::dtos {
namespace {

// Each remainder is taken before the next division, so 90 minutes gives 1, 30 and 0 and becomes
// "1h30m". Hours are the largest unit, and fractions of a second are cut off.
std::string FormatShort(Duration span) {
  using namespace std::chrono_literals;
  // Zero parts vanish, and so do negative ones: a negative span has no positive part and gives an
  // empty string.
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

DESCRIBE(AlertNotificationLookup, FIELD(Id, .json = "id"), FIELD(Uid, .json = "uid"), FIELD(Name, .json = "name"),
         FIELD(Type, .json = "type"), FIELD(IsDefault, .json = "isDefault"));

// Unlike the secureFields of the view, secureSettings carries the values themselves.
DESCRIBE(NotificationTestCommand, FIELD(ID, .json = "id,omitempty"), FIELD(Name, .json = "name"),
         FIELD(Type, .json = "type"), FIELD(SendReminder, .json = "sendReminder"),
         FIELD(DisableResolveMessage, .json = "disableResolveMessage"), FIELD(Frequency, .json = "frequency"),
         FIELD(Settings, .json = "settings"), FIELD(SecureSettings, .json = "secureSettings"));

DESCRIBE(AlertTestCommand, FIELD(Dashboard, .json = "dashboard", .binding = "Required"),
         FIELD(PanelId, .json = "panelId", .binding = "Required"));

DESCRIBE(EvalMatch, FIELD(Tags, .json = "tags,omitempty"), FIELD(Metric, .json = "metric"),
         FIELD(Value, .json = "value"));

DESCRIBE(AlertTestResultLog, FIELD(Message, .json = "message"), FIELD(Data, .json = "data"));

// EvalMatches goes out under the shorter key "matches".
DESCRIBE(AlertTestResult, FIELD(Firing, .json = "firing"), FIELD(State, .json = "state"),
         FIELD(ConditionEvals, .json = "conditionEvals"), FIELD(TimeMs, .json = "timeMs"),
         FIELD(Error, .json = "error,omitempty"), FIELD(EvalMatches, .json = "matches,omitempty"),
         FIELD(Logs, .json = "logs,omitempty"));

DESCRIBE(PauseAlertCommand, FIELD(AlertId, .json = "alertId"), FIELD(Paused, .json = "paused"));

DESCRIBE(PauseAllAlertsCommand, FIELD(Paused, .json = "paused"));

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
  // The encrypted value is never looked at: a key that is present counts as set.
  for (const auto& [key, encrypted] : channel.SecureSettings) {
    view.SecureFields[key] = true;
  }
  return view;
}

}  // namespace lumeris::dtos
