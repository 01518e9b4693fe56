/*
 * Posts the data of a notification as JSON, together with a rendered title and message. Notify
 * decides which alerts come first and how many are sent, Send makes one request, and Compose
 * builds its content from just those alerts. If the webhook answers that the request is too large,
 * Notify tries again with half as many alerts, down to a single one. Each attempt is composed
 * anew, so that title, status and number of alerts match what is really sent.
 */
#include <algorithm>
#include <ranges>

#include "alertmanager/notify/context_values.h"
#include "base/json/json.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/models/image.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/images.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/notifications/notifications.h"

namespace lumeris::ngalert::channels {
namespace {

struct WebhookConfig {
  std::string URL;
  std::string HTTPMethod;
  int64_t MaxAlerts = 0;  ///< In one message; all of them unless it is positive.
  // Goes in front of the credentials in the Authorization header, which is only sent if neither of
  // them is empty.
  std::string AuthorizationScheme;
  std::string AuthorizationCredentials;
  std::string User;
  std::string Password;
};

// What is added to the common data. State says the same as Status in other words: "firing" becomes
// "alerting", anything else "ok".
struct WebhookMessage : ExtendedData {
  std::string Version = "1";
  std::string GroupKey;
  // How many alerts of the group are missing from the message, be it for MaxAlerts or for its
  // size.
  int64_t TruncatedAlerts = 0;
  int64_t OrgID = 0;
  std::string Title;
  std::string State;
  std::string Message;
};
DESCRIBE(WebhookMessage, EMBEDDED(ExtendedData), FIELD(Version, .json = "version"), FIELD(GroupKey, .json = "groupKey"),
         FIELD(TruncatedAlerts, .json = "truncatedAlerts"), FIELD(OrgID, .json = "orgId"),
         FIELD(Title, .json = "title"), FIELD(State, .json = "state"), FIELD(Message, .json = "message"));

// Fills in the defaults before checking, so a scheme that was left out counts as "Bearer". A user
// "u" with a password and credentials is therefore refused even if no scheme was entered. The
// check only applies when both ways are complete.
Result<WebhookConfig> NewWebHookConfig(const FactoryConfig& parts) {
  const simplejson::Json& settings = parts.Config.Settings;
  WebhookConfig config{.URL = settings.Get("url").MustString(),
                       .HTTPMethod = settings.Get("httpMethod").MustString("POST"),
                       .MaxAlerts = settings.Get("maxAlerts").MustInt(),
                       .AuthorizationScheme = settings.Get("authorization_scheme").MustString("Bearer"),
                       .AuthorizationCredentials = parts.GetSecret("authorization_credentials"),
                       .User = settings.Get("username").MustString(),
                       .Password = parts.GetSecret("password")};
  if (config.URL.empty()) {
    return errors::New("could not find url property in settings");
  }
  if (!config.User.empty() && !config.Password.empty() && !config.AuthorizationScheme.empty() &&
      !config.AuthorizationCredentials.empty()) {
    return errors::New("both HTTP Basic Authentication and Authorization Header are set, only 1 is permitted");
  }
  return config;
}

class WebhookNotifier final : public Base {
 public:
  WebhookNotifier(const FactoryConfig& parts, WebhookConfig config)
      : Base(parts, "webhook"), config(std::move(config)), orgID(parts.Config.OrgID) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    // The time is read once, so no alert can change sides between the two sorts below.
    const auto fires = [now = environment->Clock.Now()](const auto& alert) { return !alert->ResolvedAt(now); };
    size_t count = alerts.size();
    // The conversion to size_t needs this check, as a negative limit would become a huge one.
    if (config.MaxAlerts > 0) {
      count = std::min(count, size_t(config.MaxAlerts));
    }
    // A copy of the list, because its order changes. `alerts` keeps its full size for the log
    // message below.
    alertmanager::types::AlertSlice sorted = alerts;
    // With a limit of 2 and the order resolved, resolved, firing, the first two would give the
    // status "resolved". Sorting moves the firing one to the front. If one of the first `count`
    // fires already, the order stays as it was.
    if (std::ranges::none_of(sorted | std::views::take(count), fires)) {
      std::ranges::stable_partition(sorted, fires);  // Otherwise the message would say that all is well.
    }
    bool isTooLarge = false;
    Result<> outcome = Send(ctx, sorted, count, isTooLarge);
    // Success and all other errors are final. Only the size is a reason to try again.
    if (!isTooLarge) {
      return outcome;
    }
    // Needed even if an alert among the first ones fires, because halving might cut off just that
    // one: of resolved, firing only the resolved one would remain. The order within both halves is
    // kept.
    std::ranges::stable_partition(sorted, fires);
    // For example 10, 5, 2, 1. Ends as soon as the answer is not about the size, and a single
    // alert is not tried twice.
    while (isTooLarge && count > 1) {
      count /= 2;
      outcome = Send(ctx, sorted, count, isTooLarge);
    }
    // "leftOut" includes those beyond MaxAlerts: of 10 alerts with a limit of 8, sent at the
    // second attempt, 4 are sent and 6 left out.
    if (outcome) {
      logger.Warn("Alerts were left out of a notification, because the webhook refused a larger one", "sent", count,
                  "leftOut", alerts.size() - count);
    }
    return outcome;
  }

 private:
  /// Sends the first `count` alerts. `isTooLarge` says whether they were refused for their size.
  Result<> Send(const Context& ctx, const alertmanager::types::AlertSlice& alerts, size_t count,
                bool& isTooLarge) const {
    // On a retry it is still true from the last attempt. If Compose or Marshal fails, no answer
    // will set it, and the loop in Notify would go on.
    isTooLarge = false;
    const WebhookMessage message = TRY(Compose(ctx, alerts, count));
    lumeris::models::SendWebhookSync command{.Url = config.URL,
                                             .User = config.User,
                                             .Password = config.Password,
                                             .HttpMethod = config.HTTPMethod,
                                             .Validation = [&isTooLarge](std::string_view, int statusCode) -> Result<> {
                                               // Only takes note of the status code and never makes
                                               // an error of its own. The reference to the caller's
                                               // variable holds because the request is over when
                                               // Send returns.
                                               isTooLarge = statusCode == http::StatusRequestEntityTooLarge;
                                               return {};
                                             }};
    command.Body = TRY(json::Marshal(message));
    // Credentials alone or a scheme alone give no header.
    if (!config.AuthorizationScheme.empty() && !config.AuthorizationCredentials.empty()) {
      command.HttpHeader["Authorization"] =
          text::Concat(config.AuthorizationScheme, " ", config.AuthorizationCredentials);
    }
    return environment->NotificationService.SendWebhookSync(ctx, command);
  }

  // Takes the list by value, since it is shortened here. `count` must not exceed its size: the
  // subtraction would wrap around and resize would add null pointers. Notify sees to that with
  // std::min.
  Result<WebhookMessage> Compose(const Context& ctx, alertmanager::types::AlertSlice alerts, size_t count) const {
    WebhookMessage message;
    message.GroupKey = TRY(alertmanager::notify::ExtractGroupKey(ctx));
    message.OrgID = orgID;
    // Has to come before the resize, after which the difference would be 0.
    message.TruncatedAlerts = int64_t(alerts.size() - count);
    alerts.resize(count);

    // Created from the shortened list, so the status and the numbers in the title only speak of
    // alerts that are in the message.
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    // Runs before the texts are rendered, so templates can use ImageURL. The index fits both
    // lists, as Data was made from `alerts`.
    WithStoredImages(ctx, logger, environment->ImageStore, alerts, [&](size_t index, const models::Image& image) {
      render.Data.Alerts[index]->ImageURL = image.URL;
      return true;
    });
    message.Title = render(DefaultTitle);
    message.Message = render(DefaultMessage);
    ReportFailure(render, logger, "webhook message");
    // The status has to be read before Data is moved away in the next step.
    message.State = render.Data.Status == "firing" ? "alerting" : "ok";
    // Assigns only the inherited part, so the group key, title and other fields set above remain.
    // It comes last because rendering needs Data.
    static_cast<ExtendedData&>(message) = std::move(render.Data);
    return message;
  }

  const WebhookConfig config;
  const int64_t orgID;
};

// Contradictory or incomplete settings return their error here, and no notifier is created.
Result<std::unique_ptr<NotificationChannel>> WebHookFactory(const FactoryConfig& parts) {
  return std::make_unique<WebhookNotifier>(parts, TRY(NewWebHookConfig(parts)));
}

}  // namespace

// The property names are the keys that NewWebHookConfig reads. The password and the credentials
// are fetched with GetSecret there, so they have to remain secret fields in the form.
Kind Webhook() {
  return KindOf<WebHookFactory>(
      {.Type = "webhook",
       .Name = "Webhook",
       .Heading = "Webhook settings",
       .Description = "Sends HTTP POST request to a URL",
       .Options = {
           forms::Input({.Label = "URL", .PropertyName = "url", .Required = true}),
           forms::Select({.Label = "HTTP Method", .PropertyName = "httpMethod"}, {{"POST", "POST"}, {"PUT", "PUT"}}),
           forms::Input({.Label = "HTTP Basic Authentication - Username", .PropertyName = "username"}),
           forms::Password({.Label = "HTTP Basic Authentication - Password", .PropertyName = "password"}),
           forms::Input({.Label = "Authorization Header - Scheme",
                         .Description = "Optionally provide a scheme for the Authorization Request Header. Default is "
                                        "Bearer.",
                         .Placeholder = "Bearer",
                         .PropertyName = "authorization_scheme"}),
           forms::Input({.Label = "Authorization Header - Credentials",
                         .Description = "Credentials for the Authorization Request header. Only one of HTTP Basic "
                                        "Authentication or Authorization Request Header can be set.",
                         .PropertyName = "authorization_credentials",
                         .Secure = true}),
           forms::Input({.Label = "Max Alerts",
                         .Description = "Max alerts to include in a notification. Remaining alerts in the same batch "
                                        "will be ignored above this number. 0 means no limit.",
                         .PropertyName = "maxAlerts"})}});
}

}  // namespace lumeris::ngalert::channels
