#include "base/http/multipart/writer.h"
#include "base/json/json.h"
#include "base/text/numbers.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/models/image.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/images.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/notifications/notifications.h"

namespace lumeris::ngalert::channels {
namespace {

constexpr size_t MaxContentLength = 2000;
constexpr size_t MaxTitleLength = 256;
constexpr size_t MaxImages = 9;  ///< A message has ten embeds at most, of which one sums up the group.

struct DiscordConfig {
  std::string WebhookURL;
  std::string Content;
  std::string AvatarURL;
  bool UseDiscordUsername = false;
};

Result<DiscordConfig> NewDiscordConfig(const simplejson::Json& settings) {
  DiscordConfig config{.WebhookURL = settings.Get("url").MustString(),
                       .Content = settings.Get("message").MustString(DefaultMessage),
                       .AvatarURL = settings.Get("avatar_url").MustString(),
                       .UseDiscordUsername = settings.Get("use_discord_username").MustBool()};
  if (config.WebhookURL.empty()) {
    return errors::New("could not find webhook url property in settings");
  }
  return config;
}

struct DiscordAttachment {
  std::string URL;
  std::string AlertName;
  std::string FileName;
  std::optional<std::string> Content;  ///< Of a file that goes with the message.
};

class DiscordNotifier final : public Base {
 public:
  DiscordNotifier(const FactoryConfig& parts, DiscordConfig config)
      : Base(parts, "discord"), config(std::move(config)) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    const std::vector<DiscordAttachment> attachments = ConstructAttachments(ctx, alerts);
    const json::Value message = Compose(render, attachments);
    const std::string url = RenderURL(render, logger, "Discord URL", config.WebhookURL);
    const lumeris::models::SendWebhookSync command = TRY(BuildRequest(url, TRY(json::Marshal(message)), attachments));
    if (const Result<> sent = environment->NotificationService.SendWebhookSync(ctx, command); !sent) {
      logger.Error("failed to send notification to Discord", "err", sent.Err());
      return sent;
    }
    return {};
  }

 private:
  json::Value Compose(TmplText& render, const std::vector<DiscordAttachment>& attachments) const {
    json::Value message = json::Value::Object();
    if (!config.UseDiscordUsername) {
      message.Set("username", "Zephrin");
    }
    if (!config.Content.empty()) {
      message.Set("content", CutToCharacters(render(config.Content), MaxContentLength));
      ReportFailure(render, logger, "Discord notification content");
    }
    if (!config.AvatarURL.empty()) {
      message.Set("avatar_url", RenderURL(render, logger, "Discord Avatar URL", config.AvatarURL));
    }

    const int64_t color = MUST(text::ParseInt(StatusColor(render.Data).substr(1), 16));
    json::Value embeds = json::Value::Array({json::Value::Object(
        {{"title", CutToCharacters(render(DefaultTitle), MaxTitleLength)},
         {"footer", json::Value::Object({{"text", "Lumeris v" + environment->BuildVersion}, {"icon_url", ""}})},
         {"type", "rich"},
         {"color", color},
         {"url", RuleListURL(environment->Template)}})});
    ReportFailure(render, logger, "Discord message");
    for (const DiscordAttachment& attachment : attachments) {
      embeds.Append(json::Value::Object({{"image", json::Value::Object({{"url", attachment.URL}})},
                                         {"color", color},
                                         {"title", CutToCharacters(attachment.AlertName, MaxTitleLength)}}));
    }
    message.Set("embeds", embeds);
    return message;
  }

  std::vector<DiscordAttachment> ConstructAttachments(const Context& ctx,
                                                      const alertmanager::types::AlertSlice& alerts) const {
    std::vector<DiscordAttachment> attachments;
    WithDistinctImages(ctx, logger, environment->ImageStore, alerts, [&](size_t index, const models::Image& image) {
      DiscordAttachment attachment{.AlertName = std::string(alerts[index]->Name())};
      if (image.HasURL()) {
        attachment.URL = image.URL;
      } else if (image.HasPath()) {
        attachment.FileName = path::Base(image.Path);
        attachment.URL = "attachment://" + attachment.FileName;
        Result<std::string> content = ReadImage(image.Path);
        if (content) {
          attachment.Content = std::move(*content);
        } else if (!content.Err().Is(models::ErrImageMissing)) {
          logger.Warn("failed to retrieve image data from store", "err", content.Err());
          return true;
        }
      } else {
        return true;
      }
      attachments.push_back(std::move(attachment));
      return attachments.size() < MaxImages;
    });
    return attachments;
  }

  static Result<lumeris::models::SendWebhookSync> BuildRequest(const std::string& url, std::string message,
                                                               const std::vector<DiscordAttachment>& attachments) {
    if (attachments.empty()) {
      return lumeris::models::SendWebhookSync{.Url = url, .Body = std::move(message)};
    }
    io::StringWriter body;
    http::multipart::Writer form(body);
    TRY(form.WriteField("payload_json", message));
    for (const DiscordAttachment& attachment : attachments) {
      if (attachment.Content) {
        TRY(form.BeginFile("", attachment.FileName));
        TRY(form.Write(*attachment.Content));
      }
    }
    TRY(form.Close());
    return lumeris::models::SendWebhookSync{
        .Url = url, .Body = std::move(body.Text), .ContentType = form.FormDataContentType()};
  }

  const DiscordConfig config;
};

Result<std::unique_ptr<NotificationChannel>> DiscordFactory(const FactoryConfig& parts) {
  return std::make_unique<DiscordNotifier>(parts, TRY(NewDiscordConfig(parts.Config.Settings)));
}

}  // namespace

Kind Discord() {
  return KindOf<DiscordFactory>(
      {.Type = "discord",
       .Name = "Discord",
       .Heading = "Discord settings",
       .Description = "Sends notifications to Discord",
       .Options = {
           forms::Input({.Label = "Message Content",
                         .Description = "Mention a group using @ or a user using <@ID> when notifying in a channel",
                         .Placeholder = DefaultMessage,
                         .PropertyName = "message"}),
           forms::Input(
               {.Label = "Webhook URL", .Placeholder = "Discord webhook URL", .PropertyName = "url", .Required = true}),
           forms::Input({.Label = "Avatar URL", .PropertyName = "avatar_url"}),
           forms::Checkbox({.Label = "Use Discord's Webhook Username",
                            .Description = "Use the username configured in Discord's webhook settings. Otherwise, the "
                                           "username will be 'Lumeris'",
                            .PropertyName = "use_discord_username"})}});
}

}  // namespace lumeris::ngalert::channels
