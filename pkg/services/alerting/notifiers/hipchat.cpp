/*
 * Posts an alert to a HipChat room as a message with a card. NewHipChatNotifier normalises the
 * server address and decrypts the key; Notify has Compose build the JSON, marshals it and sends it
 * to an address made from the three settings. Compose needs the rule's address, title and state
 * model, and a failure of one of them stops the call before the request. The text and colour
 * depend on the rule's state, and the card repeats the text as its description.
 */
#include "base/json/json.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"

namespace lumeris::alerting::notifiers {
namespace {

using json::Value;

// In bytes, not characters.
constexpr size_t MaxLabelSize = 50;

struct HipChatSettings {
  std::string URL;
  std::string APIKey;
  std::string RoomID;
};

// States not named here, such as pending, give an empty colour.
std::string_view ColorOf(const models::AlertStateType& state) {
  if (state == models::AlertStateOK) {
    return "green";
  }
  if (state == models::AlertStateNoData) {
    return "gray";
  }
  return state == models::AlertStateAlerting ? "red" : "";
}

// The value is wrapped in an object with a label of its own, so Attribute("load", "1.5") gives
// {"label":"load","value":{"label":"1.5"}}.
Value Attribute(std::string_view name, std::string_view value) {
  return Value::Object({{"label", name}, {"value", Value::Object({{"label", value}})}});
}

class HipChatNotifier final : public Notifier {
 public:
  HipChatNotifier(const models::AlertNotification& channel, const NotifierServices& services, HipChatSettings settings)
      : Notifier(channel, services), settings(std::move(settings)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    Log.Info("Executing hipchat notification", "ruleId", evaluation.Rule.ID, "notification", Name);
    const Value message = TRY(Compose(ctx, evaluation));
    const std::string body = TRY(json::Marshal(message));
    // The body holds no key, unlike the address built below.
    Log.Info("Request payload", "json", body);
    const models::SendWebhookSync command{
        .Url = text::Concat(settings.URL, "/v2/room/", settings.RoomID, "/notification?auth_token=", settings.APIKey),
        .Body = body};
    return Send(ctx, *this, command, "Failed to send hipchat notification", "webhook", Name);
  }

 private:
  Result<Value> Compose(const Context& ctx, const EvalContext& evaluation) const {
    const std::string ruleURL = TRY(RuleURL(ctx, *this, evaluation));
    const std::string title = TRY(evaluation.GetNotificationTitle());
    const StateDescription state = TRY(evaluation.GetStateModel());
    Value attributes = Value::Array();
    for (const EvalMatch& match : FirstMatches(evaluation)) {
      // The cut falls between characters: with 3-byte characters 16 fit into 50 bytes, as 17 would
      // need 51. A match without a value is shown as "0".
      attributes.Append(
          Attribute(text::FirstBytes(match.Metric, MaxLabelSize), match.Value.Valid ? match.Value.MarshalText() : "0"));
    }
    // An evaluation error joins the metrics as a further attribute, after them.
    if (evaluation.Error) {
      attributes.Append(Attribute("Error message", evaluation.Error->Text()));
    }

    // A resolved alert is described by title and state, any other by the rule's own message. The
    // leading space keeps the text from being empty when the rule has no message.
    const std::string message = evaluation.Rule.State == models::AlertStateOK
                                    ? text::Concat(title, " in state ", state.Text)
                                    : " " + evaluation.Rule.Message;
    Value card = Value::Object({{"style", "application"},
                                {"url", ruleURL},
                                {"id", "1"},
                                {"title", title},
                                {"description", message},
                                {"icon", Value::Object()},
                                {"date", evaluation.EndTime.Unix()},
                                {"attributes", attributes}});
    // Set only with a public address, so a card without a picture has no "thumbnail" key at all.
    // Both resolutions point to the same picture.
    if (const std::string image = ImageURL(*this, evaluation); !image.empty()) {
      card.Set("thumbnail", Value::Object({{"url", image}, {"url@2x", image}, {"width", 1193}, {"height", 564}}));
    }
    return Value::Object({{"message", message},
                          {"notify", "true"},
                          {"message_format", "html"},
                          {"color", ColorOf(evaluation.Rule.State)},
                          {"card", card}});
  }

  const HipChatSettings settings;
};

Result<std::unique_ptr<Notifier>> NewHipChatNotifier(const Context& ctx, const models::AlertNotification& channel,
                                                     const NotifierServices& services) {
  const std::string url = channel.Settings.Get("url").MustString();
  HipChatSettings settings{.URL = std::string(text::TrimSuffix(url, "/")),
                           .APIKey = GetDecryptedValue(ctx, channel, "apikey", services),
                           .RoomID = channel.Settings.Get("roomid").MustString()};
  // Checked after the trimming, so that an address of just "/" is refused as well.
  if (settings.URL.empty()) {
    return Refusal("Could not find url property in settings");
  }
  return std::make_unique<HipChatNotifier>(channel, services, std::move(settings));
}

}  // namespace

NotifierKind HipChat() {
  return {{.Type = "hipchat",
           .Name = "HipChat",
           .Heading = "HipChat settings",
           .Description = "Sends notifications to a HipChat Room",
           .Options = {forms::Input({.Label = "Hip Chat Url",
                                     .Placeholder = "HipChat URL (ex https://hipchat.example.com)",
                                     .PropertyName = "url",
                                     .Required = true}),
                       forms::Input({.Label = "API Key",
                                     .Placeholder = "HipChat API Key",
                                     .PropertyName = "apikey",
                                     .Required = true,
                                     .Secure = true}),
                       forms::Input({.Label = "Room ID", .PropertyName = "roomid"})}},
          NewHipChatNotifier};
}

}  // namespace lumeris::alerting::notifiers
