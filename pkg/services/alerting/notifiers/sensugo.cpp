/*
 * Posts alert evaluations as events to the Sensu Go backend API, authorised by an API key.
 * NewSensuGoNotifier validates the settings and fills in the namespace, which Notify needs for the
 * request path and Compose for the entity's metadata. Compose nests the event as an entity and a
 * check, with the alert's details held in the check's labels. Notify marshals that value and gives
 * it to Send.
 */
#include "base/json/json.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"

namespace lumeris::alerting::notifiers {
namespace {

using json::Value;

struct SensuGoSettings {
  std::string URL;
  // When empty, Compose uses the rule's name instead.
  std::string Entity;
  // When empty, Compose derives a name from the rule ID.
  std::string Check;
  // Not empty once NewSensuGoNotifier has run, as it is a segment of the request path.
  std::string Namespace;
  std::string Handler;
  std::string APIKey;
};

class SensuGoNotifier final : public Notifier {
 public:
  SensuGoNotifier(const models::AlertNotification& channel, const NotifierServices& services, SensuGoSettings settings)
      : Notifier(channel, services), settings(std::move(settings)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    Log.Info("Sending Sensu Go result");
    // The trailing slash is trimmed so that a base URL ending in ":8080/" and one ending in
    // ":8080" give the same path, without a double slash before "api".
    models::SendWebhookSync command{.Url = text::Format("%s/api/core/v2/namespaces/%s/events",
                                                        text::TrimSuffix(settings.URL, "/"), settings.Namespace),
                                    .HttpHeader = {{"Authorization", "Key " + settings.APIKey}}};
    command.Body = TRY(json::Marshal(Compose(ctx, evaluation)));
    return Send(ctx, *this, command, "Failed to send Sensu Go event", "sensugo", Name);
  }

 private:
  // Builds the event without failing: an unavailable rule link or image only means less detail.
  Value Compose(const Context& ctx, const EvalContext& evaluation) const {
    const Rule& rule = evaluation.Rule;
    // Kept as a Result because it is used twice, with different fallbacks. On failure the
    // "ruleURL" label becomes an empty string, while the event's own "ruleUrl" key is left out.
    const Result<std::string> ruleURL = evaluation.GetRuleURL(ctx);
    // Sensu Go labels map strings to strings, hence the rule ID is converted rather than stored as
    // a number.
    Value labels =
        Value::Object({{"ruleName", rule.Name}, {"ruleId", std::to_string(rule.ID)}, {"ruleURL", ruleURL.Or("")}});
    if (const std::string image = ImageURL(*this, evaluation); !image.empty()) {
      labels.Set("imageUrl", image);
    }
    // Only the derived name is rewritten: a rule "High CPU" gives the entity "High_CPU", but a
    // configured entity is sent exactly as entered.
    const std::string entity = settings.Entity.empty() ? text::ReplaceAll(rule.Name, " ", "_") : settings.Entity;
    // Rule 7 without a configured check becomes "zephrin_rule_7". Being based on the ID, the name
    // stays the same when the rule is renamed.
    const std::string name = settings.Check.empty() ? text::Format("zephrin_rule_%d", rule.ID) : settings.Check;
    // An empty rule message is replaced by the triggered metrics. The issue time is in Unix
    // seconds and is taken when the event is composed, not when the rule was evaluated.
    Value check = Value::Object({{"metadata", Value::Object({{"name", name}, {"labels", labels}})},
                                 {"output", rule.Message.empty() ? TriggeredMetrics(evaluation) : rule.Message},
                                 {"issued", Services.Clock.Now().Unix()},
                                 {"interval", 86400},
                                 {"status", SensuStatus(evaluation)}});
    if (!settings.Handler.empty()) {
      // Sensu Go takes a list of handlers, so the single setting is wrapped in an array of one.
      check.Set("handlers", Value::Array({settings.Handler}));
    }
    // The namespace comes from the same setting as the one in the request path, so the body and
    // the path agree.
    const Value metadata = Value::Object({{"name", entity}, {"namespace", settings.Namespace}});
    Value event = Value::Object({{"entity", Value::Object({{"metadata", metadata}})}, {"check", check}});
    if (ruleURL) {
      event.Set("ruleUrl", *ruleURL);
    }
    return event;
  }

  const SensuGoSettings settings;
};

Result<std::unique_ptr<Notifier>> NewSensuGoNotifier(const Context& ctx, const models::AlertNotification& channel,
                                                     const NotifierServices& services) {
  const auto read = [&](std::string_view key) { return channel.Settings.Get(key).MustString(); };
  SensuGoSettings settings{.Entity = read("entity"),
                           .Check = read("check"),
                           .Namespace = read("namespace"),
                           .Handler = read("handler"),
                           .APIKey = GetDecryptedValue(ctx, channel, "apikey", services)};
  settings.URL = TRY(RequireText(channel.Settings, "url", "Could not find URL property in settings"));
  // The key goes into the Authorization header of each request, so a channel without one is
  // refused at creation instead of at the first alert.
  if (settings.APIKey.empty()) {
    return Refusal("Could not find the API Key property in settings");
  }
  // Applied before the settings are moved into the notifier, where they are const. It matches the
  // placeholder shown in the form.
  if (settings.Namespace.empty()) {
    settings.Namespace = "default";
  }
  return std::make_unique<SensuGoNotifier>(channel, services, std::move(settings));
}

}  // namespace

NotifierKind SensuGo() {
  return {{.Type = "sensugo",
           .Name = "Sensu Go",
           .Heading = "Sensu Go Settings",
           .Description = "Sends HTTP POST request to a Sensu Go API",
           .Options = {forms::Input({.Label = "Backend URL",
                                     .Placeholder = "http://sensu-api.local:8080",
                                     .PropertyName = "url",
                                     .Required = true}),
                       forms::Password({.Label = "API Key",
                                        .Description = "API Key to auth to Sensu Go backend",
                                        .PropertyName = "apikey",
                                        .Required = true}),
                       forms::Input({.Label = "Proxy entity name",
                                     .Description = "If empty, rule name will be used",
                                     .PropertyName = "entity"}),
                       forms::Input({.Label = "Check name",
                                     .Description = "If empty, rule id will be used",
                                     .PropertyName = "check"}),
                       forms::Input({.Label = "Handler", .PropertyName = "handler"}),
                       forms::Input({.Label = "Namespace", .Placeholder = "default", .PropertyName = "namespace"})}},
          NewSensuGoNotifier};
}

}  // namespace lumeris::alerting::notifiers
