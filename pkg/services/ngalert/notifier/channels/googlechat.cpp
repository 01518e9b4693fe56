/*
 * Sends the alerts of a group to a Google Chat webhook as one JSON message of one or two cards.
 * The settings are checked when the factory builds the notifier, and afterwards they are only
 * read. For a notification, the text and title are rendered first, then the closing widgets and
 * the pictures are collected, and last the body is composed within its size limit and posted. A
 * template that fails is reported and the message still goes out, whereas a failure to compose or
 * send is returned to the caller.
 */
#include <set>

#include "base/json/json.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/models/image.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/images.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/notifications/google_chat.h"
#include "pkg/services/notifications/notifications.h"

namespace lumeris::ngalert::channels {
namespace {

namespace googlechat = notifications::googlechat;

struct GoogleChatConfig {
  // A template as well, rendered anew for each notification.
  std::string URL;
  std::string Content;
};

// Reads the same property names that the form in `GoogleChat` declares. Only the URL is required,
// since a missing message falls back to `DefaultMessage`.
Result<GoogleChatConfig> NewGoogleChatConfig(const simplejson::Json& settings) {
  GoogleChatConfig config{.URL = settings.Get("url").MustString(),
                          .Content = settings.Get("message").MustString(DefaultMessage)};
  if (config.URL.empty()) {
    return errors::New("could not find url property in settings");
  }
  return config;
}

class GoogleChatNotifier final : public Base {
 public:
  GoogleChatNotifier(const FactoryConfig& parts, GoogleChatConfig config)
      : Base(parts, "googlechat"), config(std::move(config)) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    logger.Debug("executing Google Chat notification");
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    std::string text = render(config.Content);
    ReportFailure(render, logger, "Google Chat message");
    std::string title = render(DefaultTitle);
    ReportFailure(render, logger, "GoogleChat message");
    // Both this and the screenshots are made before composing, so that the images are looked up
    // once even if the body is composed several times.
    const std::vector<json::Raw> end = LastWidgets();
    const googlechat::Card screenshots = BuildScreenshotCard(ctx, alerts);
    // The text and title are passed as pointers and read by reference in the lambda, so a body
    // composed again contains their shortened form. The pictures and closing widgets can't be
    // shortened here, which is why the pictures have a limit of their own.
    const std::string body = TRY(ComposeWithin(MaxRequestSize, {&text, &title}, [&] {
      googlechat::Section section;
      // With an empty text the paragraph is left out, and the section starts with the closing
      // widgets.
      if (!text.empty()) {
        section.Widgets.push_back(googlechat::TextParagraph(text));
      }
      section.Widgets.insert(section.Widgets.end(), end.begin(), end.end());
      googlechat::Message message{.PreviewText = title, .FallbackText = title, .Cards = {{{title}, {section}}}};
      if (!screenshots.Sections.empty()) {
        message.Cards.push_back(screenshots);
      }
      return json::Marshal(message);
    }));
    // A URL whose template fails is used as it is written in the settings.
    const lumeris::models::SendWebhookSync command{.Url = RenderURL(render, logger, "GoogleChat URL", config.URL),
                                                   .Body = body,
                                                   .ContentType = "application/json; charset=UTF-8"};
    if (const Result<> sent = environment->NotificationService.SendWebhookSync(ctx, command); !sent) {
      logger.Error("Failed to send Google Hangouts Chat alert", "error", sent.Err(), "webhook", name);
      return sent;
    }
    return {};
  }

 private:
  static constexpr size_t MaxRequestSize = 32'000;

  /// What follows the text.
  std::vector<json::Raw> LastWidgets() const {
    std::vector<json::Raw> widgets;
    const std::string ruleURL = RuleListURL(environment->Template);
    // A link that isn't absolute could make Google show an empty message, so the button is dropped
    // and the rest is still sent.
    if (environment->Template.ExternalURL.IsAbs()) {
      widgets.push_back(googlechat::LinkButton("OPEN IN LUMERIS", ruleURL));
    } else {
      logger.Warn(
          "Lumeris external URL setting is missing or invalid. Skipping 'open in Lumeris' button to prevent Google "
          "from "
          "displaying empty alerts.",
          "ruleURL", ruleURL);
    }

    const std::string now = environment->Clock.Now().Local().Format("%d %b %y %H:%M %Z");
    widgets.push_back(googlechat::TextParagraph(text::Concat("Lumeris v", environment->BuildVersion, " | ", now)));
    return widgets;
  }

  /// As many pictures as leave half of the request to the text.
  googlechat::Card BuildScreenshotCard(const Context& ctx, const alertmanager::types::AlertSlice& alerts) const {
    googlechat::Card card{.Header = {"Screenshots"}};
    // Taken once, so that the captions judge all alerts by the same moment.
    const Time now = environment->Clock.Now();
    size_t size = 0;
    // A picture is shown once per caption: two firing alerts "Hot" with one URL give one section,
    // a resolved "Hot" with that URL gives another.
    std::set<std::pair<std::string, std::string>> shown;
    WithStoredImages(ctx, logger, environment->ImageStore, alerts, [&](size_t index, const models::Image& image) {
      const alertmanager::types::Alert& alert = *alerts[index];
      const std::string caption = text::Format("%s: %s", alert.Status(now), alert.Name());
      if (image.HasURL() && shown.emplace(caption, image.URL).second) {
        googlechat::Section section{{googlechat::TextParagraph(caption), googlechat::Image(image.URL)}};
        // The section is counted as JSON, before it is added. With sections of 200 bytes, 80 make
        // 16,000 and are kept, and the 81st would make 16,200, so it is left out and ends the
        // walk.
        size += MUST(json::Marshal(section)).size();
        if (size > MaxRequestSize / 2) {
          return false;
        }
        card.Sections.push_back(std::move(section));
      }
      return true;
    });
    return card;
  }

  // Constant because `Notify` runs on many threads at once.
  const GoogleChatConfig config;
};

Result<std::unique_ptr<NotificationChannel>> GoogleChatFactory(const FactoryConfig& parts) {
  return std::make_unique<GoogleChatNotifier>(parts, TRY(NewGoogleChatConfig(parts.Config.Settings)));
}

}  // namespace

Kind GoogleChat() {
  return KindOf<GoogleChatFactory>(
      {.Type = "googlechat",
       .Name = "Google Hangouts Chat",
       .Heading = "Google Hangouts Chat settings",
       .Description = "Sends notifications to Google Hangouts Chat via webhooks based on the official JSON message "
                      "format",
       .Options = {forms::Input({.Label = "URL",
                                 .Placeholder = "Google Hangouts Chat incoming webhook url",
                                 .PropertyName = "url",
                                 .Required = true}),
                   forms::TextArea({.Label = "Message", .Placeholder = DefaultMessage, .PropertyName = "message"})}});
}

}  // namespace lumeris::ngalert::channels
