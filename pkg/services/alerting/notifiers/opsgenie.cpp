/*
 * Creates an OpsGenie alert when a rule starts alerting and closes it when the rule is OK again.
 * The factory reads and checks the settings once, and the notifier keeps them constant. Notify
 * picks the action by the rule's state, Compose builds the document for a new alert, and Post
 * serialises and sends either kind. Creating and closing are tied together only by the alias made
 * from the rule's ID, so both places must form it alike.
 */
#include <algorithm>
#include <array>

#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"
#include "pkg/setting/cfg.h"

namespace lumeris::alerting::notifiers {
namespace {

using json::Value;

// Compared exactly, so a tag value of "p1" does not count as a priority.
constexpr std::array<std::string_view, 5> Priorities = {"P1", "P2", "P3", "P4", "P5"};

struct OpsGenieSettings {
  std::string APIKey;
  std::string APIUrl;
  bool AutoClose = true;
  bool OverridePriority = true;  ///< By the tag "og_priority".
  std::string SendTagsAs;        ///< "tags", "details" or "both".
};

// Used both as the factory's fallback and as the form's placeholder, so the address shown to the
// user is the one an empty setting leads to.
std::string DefaultAPIUrl(const setting::NotificationServicesSettings& hosts) {
  return hosts.OpsgenieURL + "/v2/alerts";
}

class OpsGenieNotifier final : public Notifier {
 public:
  OpsGenieNotifier(const models::AlertNotification& channel, const NotifierServices& services,
                   OpsGenieSettings settings)
      : Notifier(channel, services), settings(std::move(settings)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    const Rule& rule = evaluation.Rule;
    // Only alerting and, with AutoClose, OK cause a request. Any other state falls through to the
    // empty result, which counts as success.
    if (rule.State == models::AlertStateAlerting) {
      Log.Info("Creating OpsGenie alert", "ruleId", rule.ID, "notification", Name);
      return Post(ctx, settings.APIUrl, TRY(Compose(ctx, evaluation)));
    }
    if (rule.State == models::AlertStateOK && settings.AutoClose) {
      Log.Info("Closing OpsGenie alert", "ruleId", rule.ID, "notification", Name);
      // For rule 42 the path ends in "/alertId-42/close?identifierType=alias". The query makes the
      // service look the alert up by the alias that Compose gave it, as no identifier from the
      // service is kept here.
      return Post(ctx, text::Format("%s/alertId-%d/close?identifierType=alias", settings.APIUrl, rule.ID),
                  Value::Object({{"source", Client}}));
    }
    return {};
  }

 private:
  // Fails if the rule's address can't be had, and then no alert is created. Tags are spread over
  // three places: details, the tag list and the priority.
  Result<Value> Compose(const Context& ctx, const EvalContext& evaluation) const {
    const Rule& rule = evaluation.Rule;
    const std::string ruleURL = TRY(RuleURL(ctx, *this, evaluation));
    Value body = Value::Object({{"message", rule.Name},
                                {"source", "Ardentyx-lumeris_Tessaly"},
                                {"alias", text::Format("alertId-%d", rule.ID)},
                                {"description", text::Concat(rule.Name, " - ", ruleURL, "\n", rule.Message, "\n",
                                                             TriggeredMetrics(evaluation))}});
    Value details = Value::Object({{"url", ruleURL}});
    if (const std::string image = ImageURL(*this, evaluation); !image.empty()) {
      details.Set("image", image);
    }
    Value tags = Value::Array();
    for (const tag::Tag& tag : rule.AlertRuleTags) {
      // The two tests exclude instead of select, so "both" passes each of them. With "tags" the
      // details still hold the address and image; with "details" the tag list is sent as an empty
      // array.
      if (settings.SendTagsAs != "tags") {
        details.Set(tag.Key, tag.Value);
      }
      if (settings.SendTagsAs != "details") {
        // Key "env" with value "prod" becomes "env:prod", and a key without a value stays "env".
        tags.Append(tag.Value.empty() ? tag.Key : text::Concat(tag.Key, ":", tag.Value));
      }
      // The key must match exactly here. An unknown priority is skipped, leaving the body without
      // that field, and of several valid ones the last wins. The tag is still sent as a tag or
      // detail like the others.
      if (settings.OverridePriority && tag.Key == "og_priority" && std::ranges::count(Priorities, tag.Value) > 0) {
        body.Set("priority", tag.Value);
      }
    }
    body.Set("details", details);
    body.Set("tags", tags);
    return body;
  }

  // The serialised body serves both the request and the log entry for a failure. The API key
  // travels in the header, so it does not end up in that entry.
  Result<> Post(const Context& ctx, const std::string& url, const Value& document) const {
    const std::string body = TRY(json::Marshal(document));
    const models::SendWebhookSync command{
        .Url = url, .Body = body, .HttpHeader = {{"Authorization", "GenieKey " + settings.APIKey}}};
    return Send(ctx, *this, command, "Failed to send notification to OpsGenie", "body", body);
  }

  const OpsGenieSettings settings;
};

Result<std::unique_ptr<Notifier>> NewOpsGenieNotifier(const Context& ctx, const models::AlertNotification& channel,
                                                      const NotifierServices& services) {
  // The defaults given here apply to channels saved without these settings: close automatically,
  // allow the override and send plain tags.
  OpsGenieSettings settings{.APIKey = GetDecryptedValue(ctx, channel, "apiKey", services),
                            .APIUrl = channel.Settings.Get("apiUrl").MustString(),
                            .AutoClose = channel.Settings.Get("autoClose").MustBool(true),
                            .OverridePriority = channel.Settings.Get("overridePriority").MustBool(true),
                            .SendTagsAs = channel.Settings.Get("sendTagsAs").MustString("tags")};
  // Filled in before the notifier is made, because Notify uses the address without checking it.
  if (settings.APIUrl.empty()) {
    settings.APIUrl = DefaultAPIUrl(services.Cfg.NotificationServices);
  }
  if (settings.APIKey.empty()) {
    return Refusal("Could not find api key property in settings");
  }
  // Compose relies on this check: an unknown value would pass both of its exclusion tests and act
  // like "both".
  if (settings.SendTagsAs != "tags" && settings.SendTagsAs != "details" && settings.SendTagsAs != "both") {
    return Refusal(text::Format("Invalid value for sendTagsAs: %q", settings.SendTagsAs));
  }
  return std::make_unique<OpsGenieNotifier>(channel, services, std::move(settings));
}

}  // namespace

// `hosts` only feeds the placeholder; the factory takes its hosts from the services it is given.
NotifierKind OpsGenie(const setting::NotificationServicesSettings& hosts) {
  return {{.Type = "opsgenie",
           .Name = "OpsGenie",
           .Heading = "OpsGenie settings",
           .Description = "Sends notifications to OpsGenie",
           .Options = {forms::Input({.Label = "API Key",
                                     .Placeholder = "OpsGenie API Key",
                                     .PropertyName = "apiKey",
                                     .Required = true,
                                     .Secure = true}),
                       forms::Input({.Label = "Alert API Url",
                                     .Placeholder = DefaultAPIUrl(hosts),
                                     .PropertyName = "apiUrl",
                                     .Required = true}),
                       forms::Checkbox({.Label = "Auto close incidents",
                                        .Description = "Automatically close alerts in OpsGenie once the alert goes "
                                                       "back to ok.",
                                        .PropertyName = "autoClose"}),
                       forms::Checkbox({.Label = "Override priority",
                                        .Description = "Allow the alert priority to be set using the og_priority tag",
                                        .PropertyName = "overridePriority"}),
                       forms::Select(
                           {.Label = "Send notification tags as",
                            .Description = "Send the notification tags to Opsgenie as either Extra "
                                           "Properties, Tags or both",
                            .PropertyName = "sendTagsAs"},
                           {{"tags", "Tags"}, {"details", "Extra Properties"}, {"both", "Tags & Extra Properties"}})}},
          NewOpsGenieNotifier};
}

}  // namespace lumeris::alerting::notifiers
