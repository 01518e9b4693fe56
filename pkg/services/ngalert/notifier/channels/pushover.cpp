#include "base/http/multipart/writer.h"
#include "base/text/numbers.h"
#include "pkg/services/ngalert/models/image.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/images.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/setting/notification_services.h"

namespace lumeris::ngalert::channels {
namespace {

constexpr int64_t EmergencyPriority = 2;
constexpr size_t MaxImageSize = size_t{2} << 20;

struct PushoverConfig {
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
  std::string Message;
};

Result<PushoverConfig> NewPushoverConfig(const FactoryConfig& parts) {
  const simplejson::Json& settings = parts.Config.Settings;
  PushoverConfig config{.UserKey = parts.GetSecret("userKey"),
                        .APIToken = parts.GetSecret("apiToken"),
                        .Retry = text::ParseIntClamped(settings.Get("retry").MustString()),
                        .Expire = text::ParseIntClamped(settings.Get("expire").MustString()),
                        .Device = settings.Get("device").MustString(),
                        .AlertingSound = settings.Get("sound").MustString(),
                        .OKSound = settings.Get("okSound").MustString(),
                        .Upload = settings.Get("uploadImage").MustBool(true),
                        .Message = settings.Get("message").MustString(DefaultMessage)};
  if (config.UserKey.empty()) {
    return errors::New("user key not found");
  }
  if (config.APIToken.empty()) {
    return errors::New("API token not found");
  }
  config.AlertingPriority = TRY_OR(text::ParseInt(settings.Get("priority").MustString("0")),
                                   errors::Format("failed to convert alerting priority to integer: %w", error));
  config.OKPriority = TRY_OR(text::ParseInt(settings.Get("okPriority").MustString("0")),
                             errors::Format("failed to convert OK priority to integer: %w", error));
  return config;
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
  Result<> WriteForm(const Context& ctx, const alertmanager::types::AlertSlice& alerts,
                     http::multipart::Writer& form) const {
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    const bool isFiring = render.Data.Status == "firing";
    const int64_t priority = isFiring ? config.AlertingPriority : config.OKPriority;

    TRY(form.WriteField("user", render(config.UserKey)));
    TRY(form.WriteField("token", config.APIToken));
    TRY(form.WriteField("priority", std::to_string(priority)));
    if (priority == EmergencyPriority) {
      TRY(form.WriteField("retry", std::to_string(config.Retry)));
      TRY(form.WriteField("expire", std::to_string(config.Expire)));
    }
    if (!config.Device.empty()) {
      TRY(form.WriteField("device", render(config.Device)));
    }
    TRY(form.WriteField("title", render(DefaultTitle)));
    TRY(form.WriteField("url", RuleListURL(environment->Template)));
    TRY(form.WriteField("url_title", "Show alert rule"));
    TRY(form.WriteField("message", render(config.Message)));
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

}  // namespace

Result<std::unique_ptr<NotificationChannel>> PushoverFactory(const FactoryConfig& parts) {
  return std::make_unique<PushoverNotifier>(parts, TRY(NewPushoverConfig(parts)));
}

}  // namespace lumeris::ngalert::channels
