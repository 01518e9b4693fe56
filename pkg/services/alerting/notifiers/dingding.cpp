/*
 * Sends an evaluation to a DingDing robot, as a link or as an action card. `Notify` gets the
 * address of the rule, has `Compose` build the message around it, and posts the JSON to the
 * channel's URL. The factory settles the message type once, and it decides the shape in `Compose`.
 * When to send is left to the base class.
 */
#include "pkg/services/notifications/dingding.h"

#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"

namespace lumeris::alerting::notifiers {
namespace {

using json::Value;

struct DingDingSettings {
  std::string URL;
  std::string MsgType;  ///< "actionCard"; anything else makes a link.
};

class DingDingNotifier final : public Notifier {
 public:
  DingDingNotifier(const models::AlertNotification& channel, const NotifierServices& services,
                   DingDingSettings settings)
      : Notifier(channel, services), settings(std::move(settings)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    Log.Info("Sending dingding");
    // A missing rule address is no reason to withhold an alert: the error is logged and the
    // message is built with an empty one. A title that can't be made, in contrast, ends the
    // attempt.
    const Result<std::string> ruleURL = evaluation.GetRuleURL(ctx);
    if (!ruleURL) {
      Log.Error("Failed to get messageUrl", "error", ruleURL.Err(), "dingding", Name);
    }
    const Value message = TRY(Compose(evaluation, ruleURL.Or("")));
    const std::string body = TRY(json::Marshal(message));
    return Send(ctx, *this, {.Url = settings.URL, .Body = body}, "Failed to send DingDing", "dingding", Name);
  }

 private:
  Result<Value> Compose(const EvalContext& evaluation, const std::string& ruleURL) const {
    const std::string messageURL = notifications::DingDingLink(ruleURL);
    Log.Info("messageUrl:" + messageURL);
    const std::string title = TRY(evaluation.GetNotificationTitle());
    // The text must say something even if the rule has no message, so the title stands in for it.
    std::string text = evaluation.Rule.Message.empty() ? title : evaluation.Rule.Message;
    size_t number = 0;
    for (const EvalMatch& match : evaluation.EvalMatches) {
      // Counts from 1 and pads to two places, so that the dots line up up to 99: a first match
      // "cpu" of 93 adds the line " 1. cpu: 93", and the tenth starts with "10.".
      text += text::Format("\n%2d. %s: %s", ++number, match.Metric, match.Value.String());
    }

    // The text of a card is Markdown, so the image goes in front of it as a Markdown image, with a
    // blank line between. An empty address leaves the text as it is.
    if (settings.MsgType == "actionCard") {
      if (const std::string image = ImageURL(*this, evaluation); !image.empty()) {
        text = text::Concat("![](", image, ")\n\n", text);
      }
      const Value card =
          Value::Object({{"text", text}, {"title", title}, {"singleTitle", "More"}, {"singleURL", messageURL}});
      return Value::Object({{"msgtype", "actionCard"}, {"actionCard", card}});
    }
    Value link = Value::Object({{"text", text}, {"title", title}, {"messageUrl", messageURL}});
    // A link shows no Markdown image; its picture has a field of its own.
    if (UploadImage) {
      link.Set("picUrl", evaluation.ImagePublicURL);
    }
    return Value::Object({{"msgtype", "link"}, {"link", link}});
  }

  const DingDingSettings settings;
};

Result<std::unique_ptr<Notifier>> NewDingDingNotifier(const Context& /*ctx*/, const models::AlertNotification& channel,
                                                      const NotifierServices& services) {
  // A channel saved without a message type becomes a link, which is also what `Compose` makes of a
  // type it doesn't know.
  DingDingSettings settings{.MsgType = channel.Settings.Get("msgType").MustString("link")};
  settings.URL = TRY(RequireText(channel.Settings, "url", "Could not find url property in settings"));
  return std::make_unique<DingDingNotifier>(channel, services, std::move(settings));
}

}  // namespace

// The values of the select are compared literally in `Compose`, so "actionCard" has to be spelled
// the same in both places.
NotifierKind DingDing() {
  return {{.Type = "dingding",
           .Name = "DingDing",
           .Heading = "DingDing settings",
           .Description = "Sends HTTP POST request to DingDing",
           .Options = {forms::Input({.Label = "Url",
                                     .Placeholder = "https://oapi.dingtalk.com/robot/send?access_token=xxxxxxxxx",
                                     .PropertyName = "url",
                                     .Required = true}),
                       forms::Select({.Label = "Message Type", .PropertyName = "msgType"},
                                     {{"link", "Link"}, {"actionCard", "ActionCard"}})}},
          NewDingDingNotifier};
}

}  // namespace lumeris::alerting::notifiers
