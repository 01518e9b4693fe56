/*
 * Sends a group of alerts to a Microsoft Teams webhook as one adaptive card. TeamsFactory reads
 * the settings into a TeamsConfig and passes it to a TeamsNotifier, whose Notify renders title,
 * text and address, collects image addresses and lets BuildCard assemble the card under a size
 * limit. The structs mirror the JSON that is sent: DESCRIBE ties their fields to keys, and
 * AppendItem serializes the body items one by one in display order. CheckTeamsAnswer then judges
 * from the reply whether the message was accepted.
 */
#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/notifications/notifications.h"

namespace lumeris::ngalert::channels {
namespace {

// A message holds one adaptive card (version 1.4), whose body is a list of items.

struct AdaptiveCardTextBlockItem {
  // The default is the value that tells the card renderer which kind of item this is, so code that
  // fills an item leaves it alone. The same holds for Type in the other structs.
  std::string Type = "TextBlock";
  std::string Text;
  std::string Color;
  std::string Size;
  std::string Weight;
  bool Wrap = true;
};
// Empty Color, Size and Weight are left out of the JSON. The message text, which sets none of
// them, is therefore sent with type, text and wrap alone.
DESCRIBE(AdaptiveCardTextBlockItem, FIELD(Type, .json = "type"), FIELD(Text, .json = "text"),
         FIELD(Color, .json = "color,omitempty"), FIELD(Size, .json = "size,omitempty"),
         FIELD(Weight, .json = "weight,omitempty"), FIELD(Wrap, .json = "wrap"));

struct ImageOptions {
  bool AllowExpand = true;
};
DESCRIBE(ImageOptions, FIELD(AllowExpand, .json = "allowExpand"));

struct AdaptiveCardImageItem {
  std::string Type = "Image";
  std::string URL;
  ImageOptions MSTeams;
};
DESCRIBE(AdaptiveCardImageItem, FIELD(Type, .json = "type"), FIELD(URL, .json = "url"),
         FIELD(MSTeams, .json = "msTeams"));

struct AdaptiveCardImageSetItem {
  std::string Type = "ImageSet";
  std::vector<AdaptiveCardImageItem> Images;
  std::string Size;
};
// Size is written as "imageSize" here, whereas a text block writes its own as "size".
DESCRIBE(AdaptiveCardImageSetItem, FIELD(Type, .json = "type"), FIELD(Images, .json = "images"),
         FIELD(Size, .json = "imageSize"));

struct AdaptiveCardOpenURLActionItem {
  std::string Type = "Action.OpenUrl";
  std::string Title;
  std::string URL;
};
DESCRIBE(AdaptiveCardOpenURLActionItem, FIELD(Type, .json = "type"), FIELD(Title, .json = "title"),
         FIELD(URL, .json = "url"));

struct AdaptiveCardActionSetItem {
  std::string Type = "ActionSet";
  std::vector<AdaptiveCardOpenURLActionItem> Actions;
};
DESCRIBE(AdaptiveCardActionSetItem, FIELD(Type, .json = "type"), FIELD(Actions, .json = "actions"));

struct CardOptions {
  std::string Width = "Full";
};
DESCRIBE(CardOptions, FIELD(Width, .json = "width"));

struct AdaptiveCard {
  // Items of different types share this list, so each is kept as JSON text that has already been
  // serialized.
  std::vector<json::Raw> Body;
  std::string Schema = "http://adaptivecards.io/schemas/adaptive-card.json";
  std::string Type = "AdaptiveCard";
  std::string Version = "1.4";
  CardOptions MSTeams;

  // Serializes at once, so the item need not outlive the call and later changes to it don't reach
  // the card. If that fails, Body stays as it was.
  Result<> AppendItem(const json::Source& item) {
    std::string text = TRY(json::Marshal(item));
    Body.push_back({std::move(text)});
    return {};
  }
};
DESCRIBE(AdaptiveCard, FIELD(Body, .json = "body"), FIELD(Schema, .json = "$schema"), FIELD(Type, .json = "type"),
         FIELD(Version, .json = "version"), FIELD(MSTeams, .json = "msTeams"));

struct AdaptiveCardsAttachment {
  AdaptiveCard Content;
  std::string ContentType = "application/vnd.microsoft.card.adaptive";
};
DESCRIBE(AdaptiveCardsAttachment, FIELD(Content, .json = "content"), FIELD(ContentType, .json = "contentType"));

struct AdaptiveCardsMessage {
  std::vector<AdaptiveCardsAttachment> Attachments;
  std::string Summary;
  std::string Type = "message";
};
DESCRIBE(AdaptiveCardsMessage, FIELD(Attachments, .json = "attachments"), FIELD(Summary, .json = "summary,omitempty"),
         FIELD(Type, .json = "type"));

struct TeamsConfig {
  std::string URL;
  std::string Message;
  std::string Title;
};

Result<TeamsConfig> NewTeamsConfig(const simplejson::Json& settings) {
  TeamsConfig config{.URL = settings.Get("url").MustString(),
                     .Message = settings.Get("message").MustString(R"({{ template "teams.default.message" .}})"),
                     .Title = settings.Get("title").MustString(DefaultTitle)};
  // The check sees the address as stored. Notify renders it as a template later, so text that only
  // becomes empty then still passes here.
  if (config.URL.empty()) {
    return errors::New("could not find url property in settings");
  }
  return config;
}

/// Workflows answer 202 at once, connectors "1" once the message is taken.
Result<> CheckTeamsAnswer(std::string_view body, int statusCode) {
  // A 202 passes whatever its body is. With status 200, "1" passes, while any other text becomes
  // the error, so a refusal that arrives with a successful status is still noticed.
  if (statusCode != http::StatusAccepted && body != "1") {
    return errors::New(std::string(body));
  }
  return {};
}

class TeamsNotifier final : public Base {
 public:
  TeamsNotifier(const FactoryConfig& parts, TeamsConfig config) : Base(parts, "teams"), config(std::move(config)) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    // Title and text are not const because ComposeWithin receives pointers to both. The title
    // comes first, as rendering the message takes it as an argument.
    std::string title = RenderWithCount(render, config.Title);
    std::string text = RenderWithCount(render, config.Message, title);
    ReportFailure(render, logger, "Teams message");
    const std::string url = RenderURL(render, logger, "Teams URL", config.URL);
    // The image addresses share the body with the title and text, so ImageURLs is given half of
    // the limit, 28'000 / 2 = 14'000.
    const std::vector<std::string> images = ImageURLs(ctx, logger, environment->ImageStore, alerts, MaxRequestSize / 2);
    // The lambda captures title and text by reference and builds the whole body anew on each call,
    // so it uses their current values. Captured copies would miss changes made through the
    // pointers.
    const std::string body = TRY(ComposeWithin(MaxRequestSize, {&text, &title}, [&]() -> Result<std::string> {
      const AdaptiveCard card = TRY(BuildCard(render.Data.Status == "firing", title, text, images));
      return json::Marshal(AdaptiveCardsMessage{.Attachments = {{.Content = card}}, .Summary = title});
    }));
    TRY_OR(environment->NotificationService.SendWebhookSync(ctx,
                                                            {.Url = url, .Body = body, .Validation = CheckTeamsAnswer}),
           errors::Format("send notification to Teams: %w", error));
    return {};
  }

 private:
  static constexpr size_t MaxRequestSize = 28'000;

  Result<AdaptiveCard> BuildCard(bool isFiring, const std::string& title, const std::string& text,
                                 const std::vector<std::string>& images) const {
    AdaptiveCard card;
    TRY(card.AppendItem(AdaptiveCardTextBlockItem{
        .Text = title, .Color = isFiring ? "attention" : "good", .Size = "large", .Weight = "bolder"}));
    TRY(card.AppendItem(AdaptiveCardTextBlockItem{.Text = text}));
    if (!images.empty()) {
      // Two images are shown large; from three on they become medium.
      AdaptiveCardImageSetItem set{.Size = images.size() > 2 ? "medium" : "large"};
      for (const std::string& url : images) {
        set.Images.push_back({.URL = url});
      }
      TRY(card.AppendItem(set));
    }
    const AdaptiveCardOpenURLActionItem open{.Title = "View URL", .URL = RuleListURL(environment->Template)};
    // Appended last, so the button stands below the text and any images.
    TRY(card.AppendItem(AdaptiveCardActionSetItem{.Actions = {open}}));
    return card;
  }

  const TeamsConfig config;
};

Result<std::unique_ptr<NotificationChannel>> TeamsFactory(const FactoryConfig& parts) {
  // Invalid settings make TRY return the error before a notifier is constructed.
  return std::make_unique<TeamsNotifier>(parts, TRY(NewTeamsConfig(parts.Config.Settings)));
}

}  // namespace

// The property names "url", "title" and "message" are the keys NewTeamsConfig reads, so a rename
// has to be made in both places.
Kind Teams() {
  return KindOf<TeamsFactory>(
      {.Type = "teams",
       .Name = "Microsoft Teams",
       .Heading = "Teams settings",
       .Description = "Sends notifications using Incoming Webhook connector to Microsoft Teams",
       .Options = {
           forms::Input(
               {.Label = "URL", .Placeholder = "Teams incoming webhook url", .PropertyName = "url", .Required = true}),
           forms::Input({.Label = "Title",
                         .Description = "Templated title of the Teams message.",
                         .Placeholder = DefaultTitle,
                         .PropertyName = "title"}),
           forms::Input({.Label = "Section Title",
                         .Description = "Section title for the Teams message. Leave blank for none.",
                         .PropertyName = "sectiontitle"}),
           forms::TextArea({.Label = "Message", .Placeholder = DefaultMessage, .PropertyName = "message"})}});
}

}  // namespace lumeris::ngalert::channels
