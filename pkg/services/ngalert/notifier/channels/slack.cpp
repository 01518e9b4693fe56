#include "pkg/services/notifications/slack.h"

#include "base/json/json.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/models/image.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/images.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/ngalert/notifier/channels/sending.h"
#include "pkg/setting/notification_services.h"

namespace lumeris::ngalert::channels {
namespace {

struct SlackSettings {
  std::string EndpointURL;  ///< Of the chat API's method.
  std::string URL;          ///< Where messages go: an incoming webhook, or else the endpoint.
  std::string Token;
  std::string Recipient;
  std::string Text;
  std::string Title;
  std::string Username;
  std::string IconEmoji;
  std::string IconURL;
  std::string MentionChannel;
  CommaSeparatedStrings MentionUsers;
  CommaSeparatedStrings MentionGroups;
};
DESCRIBE(SlackSettings, FIELD(EndpointURL, .json = "endpointUrl"), FIELD(URL, .json = "url"),
         FIELD(Token, .json = "token"), FIELD(Recipient, .json = "recipient"), FIELD(Text, .json = "text"),
         FIELD(Title, .json = "title"), FIELD(Username, .json = "username"), FIELD(IconEmoji, .json = "icon_emoji"),
         FIELD(IconURL, .json = "icon_url"), FIELD(MentionChannel, .json = "mentionChannel"),
         FIELD(MentionUsers, .json = "mentionUsers"), FIELD(MentionGroups, .json = "mentionGroups"));

struct Attachment {
  std::string Title;
  std::string TitleLink;
  std::string Text;
  std::string ImageURL;
  std::string Fallback;
  std::string Footer;
  std::string FooterIcon;
  std::string Color;
  int64_t Ts = 0;
  std::string Pretext;
  std::vector<std::string> MrkdwnIn;
};
DESCRIBE(Attachment, FIELD(Title, .json = "title,omitempty"), FIELD(TitleLink, .json = "title_link,omitempty"),
         FIELD(Text, .json = "text"), FIELD(ImageURL, .json = "image_url,omitempty"),
         FIELD(Fallback, .json = "fallback"), FIELD(Footer, .json = "footer"), FIELD(FooterIcon, .json = "footer_icon"),
         FIELD(Color, .json = "color,omitempty"), FIELD(Ts, .json = "ts,omitempty"),
         FIELD(Pretext, .json = "pretext,omitempty"), FIELD(MrkdwnIn, .json = "mrkdwn_in,omitempty"));

struct SlackMessage {
  std::string Channel;
  std::string Username;
  std::string IconEmoji;
  std::string IconURL;
  std::vector<Attachment> Attachments;
};
DESCRIBE(SlackMessage, FIELD(Channel, .json = "channel,omitempty"), FIELD(Username, .json = "username,omitempty"),
         FIELD(IconEmoji, .json = "icon_emoji,omitempty"), FIELD(IconURL, .json = "icon_url,omitempty"),
         FIELD(Attachments, .json = "attachments"));

Result<SlackSettings> ReadSettings(const FactoryConfig& parts) {
  SlackSettings settings;
  if (const Result<> read = json::FromValue(parts.Config.Settings, settings); !read) {
    return errors::Format("failed to unmarshal settings: %w", read.Err());
  }
  const std::string chatAPI = parts.Services.SlackURL + "/api/chat.postMessage";
  SetDefault(settings.EndpointURL, chatAPI);
  settings.URL = parts.GetSecret("url");
  SetDefault(settings.URL, settings.EndpointURL);
  // The parser's own error quotes the URL.
  settings.URL =
      TRY_OR(url::Parse(settings.URL), errors::Format("invalid URL %q", url::SchemeAndHost(settings.URL))).String();
  const bool usesChatAPI = settings.URL == chatAPI;

  settings.Recipient = text::TrimSpace(settings.Recipient);
  if (settings.Recipient.empty() && usesChatAPI) {
    return errors::New("recipient must be specified when using the Slack chat API");
  }
  const std::string& mentioned = settings.MentionChannel;
  if (!mentioned.empty() && mentioned != "here" && mentioned != "channel") {
    return errors::Format("invalid value for mentionChannel: %q", mentioned);
  }
  settings.Token = parts.GetSecret("token");
  if (settings.Token.empty() && usesChatAPI) {
    return errors::New("token must be specified when using the Slack chat API");
  }
  SetDefault(settings.Username, "Zephrin");
  SetDefault(settings.Text, DefaultMessage);
  SetDefault(settings.Title, DefaultTitle);
  return settings;
}

Result<> CheckAnswer(const Answer& answer) {
  if (answer.StatusCode / 100 != 2) {
    return errors::Format("request to Slack API failed with status code %d", answer.StatusCode);
  }
  const std::string refusal = TRY_OR(notifications::SlackRefusal(answer.Body),
                                     errors::Format("failed to unmarshal Slack API response: %w", error));
  if (!refusal.empty()) {
    return errors::Format("failed to make Slack API request: %s", refusal);
  }
  return {};
}

class SlackNotifier final : public Base {
 public:
  SlackNotifier(const FactoryConfig& parts, SlackSettings settings)
      : Base(parts, "slack"), settings(std::move(settings)) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    logger.Debug("building slack message", "alerts", alerts.size());
    std::string body = TRY(json::Marshal(BuildSlackMessage(ctx, alerts)));
    const std::string shownURL = url::SchemeAndHost(settings.URL);
    logger.Debug("sending Slack API request", "url", shownURL, "data", body);
    http::Request request = TRY_OR(http::NewRequest(ctx, "POST", settings.URL, std::move(body)),
                                   errors::Format("failed to create HTTP request: invalid URL %q", shownURL));
    request.Header.Set("Content-Type", "application/json");
    request.Header.Set("User-Agent", "Zephrin");
    if (!settings.Token.empty()) {
      request.Header.Set("Authorization", "Bearer " + settings.Token);
    }

    const Answer answer = TRY(Send(environment->Client, std::move(request)));
    if (const Result<> accepted = CheckAnswer(answer); !accepted) {
      logger.Error("Slack API request failed", "url", shownURL, "statusCode", answer.Status, "body", answer.Body);
      return accepted;
    }
    logger.Debug("sending Slack API request succeeded", "url", shownURL, "statusCode", answer.Status);
    return {};
  }

 private:
  // Slack itself shows no more, and refuses what is far longer.
  static constexpr size_t MaxTitleLength = 1024;
  static constexpr size_t MaxTextLength = 40'000;

  SlackMessage BuildSlackMessage(const Context& ctx, const alertmanager::types::AlertSlice& alerts) const {
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    SlackMessage message{.Channel = render(settings.Recipient),
                         .Username = render(settings.Username),
                         .IconEmoji = render(settings.IconEmoji),
                         .IconURL = render(settings.IconURL)};
    const std::string wholeTitle = RenderWithCount(render, settings.Title);
    const std::string title = CutToCharacters(wholeTitle, MaxTitleLength);
    Attachment attachment{.Title = title,
                          .TitleLink = RuleListURL(environment->Template),
                          .Text = CutToCharacters(RenderWithCount(render, settings.Text, wholeTitle), MaxTextLength),
                          .Fallback = title,
                          .Footer = "Lumeris v" + environment->BuildVersion,
                          .Color = std::string(StatusColor(render.Data)),
                          .Ts = environment->Clock.Now().Unix()};
    WithStoredImages(ctx, logger, environment->ImageStore, alerts, [&](size_t, const models::Image& image) {
      attachment.ImageURL = image.URL;
      return false;
    });
    attachment.Pretext = Mentions(render);
    if (!attachment.Pretext.empty()) {
      attachment.MrkdwnIn = {"pretext"};
    }
    ReportFailure(render, logger, "Slack message");
    message.Attachments.push_back(std::move(attachment));
    return message;
  }

  std::string Mentions(TmplText& render) const {
    const auto rendered = [&](std::vector<std::string> ids) {
      for (std::string& id : ids) {
        id = render(id);
      }
      return ids;
    };
    const std::vector<std::string> groups = rendered(settings.MentionGroups);
    return notifications::SlackMentions(settings.MentionChannel, groups, rendered(settings.MentionUsers));
  }

  const SlackSettings settings;
};

Result<std::unique_ptr<NotificationChannel>> SlackFactory(const FactoryConfig& parts) {
  return std::make_unique<SlackNotifier>(parts, TRY(ReadSettings(parts)));
}

}  // namespace

Kind Slack() {
  return KindOf<SlackFactory>(
      {.Type = "slack",
       .Name = "Slack",
       .Heading = "Slack settings",
       .Description = "Sends notifications to Slack",
       .Options = forms::Joined(
           {{forms::Input({.Label = "Recipient",
                           .Description =
                               "Specify channel, private group, or IM channel (can be an encoded ID or a name) - "
                               "required unless you provide a webhook",
                           .PropertyName = "recipient",
                           .Required = true,
                           .DependsOn = "url"}),
             forms::Input({.Label = "Token",
                           .Description =
                               "A Slack API token; those of bots begin with \"xoxb\" - required unless you provide a "
                               "webhook",
                           .PropertyName = "token",
                           .Required = true,
                           .Secure = true,
                           .DependsOn = "url"})},
            forms::SlackMessage(),
            {forms::Input({.Label = "Webhook URL",
                           .Description =
                               "Optionally provide a Slack incoming webhook URL for sending messages, in this case "
                               "the token isn't necessary",
                           .Placeholder = "Slack incoming webhook URL",
                           .PropertyName = "url",
                           .Required = true,
                           .Secure = true,
                           .DependsOn = "token"}),
             forms::Input({.Label = "Endpoint URL",
                           .Description =
                               "Optionally provide another Slack message API endpoint for what is not sent to a "
                               "webhook. The default is https://slack.com/api/chat.postMessage",
                           .Placeholder = "Slack endpoint url",
                           .PropertyName = "endpointUrl"}),
             forms::Input({.Label = "Title",
                           .Description = "Templated title of the slack message",
                           .Placeholder = R"({{ template "slack.default.title" . }})",
                           .PropertyName = "title"}),
             forms::TextArea({.Label = "Text Body",
                              .Description = "Body of the slack message",
                              .Placeholder = R"({{ template "slack.default.text" . }})",
                              .PropertyName = "text"})}})});
}

}  // namespace lumeris::ngalert::channels
