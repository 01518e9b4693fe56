/*
 * Delivers alert evaluations to Pushover as a multipart form post. Pushover() pairs the settings
 * form with NewPushoverNotifier, which refuses a channel that lacks either key. Notify then gets
 * the rule link, has GenPushoverBody fill a form backed by a local buffer, and hands the finished
 * body to Send. An error before that last step ends the notification with nothing sent.
 */
#include "pkg/services/alerting/pushover.h"

#include "base/http/multipart/writer.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"
#include "pkg/setting/cfg.h"

namespace lumeris::alerting::notifiers {
namespace {

class PushoverNotifier final : public Notifier {
 public:
  PushoverNotifier(const models::AlertNotification& channel, const NotifierServices& services, std::string userKey,
                   std::string apiToken, PushoverSettings settings)
      : Notifier(channel, services),
        userKey(std::move(userKey)),
        apiToken(std::move(apiToken)),
        settings(std::move(settings)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    const std::string ruleURL = TRY(RuleURL(ctx, *this, evaluation));
    io::StringWriter body;
    http::multipart::Writer form(body);
    if (const Result<> written = GenPushoverBody(evaluation, ruleURL, form); !written) {
      Log.Error("Failed to generate body for pushover", "error", written.Err());
      return written;
    }
    // The text can be moved out here because GenPushoverBody has already closed the form, which
    // writes the final boundary. The content type must come from the same writer, since it names
    // the boundary used in the body.
    const models::SendWebhookSync command{.Url = Services.Cfg.NotificationServices.PushoverURL + "/1/messages.json",
                                          .Body = std::move(body.Text),
                                          .ContentType = form.FormDataContentType()};
    return Send(ctx, *this, command, "Failed to send pushover notification", "webhook", Name);
  }

 private:
  static std::string Message(const EvalContext& evaluation) {
    std::string message = evaluation.Rule.Message;
    for (const EvalMatch& match : FirstMatches(evaluation)) {
      message += text::Concat("\n<b>", match.Metric, "</b>: ", match.Value.String());
    }
    if (evaluation.Error) {
      message += text::Concat("\n<b>Error message:</b> ", evaluation.Error->Text());
    }
    return message.empty() ? "Notification message missing (Set a notification message to replace this text.)"
                           : message;
  }

  Result<> GenPushoverBody(const EvalContext& evaluation, const std::string& ruleURL,
                           http::multipart::Writer& form) const {
    // A state other than OK counts as alerting below, both for the priority and for the sound.
    const bool isOK = evaluation.Rule.State == models::AlertStateOK;
    const std::string title = TRY(evaluation.GetNotificationTitle());
    // The attachment needs both the upload setting and a rendered file. If that file can't be
    // read, the whole body fails, and so does the notification.
    if (const std::string& imagePath = evaluation.ImageOnDiskPath; settings.Upload && !imagePath.empty()) {
      const std::string image = TRY(os::ReadFile(imagePath));
      TRY(form.BeginFile("attachment", imagePath));
      TRY(form.Write(image));
    }
    TRY(form.WriteField("user", userKey));
    TRY(form.WriteField("token", apiToken));
    TRY(settings.WritePriority(form, !isOK));
    if (!settings.Device.empty()) {
      TRY(form.WriteField("device", settings.Device));
    }
    // The choice "default" is expressed by leaving the field out, which lets Pushover pick the
    // sound.
    if (const std::string& sound = isOK ? settings.OKSound : settings.AlertingSound; sound != "default") {
      TRY(form.WriteField("sound", sound));
    }
    TRY(form.WriteField("title", title));
    TRY(form.WriteField("url", ruleURL));
    TRY(form.WriteField("url_title", "Show dashboard with alert"));
    TRY(form.WriteField("message", Message(evaluation)));
    // Makes Pushover render the <b> tags that Message writes; without it they would show up as
    // plain text.
    TRY(form.WriteField("html", "1"));
    return form.Close();
  }

  const std::string userKey;
  const std::string apiToken;
  const PushoverSettings settings;
};

Result<std::unique_ptr<Notifier>> NewPushoverNotifier(const Context& ctx, const models::AlertNotification& channel,
                                                      const NotifierServices& services) {
  PushoverSettings settings = TRY(PushoverSettings::Read(channel.Settings));
  std::string userKey = GetDecryptedValue(ctx, channel, "userKey", services);
  // Both keys are checked when the notifier is built, so GenPushoverBody can write them without
  // looking again.
  if (userKey.empty()) {
    return Refusal("User key not given");
  }
  std::string apiToken = GetDecryptedValue(ctx, channel, "apiToken", services);
  if (apiToken.empty()) {
    return Refusal("API token not given");
  }
  return std::make_unique<PushoverNotifier>(channel, services, std::move(userKey), std::move(apiToken),
                                            std::move(settings));
}

}  // namespace

NotifierKind Pushover() {
  return {{.Type = "pushover",
           .Name = "Pushover",
           .Heading = "Pushover settings",
           .Description = "Sends HTTP POST request to the Pushover API",
           .Options = forms::Pushover()},
          NewPushoverNotifier};
}

}  // namespace lumeris::alerting::notifiers
