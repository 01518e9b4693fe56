/*
 * Reports alerts to VictorOps as JSON events. The factory reads the settings once, and the
 * notifier keeps them unchanged. To notify, it gets the rule's URL, drops recoveries if the
 * channel does not resolve incidents automatically, and otherwise builds an event, marshals it and
 * passes it to the shared Send. The type of the event is worked out from the rule's state and its
 * severity tags.
 */
#include "base/json/json.h"
#include "base/tasks/clock.h"
#include "base/text/unicode.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"

namespace lumeris::alerting::notifiers {
namespace {

using json::Value;

struct VictoropsSettings {
  std::string URL;
  // Goes out unchanged as the message type when the rule has no data.
  std::string NoDataAlertType;
  bool AutoResolve = true;
};

class VictoropsNotifier final : public Notifier {
 public:
  VictoropsNotifier(const models::AlertNotification& channel, const NotifierServices& services,
                    VictoropsSettings settings)
      : Notifier(channel, services), settings(std::move(settings)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    const Rule& rule = evaluation.Rule;
    Log.Info("Executing victorops notification", "ruleId", rule.ID, "notification", Name);
    // The URL is required here: if it cannot be had, the notification fails, even for a recovery
    // that would be skipped below.
    const std::string ruleURL = TRY(RuleURL(ctx, *this, evaluation));
    // Skipping a recovery counts as success, so the caller gets no error although nothing was
    // sent.
    if (rule.State == models::AlertStateOK && !settings.AutoResolve) {
      Log.Info("Not alerting VictorOps", "state", rule.State, "auto resolve", settings.AutoResolve);
      return {};
    }
    const Value event = TRY(BuildEventPayload(evaluation, ruleURL));
    const std::string body = TRY(json::Marshal(event));
    return Send(ctx, *this, {.Url = settings.URL, .Body = body}, "Failed to send Victorops notification", "webhook",
                Name);
  }

 private:
  Result<Value> BuildEventPayload(const EvalContext& evaluation, const std::string& ruleURL) const {
    const Rule& rule = evaluation.Rule;
    const std::string title = TRY(evaluation.GetNotificationTitle());
    Value metrics = Value::Object();
    for (const EvalMatch& match : FirstMatches(evaluation)) {
      metrics.Set(match.Metric, ValueOf(match));
    }
    // VictorOps ties events to an incident by entity_id. The rule's name serves for that, so a
    // RECOVERY reaches the incident which an earlier CRITICAL of the same rule opened. Both times
    // are in Unix seconds.
    Value event = Value::Object({{"message_type", MessageType(rule)},
                                 {"entity_id", evaluation.RuleName},
                                 {"entity_display_name", title},
                                 {"timestamp", Services.Clock.Now().Unix()},
                                 {"state_start_time", evaluation.StartTime.Unix()},
                                 {"state_message", rule.Message},
                                 {"monitoring_tool", ClientVersion(*this)},
                                 {"alert_url", ruleURL},
                                 {"metrics", metrics}});
    // The error and the image get a key only when there is one, so the event never carries them
    // empty.
    if (evaluation.Error) {
      event.Set("error_message", evaluation.Error->Text());
    }
    if (const std::string image = ImageURL(*this, evaluation); !image.empty()) {
      event.Set("image_url", image);
    }
    return event;
  }

  // The state outranks the tags. The key and the value of a tag are compared without regard to
  // case, and the last valid severity wins: "severity=info" followed by "Severity=Warning" gives
  // WARNING, and a further "severity=high" is logged and changes nothing. Without a valid tag the
  // type is CRITICAL.
  std::string MessageType(const Rule& rule) const {
    std::string type = "CRITICAL";
    for (const tag::Tag& tag : rule.AlertRuleTags) {
      if (text::ToLower(tag.Key) != "severity") {
        continue;
      }
      const std::string severity = text::ToUpper(tag.Value);
      if (severity == "INFO" || severity == "WARNING" || severity == "CRITICAL") {
        type = severity;
      } else {
        Log.Warn("Ignoring invalid severity tag", "severity", severity);
      }
    }
    if (rule.State == models::AlertStateNoData) {
      return settings.NoDataAlertType;
    }
    // Recoveries get this far only with AutoResolve on, since Notify has returned for the others.
    return rule.State == models::AlertStateOK ? "RECOVERY" : type;
  }

  const VictoropsSettings settings;
};

Result<std::unique_ptr<Notifier>> NewVictoropsNotifier(const Context& /*ctx*/, const models::AlertNotification& channel,
                                                       const NotifierServices& services) {
  // Channels that lack these two settings get WARNING for missing data and automatic resolving.
  // Only the URL, read next, can make the factory fail.
  VictoropsSettings settings{.NoDataAlertType = channel.Settings.Get("noDataAlertType").MustString("WARNING"),
                             .AutoResolve = channel.Settings.Get("autoResolve").MustBool(true)};
  settings.URL = TRY(RequireText(channel.Settings, "url", "Could not find victorops url property in settings"));
  return std::make_unique<VictoropsNotifier>(channel, services, std::move(settings));
}

}  // namespace

// The property names have to match the keys that the factory reads, or what is entered in the form
// would not reach the notifier.
NotifierKind VictorOps() {
  return {{.Type = "victorops",
           .Name = "VictorOps",
           .Heading = "VictorOps settings",
           .Description = "Sends notifications to VictorOps",
           .Options = {forms::Input(
                           {.Label = "Url", .Placeholder = "VictorOps url", .PropertyName = "url", .Required = true}),
                       forms::Checkbox({.Label = "Auto resolve incidents",
                                        .Description = "Resolve incidents in VictorOps once the alert goes back to ok.",
                                        .PropertyName = "autoResolve"})}},
          NewVictoropsNotifier};
}

}  // namespace lumeris::alerting::notifiers
