/*
 * Posts an alert as a JSON document to a URL of the user's choice. The factory turns the channel's
 * settings into a target with optional credentials and a method. To notify, the notifier copies
 * the rule and the evaluation into a body, marshals it and gives it to the shared Send along with
 * that target.
 */
#include "base/json/json.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"

namespace lumeris::alerting::notifiers {
namespace {

struct WebhookSettings {
  std::string URL;
  std::string User;
  std::string Password;
  std::string HTTPMethod;
};

// The document that receivers get. Its JSON names are set separately in the description below, so
// renaming a field here need not change them, but a new field has to be listed there as well.
struct WebhookNotifierBody {
  std::string Title;
  int64_t RuleID = 0;
  std::string RuleName;
  models::AlertStateType State;
  std::vector<EvalMatch> EvalMatches;
  int64_t OrgID = 0;
  int64_t DashboardID = 0;
  int64_t PanelID = 0;
  // Holds one value per key, in the order of the keys.
  std::map<std::string, std::string> Tags;
  std::string RuleURL;
  std::string ImageURL;
  std::string Message;
};
// The three fields marked omitempty are left out when empty; the others are written even when they
// are zero or empty.
DESCRIBE(WebhookNotifierBody, FIELD(Title, .json = "title"), FIELD(RuleID, .json = "ruleId"),
         FIELD(RuleName, .json = "ruleName"), FIELD(State, .json = "state"), FIELD(EvalMatches, .json = "evalMatches"),
         FIELD(OrgID, .json = "orgId"), FIELD(DashboardID, .json = "dashboardId"), FIELD(PanelID, .json = "panelId"),
         FIELD(Tags, .json = "tags"), FIELD(RuleURL, .json = "ruleUrl,omitempty"),
         FIELD(ImageURL, .json = "imageUrl,omitempty"), FIELD(Message, .json = "message,omitempty"));

class WebhookNotifier final : public Notifier {
 public:
  WebhookNotifier(const models::AlertNotification& channel, const NotifierServices& services, WebhookSettings settings)
      : Notifier(channel, services), settings(std::move(settings)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    Log.Info("Sending webhook");
    const Rule& rule = evaluation.Rule;
    // A rule URL that fails becomes an empty text and so drops out of the document. The title is
    // filled in afterwards, because failing to get it ends the method instead.
    WebhookNotifierBody body{.RuleID = rule.ID,
                             .RuleName = rule.Name,
                             .State = rule.State,
                             .EvalMatches = evaluation.EvalMatches,
                             .OrgID = rule.OrgID,
                             .DashboardID = rule.DashboardID,
                             .PanelID = rule.PanelID,
                             .RuleURL = evaluation.GetRuleURL(ctx).Or(""),
                             .ImageURL = ImageURL(*this, evaluation),
                             .Message = rule.Message};
    body.Title = TRY(evaluation.GetNotificationTitle());
    // With a repeated key the last tag wins: "team=a" followed by "team=b" is sent as "team": "b".
    for (const tag::Tag& tag : rule.AlertRuleTags) {
      body.Tags[tag.Key] = tag.Value;
    }
    models::SendWebhookSync command{
        .Url = settings.URL, .User = settings.User, .Password = settings.Password, .HttpMethod = settings.HTTPMethod};
    command.Body = TRY(json::Marshal(body));
    return Send(ctx, *this, command, "Failed to send webhook", "webhook", Name);
  }

 private:
  const WebhookSettings settings;
};

// Only the URL is required. The user and the password may stay empty, and the method falls back to
// POST when the channel has none.
Result<std::unique_ptr<Notifier>> NewWebHookNotifier(const Context& ctx, const models::AlertNotification& channel,
                                                     const NotifierServices& services) {
  WebhookSettings settings;
  settings.URL = TRY(RequireText(channel.Settings, "url", "Could not find url property in settings"));
  settings.User = channel.Settings.Get("username").MustString();
  // The password goes through decryption, unlike the other settings, which are read directly.
  settings.Password = GetDecryptedValue(ctx, channel, "password", services);
  settings.HTTPMethod = channel.Settings.Get("httpMethod").MustString("POST");
  return std::make_unique<WebhookNotifier>(channel, services, std::move(settings));
}

}  // namespace

// The values of the method's options are what ends up as the HTTP method of the request, so they
// must be the literal verbs.
NotifierKind Webhook() {
  return {{.Type = "webhook",
           .Name = "webhook",
           .Heading = "Webhook settings",
           .Description = "Sends HTTP POST request to a URL",
           .Options = {forms::Input({.Label = "Url", .PropertyName = "url", .Required = true}),
                       forms::Select({.Label = "Http Method", .PropertyName = "httpMethod"},
                                     {{"POST", "POST"}, {"PUT", "PUT"}}),
                       forms::Input({.Label = "Username", .PropertyName = "username"}),
                       forms::Password({.Label = "Password", .PropertyName = "password"})}},
          NewWebHookNotifier};
}

}  // namespace lumeris::alerting::notifiers
