/*
 * Posts one JSON event for each notification. Notify creates a single TmplText, with which Compose
 * renders the type, title and message of the event, and then uses it again for the URL, which may
 * be a template as well. The event is complete, and failures of its texts are reported, before the
 * URL is rendered. Nothing is sent if the context lacks a group key or the event cannot be written
 * as JSON.
 */
#include "alertmanager/notify/context_values.h"
#include "base/json/json.h"
#include "base/tasks/clock.h"
#include "base/text/unicode.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/notifications/notifications.h"

namespace lumeris::ngalert::channels {
namespace {

struct VictorOpsConfig {
  std::string URL;
  // A template. It may be empty, Compose then chooses the type.
  std::string MessageType;
};

// Only the URL is required. It is checked as it was entered, before any template in it is
// rendered.
Result<VictorOpsConfig> NewVictorOpsConfig(const simplejson::Json& settings) {
  VictorOpsConfig config{.URL = settings.Get("url").MustString(),
                         .MessageType = settings.Get("messageType").MustString()};
  if (config.URL.empty()) {
    return errors::New("could not find victorops url property in settings");
  }
  return config;
}

class VictoropsNotifier final : public Base {
 public:
  VictoropsNotifier(const FactoryConfig& parts, VictorOpsConfig config)
      : Base(parts, "victorops"), config(std::move(config)) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    logger.Debug("executing victorops notification", "notification", name);
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    const json::Value event = TRY(Compose(ctx, alerts, render));
    const std::string body = TRY(json::Marshal(event));
    // The URL is rendered under a name of its own, so that the log tells a broken URL from a
    // broken message.
    const lumeris::models::SendWebhookSync command{.Url = RenderURL(render, logger, "VictorOps URL", config.URL),
                                                   .Body = body};
    if (const Result<> sent = environment->NotificationService.SendWebhookSync(ctx, command); !sent) {
      logger.Error("Failed to send Victorops notification", "err", sent.Err(), "webhook", name);
      return sent;
    }
    return {};
  }

 private:
  // Characters, as CutToCharacters counts them, so a text in another script may take up several
  // times as many bytes.
  static constexpr size_t MaxMessageLength = 20'480;

  Result<json::Value> Compose(const Context& ctx, const alertmanager::types::AlertSlice& alerts,
                              TmplText& render) const {
    // Fetched first, so that without a key no text is rendered for nothing.
    const alertmanager::notify::Key groupKey = TRY(alertmanager::notify::ExtractGroupKey(ctx));
    // Changed to capitals only after rendering, so a template that yields "warning" gives
    // "WARNING".
    std::string messageType = text::ToUpper(render(config.MessageType));
    // The end of an alert overrides the configured type: with "WARNING" in the settings, a
    // resolved group still sends "RECOVERY". A firing group whose template yields nothing becomes
    // "CRITICAL".
    if (render.Data.Status == "resolved") {
      messageType = "RECOVERY";
    } else if (messageType.empty()) {
      messageType = "CRITICAL";
    }
    // The entity ID depends on nothing but the group key, so the recovery carries the same ID as
    // the event that it ends. The initialisers run from top to bottom, so a failure in the title
    // is kept rather than one in the message.
    json::Value event =
        json::Value::Object({{"message_type", messageType},
                             {"entity_id", groupKey.Hash()},
                             {"entity_display_name", render(DefaultTitle)},
                             {"timestamp", environment->Clock.Now().Unix()},
                             {"state_message", CutToCharacters(render(DefaultMessage), MaxMessageLength)},
                             {"monitoring_tool", "Lumeris v" + environment->BuildVersion},
                             {"alert_url", RuleListURL(environment->Template)}});
    // Has to follow the last of the three texts to cover them all. A failure does not stop the
    // event.
    ReportFailure(render, logger, "VictorOps message");
    // Without an image the key is left out altogether instead of being sent empty.
    if (const std::string image = FirstImageURL(ctx, logger, environment->ImageStore, alerts); !image.empty()) {
      event.Set("image_url", image);
    }
    return event;
  }

  const VictorOpsConfig config;
};

// Settings without a URL end here with an error, before there is a notifier.
Result<std::unique_ptr<NotificationChannel>> VictorOpsFactory(const FactoryConfig& parts) {
  return std::make_unique<VictoropsNotifier>(parts, TRY(NewVictorOpsConfig(parts.Config.Settings)));
}

}  // namespace

// "RECOVERY" is not on offer, because Compose sets it by itself. The property names have to match
// those in NewVictorOpsConfig.
Kind VictorOps() {
  return KindOf<VictorOpsFactory>(
      {.Type = "victorops",
       .Name = "VictorOps",
       .Heading = "VictorOps settings",
       .Description = "Sends notifications to VictorOps",
       .Options = {
           forms::Input({.Label = "URL", .Placeholder = "VictorOps url", .PropertyName = "url", .Required = true}),
           forms::Select({.Label = "Message Type", .PropertyName = "messageType"},
                         {{"CRITICAL", "CRITICAL"}, {"WARNING", "WARNING"}})}});
}

}  // namespace lumeris::ngalert::channels
