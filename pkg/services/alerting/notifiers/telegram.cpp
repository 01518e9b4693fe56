/*
 * Sends alert evaluations through a Telegram bot, as a photo with a caption or as an HTML text
 * message. BuildMessage chooses between the two and falls back to text if the photo can't be
 * prepared. Both builders end in GenerateTelegramCmd, which writes the shared form fields and lets
 * a callback add the ones peculiar to the method. Notify hands the resulting command to Send, so
 * just one request is made per evaluation.
 */
#include "pkg/services/notifications/telegram.h"

#include "base/http/multipart/writer.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"
#include "pkg/setting/cfg.h"

namespace lumeris::alerting::notifiers {
namespace {

// Telegram allows captions of 1024 characters. The code counts bytes, which is the stricter
// measure: 600 two-byte letters take 1200 bytes and are cut, though they would be within
// Telegram's limit.
constexpr size_t MaxCaptionSize = 1024;

struct TelegramSettings {
  std::string BotToken;
  std::string ChatID;
  bool UploadImage = false;  ///< Unlike other channels, this one sends no image unless it is told to.
};

// Starts each line with a line break, so callers can put a heading directly in front: a match cpu
// that prints as 93 gives a break and then "cpu: 93". Without matches the result is empty, which
// callers use to drop the heading.
std::string GenerateMetricsMessage(const EvalContext& evaluation) {
  std::string metrics;
  for (const EvalMatch& match : FirstMatches(evaluation)) {
    metrics += text::Concat("\n", match.Metric, ": ", match.Value.String());
  }
  return metrics;
}

class TelegramNotifier final : public Notifier {
 public:
  TelegramNotifier(const models::AlertNotification& channel, const NotifierServices& services,
                   TelegramSettings settings)
      : Notifier(channel, services), settings(std::move(settings)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    const models::SendWebhookSync command = TRY(BuildMessage(ctx, evaluation));
    return Send(ctx, *this, command, "Failed to send webhook", "webhook", Name);
  }

 private:
  Result<models::SendWebhookSync> BuildMessage(const Context& ctx, const EvalContext& evaluation) const {
    // A photo is sent only when it was asked for and there is no public URL. With a public URL,
    // the text message links to the image instead.
    if (settings.UploadImage && evaluation.ImagePublicURL.empty()) {
      // A failure here, such as an unreadable file or a missing rule link, is logged but not
      // returned. The alert still goes out as text.
      Result<models::SendWebhookSync> photo = BuildMessageInlineImage(ctx, evaluation);
      if (photo) {
        return photo;
      }
      Log.Error("Could not generate Telegram message with inline image.", "err", photo.Err());
    }
    return BuildMessageLinkedImage(ctx, evaluation);
  }

  Result<models::SendWebhookSync> BuildMessageLinkedImage(const Context& ctx, const EvalContext& evaluation) const {
    const std::string title = TRY(evaluation.GetNotificationTitle());
    const StateDescription state = TRY(evaluation.GetStateModel());
    std::string details = text::Concat("State: ", state.Text, "\nMessage: ", evaluation.Rule.Message, "\n");
    // The link is optional in this form, whereas the photo form gives up without it. An evaluation
    // whose link can't be made therefore still gets a message.
    if (const Result<std::string> ruleURL = evaluation.GetRuleURL(ctx)) {
      details += text::Concat("URL: ", *ruleURL, "\n");
    }
    if (!evaluation.ImagePublicURL.empty()) {
      details += text::Concat("Image: ", evaluation.ImagePublicURL, "\n");
    }
    // Each piece by itself, so that none can end the markup around another.
    std::string message = text::Concat("<b>", notifications::EscapeForTelegram(title), "</b>\n",
                                       notifications::EscapeForTelegram(details));
    // Escaped apart from its heading, so that the <i> tags keep working.
    if (const std::string metrics = GenerateMetricsMessage(evaluation); !metrics.empty()) {
      message += text::Concat("\n<i>Metrics:</i>", notifications::EscapeForTelegram(metrics));
    }
    // Tells Telegram to interpret the tags. The photo's caption sets no such mode, which is why it
    // is neither marked up nor escaped.
    return GenerateTelegramCmd("sendMessage", "text", message,
                               [](http::multipart::Writer& form) { return form.WriteField("parse_mode", "html"); });
  }

  Result<models::SendWebhookSync> BuildMessageInlineImage(const Context& ctx, const EvalContext& evaluation) const {
    const std::string photo = TRY(os::ReadFile(evaluation.ImageOnDiskPath));
    const std::string ruleURL = TRY(evaluation.GetRuleURL(ctx));
    const std::string caption = TRY(GenerateImageCaption(evaluation, ruleURL));
    // The callback captures locals by reference. That works because GenerateTelegramCmd calls it
    // before returning and keeps only the finished body.
    return GenerateTelegramCmd("sendPhoto", "caption", caption, [&](http::multipart::Writer& form) -> Result<> {
      TRY(form.BeginFile("photo", evaluation.ImageOnDiskPath));
      return form.Write(photo);
    });
  }

  // Title and message take precedence and are cut to size; the link and the metrics are each added
  // whole or not at all, since half a link would be useless.
  Result<std::string> GenerateImageCaption(const EvalContext& evaluation, const std::string& ruleURL) const {
    std::string caption = TRY(evaluation.GetNotificationTitle());
    if (!evaluation.Rule.Message.empty()) {
      caption += text::Concat("\nMessage: ", evaluation.Rule.Message);
    }
    // Cutting first brings the caption within the limit, and appendIfItFits then keeps it there.
    caption = text::FirstBytes(caption, MaxCaptionSize);

    const auto appendIfItFits = [&](const std::string& line) {
      // With a caption of 1000 bytes, a link line of 30 would make 1030 and is dropped. Metrics of
      // 20 bytes are still tried afterwards and fit, giving 1020.
      if (caption.size() + line.size() > MaxCaptionSize) {
        Log.Debug("Line too long for image caption.", "value", line);
      } else {
        caption += line;
      }
    };
    if (!ruleURL.empty()) {
      appendIfItFits(text::Concat("\nURL: ", ruleURL));
    }
    if (const std::string metrics = GenerateMetricsMessage(evaluation); !metrics.empty()) {
      appendIfItFits(text::Concat("\n\nMetrics:", metrics));
    }
    return caption;
  }

  /// A call of one of the bot's methods, with what `writeExtra` adds to the form.
  template <class WriteExtra>
  Result<models::SendWebhookSync> GenerateTelegramCmd(std::string_view method, std::string_view textField,
                                                      std::string_view text, const WriteExtra& writeExtra) const {
    io::StringWriter body;
    http::multipart::Writer form(body);
    TRY(form.WriteField("chat_id", settings.ChatID));
    TRY(form.WriteField(textField, text));
    // Must run before the form is closed, as no field can follow the final boundary.
    TRY(writeExtra(form));
    TRY(form.Close());
    // Logs the chat and the method but not the URL, which contains the bot token.
    Log.Info("Sending telegram notification", "chat_id", settings.ChatID, "apiAction", method);
    return models::SendWebhookSync{
        .Url = text::Concat(Services.Cfg.NotificationServices.TelegramURL, "/bot", settings.BotToken, "/", method),
        .Body = std::move(body.Text),
        .ContentType = form.FormDataContentType()};
  }

  const TelegramSettings settings;
};

Result<std::unique_ptr<Notifier>> NewTelegramNotifier(const Context& ctx, const models::AlertNotification& channel,
                                                      const NotifierServices& services) {
  // Tested first so that a channel without settings gets this message and not the one about the
  // bot token.
  if (channel.Settings.IsZero()) {
    return Refusal("No Settings Supplied");
  }
  TelegramSettings settings{.BotToken = GetDecryptedValue(ctx, channel, "bottoken", services),
                            .UploadImage = channel.Settings.Get("uploadImage").MustBool()};
  if (settings.BotToken.empty()) {
    return Refusal("Could not find Bot Token in settings");
  }
  // Assigned last because RequireText can refuse the channel, so the notifier is built only with
  // both token and chat ID present.
  settings.ChatID = TRY(RequireText(channel.Settings, "chatid", "Could not find Chat Id in settings"));
  return std::make_unique<TelegramNotifier>(channel, services, std::move(settings));
}

}  // namespace

NotifierKind Telegram() {
  return {{.Type = "telegram",
           .Name = "Telegram",
           .Heading = "Telegram API settings",
           .Description = "Sends notifications to Telegram",
           .Options = forms::Telegram()},
          NewTelegramNotifier};
}

}  // namespace lumeris::alerting::notifiers
