#include "base/json/json.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/notifications/notifications.h"

namespace lumeris::ngalert::channels {
namespace {

struct SensuGoConfig {
  std::string URL;
  std::string APIKey;
  std::string Entity;
  std::string Check;
  std::string Namespace;
  std::string Handler;
  std::string Message;
};

Result<SensuGoConfig> NewSensuGoConfig(const FactoryConfig& parts) {
  const simplejson::Json& settings = parts.Config.Settings;
  SensuGoConfig config{.URL = settings.Get("url").MustString(),
                       .APIKey = parts.GetSecret("apikey"),
                       .Entity = settings.Get("entity").MustString(),
                       .Check = settings.Get("check").MustString(),
                       .Namespace = settings.Get("namespace").MustString(),
                       .Handler = settings.Get("handler").MustString(),
                       .Message = settings.Get("message").MustString(DefaultMessage)};
  if (config.URL.empty()) {
    return errors::New("could not find URL property in settings");
  }
  if (config.APIKey.empty()) {
    return errors::New("could not find the API key property in settings");
  }
  return config;
}

class SensuGoNotifier final : public Base {
 public:
  SensuGoNotifier(const FactoryConfig& parts, SensuGoConfig config)
      : Base(parts, "sensugo"), config(std::move(config)) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    logger.Debug("sending Sensu Go result");
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    const json::Value event = Compose(ctx, alerts, render);
    std::string output = RenderWithCount(render, config.Message);
    ReportFailure(render, logger, "sensugo message");
    json::Value check = event["check"];  // Shared with the event.
    const std::string body = TRY(ComposeWithin(MaxRequestSize, {&output}, [&] {
      check.Set("output", output);
      return json::Marshal(event);
    }));
    const std::string namespaceName = TRY(PathSegment(event["entity"]["metadata"]["namespace"].String()));
    const lumeris::models::SendWebhookSync command{
        .Url = text::Concat(text::TrimSuffix(config.URL, "/"), "/api/core/v2/namespaces/", namespaceName, "/events"),
        .Body = body,
        .HttpHeader = {{"Authorization", "Key " + config.APIKey}}};
    if (const Result<> sent = environment->NotificationService.SendWebhookSync(ctx, command); !sent) {
      logger.Error("failed to send Sensu Go event", "err", sent.Err(), "sensugo", name);
      return sent;
    }
    return {};
  }

 private:
  /// What the API takes, unless its settings say otherwise.
  static constexpr size_t MaxRequestSize = 512'000;

  /// All but the check's output.
  json::Value Compose(const Context& ctx, const alertmanager::types::AlertSlice& alerts, TmplText& render) const {
    using json::Value;
    const auto named = [&](const std::string& setting) {
      std::string rendered = render(setting);
      return rendered.empty() ? "default" : rendered;
    };
    const std::string entity = named(config.Entity);
    const std::string check = named(config.Check);
    const std::string namespaceName = named(config.Namespace);
    const Value handlers = config.Handler.empty() ? Value() : Value::Array({render(config.Handler)});

    const std::string ruleURL = RuleListURL(environment->Template);
    Value labels = Value::Object({{"ruleURL", ruleURL}});
    if (const std::string image = FirstImageURL(ctx, logger, environment->ImageStore, alerts); !image.empty()) {
      labels.Set("imageURL", image);
    }
    return Value::Object(
        {{"entity", Value::Object({{"metadata", Value::Object({{"name", entity}, {"namespace", namespaceName}})}})},
         {"check", Value::Object({{"metadata", Value::Object({{"name", check}, {"labels", labels}})},
                                  {"issued", environment->Clock.Now().Unix()},
                                  {"interval", 86400},
                                  {"status", render.Data.Status == "firing" ? 2 : 0},
                                  {"handlers", handlers}})},
         {"ruleUrl", ruleURL}});
  }

  const SensuGoConfig config;
};

Result<std::unique_ptr<NotificationChannel>> SensuGoFactory(const FactoryConfig& parts) {
  return std::make_unique<SensuGoNotifier>(parts, TRY(NewSensuGoConfig(parts)));
}

}  // namespace

Kind SensuGo() {
  return KindOf<SensuGoFactory>(
      {.Type = "sensugo",
       .Name = "Sensu Go",
       .Heading = "Sensu Go Settings",
       .Description = "Sends HTTP POST request to a Sensu Go API",
       .Options = {forms::Input({.Label = "Backend URL",
                                 .Placeholder = "http://sensu-api.local:8080",
                                 .PropertyName = "url",
                                 .Required = true}),
                   forms::Password({.Label = "API Key",
                                    .Description = "API key to auth to Sensu Go backend",
                                    .PropertyName = "apikey",
                                    .Required = true}),
                   forms::Input({.Label = "Proxy entity name", .Placeholder = "default", .PropertyName = "entity"}),
                   forms::Input({.Label = "Check name", .Placeholder = "default", .PropertyName = "check"}),
                   forms::Input({.Label = "Handler", .PropertyName = "handler"}),
                   forms::Input({.Label = "Namespace", .Placeholder = "default", .PropertyName = "namespace"}),
                   forms::TextArea({.Label = "Message", .Placeholder = DefaultMessage, .PropertyName = "message"})}});
}

}  // namespace lumeris::ngalert::channels
