/*
 * Raises an alert in Opsgenie when a group fires and closes it when the group has resolved. Both
 * requests name the alert by the same alias, the hash of the group key, so no identifier has to be
 * kept between notifications. The factory validates the settings once, and the notifier holds them
 * unchanged. For a firing group, the message, description and labels are rendered into a JSON body
 * with the same TmplText that then renders the URL; a closing request needs only the source and a
 * longer URL.
 */
#include <algorithm>
#include <array>

#include "alertmanager/notify/context_values.h"
#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/setting/notification_services.h"

namespace lumeris::ngalert::channels {
namespace {

// In bytes, the ellipsis included: of a longer message, at most 127 bytes stay. The description's
// limit below counts characters.
constexpr size_t MaxMessageSize = 130;
constexpr size_t MaxDescriptionLength = 15'000;
// Half of it, 4,000 bytes, is what the image URLs may take.
constexpr size_t MaxDetailsSize = 8'000;
// Compared exactly: "p1" is no priority.
constexpr std::array<std::string_view, 5> Priorities = {"P1", "P2", "P3", "P4", "P5"};

// APIUrl, Message and Description are templates, rendered anew for each notification that needs
// them.
struct OpsgenieConfig {
  std::string APIKey;
  std::string SendTagsAs;  ///< "tags", "details" or "both".
  std::string APIUrl;
  bool AutoClose = false;         ///< Closes the incident when the group has resolved.
  bool OverridePriority = false;  ///< By the label "og_priority".
  std::string Message;
  std::string Description;
};

Result<OpsgenieConfig> NewOpsgenieConfig(const FactoryConfig& parts) {
  const simplejson::Json& settings = parts.Config.Settings;
  OpsgenieConfig config{.APIKey = parts.GetSecret("apiKey"),
                        .SendTagsAs = settings.Get("sendTagsAs").MustString("tags"),
                        .APIUrl = settings.Get("apiUrl").MustString(),
                        .AutoClose = settings.Get("autoClose").MustBool(true),
                        .OverridePriority = settings.Get("overridePriority").MustBool(true),
                        .Message = settings.Get("message").MustString(),
                        .Description = settings.Get("description").MustString()};
  if (config.APIKey.empty()) {
    return errors::New("could not find api key property in settings");
  }
  // Compose relies on this: it tests only for what the value is not, so an unknown one would send
  // both tags and details.
  if (config.SendTagsAs != "tags" && config.SendTagsAs != "details" && config.SendTagsAs != "both") {
    return errors::Format("invalid value for sendTagsAs: %q", config.SendTagsAs);
  }
  SetDefault(config.APIUrl, parts.Services.OpsgenieURL + "/v2/alerts");
  return config;
}

class OpsgenieNotifier final : public Base {
 public:
  OpsgenieNotifier(const FactoryConfig& parts, OpsgenieConfig config)
      : Base(parts, "opsgenie"), config(std::move(config)) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    logger.Debug("executing Opsgenie notification", "notification", name);
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    const bool hasResolved = render.Data.Status == "resolved";
    // Closing needs both settings. Without them the call succeeds and sends nothing.
    if (hasResolved && !(SendResolved() && config.AutoClose)) {
      logger.Debug("not sending a trigger to Opsgenie", "status", render.Data.Status, "auto resolve", SendResolved());
      return {};
    }

    // All notifications of a group are about one incident, which this names.
    const std::string alias =
        TRY_OR(alertmanager::notify::ExtractGroupKey(ctx), errors::Format("build Opsgenie message: %w", error)).Hash();
    // Compose runs only for a firing group. It must precede RenderURL, since it reports and clears
    // the errors of its texts, which would otherwise count as the URL's.
    const std::string body = TRY(json::Marshal(hasResolved ? json::Value::Object({{"source", "Zephrin"}})
                                                           : Compose(ctx, alerts, render, alias)));
    std::string url = RenderURL(render, logger, "Opsgenie URL", config.APIUrl);
    // The path then ends in, say, "/v2/alerts/ab12/close", and the query says that "ab12" is an
    // alias rather than Opsgenie's own identifier.
    if (hasResolved) {
      url += text::Concat("/", alias, "/close?identifierType=alias");
    }
    const lumeris::models::SendWebhookSync command{
        .Url = url, .Body = body, .HttpHeader = {{"Authorization", "GenieKey " + config.APIKey}}};
    TRY_OR(environment->NotificationService.SendWebhookSync(ctx, command),
           errors::Format("send notification to Opsgenie: %w", error));
    return {};
  }

 private:
  json::Value Compose(const Context& ctx, const alertmanager::types::AlertSlice& alerts, TmplText& render,
                      const std::string& alias) const {
    const std::string ruleURL = RuleListURL(environment->Template);
    const std::string message = CutToBytes(RenderRequired(render, config.Message), MaxMessageSize);
    std::string description = render(config.Description);
    // Catches an empty setting as well as a template that yields only white space.
    if (text::TrimSpace(description).empty()) {
      const std::string title = render(DefaultTitle);
      description = text::Concat(title, "\n", ruleURL, "\n\n", render(DefaultMessage));
    } else {
      // Rendered a second time, now with the count if the template fails. The message is passed as
      // it was cut, so a count that the cut removed is added here again.
      description = RenderWithCount(render, config.Description, message);
    }
    json::Value body = json::Value::Object({{"message", message},
                                            {"source", "Zephrin"},
                                            {"alias", alias},
                                            {"description", CutToCharacters(description, MaxDescriptionLength)}});

    json::Value details = json::Value::Object({{"url", ruleURL}});
    std::vector<std::string> tags;
    for (const auto& [label, value] : render.Data.CommonLabels) {
      // Label values are rendered as templates too, so they can fail like the texts above.
      const std::string rendered = render(value);
      // "both" passes this test and the next: severity=high gives the tag "severity:high" and a
      // detail "severity" with the value "high".
      if (config.SendTagsAs != "details") {
        tags.push_back(text::Concat(label, ":", rendered));
      }
      if (config.SendTagsAs != "tags") {
        details.Set(label, rendered);
      }
      // Looks at the label's raw value, not the rendered one. "P2" sets the priority; with "P9"
      // the field is left out. The label is sent as a tag or detail in either case.
      if (config.OverridePriority && label == "og_priority" && std::ranges::count(Priorities, value) > 0) {
        body.Set("priority", value);
      }
    }
    ReportFailure(render, logger, "Opsgenie message");
    // Makes the order depend on the tags alone, not on that of the labels.
    std::ranges::sort(tags);
    // Image URLs travel only in the details, so with "tags" none are looked up.
    if (config.SendTagsAs != "tags") {
      if (const std::vector<std::string> images =
              ImageURLs(ctx, logger, environment->ImageStore, alerts, MaxDetailsSize / 2);
          !images.empty()) {
        details.Set("image_urls", images);
      }
    }
    body.Set("tags", tags);
    body.Set("details", details);
    return body;
  }

  const OpsgenieConfig config;
};

Result<std::unique_ptr<NotificationChannel>> OpsgenieFactory(const FactoryConfig& parts) {
  // Invalid settings return here, before a notifier exists.
  return std::make_unique<OpsgenieNotifier>(parts, TRY(NewOpsgenieConfig(parts)));
}

}  // namespace

// The property names and the values of the select must match what NewOpsgenieConfig reads and
// accepts. The API key is marked secure here and read with GetSecret there. The form requires an
// API URL, but an empty one still gets the default.
Kind OpsGenie() {
  return KindOf<OpsgenieFactory>(
      {.Type = "opsgenie",
       .Name = "OpsGenie",
       .Heading = "OpsGenie settings",
       .Description = "Sends notifications to OpsGenie",
       .Options = {
           forms::Input({.Label = "API Key",
                         .Placeholder = "OpsGenie API Key",
                         .PropertyName = "apiKey",
                         .Required = true,
                         .Secure = true}),
           forms::Input({.Label = "Alert API URL",
                         .Placeholder = "https://api.opsgenie.com/v2/alerts",
                         .PropertyName = "apiUrl",
                         .Required = true}),
           forms::Input({.Label = "Message",
                         .Description = "Alert text limited to 130 characters.",
                         .Placeholder = DefaultTitle,
                         .PropertyName = "message"}),
           forms::TextArea({.Label = "Description",
                            .Description = "A description of the incident.",
                            .PropertyName = "description"}),
           forms::Checkbox({.Label = "Auto close incidents",
                            .Description = "Automatically close alerts in OpsGenie once the alert goes back to ok.",
                            .PropertyName = "autoClose"}),
           forms::Checkbox({.Label = "Override priority",
                            .Description = "Allow the alert priority to be set using the og_priority annotation",
                            .PropertyName = "overridePriority"}),
           forms::Select({.Label = "Send notification tags as",
                          .Description = "Send the common annotations to Opsgenie as either Extra Properties, Tags or "
                                         "both",
                          .PropertyName = "sendTagsAs"},
                         {{"tags", "Tags"}, {"details", "Extra Properties"}, {"both", "Tags & Extra Properties"}})}});
}

}  // namespace lumeris::ngalert::channels
