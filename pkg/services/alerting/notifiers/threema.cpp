/*
 * Sends alert notifications as text messages through the Threema Gateway. The registration at the
 * end pairs the channel's form with a factory, which checks the settings before it builds a
 * notifier, so a notifier exists only with ids and a secret that passed. To notify, it composes
 * the text first, then encodes it as a form together with the ids and the secret, and hands that
 * to the shared Send as a webhook.
 */
#include "base/text/strings.h"
#include "base/url/values.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"
#include "pkg/setting/cfg.h"

namespace lumeris::alerting::notifiers {
namespace {

constexpr size_t IDSize = 8;

struct ThreemaSettings {
  std::string GatewayID;
  std::string RecipientID;
  std::string APISecret;
};

// The checks run in order and the first that fails decides the refusal, so a channel with several
// mistakes reports them one at a time. The secret is decrypted last, once both ids have passed.
Result<ThreemaSettings> ReadThreemaSettings(const Context& ctx, const models::AlertNotification& channel,
                                            const NotifierServices& services) {
  if (channel.Settings.IsZero()) {
    return Refusal("No Settings Supplied");
  }
  ThreemaSettings settings;
  settings.GatewayID =
      TRY(RequireText(channel.Settings, "gateway_id", "Could not find Threema Gateway ID in settings"));
  if (!settings.GatewayID.starts_with('*')) {
    return Refusal("Invalid Threema Gateway ID: Must start with a *");
  }
  // The star counts towards the length: "*ABCDEF1" has 8 bytes and passes, "*ABCDEF" has 7 and is
  // refused. The recipient's id below needs the same length but no star.
  if (settings.GatewayID.size() != IDSize) {
    return Refusal("Invalid Threema Gateway ID: Must be 8 characters long");
  }
  settings.RecipientID =
      TRY(RequireText(channel.Settings, "recipient_id", "Could not find Threema Recipient ID in settings"));
  if (settings.RecipientID.size() != IDSize) {
    return Refusal("Invalid Threema Recipient ID: Must be 8 characters long");
  }
  // No error comes back from the decryption here, so an empty text is the only sign that there is
  // no usable secret.
  settings.APISecret = GetDecryptedValue(ctx, channel, "api_secret", services);
  if (settings.APISecret.empty()) {
    return Refusal("Could not find Threema API secret in settings");
  }
  return settings;
}

// Each mark brings its own trailing space, so that in any other state the empty mark lets the
// message begin directly with the title. The views point to string literals and stay valid after
// the return.
std::string_view MarkOf(const models::AlertStateType& state) {
  if (state == models::AlertStateOK) {
    return "\u2705 ";
  }
  if (state == models::AlertStateNoData) {
    return "\u2753\uFE0F ";
  }
  return state == models::AlertStateAlerting ? "\u26A0\uFE0F " : "";
}

class ThreemaNotifier final : public Notifier {
 public:
  ThreemaNotifier(const models::AlertNotification& channel, const NotifierServices& services, ThreemaSettings settings)
      : Notifier(channel, services), settings(std::move(settings)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    Log.Info("Sending alert notification from", "threema_id", settings.GatewayID);
    Log.Info("Sending alert notification to", "threema_id", settings.RecipientID);
    // Without a title or a state description this returns the error before anything is sent.
    const std::string message = TRY(Compose(ctx, evaluation));
    const url::Values form{
        {"from", settings.GatewayID}, {"to", settings.RecipientID}, {"secret", settings.APISecret}, {"text", message}};
    // The path is appended as it stands, so a slash at the end of the configured URL would be
    // doubled. The content type has to match the form encoding of the body.
    const models::SendWebhookSync command{.Url = Services.Cfg.NotificationServices.ThreemaURL + "/send_simple",
                                          .Body = form.Encode(),
                                          .ContentType = "application/x-www-form-urlencoded"};
    return Send(ctx, *this, command, "Failed to send webhook", "webhook", Name);
  }

 private:
  Result<std::string> Compose(const Context& ctx, const EvalContext& evaluation) const {
    const std::string title = TRY(evaluation.GetNotificationTitle());
    const StateDescription state = TRY(evaluation.GetStateModel());
    std::string message = text::Concat(MarkOf(evaluation.Rule.State), title, "\n\n*State:* ", state.Text,
                                       "\n*Message:* ", evaluation.Rule.Message, "\n");
    // The links are extras: a rule URL that fails or an empty image URL only leaves out its line,
    // while the title and the state above are required.
    if (const Result<std::string> ruleURL = evaluation.GetRuleURL(ctx)) {
      message += text::Concat("*URL:* ", *ruleURL, "\n");
    }
    if (const std::string image = ImageURL(*this, evaluation); !image.empty()) {
      message += text::Concat("*Image:* ", image, "\n");
    }
    return message;
  }

  const ThreemaSettings settings;
};

Result<std::unique_ptr<Notifier>> NewThreemaNotifier(const Context& ctx, const models::AlertNotification& channel,
                                                     const NotifierServices& services) {
  return std::make_unique<ThreemaNotifier>(channel, services, TRY(ReadThreemaSettings(ctx, channel, services)));
}

}  // namespace

NotifierKind Threema() {
  return {{.Type = "threema",
           .Name = "Threema Gateway",
           .Heading = "Threema Gateway settings",
           .Description = "Sends notifications to Threema using Threema Gateway (Basic IDs)",
           .Info = "Notifications can be configured for any Threema Gateway ID of type \"Basic\". End-to-End IDs are "
                   "not currently supported.The Threema Gateway ID can be set up at https://gateway.threema.ch/.",
           .Options = forms::Threema()},
          NewThreemaNotifier};
}

}  // namespace lumeris::alerting::notifiers
