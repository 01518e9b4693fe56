/*
 * Sends alert evaluations to a Microsoft Teams incoming webhook as a MessageCard. NewTeamsNotifier
 * needs just the webhook URL, which the notifier keeps. Compose turns an evaluation into a card
 * with one section of facts, images and text, plus two link buttons made by OpenURI. Notify
 * marshals the card and passes it to Send, and a failure while composing or marshalling means
 * nothing is sent.
 */
#include "base/json/json.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"

namespace lumeris::alerting::notifiers {
namespace {

using json::Value;

// Makes one button of the card. A MessageCard can list a target per operating system; the single
// "default" entry serves them all.
Value OpenURI(std::string_view name, std::string_view uri) {
  return Value::Object({{"@context", "http://schema.org"},
                        {"@type", "OpenUri"},
                        {"name", name},
                        {"targets", Value::Array({Value::Object({{"os", "default"}, {"uri", uri}})})}});
}

class TeamsNotifier final : public Notifier {
 public:
  TeamsNotifier(const models::AlertNotification& channel, const NotifierServices& services, std::string url)
      : Notifier(channel, services), url(std::move(url)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    Log.Info("Executing teams notification", "ruleId", evaluation.Rule.ID, "notification", Name);
    const Value card = TRY(Compose(ctx, evaluation));
    const std::string body = TRY(json::Marshal(card));
    return Send(ctx, *this, {.Url = url, .Body = body}, "Failed to send teams notification", "webhook", Name);
  }

 private:
  // Gathers the parts that can fail first, namely link, title and state, and then assembles the
  // card from the inside out.
  Result<Value> Compose(const Context& ctx, const EvalContext& evaluation) const {
    // The rule link is mandatory here, because the "View Rule" button is always part of the card.
    const std::string ruleURL = TRY(RuleURL(ctx, *this, evaluation));
    const std::string title = TRY(evaluation.GetNotificationTitle());
    const StateDescription state = TRY(evaluation.GetStateModel());
    Value facts = Value::Array();
    // Each match becomes a name and value pair, which Teams lays out as rows of a table.
    for (const EvalMatch& match : FirstMatches(evaluation)) {
      facts.Append(Value::Object({{"name", match.Metric}, {"value", ValueOf(match)}}));
    }
    // An evaluation error is shown as one more row after the matches.
    if (evaluation.Error) {
      facts.Append(Value::Object({{"name", "Error message"}, {"value", evaluation.Error->Text()}}));
    }
    // Stays an empty array when there is no image URL, so the section has the same shape either
    // way.
    Value images = Value::Array();
    if (const std::string image = ImageURL(*this, evaluation); !image.empty()) {
      images.Append(Value::Object({{"image", image}}));
    }
    // The text is the rule's message while the rule is in a state other than OK, and empty once it
    // is back to OK. The facts are listed in both cases.
    const Value section =
        Value::Object({{"title", "Details"},
                       {"facts", facts},
                       {"images", images},
                       {"text", evaluation.Rule.State == models::AlertStateOK ? "" : evaluation.Rule.Message}});
    const Value actions =
        Value::Array({OpenURI("View Rule", ruleURL), OpenURI("View Graph", evaluation.ImagePublicURL)});
    // The title is repeated as the summary, which the MessageCard format demands of a card without
    // a text of its own; here the text sits in the section.
    return Value::Object({{"@type", "MessageCard"},
                          {"@context", "http://schema.org/extensions"},
                          {"summary", title},
                          {"title", title},
                          {"themeColor", state.Color},
                          {"sections", Value::Array({section})},
                          {"potentialAction", actions}});
  }

  const std::string url;
};

// The context goes unused because the URL is read as plain text and nothing has to be decrypted.
Result<std::unique_ptr<Notifier>> NewTeamsNotifier(const Context& /*ctx*/, const models::AlertNotification& channel,
                                                   const NotifierServices& services) {
  std::string url = TRY(RequireText(channel.Settings, "url", "Could not find url property in settings"));
  return std::make_unique<TeamsNotifier>(channel, services, std::move(url));
}

}  // namespace

NotifierKind Teams() {
  return {
      {.Type = "teams",
       .Name = "Microsoft Teams",
       .Heading = "Teams settings",
       .Description = "Sends notifications using Incoming Webhook connector to Microsoft Teams",
       .Options = {forms::Input(
           {.Label = "URL", .Placeholder = "Teams incoming webhook url", .PropertyName = "url", .Required = true})}},
      NewTeamsNotifier};
}

}  // namespace lumeris::alerting::notifiers
