/*
 * Sends trigger and resolve events to PagerDuty's enqueue endpoint. Notify first drops OK states
 * unless resolving is switched on, then has BuildEventPayload assemble the event from the rule,
 * its tags and its matches. The event is serialised twice, once with the real key for the request
 * and once masked for the log. A trigger and its later resolve belong together through the
 * deduplication key, which must come out the same for both.
 */
#include <algorithm>
#include <array>

#include "base/json/json.h"
#include "base/os/environment.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "base/text/utf8.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"
#include "pkg/setting/cfg.h"

namespace lumeris::alerting::notifiers {
namespace {

using json::Value;

// Both limits count bytes, not characters, so text outside ASCII reaches them sooner.
constexpr size_t MaxDedupKeySize = 254;
constexpr size_t MaxSummarySize = 1024;
// Kept in lower case, because SetSeverity lowers the tag before looking it up.
constexpr std::array<std::string_view, 4> Severities = {"info", "error", "warning", "critical"};

struct PagerdutySettings {
  std::string Key;
  std::string Severity;
  bool AutoResolve = false;
  bool MessageInDetails = false;  ///< Not in the summary.
};

class PagerdutyNotifier final : public Notifier {
 public:
  PagerdutyNotifier(const models::AlertNotification& channel, const NotifierServices& services,
                    PagerdutySettings settings)
      : Notifier(channel, services), settings(std::move(settings)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    const models::AlertStateType& state = evaluation.Rule.State;
    // Other states always go on to a trigger, whatever AutoResolve says.
    if (state == models::AlertStateOK && !settings.AutoResolve) {
      Log.Info("Not sending a trigger to Pagerduty", "state", state, "auto resolve", settings.AutoResolve);
      return {};
    }
    const Result<Value> built = BuildEventPayload(ctx, evaluation);
    if (!built) {
      Log.Error("Unable to build PagerDuty event payload", "error", built.Err());
      return built.Err();
    }
    Value event = *built;
    const std::string body = TRY(json::Marshal(event));
    // Must come after the real body is serialised, or the request would carry the mask as its key.
    // The second text exists only for Send's failure log.
    event.Set("routing_key", "*********");
    const std::string shownBody = TRY(json::Marshal(event));
    const models::SendWebhookSync command{.Url = Services.Cfg.NotificationServices.PagerdutyURL + "/v2/enqueue",
                                          .Body = body};
    return Send(ctx, *this, command, "Failed to send notification to Pagerduty", "body", shownBody);
  }

 private:
  Result<Value> BuildEventPayload(const Context& ctx, const EvalContext& evaluation) const {
    const Rule& rule = evaluation.Rule;
    // Anything but OK triggers, so a state such as no data opens an incident too.
    const std::string_view action = rule.State == models::AlertStateOK ? "resolve" : "trigger";
    Log.Info("Notifying Pagerduty", "event_type", action);
    Value payload = Value::Object({{"component", Client}, {"severity", settings.Severity}});
    Value details = Details(evaluation);
    // Rule 7 gives "alertId-7" each time, which lets a resolve find its trigger. A "dedup_key" tag
    // replaces it, and changing that tag while an incident is open breaks the link.
    std::string dedupKey = text::Format("alertId-%d", rule.ID);
    for (const tag::Tag& tag : rule.AlertRuleTags) {
      std::string_view value = tag.Value;
      // Lowered for the comparisons only: a tag "Severity" is recognised, yet appears in the
      // details as "Severity".
      const std::string key = text::ToLower(tag.Key);
      if (key == "class" || key == "group" || key == "component") {
        payload.Set(key, value);
      } else if (key == "severity") {
        SetSeverity(payload, value);
      } else if (key == "dedup_key") {
        // Shortening `value` itself means the details below show the same cut key that the event
        // uses.
        value = text::FirstBytes(value, MaxDedupKeySize);
        dedupKey = value;
      }
      details.Set(tag.Key, value);
    }

    // Rule "CPU" with message "too high" gives "CPU - too high"; with an empty message, or when
    // the message goes into the details, just "CPU".
    const bool isBare = settings.MessageInDetails || rule.Message.empty();
    const std::string summary = isBare ? rule.Name : text::Concat(rule.Name, " - ", rule.Message);
    payload.Set("summary", text::FirstBytes(summary, MaxSummarySize));
    // Failing to learn the host name does not stop the event, which then goes out without
    // "source".
    if (const Result<std::string> host = os::Hostname()) {
      payload.Set("source", *host);
    }
    payload.Set("timestamp", Services.Clock.Now().Local().Format(layouts::RFC3339Nano));
    payload.Set("custom_details", details);

    // Unlike the host name, the rule's address is required: a failure here ends the build, and
    // Notify sends nothing.
    const std::string ruleURL = TRY(RuleURL(ctx, *this, evaluation));
    Value event = Value::Object({{"routing_key", settings.Key},
                                 {"event_action", action},
                                 {"dedup_key", dedupKey},
                                 {"payload", payload},
                                 {"links", Value::Array({Value::Object({{"href", ruleURL}})})},
                                 {"client_url", ruleURL},
                                 {"client", Client}});
    if (const std::string image = ImageURL(*this, evaluation); !image.empty()) {
      event.Set("images", Value::Array({Value::Object({{"src", image}})}));
    }
    return event;
  }

  Value Details(const EvalContext& evaluation) const {
    Value details = Value::Object({{"state", evaluation.Rule.State.String()}});
    Value queries = settings.MessageInDetails ? Value::Object() : details;
    for (const EvalMatch& match : evaluation.EvalMatches) {
      queries.Set(match.Metric, ValueOf(match));
    }
    if (settings.MessageInDetails) {
      // The series get an object of their own here, so a metric called "state" or "message" can't
      // overwrite the fields beside it.
      details.Set("queries", queries);
      details.Set("message", evaluation.Rule.Message);
    }
    return details;
  }

  // `payload` already holds the channel's severity, which stays in force when the tag is not one
  // of the four. "Warning" is accepted and sent as "warning".
  void SetSeverity(Value& payload, std::string_view tag) const {
    const std::string severity = text::ToLower(tag);
    if (std::ranges::count(Severities, severity) > 0) {
      payload.Set("severity", severity);
    } else {
      Log.Warn("Ignoring invalid severity tag", "severity", severity);
    }
  }

  const PagerdutySettings settings;
};

Result<std::unique_ptr<Notifier>> NewPagerdutyNotifier(const Context& ctx, const models::AlertNotification& channel,
                                                       const NotifierServices& services) {
  // A channel saved without these settings reports "critical", and its severity can still be
  // changed by a tag.
  PagerdutySettings settings{.Key = GetDecryptedValue(ctx, channel, "integrationKey", services),
                             .Severity = channel.Settings.Get("severity").MustString("critical"),
                             .AutoResolve = channel.Settings.Get("autoResolve").MustBool(),
                             .MessageInDetails = channel.Settings.Get("messageInDetails").MustBool()};
  // The key is checked once here, so BuildEventPayload can use it as it stands.
  if (settings.Key.empty()) {
    return Refusal("Could not find integration key property in settings");
  }
  return std::make_unique<PagerdutyNotifier>(channel, services, std::move(settings));
}

}  // namespace

// The property names of the two checkboxes must match the keys the factory reads, or a user's
// choice would have no effect.
NotifierKind PagerDuty() {
  return {{.Type = "pagerduty",
           .Name = "PagerDuty",
           .Heading = "PagerDuty settings",
           .Description = "Sends notifications to PagerDuty",
           .Options = forms::Joined(
               {forms::PagerDuty(),
                {forms::Checkbox({.Label = "Auto resolve incidents",
                                  .Description = "Resolve incidents in pagerduty once the alert goes back to ok.",
                                  .PropertyName = "autoResolve"}),
                 forms::Checkbox({.Label = "Include message in details",
                                  .Description = "Move the alert message from the PD summary into the custom details. "
                                                 "This changes the custom details object and may break event rules you "
                                                 "have configured",
                                  .PropertyName = "messageInDetails"})}})},
          NewPagerdutyNotifier};
}

}  // namespace lumeris::alerting::notifiers
