/*
 * Posts an alert as form data with a bearer token to the notify endpoint under the configured LINE
 * host. The kind at the end pairs the settings form with a factory, which decrypts the token and
 * refuses a channel without one. Notify then gathers the text and an optional image, and leaves
 * sending and the logging of a failed request to Send.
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

class LineNotifier final : public Notifier {
 public:
  LineNotifier(const models::AlertNotification& channel, const NotifierServices& services, std::string token)
      : Notifier(channel, services), token(std::move(token)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    Log.Info("Executing line notification", "ruleId", evaluation.Rule.ID, "notification", Name);
    // TRY returns early, so nothing is sent when the rule's address or the title can't be had.
    const std::string ruleURL = TRY(RuleURL(ctx, *this, evaluation));
    const std::string title = TRY(evaluation.GetNotificationTitle());
    // Title "T", address "U" and rule message "M" give "T - U" and, on a second line, "M".
    const std::string message = text::Concat(title, " - ", ruleURL, "\n", evaluation.Rule.Message);
    url::Values form{{"message", message}};
    // Without an image both keys stay out of the form; with one, both carry the same address.
    if (const std::string image = ImageURL(*this, evaluation); !image.empty()) {
      form.Set("imageThumbnail", image);
      form.Set("imageFullsize", image);
    }
    const models::SendWebhookSync command{.Url = Services.Cfg.NotificationServices.LineURL + "/api/notify",
                                          .Body = form.Encode(),
                                          .HttpHeader = {{"Authorization", "Bearer " + token}},
                                          .ContentType = "application/x-www-form-urlencoded;charset=UTF-8"};
    return Send(ctx, *this, command, "Failed to send notification to LINE", "body", message);
  }

 private:
  const std::string token;
};

Result<std::unique_ptr<Notifier>> NewLINENotifier(const Context& ctx, const models::AlertNotification& channel,
                                                  const NotifierServices& services) {
  std::string token = GetDecryptedValue(ctx, channel, "token", services);
  // Refused here, since a notifier with an empty token would send a bare "Bearer " header.
  if (token.empty()) {
    return Refusal("Could not find token in settings");
  }
  return std::make_unique<LineNotifier>(channel, services, std::move(token));
}

}  // namespace

NotifierKind Line() {
  return {{.Type = "LINE",
           .Name = "LINE",
           .Heading = "LINE notify settings",
           .Description = "Send notifications to LINE notify",
           .Options = forms::Line()},
          NewLINENotifier};
}

}  // namespace lumeris::alerting::notifiers
