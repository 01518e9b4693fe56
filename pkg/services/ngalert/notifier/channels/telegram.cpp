/*
 * Sends a group of alerts to a Telegram chat through the bot API, first as one text message and
 * then as a photo for the images found. TelegramFactory checks the settings and builds a
 * TelegramNotifier. Its Notify gets the text from BuildTelegramMessage, and both sendMessage and
 * sendPhoto go through Call, which wraps their fields in a multipart form with the chat ID. A
 * failed text ends the notification with an error, whereas a failed photo is only logged.
 */
#include "pkg/services/notifications/telegram.h"

#include "base/http/multipart/writer.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "pkg/services/ngalert/models/image.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/images.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/setting/notification_services.h"

namespace lumeris::ngalert::channels {
namespace {

struct TelegramConfig {
  std::string BotToken;
  std::string ChatID;
  std::string Message;
};

Result<TelegramConfig> NewTelegramConfig(const FactoryConfig& parts) {
  const simplejson::Json& settings = parts.Config.Settings;
  // The token comes from the secrets, the other two values from the plain settings.
  TelegramConfig config{.BotToken = parts.GetSecret("bottoken"),
                        .ChatID = settings.Get("chatid").MustString(),
                        .Message = settings.Get("message").MustString(DefaultMessage)};
  if (config.BotToken.empty()) {
    return errors::New("could not find Bot Token in settings");
  }
  if (config.ChatID.empty()) {
    return errors::New("could not find Chat Id in settings");
  }
  return config;
}

class TelegramNotifier final : public Base {
 public:
  TelegramNotifier(const FactoryConfig& parts, TelegramConfig config)
      : Base(parts, "telegram"),
        bot(text::Concat(parts.Services.TelegramURL, "/bot", config.BotToken, "/")),
        config(std::move(config)) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    const std::string message = BuildTelegramMessage(ctx, alerts);
    const Result<> sent = Call(ctx, "sendMessage", [&](http::multipart::Writer& form) -> Result<> {
      TRY(form.WriteField("text", message));
      // Makes Telegram parse the text as HTML, which is why BuildTelegramMessage escapes it.
      return form.WriteField("parse_mode", "html");
    });
    if (!sent) {
      return errors::Format("failed to send telegram message: %w", sent.Err());
    }

    WithDistinctImages(ctx, logger, environment->ImageStore, alerts, [&](size_t, const models::Image& image) {
      const Result<> uploaded = SendPhoto(ctx, image.Path);
      if (!uploaded) {
        logger.Warn("failed to upload image to telegram", "err", uploaded.Err());
      }
      // Hands the outcome to WithDistinctImages. Notify succeeds either way, since the text has
      // already been delivered.
      return uploaded.Ok();
    });
    return {};
  }

 private:
  static constexpr size_t MaxMessageLength = 4096;

  std::string BuildTelegramMessage(const Context& ctx, const alertmanager::types::AlertSlice& alerts) const {
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    std::string message = RenderRequired(render, config.Message);
    ReportFailure(render, logger, "Telegram message");
    // Counts characters, not bytes: 4096 two-byte characters pass uncut although they fill 8192
    // bytes, while 4097 characters of any width are cut.
    if (text::RuneCount(message) > MaxMessageLength) {
      // Logs the template from the settings, not the rendered text.
      logger.Warn("Telegram message too long, truncate message", "original_message", config.Message);
      message = CutToCharacters(std::move(message), MaxMessageLength, "…");
    }
    // Escaping follows the cut, because cutting escaped text could split an entity or a tag and
    // leave HTML that Telegram rejects.
    return notifications::EscapeForTelegram(message);
  }

  Result<> SendPhoto(const Context& ctx, const std::string& path) const {
    // An unreadable file returns here, before any request is made.
    const std::string photo = TRY(ReadImage(path));
    return Call(ctx, "sendPhoto", [&](http::multipart::Writer& form) -> Result<> {
      TRY(form.BeginFile("photo", path));
      return form.Write(photo);
    });
  }

  /// Calls a method of the bot, with what `writeParts` adds to the form.
  template <class WriteParts>
  Result<> Call(const Context& ctx, std::string_view method, const WriteParts& writeParts) const {
    io::StringWriter body;
    http::multipart::Writer form(body);
    TRY(form.WriteField("chat_id", config.ChatID));
    TRY(writeParts(form));
    // Writes the closing boundary into body, so it must run before body.Text is moved into the
    // request.
    TRY(form.Close());
    return environment->NotificationService.SendWebhookSync(
        ctx,
        {.Url = text::Concat(bot, method), .Body = std::move(body.Text), .ContentType = form.FormDataContentType()});
  }

  // Address prefix that Call completes with a method name: base B and token T give "B/botT/", then
  // "B/botT/sendMessage". It must stay declared before config, since members are initialized in
  // declaration order and config moves from the parameter whose token is read here.
  const std::string bot;
  const TelegramConfig config;
};

Result<std::unique_ptr<NotificationChannel>> TelegramFactory(const FactoryConfig& parts) {
  return std::make_unique<TelegramNotifier>(parts, TRY(NewTelegramConfig(parts)));
}

}  // namespace

Kind Telegram() {
  return KindOf<TelegramFactory>(
      {.Type = "telegram",
       .Name = "Telegram",
       .Heading = "Telegram API settings",
       .Description = "Sends notifications to Telegram",
       .Options = forms::Joined(
           {forms::Telegram(),
            {forms::TextArea({.Label = "Message", .Placeholder = DefaultMessage, .PropertyName = "message"})}})});
}

}  // namespace lumeris::ngalert::channels
