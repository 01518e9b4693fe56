#include <algorithm>

#include "alertmanager/notify/context_values.h"
#include "base/json/json.h"
#include "base/os/environment.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/setting/notification_services.h"

namespace lumeris::ngalert::channels {
namespace {

constexpr size_t MaxSummarySize = 1024;
constexpr std::string_view DefaultSeverity = "critical";
constexpr std::string_view Severities[] = {"critical", "error", "warning", "info"};

constexpr std::pair<std::string_view, std::string_view> CustomDetails[] = {
    {"firing", R"({{ template "__text_alert_list" .Alerts.Firing }})"},
    {"resolved", R"({{ template "__text_alert_list" .Alerts.Resolved }})"},
    {"num_firing", "{{ .Alerts.Firing | len }}"},
    {"num_resolved", "{{ .Alerts.Resolved | len }}"},
};

struct PagerdutyConfig {
  std::string Key;
  std::string Severity;
  std::string Class;
  std::string Component;
  std::string Group;
  std::string Summary;
};

Result<PagerdutyConfig> NewPagerdutyConfig(const FactoryConfig& parts) {
  const simplejson::Json& settings = parts.Config.Settings;
  PagerdutyConfig config{.Key = parts.GetSecret("integrationKey"),
                         .Severity = settings.Get("severity").MustString(DefaultSeverity),
                         .Class = settings.Get("class").MustString("default"),
                         .Component = settings.Get("component").MustString("Zephrin"),
                         .Group = settings.Get("group").MustString("default"),
                         .Summary = settings.Get("summary").MustString(DefaultTitle)};
  if (config.Key.empty()) {
    return errors::New("could not find integration key property in settings");
  }
  return config;
}

struct PagerDutyPayload {
  std::string Summary;
  std::string Source;
  std::string Severity;
  std::string Class;
  std::string Component;
  std::string Group;
  std::map<std::string, std::string> CustomDetails;
};
DESCRIBE(PagerDutyPayload, FIELD(Summary, .json = "summary"), FIELD(Source, .json = "source"),
         FIELD(Severity, .json = "severity"), FIELD(Class, .json = "class,omitempty"),
         FIELD(Component, .json = "component,omitempty"), FIELD(Group, .json = "group,omitempty"),
         FIELD(CustomDetails, .json = "custom_details,omitempty"));

struct PagerDutyLink {
  std::string HRef;
  std::string Text;
};
DESCRIBE(PagerDutyLink, FIELD(HRef, .json = "href"), FIELD(Text, .json = "text"));

struct PagerDutyImage {
  std::string Src;
};
DESCRIBE(PagerDutyImage, FIELD(Src, .json = "src"));

struct PagerDutyMessage {
  std::string RoutingKey;
  std::string DedupKey;  ///< Folds all events of a group into one incident.
  std::string Description;
  std::string EventAction;
  PagerDutyPayload Payload;
  std::string Client;
  std::string ClientURL;
  std::vector<PagerDutyLink> Links;
  std::vector<PagerDutyImage> Images;
};
DESCRIBE(PagerDutyMessage, FIELD(RoutingKey, .json = "routing_key,omitempty"),
         FIELD(DedupKey, .json = "dedup_key,omitempty"), FIELD(Description, .json = "description,omitempty"),
         FIELD(EventAction, .json = "event_action"), FIELD(Payload, .json = "payload"),
         FIELD(Client, .json = "client,omitempty"), FIELD(ClientURL, .json = "client_url,omitempty"),
         FIELD(Links, .json = "links,omitempty"), FIELD(Images, .json = "images,omitempty"));

/// The service refuses an event with any other severity, such as an empty one for a label that the alerts don't share.
std::string SeverityOf(std::string_view rendered) {
  std::string severity = text::ToLower(text::TrimSpace(rendered));
  return std::ranges::find(Severities, severity) != std::end(Severities) ? severity : std::string(DefaultSeverity);
}

class PagerdutyNotifier final : public Base {
 public:
  PagerdutyNotifier(const FactoryConfig& parts, PagerdutyConfig config)
      : Base(parts, "pagerduty"), endpoint(parts.Services.PagerdutyURL + "/v2/enqueue"), config(std::move(config)) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    if (render.Data.Status == "resolved" && !SendResolved()) {
      logger.Debug("not sending a trigger to Pagerduty", "status", render.Data.Status, "auto resolve", false);
      return {};
    }
    PagerDutyMessage event =
        TRY_OR(BuildPagerdutyMessage(ctx, alerts, render), errors::Format("build pagerduty message: %w", error));
    logger.Info("notifying Pagerduty", "event_type", event.EventAction);
    std::map<std::string, std::string>& details = event.Payload.CustomDetails;
    const std::string body = TRY(ComposeWithin(MaxRequestSize, {&details["resolved"], &details["firing"]},
                                               [&] { return json::Marshal(event); }));
    TRY_OR(environment->NotificationService.SendWebhookSync(ctx, {.Url = endpoint, .Body = body}),
           errors::Format("send notification to Pagerduty: %w", error));
    return {};
  }

 private:
  static constexpr size_t MaxRequestSize = 512'000;

  Result<PagerDutyMessage> BuildPagerdutyMessage(const Context& ctx, const alertmanager::types::AlertSlice& alerts,
                                                 TmplText& render) const {
    const std::string externalURL = environment->Template.ExternalURL.String();
    const alertmanager::notify::Key groupKey = TRY(alertmanager::notify::ExtractGroupKey(ctx));
    PagerDutyMessage event{.RoutingKey = config.Key,
                           .DedupKey = groupKey.Hash(),
                           .EventAction = render.Data.Status == "resolved" ? "resolve" : "trigger",
                           .Client = "Zephrin",
                           .ClientURL = externalURL,
                           .Links = {{externalURL, "External URL"}}};
    for (const auto& [detail, text] : CustomDetails) {
      event.Payload.CustomDetails.emplace(detail, render(text));
    }

    event.Description = render(DefaultTitle);
    event.Payload.Component = render(config.Component);
    event.Payload.Summary = CutToBytes(RenderRequired(render, config.Summary), MaxSummarySize);
    event.Payload.Severity = SeverityOf(render(config.Severity));
    event.Payload.Class = render(config.Class);
    event.Payload.Group = render(config.Group);
    ReportFailure(render, logger, "PagerDuty message");

    event.Payload.Source = os::Hostname().Or("");
    for (std::string& url : ImageURLs(ctx, logger, environment->ImageStore, alerts, MaxRequestSize / 2)) {
      event.Images.push_back({std::move(url)});
    }
    return event;
  }

  const std::string endpoint;
  const PagerdutyConfig config;
};

Result<std::unique_ptr<NotificationChannel>> PagerdutyFactory(const FactoryConfig& parts) {
  return std::make_unique<PagerdutyNotifier>(parts, TRY(NewPagerdutyConfig(parts)));
}

}  // namespace

Kind PagerDuty() {
  return KindOf<PagerdutyFactory>(
      {.Type = "pagerduty",
       .Name = "PagerDuty",
       .Heading = "PagerDuty settings",
       .Description = "Sends notifications to PagerDuty",
       .Options = forms::Joined(
           {forms::PagerDuty(),
            {forms::Input({.Label = "Class",
                           .Description = "The class/type of the event, for example 'ping failure' or 'cpu load'",
                           .PropertyName = "class"}),
             forms::Input({.Label = "Component",
                           .Description = "Component of the source machine that is responsible for the event, for "
                                          "example mysql or eth0",
                           .Placeholder = "Zephrin",
                           .PropertyName = "component"}),
             forms::Input({.Label = "Group",
                           .Description = "Logical grouping of components of a service, for example 'app-stack'",
                           .PropertyName = "group"}),
             forms::TextArea({.Label = "Summary",
                              .Description = "You can use templates for summary",
                              .Placeholder = DefaultMessage,
                              .PropertyName = "summary"})}})});
}

}  // namespace lumeris::ngalert::channels
