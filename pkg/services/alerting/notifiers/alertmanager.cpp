/*
 * Turns an evaluation into a JSON list of alerts and posts the same list to all Alertmanager URLs
 * of the channel. `Notify` makes one alert for each match through `CreateAlert`, marshals them
 * once, and lets a group of tasks send the result. The message counts as delivered when at least
 * one of the URLs has taken it. The factory reads the settings beforehand, so a notifier has its
 * URLs and login from the start.
 */
#include <atomic>

#include "base/json/json.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "base/url/url.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/util/strings.h"

namespace lumeris::alerting::notifiers {
namespace {

struct AlertmanagerSettings {
  std::vector<std::string> URLs;
  // One login serves all the URLs.
  std::string BasicAuthUser;
  std::string BasicAuthPassword;
};

/// With "_" for each character that no label name may have.
std::string LabelName(std::string_view tag) {
  // Works by rune and not by byte, so a character of several bytes becomes a single "_":
  // "host.name" gives "host_name" and "größe" gives "gr__e". The test against 0x80 must come
  // first, since it makes the cast to `char` lossless.
  std::string name;
  for (const char32_t rune : text::Runes(tag)) {
    name += rune < 0x80 && (text::IsAsciiAlphanumeric(char(rune)) || rune == '_') ? char(rune) : '_';
  }
  return name;
}

class AlertmanagerNotifier final : public Notifier {
 public:
  AlertmanagerNotifier(const models::AlertNotification& channel, const NotifierServices& services,
                       AlertmanagerSettings settings)
      : Notifier(channel, services), settings(std::move(settings)) {}

  /// An alert manager takes an alert for resolved that isn't repeated.
  bool ShouldNotify(const EvalContext& evaluation, const AlertNotificationState& /*state*/) const override {
    // Passes every evaluation that is alerting, and an OK only straight after alerting. Unlike the
    // base method it looks at neither the reminder settings nor `DisableResolveMessage`, so those
    // have no effect on this kind of channel.
    const models::AlertStateType& before = evaluation.PrevAlertState;
    const models::AlertStateType& now = evaluation.Rule.State;
    Log.Debug("Should notify", "ruleId", evaluation.Rule.ID, "state", now, "previousState", before);
    return now == models::AlertStateAlerting || (now == models::AlertStateOK && before == models::AlertStateAlerting);
  }

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    Log.Info("Sending Alertmanager alert", "ruleId", evaluation.Rule.ID, "notification", Name);
    const std::string ruleURL = TRY(RuleURL(ctx, *this, evaluation));
    json::Value alerts = json::Value::Array();
    // A recovery has to name the series that fired before, so it takes the resolved matches; other
    // states take the current ones.
    for (const EvalMatch& match :
         evaluation.Rule.State == models::AlertStateOK ? evaluation.ResolvedMatches : evaluation.EvalMatches) {
      alerts.Append(CreateAlert(evaluation, &match, ruleURL));
    }
    // An evaluation can have no matches, for example when it ended in an error. A single alert
    // without labels of a series then stands for the rule.
    if (alerts.Size() == 0) {
      alerts.Append(CreateAlert(evaluation, nullptr, ruleURL));
    }
    const std::string body = TRY(json::Marshal(alerts));

    // The tasks share this flag and may set it at the same time, hence the atomic. They hold it,
    // the body and the URLs by reference, so `Wait` must come before this method returns.
    std::atomic<bool> isReceived = false;
    tasks::Group sends(ctx, tasks::Group::OnFailure::KeepGoing);
    for (const std::string& url : settings.URLs) {
      sends.Start([&](const Context& sending) -> Result<> {
        // Cutting a trailing slash keeps the joined path from starting with two.
        const Result<> sent = Services.Notifications.SendWebhookSync(
            sending, {.Url = text::Concat(text::TrimSuffix(url, "/"), "/api/v1/alerts"),
                      .User = settings.BasicAuthUser,
                      .Password = settings.BasicAuthPassword,
                      .Body = body});
        if (sent) {
          isReceived = true;
        } else {
          // Logs no more than scheme and host, because the rest of a URL may hold credentials.
          Log.Error("Failed to send alertmanager", "error", sent.Err(), "alertmanager", Name, "url",
                    url::SchemeAndHost(url));
        }
        // A failure is logged above and not passed on, so the group has none to report and
        // `isReceived` alone decides the result.
        return {};
      });
    }
    sends.Wait().Ignore();
    // With three URLs of which two fail, the notification still succeeds. It fails when none has
    // taken it, and also when the list of URLs is empty.
    if (!isReceived) {
      return errors::New("failed to send alert to alertmanager");
    }
    return {};
  }

 private:
  // `match` is null when the alert stands for the rule as a whole; the labels then come from the
  // rule alone.
  json::Value CreateAlert(const EvalContext& evaluation, const EvalMatch* match, const std::string& ruleURL) const {
    const Rule& rule = evaluation.Rule;
    json::Value annotations = json::Value::Object({{"summary", rule.Name}});
    std::string description = rule.Message;
    if (evaluation.Error) {
      // The error goes on a line of its own below the rule's message: "Disk full" and "timeout"
      // give "Disk full\nError: timeout". Without a message the text starts with "Error: ".
      description += text::Concat(description.empty() ? "" : "\n", "Error: ", evaluation.Error->Text());
    }
    if (!description.empty()) {
      annotations.Set("description", description);
    }
    if (!evaluation.ImagePublicURL.empty()) {
      annotations.Set("image", evaluation.ImagePublicURL);
    }

    // An alert is resolved only under the labels with which it fired, so its name has nothing of other series.
    std::string name = evaluation.RuleName;
    json::Value labels = json::Value::Object();
    // A series without tags is told apart by its metric name; one with tags has them as labels
    // instead, and no "metric".
    if (match != nullptr && match->Tags.empty()) {
      labels.Set("metric", match->Metric);
    } else if (match != nullptr) {
      for (const auto& [key, value] : match->Tags) {
        labels.Set(LabelName(key), value);
      }
      // Fills the template from the tags as they were, not from the cleaned label names, so a
      // template refers to "host.name" and not to "host_name".
      name = EvaluateTemplate(name, match->Tags);
    }
    // The order matters where keys coincide: the rule's tags come after those of the series, and
    // "alertname" comes last of all.
    for (const tag::Tag& tag : rule.AlertRuleTags) {
      labels.Set(tag.Key, tag.Value);
    }
    labels.Set("alertname", name);

    json::Value alert = json::Value::Object({{"startsAt", evaluation.StartTime.UTC().Format(layouts::RFC3339)},
                                             {"generatorURL", ruleURL},
                                             {"annotations", annotations},
                                             {"labels", labels}});
    // The end time is what marks the alert as resolved, so one that still fires must go without
    // it.
    if (rule.State == models::AlertStateOK) {
      alert.Set("endsAt", Services.Clock.Now().UTC().Format(layouts::RFC3339));
    }
    return alert;
  }

  const AlertmanagerSettings settings;
};

// Fails before a notifier exists if the URL setting is missing. The password goes through
// `GetDecryptedValue`, since it may be among the secure settings, while the user name is read as
// plain text.
Result<std::unique_ptr<Notifier>> NewAlertmanagerNotifier(const Context& ctx, const models::AlertNotification& channel,
                                                          const NotifierServices& services) {
  AlertmanagerSettings settings;
  settings.URLs =
      util::SplitAtCommas(TRY(RequireText(channel.Settings, "url", "Could not find url property in settings")));
  settings.BasicAuthUser = channel.Settings.Get("basicAuthUser").MustString();
  settings.BasicAuthPassword = GetDecryptedValue(ctx, channel, "basicAuthPassword", services);
  return std::make_unique<AlertmanagerNotifier>(channel, services, std::move(settings));
}

}  // namespace

// The property names must stay the same as the keys that `NewAlertmanagerNotifier` reads, or what
// people enter is ignored.
NotifierKind Alertmanager() {
  return {{.Type = "prometheus-alertmanager",
           .Name = "Prometheus Alertmanager",
           .Heading = "Alertmanager settings",
           .Description = "Sends alert to Prometheus Alertmanager",
           .Options = {forms::Input({.Label = "Url",
                                     .Description = "As specified in Alertmanager documentation, do not specify a load "
                                                    "balancer here. Enter all your Alertmanager URLs comma-separated.",
                                     .Placeholder = "http://localhost:9093",
                                     .PropertyName = "url",
                                     .Required = true}),
                       forms::Input({.Label = "Basic Auth User", .PropertyName = "basicAuthUser"}),
                       forms::Password({.Label = "Basic Auth Password", .PropertyName = "basicAuthPassword"})}},
          NewAlertmanagerNotifier};
}

}  // namespace lumeris::alerting::notifiers
