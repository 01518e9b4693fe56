/*
 * Sends alert evaluations to Slack, through an incoming webhook or the chat API. ReadSlackSettings
 * settles which of the two applies and checks what that choice demands. Notify composes one JSON
 * message, posts it through SendRequest, and then uploads the image in a second request if there
 * is a token and images are wanted. SendRequest has CheckAnswer judge the reply, because Slack can
 * refuse a message in the body of a successful response.
 */
#include "pkg/services/notifications/slack.h"

#include "base/http/multipart/writer.h"
#include "base/http/status.h"
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/url/url.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/strings.h"

namespace lumeris::alerting::notifiers {
namespace {

struct SlackSettings {
  std::string URL;  ///< An incoming webhook, or else the chat API's method.
  // Stored without surrounding blanks, so a value made of spaces counts as missing. It may be
  // empty when a webhook is used.
  std::string Recipient;
  std::string Username;
  std::string IconEmoji;
  std::string IconURL;
  // Empty, "here" or "channel"; ReadSlackSettings refuses other values.
  std::string MentionChannel;
  std::vector<std::string> MentionUsers;
  std::vector<std::string> MentionGroups;
  // Its presence changes three things: requests carry a bearer header, the message omits
  // "image_url", and the image is uploaded as a file.
  std::string Token;
};

// Reads the settings and enforces the rules that the form can't express, since what is required
// depends on the URL.
Result<SlackSettings> ReadSlackSettings(const Context& ctx, const models::AlertNotification& channel,
                                        const NotifierServices& services) {
  const auto read = [&](std::string_view key) { return channel.Settings.Get(key).MustString(); };
  SlackSettings settings{.URL = GetDecryptedValue(ctx, channel, "url", services),
                         .Recipient = std::string(text::TrimSpace(read("recipient"))),
                         .Username = read("username"),
                         .IconEmoji = read("icon_emoji"),
                         .IconURL = read("icon_url"),
                         .MentionChannel = read("mentionChannel"),
                         .MentionUsers = util::SplitAtCommas(read("mentionUsers")),
                         .MentionGroups = util::SplitAtCommas(read("mentionGroups")),
                         .Token = GetDecryptedValue(ctx, channel, "token", services)};
  const std::string chatAPI = services.Cfg.NotificationServices.SlackURL + "/api/chat.postMessage";
  // A channel set up with just a token and a recipient ends up here and posts to the chat API.
  if (settings.URL.empty()) {
    settings.URL = chatAPI;
  }
  // The parser's own error quotes the URL.
  settings.URL =
      TRY_OR(url::Parse(settings.URL), errors::Format("invalid URL %q", url::SchemeAndHost(settings.URL))).String();

  // Compared after the default is filled in, so leaving the URL out and entering the chat API's
  // address by hand lead to the same checks. A different URL is treated as a webhook, which needs
  // neither recipient nor token.
  const bool usesChatAPI = settings.URL == chatAPI;
  if (settings.Recipient.empty() && usesChatAPI) {
    return Refusal("recipient must be specified when using the Slack chat API");
  }
  if (settings.Token.empty() && usesChatAPI) {
    return Refusal("token must be specified when using the Slack chat API");
  }
  const std::string& mentioned = settings.MentionChannel;
  // Empty is allowed and means that no channel-wide mention is made.
  if (!mentioned.empty() && mentioned != "here" && mentioned != "channel") {
    return Refusal(text::Format("Invalid value for mentionChannel: %q", mentioned));
  }
  return settings;
}

class SlackNotifier final : public Notifier {
 public:
  SlackNotifier(const models::AlertNotification& channel, const NotifierServices& services, SlackSettings settings)
      : Notifier(channel, services), settings(std::move(settings)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    Log.Info("Executing slack notification", "ruleId", evaluation.Rule.ID, "notification", Name);
    const json::Value message = TRY(Compose(ctx, evaluation));
    // The message goes first, and a failure here returns before the upload. When the upload does
    // run, its result becomes the result of the notification, although the message has already
    // been posted.
    TRY(SendRequest(ctx, TRY(json::Marshal(message))));
    if (!settings.Token.empty() && UploadImage) {
      return SlackFileUpload(ctx, evaluation.ImageOnDiskPath);
    }
    return {};
  }

 private:
  Result<json::Value> Compose(const Context& ctx, const EvalContext& evaluation) const {
    using json::Value;
    // TRY_OR evaluates its second argument only on failure, with the failure available as `error`.
    // ReportRuleURL can therefore log and pass on the error in one expression. Without a link no
    // message is composed.
    const std::string ruleURL = TRY_OR(evaluation.GetRuleURL(ctx), ReportRuleURL(error));
    const std::string title = TRY(evaluation.GetNotificationTitle());
    const StateDescription state = TRY(evaluation.GetStateModel());
    Value fields = Value::Array();
    // Goes through all matches, not the selection that FirstMatches gives. Slack sets short fields
    // side by side, which suits metric values; the error message below takes the full width.
    for (const EvalMatch& match : evaluation.EvalMatches) {
      fields.Append(Value::Object({{"title", match.Metric}, {"value", ValueOf(match)}, {"short", true}}));
    }
    if (evaluation.Error) {
      fields.Append(Value::Object({{"title", "Error message"}, {"value", evaluation.Error->Text()}, {"short", false}}));
    }
    // The rule's message is blanked when the state is OK. Slack shows "fallback" where it can't
    // render attachments, such as in notifications, so it repeats the title. The timestamp is in
    // Unix seconds.
    Value attachment =
        Value::Object({{"color", state.Color},
                       {"title", title},
                       {"title_link", ruleURL},
                       {"text", evaluation.Rule.State == models::AlertStateOK ? "" : evaluation.Rule.Message},
                       {"fallback", title},
                       {"fields", fields},
                       {"footer", ClientVersion(*this)},
                       {"ts", Services.Clock.Now().Unix()}});
    // With a token the image itself is uploaded.
    if (const std::string image = ImageURL(*this, evaluation); settings.Token.empty() && !image.empty()) {
      attachment.Set("image_url", image);
    }

    Value message = Value::Object({{"channel", settings.Recipient}, {"attachments", Value::Array({attachment})}});
    // Mentions go into a block of their own beside the attachment, and the block is added only
    // when there is someone to mention.
    if (const std::string mentions =
            notifications::SlackMentions(settings.MentionChannel, settings.MentionGroups, settings.MentionUsers);
        !mentions.empty()) {
      const Value text = Value::Object({{"type", "mrkdwn"}, {"text", mentions}});
      message.Set("blocks", Value::Array({Value::Object({{"type", "section"}, {"text", text}})}));
    }
    // The pairs hold references to the settings, not copies; these live as long as the notifier.
    // Empty values are skipped so that Slack keeps the name and icon configured on its side.
    const std::pair<std::string_view, const std::string&> optional[] = {
        {"username", settings.Username}, {"icon_emoji", settings.IconEmoji}, {"icon_url", settings.IconURL}};
    for (const auto& [key, value] : optional) {
      if (!value.empty()) {
        message.Set(key, value);
      }
    }
    return message;
  }

  // Hands back the error it was given, so that it can stand as the error argument of TRY_OR.
  Error ReportRuleURL(const Error& error) const {
    Log.Error("Failed to get rule link", "error", error);
    return error;
  }

  // Posts the message and prefers the error found by CheckAnswer to the one that the sender
  // reports.
  Result<> SendRequest(const Context& ctx, std::string body) const {
    // Only scheme and host are logged, because the path of an incoming webhook is itself a secret.
    // This must stay ahead of the command below, which moves the body away.
    Log.Debug("Sending Slack API request", "url", url::SchemeAndHost(settings.URL), "data", body);
    // The callback writes to this local by reference, so it must not be kept or run after this
    // method has returned.
    std::optional<Error> refusal;
    models::SendWebhookSync command{.Url = settings.URL, .Body = std::move(body)};
    if (!settings.Token.empty()) {
      Log.Debug("Adding authorization header to HTTP request");
      command.HttpHeader["Authorization"] = "Bearer " + settings.Token;
    }
    command.Validation = [&](std::string_view answer, int statusCode) {
      const Result<> accepted = CheckAnswer(answer, statusCode);
      if (!accepted) {
        refusal = accepted.Err();
      }
      return accepted;
    };
    Result<> sent = Services.Notifications.SendWebhookSync(ctx, command);
    // Set only if the callback ran and rejected the answer. Otherwise the sender's own result
    // stands, which covers failures where no answer arrived.
    if (refusal) {
      return *refusal;
    }
    return sent;
  }

  // Checks in order of certainty: the status first, then whether the body can be read, and last
  // whether Slack says it refused.
  Result<> CheckAnswer(std::string_view answer, int statusCode) const {
    const std::string url = url::SchemeAndHost(settings.URL);
    const std::string status = text::Format("%d %s", statusCode, http::StatusText(statusCode));
    // Integer division keeps the first digit: 204 gives 2 and passes, while 302 gives 3 and 404
    // gives 4, and both are refused.
    if (statusCode / 100 != 2) {
      Log.Error("Slack API request failed", "url", url, "statusCode", status, "body", answer);
      return errors::Format("request to Slack API failed with status code %d", statusCode);
    }
    // Three outcomes are packed in here. An error means the answer was unreadable, a non-empty
    // string is Slack's reason for refusing, and an empty string means the message was accepted.
    const Result<std::string> refusal = notifications::SlackRefusal(answer);
    if (!refusal) {
      Log.Error("Failed to unmarshal Slack API response", "url", url, "statusCode", status, "err", refusal.Err());
      return errors::Format("failed to unmarshal Slack API response with status code %d: %s", statusCode,
                            refusal.Err().Text());
    }
    if (!refusal->empty()) {
      Log.Error("Sending Slack API request failed", "url", url, "statusCode", status, "err", *refusal);
      return errors::Format("failed to make Slack API request: %s", *refusal);
    }
    Log.Debug("Sending Slack API request succeeded", "url", url, "statusCode", status);
    return {};
  }

  // Takes the path by value because it may be replaced below.
  Result<> SlackFileUpload(const Context& ctx, std::string imagePath) const {
    // With no rendered image, a picture shipped under the home path is uploaded in its place.
    if (imagePath.empty()) {
      imagePath = path::Join(Services.Cfg.HomePath, "public/img/mixed_styles.png");
    }
    Log.Info("Uploading to slack via file.upload API");
    const std::string image = TRY(os::ReadFile(imagePath));
    io::StringWriter body;
    http::multipart::Writer form(body);
    TRY(form.BeginFile("file", imagePath));
    TRY(form.Write(image));
    // The token is sent both as a form field and in the header below.
    TRY(form.WriteField("token", settings.Token));
    TRY(form.WriteField("channels", settings.Recipient));
    // Closing writes the final boundary, so it has to come before the text is moved into the
    // command.
    TRY(form.Close());
    const models::SendWebhookSync command{
        .Url = Services.Cfg.NotificationServices.SlackURL + "/api/files.upload",
        .Body = std::move(body.Text),
        .HttpHeader = {{"Authorization", text::Concat("auth_token=\"", settings.Token, "\"")}},
        .ContentType = form.FormDataContentType()};
    return Send(ctx, *this, command, "Failed to upload slack image", "webhook", "file.upload");
  }

  const SlackSettings settings;
};

Result<std::unique_ptr<Notifier>> NewSlackNotifier(const Context& ctx, const models::AlertNotification& channel,
                                                   const NotifierServices& services) {
  return std::make_unique<SlackNotifier>(channel, services, TRY(ReadSlackSettings(ctx, channel, services)));
}

}  // namespace

// Neither the recipient nor the token is marked as required, since a webhook makes do without
// them; ReadSlackSettings enforces the rule instead. The shared message options are placed between
// these two and the webhook URL.
NotifierKind Slack() {
  return {{.Type = "slack",
           .Name = "Slack",
           .Heading = "Slack settings",
           .Description = "Sends notifications to Slack",
           .Options = forms::Joined(
               {{forms::Input({.Label = "Recipient",
                               .Description = "Specify channel, private group, or IM channel (can be an encoded ID or "
                                              "a name) - required unless you provide a webhook",
                               .PropertyName = "recipient"}),
                 forms::Input({.Label = "Token",
                               .Description = "Provide a Slack API token (starts with \"xoxb\") - required unless you "
                                              "provide a webhook",
                               .PropertyName = "token",
                               .Secure = true})},
                forms::SlackMessage(),
                {forms::Input({.Label = "Webhook URL",
                               .Description = "Optionally provide a Slack incoming webhook URL for sending messages, "
                                              "in this case the token isn't necessary",
                               .Placeholder = "Slack incoming webhook URL",
                               .PropertyName = "url",
                               .Secure = true})}})},
          NewSlackNotifier};
}

}  // namespace lumeris::alerting::notifiers
