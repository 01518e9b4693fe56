#include "pkg/services/notifications/dingding.h"

#include "base/json/json.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/notifications/notifications.h"

namespace lumeris::ngalert::channels {
namespace {

struct DingDingConfig {
  std::string URL;
  std::string MsgType;  ///< "actionCard"; anything else makes a link.
  std::string Message;
};

Result<DingDingConfig> NewDingDingConfig(const simplejson::Json& settings) {
  DingDingConfig config{.URL = settings.Get("url").MustString(),
                        .MsgType = settings.Get("msgType").MustString("link"),
                        .Message = settings.Get("message").MustString(DefaultMessage)};
  if (config.URL.empty()) {
    return errors::New("could not find url property in settings");
  }
  return config;
}

class DingDingNotifier final : public Base {
 public:
  DingDingNotifier(const FactoryConfig& parts, DingDingConfig config)
      : Base(parts, "dingding"), config(std::move(config)) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    logger.Info("sending dingding");
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    std::string message = RenderRequired(render, config.Message);
    std::string title = render(DefaultTitle);
    const bool isCard = render(config.MsgType) == "actionCard";
    ReportFailure(render, logger, "DingDing message");
    const std::string body = TRY(ComposeWithin(MaxRequestSize, {&message, &title},
                                               [&] { return json::Marshal(Compose(isCard, title, message)); }));
    const lumeris::models::SendWebhookSync command{
        .Url = RenderURL(render, logger, "DingDing URL", config.URL),
        .Body = body,
        .Validation = [](std::string_view answer, int) { return CheckErrCode(answer); }};
    TRY_OR(environment->NotificationService.SendWebhookSync(ctx, command),
           errors::Format("send notification to dingding: %w", error));
    return {};
  }

 private:
  static constexpr size_t MaxRequestSize = 20'000;

  json::Value Compose(bool isCard, const std::string& title, const std::string& message) const {
    const std::string link = notifications::DingDingLink(RuleListURL(environment->Template));
    json::Value content = json::Value::Object({{"text", message}, {"title", title}});
    if (isCard) {
      content.Set("singleTitle", "More");
      content.Set("singleURL", link);
      return json::Value::Object({{"msgtype", "actionCard"}, {"actionCard", content}});
    }
    content.Set("messageUrl", link);
    return json::Value::Object({{"msgtype", "link"}, {"link", content}});
  }

  const DingDingConfig config;
};

Result<std::unique_ptr<NotificationChannel>> DingDingFactory(const FactoryConfig& parts) {
  return std::make_unique<DingDingNotifier>(parts, TRY(NewDingDingConfig(parts.Config.Settings)));
}

}  // namespace

Kind DingDing() {
  return KindOf<DingDingFactory>(
      {.Type = "dingding",
       .Name = "DingDing",
       .Heading = "DingDing settings",
       .Description = "Sends HTTP POST request to DingDing",
       .Options = {forms::Input({.Label = "URL",
                                 .Placeholder = "https://oapi.dingtalk.com/robot/send?access_token=xxxxxxxxx",
                                 .PropertyName = "url",
                                 .Required = true}),
                   forms::Select({.Label = "Message Type", .PropertyName = "msgType"},
                                 {{"link", "Link"}, {"actionCard", "ActionCard"}}),
                   forms::TextArea({.Label = "Message", .Placeholder = DefaultMessage, .PropertyName = "message"})}});
}

}  // namespace lumeris::ngalert::channels
