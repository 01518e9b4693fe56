/*
 * Posts an evaluation to a Discord webhook as one rich embed with a field for each match. `Notify`
 * has `Compose` build the JSON and, when images are wanted but there is no public address, lets
 * `EmbedImage` wrap that JSON and the image file into a multipart form. The two must agree on the
 * name of the attachment. The body has to be marshalled before the image is embedded, since the
 * form takes it over as one of its parts.
 */
#include "base/http/multipart/writer.h"
#include "base/json/json.h"
#include "base/os/error.h"
#include "base/os/file.h"
#include "base/text/numbers.h"
#include "base/url/url.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"

namespace lumeris::alerting::notifiers {
namespace {

struct DiscordSettings {
  std::string Content;
  std::string AvatarURL;
  std::string WebhookURL;
  bool UseDiscordUsername = false;
};

class DiscordNotifier final : public Notifier {
 public:
  DiscordNotifier(const models::AlertNotification& channel, const NotifierServices& services, DiscordSettings settings)
      : Notifier(channel, services), settings(std::move(settings)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    // A Discord webhook URL carries its token in the path, so the logs get the scheme and host
    // alone.
    const std::string shownURL = url::SchemeAndHost(settings.WebhookURL);
    Log.Info("Sending alert notification to", "webhook_url", shownURL);
    const json::Value message = TRY(Compose(ctx, evaluation));
    models::SendWebhookSync command{.Url = settings.WebhookURL};
    command.Body = TRY(json::Marshal(message));
    // A public address is already in the embed, so the file is uploaded only without one.
    if (UploadImage && evaluation.ImagePublicURL.empty()) {
      // An image that can't be read or wrapped stops the whole message, except that a missing file
      // counts as success and the plain JSON is sent.
      if (const Result<> embedded = EmbedImage(evaluation.ImageOnDiskPath, command); !embedded) {
        Log.Error("failed to embed image", "error", embedded.Err());
        return embedded;
      }
    }
    return Send(ctx, *this, command, "Failed to send notification to Discord", "webhook_url", shownURL);
  }

 private:
  Result<json::Value> Compose(const Context& ctx, const EvalContext& evaluation) const {
    using json::Value;
    // Each of these three can end the attempt before anything is sent.
    const std::string ruleURL = TRY(RuleURL(ctx, *this, evaluation));
    const std::string title = TRY(evaluation.GetNotificationTitle());
    const StateDescription state = TRY(evaluation.GetStateModel());
    Value fields = Value::Array();
    for (const EvalMatch& match : evaluation.EvalMatches) {
      fields.Append(Value::Object({{"name", match.Metric.empty() ? "<NO_METRIC_NAME>" : match.Metric},
                                   {"value", match.Value.FullString()},
                                   {"inline", true}}));
    }
    // Discord wants the color as a number. Skipping the first character and reading the rest as
    // hexadecimal turns "#D63232" into 14037554. `MUST` relies on the state's color having that
    // form.
    Value embed = Value::Object({{"title", title},
                                 {"color", MUST(text::ParseInt(state.Color.substr(1), 16))},
                                 {"url", ruleURL},
                                 {"description", evaluation.Rule.Message},
                                 {"type", "rich"},
                                 {"fields", fields},
                                 {"footer", Value::Object({{"text", ClientVersion(*this)}})}});
    if (UploadImage) {
      const std::string& image = evaluation.ImagePublicURL;
      embed.Set("image", Value::Object({{"url", image.empty() ? "attachment://graph.png" : image}}));
    }

    Value message = Value::Object({{"embeds", Value::Array({embed})}});
    // Without a "username" Discord falls back on the name set for the webhook, so leaving the key
    // out is how that choice is honored.
    if (!settings.UseDiscordUsername) {
      message.Set("username", Client);
    }
    // The text and the avatar are optional, and an empty one is left out instead of being sent as
    // an empty string.
    if (!settings.Content.empty()) {
      message.Set("content", settings.Content);
    }
    if (!settings.AvatarURL.empty()) {
      message.Set("avatar_url", settings.AvatarURL);
    }
    return message;
  }

  /// Makes a form of the message and the image. Without the file the message stays as it is.
  static Result<> EmbedImage(const std::string& imagePath, models::SendWebhookSync& command) {
    // Only a file that doesn't exist is passed over; other read errors, such as denied access, go
    // back to `Notify`. The command isn't touched until the form is complete, so a failure in
    // between leaves it unchanged.
    const Result<std::string> image = os::ReadFile(imagePath);
    if (!image) {
      return image.Is(os::ErrNotExist) ? Result<>() : image.Err();
    }
    io::StringWriter body;
    http::multipart::Writer form(body);
    // "payload_json" is the part in which Discord expects the message when files come with it.
    TRY(form.WriteField("payload_json", command.Body));
    TRY(form.BeginFile("file", "graph.png"));
    TRY(form.Write(*image));
    // Closing writes the final boundary, so it must come before the text is moved out of `body`.
    TRY(form.Close());
    command.Body = std::move(body.Text);
    // The content type names the boundary of this form; without it the receiver couldn't tell the
    // parts apart.
    command.ContentType = form.FormDataContentType();
    return {};
  }

  const DiscordSettings settings;
};

// Only the webhook URL is required; the other settings default to empty or false, which `Compose`
// takes as not set.
Result<std::unique_ptr<Notifier>> NewDiscordNotifier(const Context& /*ctx*/, const models::AlertNotification& channel,
                                                     const NotifierServices& services) {
  DiscordSettings settings{.Content = channel.Settings.Get("content").MustString(),
                           .AvatarURL = channel.Settings.Get("avatar_url").MustString(),
                           .UseDiscordUsername = channel.Settings.Get("use_discord_username").MustBool()};
  settings.WebhookURL = TRY(RequireText(channel.Settings, "url", "Could not find webhook url property in settings"));
  return std::make_unique<DiscordNotifier>(channel, services, std::move(settings));
}

}  // namespace

// The property names are the keys that `NewDiscordNotifier` reads, so they have to change
// together. Marking the URL as required mirrors the check in the factory.
NotifierKind Discord() {
  return {{.Type = "discord",
           .Name = "Discord",
           .Heading = "Discord settings",
           .Description = "Sends notifications to Discord",
           .Options = {forms::Input({.Label = "Avatar URL",
                                     .Description = "Provide a URL to an image to use as the avatar for the bot's "
                                                    "message",
                                     .PropertyName = "avatar_url"}),
                       forms::Input({.Label = "Message Content",
                                     .Description = "Mention a group using <@&ID> or a user using <@ID> when notifying "
                                                    "in a channel",
                                     .PropertyName = "content"}),
                       forms::Input({.Label = "Webhook URL",
                                     .Placeholder = "Discord webhook URL",
                                     .PropertyName = "url",
                                     .Required = true}),
                       forms::Checkbox({.Label = "Use Discord's Webhook Username",
                                        .Description = "Use the username configured in Discord's webhook settings. "
                                                       "Otherwise, the username will be 'Lumeris'",
                                        .PropertyName = "use_discord_username"})}},
          NewDiscordNotifier};
}

}  // namespace lumeris::alerting::notifiers
