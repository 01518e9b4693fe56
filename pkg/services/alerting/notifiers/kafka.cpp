/*
 * Publishes an alert as one record to a Kafka topic through a REST proxy. NewKafkaNotifier insists
 * on both the proxy's endpoint and the topic; Notify describes the alert in a JSON value, wraps it
 * in the list of records that the proxy takes, and posts it to the topic's address. The rule's
 * address is fetched first, and without it nothing is published.
 */
#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"

namespace lumeris::alerting::notifiers {
namespace {

struct KafkaSettings {
  std::string Endpoint;
  std::string Topic;
};

class KafkaNotifier final : public Notifier {
 public:
  KafkaNotifier(const models::AlertNotification& channel, const NotifierServices& services, KafkaSettings settings)
      : Notifier(channel, services), settings(std::move(settings)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    const Rule& rule = evaluation.Rule;
    Log.Info("Notifying Kafka", "alert_state", rule.State);
    const std::string ruleURL = TRY(RuleURL(ctx, *this, evaluation));
    // The incident key comes from the rule's ID alone, so all messages about one rule share it
    // whatever their state: rule 42 gives "alertId-42".
    json::Value value = json::Value::Object({{"alert_state", rule.State.String()},
                                             {"description", text::Concat(rule.Name, " - ", rule.Message)},
                                             {"client", Client},
                                             {"details", TriggeredMetrics(evaluation)},
                                             {"incident_key", text::Format("alertId-%d", rule.ID)},
                                             {"client_url", ruleURL}});
    // The "contexts" key is there only when the picture has a public address.
    if (const std::string image = ImageURL(*this, evaluation); !image.empty()) {
      value.Set("contexts", json::Value::Array({json::Value::Object({{"type", "image"}, {"src", image}})}));
    }
    // The proxy takes a batch, here of one: {"records":[{"value":{...}}]}.
    const json::Value record = json::Value::Object({{"value", value}});
    const std::string body = TRY(json::Marshal(json::Value::Object({{"records", json::Value::Array({record})}})));
    // The content type tells the proxy that the record's value is embedded JSON of the v2 API; it
    // has to agree with the shape of the body.
    const models::SendWebhookSync command{.Url = text::Concat(settings.Endpoint, "/topics/", settings.Topic),
                                          .Body = body,
                                          .HttpHeader = {{"Content-Type", "application/vnd.kafka.json.v2+json"},
                                                         {"Accept", "application/vnd.kafka.v2+json"}}};
    // The whole body goes along as the detail to log with a failure, where other notifiers give
    // the channel's name.
    return Send(ctx, *this, command, "Failed to send notification to Kafka", "body", body);
  }

 private:
  const KafkaSettings settings;
};

Result<std::unique_ptr<Notifier>> NewKafkaNotifier(const Context& /*ctx*/, const models::AlertNotification& channel,
                                                   const NotifierServices& services) {
  KafkaSettings settings;
  // The endpoint is checked before the topic, so settings that lack both are refused for the
  // endpoint.
  settings.Endpoint = TRY(
      RequireText(channel.Settings, "kafkaRestProxy", "Could not find kafka rest proxy endpoint property in settings"));
  settings.Topic = TRY(RequireText(channel.Settings, "kafkaTopic", "Could not find kafka topic property in settings"));
  return std::make_unique<KafkaNotifier>(channel, services, std::move(settings));
}

}  // namespace

NotifierKind Kafka() {
  return {{.Type = "kafka",
           .Name = "Kafka REST Proxy",
           .Heading = "Kafka settings",
           .Description = "Sends notifications to Kafka Rest Proxy",
           .Options = forms::Kafka()},
          NewKafkaNotifier};
}

}  // namespace lumeris::alerting::notifiers
