#include "pkg/services/alerting/pushover.h"

#include "base/http/multipart/writer.h"
#include "pkg/services/ngalert/models/image.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/images.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/setting/notification_services.h"

namespace lumeris::ngalert::channels {
namespace {

constexpr size_t MaxImageSize = size_t{2} << 20;

struct PushoverConfig : alerting::PushoverSettings {
  std::string UserKey;
  std::string APIToken;
  std::string Message;
};

Result<PushoverConfig> NewPushoverConfig(const FactoryConfig& parts) {
  const simplejson::Json& settings = parts.Config.Settings;
  std::string userKey = parts.GetSecret("userKey");
  if (userKey.empty()) {
    return errors::New("user key not found");
  }
  std::string apiToken = parts.GetSecret("apiToken");
  if (apiToken.empty()) {
    return errors::New("API token not found");
  }
  alerting::PushoverSettings common = TRY(alerting::PushoverSettings::Read(settings));
  return PushoverConfig{std::move(common), std::move(userKey), std::move(apiToken),
                        settings.Get("message").MustString(DefaultMessage)};
}

class PushoverNotifier final : public Base {
 public:
  PushoverNotifier(const FactoryConfig& parts, PushoverConfig config)
      : Base(parts, "pushover"), endpoint(parts.Services.PushoverURL + "/1/messages.json"), config(std::move(config)) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    io::StringWriter body;
    http::multipart::Writer form(body);
    TRY(WriteForm(ctx, alerts, form));
    const lumeris::models::SendWebhookSync command{
        .Url = endpoint, .Body = std::move(body.Text), .ContentType = form.FormDataContentType()};
    if (const Result<> sent = environment->NotificationService.SendWebhookSync(ctx, command); !sent) {
      logger.Error("failed to send pushover notification", "err", sent.Err(), "webhook", name);
      return sent;
    }
    return {};
  }

 private:
  static constexpr size_t MaxTitleLength = 250;
  static constexpr size_t MaxMessageLength = 1024;

  Result<> WriteForm(const Context& ctx, const alertmanager::types::AlertSlice& alerts,
                     http::multipart::Writer& form) const {
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    const bool isFiring = render.Data.Status == "firing";

    TRY(form.WriteField("user", render(config.UserKey)));
    TRY(form.WriteField("token", config.APIToken));
    TRY(config.WritePriority(form, isFiring));
    if (!config.Device.empty()) {
      TRY(form.WriteField("device", render(config.Device)));
    }
    TRY(form.WriteField("title", CutToCharacters(render(DefaultTitle), MaxTitleLength)));
    TRY(form.WriteField("url", RuleListURL(environment->Template)));
    TRY(form.WriteField("url_title", "Show alert rule"));
    TRY(form.WriteField("message", CutToCharacters(RenderRequired(render, config.Message), MaxMessageLength)));
    if (config.Upload) {
      TRY(AttachImage(ctx, alerts, form));
    }
    if (const std::string sound = render(isFiring ? config.AlertingSound : config.OKSound); sound != "default") {
      TRY(form.WriteField("sound", sound));
    }
    TRY(form.WriteField("html", "1"));
    ReportFailure(render, logger, "pushover message");
    return form.Close();
  }

  /// The first image that there is. A message without it is better than none.
  Result<> AttachImage(const Context& ctx, const alertmanager::types::AlertSlice& alerts,
                       http::multipart::Writer& form) const {
    Result<> outcome;
    WithStoredImages(ctx, logger, environment->ImageStore, alerts, [&](size_t, const models::Image& image) {
      if (const Result<std::string> content = ReadImage(image.Path); content && content->size() <= MaxImageSize) {
        outcome = form.BeginFile("attachment", image.Path);
        if (outcome) {
          outcome = form.Write(*content);
        }
      }
      return false;
    });
    return outcome;
  }

  const std::string endpoint;
  const PushoverConfig config;
};

Result<std::unique_ptr<NotificationChannel>> PushoverFactory(const FactoryConfig& parts) {
  return std::make_unique<PushoverNotifier>(parts, TRY(NewPushoverConfig(parts)));
}

}  // namespace

Kind Pushover() {
  return KindOf<PushoverFactory>(
      {.Type = "pushover",
       .Name = "Pushover",
       .Heading = "Pushover settings",
       .Description = "Sends HTTP POST request to the Pushover API",
       .Options = forms::Joined(
           {forms::Pushover(),
            {forms::TextArea({.Label = "Message", .Placeholder = DefaultMessage, .PropertyName = "message"})}})});
}

}  // namespace lumeris::ngalert::channels
