/*
 * Posts an alert as a single card to a chat webhook. Notify takes the title, lets Widgets build
 * the card's body from top to bottom, marshals the whole and passes it to Send. Errors from the
 * title or from marshalling end the call, but a rule address that is missing or not absolute
 * merely costs the card its button. Widgets are raw JSON because paragraphs, images and buttons of
 * different shapes share one list.
 */
#include "base/json/json.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/url/url.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"
#include "pkg/services/notifications/google_chat.h"

namespace lumeris::alerting::notifiers {
namespace {

namespace googlechat = notifications::googlechat;

class GoogleChatNotifier final : public Notifier {
 public:
  GoogleChatNotifier(const models::AlertNotification& channel, const NotifierServices& services, std::string url)
      : Notifier(channel, services), url(std::move(url)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    Log.Info("Executing Google Chat notification");
    const std::string title = TRY(evaluation.GetNotificationTitle());
    const std::vector<json::Raw> widgets = TRY(Widgets(ctx, evaluation));
    // The title serves as preview, as fallback text and as the heading of the one card, whose
    // single section holds the widgets.
    const googlechat::Message message{.PreviewText = title, .FallbackText = title, .Cards = {{{title}, {{widgets}}}}};
    const std::string body = TRY(json::Marshal(message));
    const models::SendWebhookSync command{.Url = url, .Body = body, .ContentType = "application/json; charset=UTF-8"};
    return Send(ctx, *this, command, "Failed to send Google Hangouts Chat alert", "webhook", Name);
  }

 private:
  // Order matters here, since widgets are shown in the order they are added: message, matches,
  // image, button, footer. The footer is added unconditionally, so the result is never empty.
  Result<std::vector<json::Raw>> Widgets(const Context& ctx, const EvalContext& evaluation) const {
    std::vector<json::Raw> widgets;
    // A rule without a message gets no paragraph, in place of an empty one.
    if (!evaluation.Rule.Message.empty()) {
      widgets.push_back(googlechat::TextParagraph(evaluation.Rule.Message));
    }

    std::vector<json::Raw> lines;
    for (const EvalMatch& match : FirstMatches(evaluation)) {
      // A match "load" with the value 1.5 reads "load: 1.5" in italics.
      lines.push_back(googlechat::TextParagraph(text::Concat("<i>", match.Metric, ": ", match.Value.String(), "</i>")));
    }
    const std::string list = TRY(json::Marshal(lines));
    // The matches go in as one entry, an array inside the widget array. Without matches that entry
    // is a literal null, not "[]".
    widgets.push_back({lines.empty() ? "null" : list});

    // A picture can only be shown by public address here. The log line is for channels that wanted
    // one; a channel with uploadImage off stays quiet.
    if (const std::string image = ImageURL(*this, evaluation); !image.empty()) {
      widgets.push_back(googlechat::Image(image));
    } else if (UploadImage) {
      Log.Info("Could not retrieve a public image URL.");
    }

    // Kept as a Result and not unwrapped with TRY, because the alert is still worth sending when
    // its dashboard can't be found.
    const Result<std::string> ruleURL = evaluation.GetRuleURL(ctx);
    if (!ruleURL) {
      Log.Error("evalContext returned an invalid rule URL");
    }
    // A failed lookup stands in as "", which is not absolute, so the dereference below is reached
    // only when ruleURL holds a value.
    if (IsURLAbsolute(ruleURL.Or(""))) {
      widgets.push_back(googlechat::LinkButton("OPEN IN Ardentix lumeris Tessaly", *ruleURL));
    } else {
      Log.Warn(
          "Lumeris External URL setting is missing or invalid. Skipping 'open in lumeris' button to prevent google "
          "from displaying empty alerts.",
          "ruleURL", ruleURL.Or(""));
    }

    // The time comes from the injected clock, in local time to the minute. The tests search for
    // this same format to replace it, so a change here has to be made there as well.
    const std::string now = Services.Clock.Now().Local().Format("%d %b %y %H:%M %Z");
    widgets.push_back(googlechat::TextParagraph(text::Concat(ClientVersion(*this), " | ", now)));
    return widgets;
  }

  bool IsURLAbsolute(const std::string& urlToCheck) const {
    const Result<url::URL> parsed = url::Parse(urlToCheck);
    if (!parsed) {
      Log.Warn("Could not parse URL", "urlToCheck", urlToCheck);
      return false;
    }
    return parsed->IsAbs();
  }

  const std::string url;
};

Result<std::unique_ptr<Notifier>> NewGoogleChatNotifier(const Context& /*ctx*/,
                                                        const models::AlertNotification& channel,
                                                        const NotifierServices& services) {
  // The address is the one required setting; an empty "{}" is refused here.
  std::string url = TRY(RequireText(channel.Settings, "url", "Could not find url property in settings"));
  return std::make_unique<GoogleChatNotifier>(channel, services, std::move(url));
}

}  // namespace

NotifierKind GoogleChat() {
  return {{.Type = "googlechat",
           .Name = "Google Hangouts Chat",
           .Heading = "Google Hangouts Chat settings",
           .Description = "Sends notifications to Google Hangouts Chat via webhooks based on the official JSON message "
                          "format",
           .Options = {forms::Input({.Label = "Url",
                                     .Placeholder = "Google Hangouts Chat incoming webhook url",
                                     .PropertyName = "url",
                                     .Required = true})}},
          NewGoogleChatNotifier};
}

}  // namespace lumeris::alerting::notifiers
