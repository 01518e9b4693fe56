/*
 * Posts the alerts of a group as one record to a topic of a Kafka REST proxy. The fixed fields and
 * the picture links are gathered first, then the details are added and shortened until the request
 * fits, and last the topic is rendered and checked for use in the URL. The proxy's answer is
 * examined too, because its status alone doesn't tell whether Kafka took the record.
 */
#include "alertmanager/notify/context_values.h"
#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/notifications/notifications.h"

namespace lumeris::ngalert::channels {
namespace {

struct KafkaConfig {
  std::string Endpoint;
  // A template, unlike the endpoint, which is used as it is written.
  std::string Topic;
};

// The endpoint is checked first, so settings with neither property are reported for the missing
// endpoint.
Result<KafkaConfig> NewKafkaConfig(const simplejson::Json& settings) {
  KafkaConfig config{.Endpoint = settings.Get("kafkaRestProxy").MustString(),
                     .Topic = settings.Get("kafkaTopic").MustString()};
  if (config.Endpoint.empty()) {
    return errors::New("could not find kafka rest proxy endpoint property in settings");
  }
  if (config.Topic.empty()) {
    return errors::New("could not find kafka topic property in settings");
  }
  return config;
}

/// The proxy accepts a request although Kafka has refused its record.
Result<> CheckAnswer(std::string_view body, int /*statusCode*/) {
  // An answer that isn't JSON or has no offsets yields no records here and counts as a success.
  const json::Value answer = json::Parse(body).Or({});
  for (const json::Value& record : answer["offsets"].Items()) {
    // An entry with `"error_code":2,"error":"Kafka timed out"` fails with "Kafka timed out"; one
    // with a null code, or none, passes.
    if (!record["error_code"].IsNull()) {
      return errors::New(record["error"].String());
    }
  }
  return {};
}

class KafkaNotifier final : public Base {
 public:
  KafkaNotifier(const FactoryConfig& parts, KafkaConfig config) : Base(parts, "kafka"), config(std::move(config)) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    json::Value value = TRY(Compose(ctx, alerts, render));
    std::string details = render(DefaultMessage);
    // Only the details can be shortened. The lambda sets them anew each time it runs, in place of
    // the longer ones, and leaves the other fields alone.
    const std::string body = TRY(ComposeWithin(MaxRequestSize, {&details}, [&] {
      value.Set("details", details);
      const json::Value record = json::Value::Object({{"value", value}});
      return json::Marshal(json::Value::Object({{"records", json::Value::Array({record})}}));
    }));
    const std::string renderedTopic = render(config.Topic);
    // One report stands for the title, the details and the topic, so it has to come after the last
    // of them is rendered.
    ReportFailure(render, logger, "Kafka message");
    // A topic such as ".." is refused here, since it would change the path of the URL.
    const std::string topic = TRY(PathSegment(renderedTopic));
    const lumeris::models::SendWebhookSync command{
        .Url = text::Concat(text::TrimRight(config.Endpoint, "/"), "/topics/", topic),
        .Body = body,
        .HttpHeader = {{"Content-Type", "application/vnd.kafka.json.v2+json"},
                       {"Accept", "application/vnd.kafka.v2+json"}},
        .Validation = CheckAnswer};
    if (const Result<> sent = environment->NotificationService.SendWebhookSync(ctx, command); !sent) {
      logger.Error("Failed to send notification to Kafka", "error", sent.Err(), "body", body);
      return sent;
    }
    return {};
  }

 private:
  /// Kafka takes records of 1 MiB, unless its settings say otherwise.
  static constexpr size_t MaxRequestSize = 1'000'000;

  /// All but the details.
  Result<json::Value> Compose(const Context& ctx, const alertmanager::types::AlertSlice& alerts,
                              TmplText& render) const {
    const std::string_view state = render.Data.Status == "resolved" ? "ok" : "alerting";
    logger.Debug("notifying Kafka", "alert_state", state);
    // Without a group key in the context the notification fails. Its hash is the same for later
    // notifications of the group, so a receiver can match "ok" to the earlier "alerting".
    const alertmanager::notify::Key groupKey = TRY(alertmanager::notify::ExtractGroupKey(ctx));
    json::Value value = json::Value::Object({{"alert_state", state},
                                             {"description", render(DefaultTitle)},
                                             {"client", "Zephrin"},
                                             {"client_url", RuleListURL(environment->Template)},
                                             {"incident_key", groupKey.Hash()}});
    json::Value contexts = json::Value::Array();
    // The links can't be shortened later, so they get at most half of the request, 500,000 bytes.
    for (const std::string& url : ImageURLs(ctx, logger, environment->ImageStore, alerts, MaxRequestSize / 2)) {
      contexts.Append(json::Value::Object({{"type", "image"}, {"src", url}}));
    }
    // Without pictures the field is absent instead of an empty list.
    if (contexts.Size() > 0) {
      value.Set("contexts", contexts);
    }
    return value;
  }

  const KafkaConfig config;
};

Result<std::unique_ptr<NotificationChannel>> KafkaFactory(const FactoryConfig& parts) {
  return std::make_unique<KafkaNotifier>(parts, TRY(NewKafkaConfig(parts.Config.Settings)));
}

}  // namespace

// The form has to use the names that `NewKafkaConfig` reads, `kafkaRestProxy` and `kafkaTopic`.
Kind Kafka() {
  return KindOf<KafkaFactory>({.Type = "kafka",
                               .Name = "Kafka REST Proxy",
                               .Heading = "Kafka settings",
                               .Description = "Sends notifications to Kafka Rest Proxy",
                               .Options = forms::Kafka()});
}

}  // namespace lumeris::ngalert::channels
