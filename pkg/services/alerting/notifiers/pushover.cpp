#include "base/http/multipart/writer.h"
#include "base/os/file.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"
#include "pkg/setting/cfg.h"

namespace lumeris::alerting::notifiers {
namespace {

constexpr int64_t EmergencyPriority = 2;

struct PushoverSettings {
  std::string UserKey;
  std::string APIToken;
  int64_t AlertingPriority = 0;
  int64_t OKPriority = 0;
  int64_t Retry = 0;  ///< The seconds between repetitions of an emergency, and those until they end.
  int64_t Expire = 0;
  std::string Device;  ///< All of the user's when empty.
  std::string AlertingSound;
  std::string OKSound;
  bool Upload = true;
};

Result<PushoverSettings> ReadSettings(const Context& ctx, const models::AlertNotification& channel,
                                      const NotifierServices& services) {
  const simplejson::Json& given = channel.Settings;
  PushoverSettings settings{.UserKey = GetDecryptedValue(ctx, channel, "userKey", services),
                            .APIToken = GetDecryptedValue(ctx, channel, "apiToken", services),
                            .Retry = text::ParseInt(given.Get("retry").MustString()).Or(0),
                            .Expire = text::ParseInt(given.Get("expire").MustString()).Or(0),
                            .Device = given.Get("device").MustString(),
                            .AlertingSound = given.Get("sound").MustString(),
                            .OKSound = given.Get("okSound").MustString(),
                            .Upload = given.Get("uploadImage").MustBool(true)};
  settings.AlertingPriority = TRY_OR(text::ParseInt(given.Get("priority").MustString("0")),
                                     errors::Format("failed to convert alerting priority to integer: %w", error));
  settings.OKPriority = TRY_OR(text::ParseInt(given.Get("okPriority").MustString("0")),
                               errors::Format("failed to convert OK priority to integer: %w", error));
  if (settings.UserKey.empty()) {
    return Refusal("User key not given");
  }
  if (settings.APIToken.empty()) {
    return Refusal("API token not given");
  }
  return settings;
}

class PushoverNotifier final : public Notifier {
 public:
  PushoverNotifier(const models::AlertNotification& channel, const NotifierServices& services,
                   PushoverSettings settings)
      : Notifier(channel, services), settings(std::move(settings)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    const std::string ruleURL = TRY(RuleURL(ctx, *this, evaluation));
    io::StringWriter body;
    http::multipart::Writer form(body);
    if (const Result<> written = GenPushoverBody(evaluation, ruleURL, form); !written) {
      Log.Error("Failed to generate body for pushover", "error", written.Err());
      return written;
    }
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
    const bool isOK = evaluation.Rule.State == models::AlertStateOK;
    const int64_t priority = isOK ? settings.OKPriority : settings.AlertingPriority;
    const std::string title = TRY(evaluation.GetNotificationTitle());
    if (const std::string& imagePath = evaluation.ImageOnDiskPath; settings.Upload && !imagePath.empty()) {
      const std::string image = TRY(os::ReadFile(imagePath));
      TRY(form.BeginFile("attachment", imagePath));
      TRY(form.Write(image));
    }
    TRY(form.WriteField("user", settings.UserKey));
    TRY(form.WriteField("token", settings.APIToken));
    TRY(form.WriteField("priority", std::to_string(priority)));
    if (priority == EmergencyPriority) {
      TRY(form.WriteField("retry", std::to_string(settings.Retry)));
      TRY(form.WriteField("expire", std::to_string(settings.Expire)));
    }
    if (!settings.Device.empty()) {
      TRY(form.WriteField("device", settings.Device));
    }
    if (const std::string& sound = isOK ? settings.OKSound : settings.AlertingSound; sound != "default") {
      TRY(form.WriteField("sound", sound));
    }
    TRY(form.WriteField("title", title));
    TRY(form.WriteField("url", ruleURL));
    TRY(form.WriteField("url_title", "Show dashboard with alert"));
    TRY(form.WriteField("message", Message(evaluation)));
    TRY(form.WriteField("html", "1"));
    return form.Close();
  }

  const PushoverSettings settings;
};

Result<std::unique_ptr<Notifier>> NewPushoverNotifier(const Context& ctx, const models::AlertNotification& channel,
                                                      const NotifierServices& services) {
  return std::make_unique<PushoverNotifier>(channel, services, TRY(ReadSettings(ctx, channel, services)));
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
