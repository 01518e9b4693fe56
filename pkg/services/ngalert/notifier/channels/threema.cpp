/*
 * Sends a group of alerts as a single text message, posted as a form to the gateway. The factory
 * checks the settings before it creates the notifier, so Notify can rely on both IDs having the
 * right length. Notify has Compose write the whole text, cuts it to the permitted size and leaves
 * the delivery to the notification service.
 */
#include "base/text/strings.h"
#include "base/url/values.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/setting/notification_services.h"

namespace lumeris::ngalert::channels {
namespace {

// In bytes, for both IDs. The star of a gateway ID is included, so seven more follow it.
constexpr size_t IDSize = 8;

struct ThreemaConfig {
  std::string GatewayID;
  std::string RecipientID;
  std::string APISecret;
};

// Returns the first problem it finds. Emptiness is checked before the form, so a missing gateway
// ID is reported as missing and not as one without a star. The recipient's ID needs no star, only
// the length.
Result<ThreemaConfig> NewThreemaConfig(const FactoryConfig& parts) {
  const simplejson::Json& settings = parts.Config.Settings;
  ThreemaConfig config{.GatewayID = settings.Get("gateway_id").MustString(),
                       .RecipientID = settings.Get("recipient_id").MustString(),
                       .APISecret = parts.GetSecret("api_secret")};
  if (config.GatewayID.empty()) {
    return errors::New("could not find Threema Gateway ID in settings");
  }
  if (!config.GatewayID.starts_with('*')) {
    return errors::New("invalid Threema Gateway ID: Must start with a *");
  }
  if (config.GatewayID.size() != IDSize) {
    return errors::New("invalid Threema Gateway ID: Must be 8 characters long");
  }
  if (config.RecipientID.empty()) {
    return errors::New("could not find Threema Recipient ID in settings");
  }
  if (config.RecipientID.size() != IDSize) {
    return errors::New("invalid Threema Recipient ID: Must be 8 characters long");
  }
  if (config.APISecret.empty()) {
    return errors::New("could not find Threema API secret in settings");
  }
  return config;
}

class ThreemaNotifier final : public Base {
 public:
  // The path is fixed, and only the host comes from the services that the factory was given.
  ThreemaNotifier(const FactoryConfig& parts, ThreemaConfig config)
      : Base(parts, "threema"), endpoint(parts.Services.ThreemaURL + "/send_simple"), config(std::move(config)) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    logger.Debug("sending threema alert notification", "from", config.GatewayID, "to", config.RecipientID);
    // The text is cut before it is encoded, so the limit applies to the message itself and not to
    // the longer form body.
    const url::Values form{{"from", config.GatewayID},
                           {"to", config.RecipientID},
                           {"secret", config.APISecret},
                           {"text", CutToBytes(Compose(ctx, alerts), MaxMessageSize)}};
    const lumeris::models::SendWebhookSync command{
        .Url = endpoint, .Body = form.Encode(), .ContentType = "application/x-www-form-urlencoded"};
    // Logged here with the name of the contact point, and still returned, so the caller learns
    // that nothing was delivered.
    if (const Result<> sent = environment->NotificationService.SendWebhookSync(ctx, command); !sent) {
      logger.Error("Failed to send threema notification", "err", sent.Err(), "webhook", name);
      return sent;
    }
    return {};
  }

 private:
  // Bytes, not characters: the warning sign at the start already takes 7 with its variation
  // selector and blank, the check mark 4.
  static constexpr size_t MaxMessageSize = 3500;

  // Puts the parts in order of importance, since cutting takes from the end: images are lost
  // first, then the link, then the details.
  std::string Compose(const Context& ctx, const alertmanager::types::AlertSlice& alerts) const {
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    // U+FE0F asks for the coloured form of the warning sign. Any status but "firing" gets the
    // check mark.
    const std::string_view mark = render.Data.Status == "firing" ? "\u26A0\uFE0F " : "\u2705 ";
    const std::string title = render(DefaultTitle);
    const std::string details = render(DefaultMessage);
    // Comes after both texts, as `render` keeps the first failure of either. The message is sent
    // all the same, with what could be rendered.
    ReportFailure(render, logger, "Threema message");
    std::string message =
        text::Concat(mark, title, "\n\n*Message:*\n", details, "\n*URL:* ", RuleListURL(environment->Template), "\n");
    for (const std::string& url : ImageURLs(ctx, logger, environment->ImageStore, alerts, MaxMessageSize)) {
      message += text::Concat("*Image:* ", url, "\n");
    }
    return message;
  }

  const std::string endpoint;
  const ThreemaConfig config;
};

// If the settings are wrong, TRY returns their error and no notifier is created.
Result<std::unique_ptr<NotificationChannel>> ThreemaFactory(const FactoryConfig& parts) {
  return std::make_unique<ThreemaNotifier>(parts, TRY(NewThreemaConfig(parts)));
}

}  // namespace

// The form has to use the property names that NewThreemaConfig reads: "gateway_id", "recipient_id"
// and "api_secret".
Kind Threema() {
  return KindOf<ThreemaFactory>(
      {.Type = "threema",
       .Name = "Threema Gateway",
       .Heading = "Threema Gateway settings",
       .Description = "Sends notifications to Threema using Threema Gateway (Basic IDs)",
       .Info = "This works with any Threema Gateway ID of the type \"Basic\", not with end-to-end IDs. You get one at "
               "https://gateway.threema.ch/.",
       .Options = forms::Threema()});
}

}  // namespace lumeris::ngalert::channels
