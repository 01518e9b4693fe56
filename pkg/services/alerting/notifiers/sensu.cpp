/*
 * Posts alert evaluations as check results to a Sensu API. NewSensuNotifier reads the channel's
 * settings once and insists on a URL; the notifier keeps them unchanged. For each evaluation
 * Notify builds one JSON object, adds the optional keys that have a value, and passes it to Send
 * with the user name and password.
 */
#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"

namespace lumeris::alerting::notifiers {
namespace {

struct SensuSettings {
  std::string URL;
  // When empty, Notify makes up a source from Client and the rule ID, so rule 7 ends in "_7".
  std::string Source;
  std::string User;
  std::string Password;
  // When empty, the result carries no "handler" key at all.
  std::string Handler;
};

class SensuNotifier final : public Notifier {
 public:
  SensuNotifier(const models::AlertNotification& channel, const NotifierServices& services, SensuSettings settings)
      : Notifier(channel, services), settings(std::move(settings)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    Log.Info("Sending sensu result");
    const Rule& rule = evaluation.Rule;
    // Converted ahead of the object because it can fail, in which case nothing is sent.
    const json::Value matches = TRY(json::ToValue(evaluation.EvalMatches));
    // The name has its spaces replaced, as Sensu check names may not contain them: "High CPU load"
    // becomes "High_CPU_load". An empty rule message is replaced by a fixed sentence, so the
    // output is not blank.
    json::Value result = json::Value::Object(
        {{"ruleId", rule.ID},
         {"name", text::ReplaceAll(rule.Name, " ", "_")},
         {"source", settings.Source.empty() ? text::Format("%s_%d", Client, rule.ID) : settings.Source},
         {"output", rule.Message.empty() ? "Ardentix lumeris Tessaly Metric Condition Met" : rule.Message},
         {"evalMatches", matches},
         {"status", SensuStatus(evaluation)}});
    // Leaving the key out lets Sensu fall back on its default handler, which an empty string would
    // not do.
    if (!settings.Handler.empty()) {
      result.Set("handler", settings.Handler);
    }
    // The link is optional here: if it can't be made, the event still goes out, just without
    // "ruleUrl".
    if (const Result<std::string> ruleURL = evaluation.GetRuleURL(ctx)) {
      result.Set("ruleUrl", *ruleURL);
    }
    if (const std::string image = ImageURL(*this, evaluation); !image.empty()) {
      result.Set("imageUrl", image);
    }
    models::SendWebhookSync command{.Url = settings.URL, .User = settings.User, .Password = settings.Password};
    // Marshalling can fail, and TRY then returns before Send is reached.
    command.Body = TRY(json::Marshal(result));
    return Send(ctx, *this, command, "Failed to send sensu event", "sensu", Name);
  }

 private:
  const SensuSettings settings;
};

Result<std::unique_ptr<Notifier>> NewSensuNotifier(const Context& ctx, const models::AlertNotification& channel,
                                                   const NotifierServices& services) {
  SensuSettings settings{.Source = channel.Settings.Get("source").MustString(),
                         .User = channel.Settings.Get("username").MustString(),
                         .Password = GetDecryptedValue(ctx, channel, "password", services),
                         .Handler = channel.Settings.Get("handler").MustString()};
  // Filled in apart from the others because it is the one setting whose absence refuses the
  // channel.
  settings.URL = TRY(RequireText(channel.Settings, "url", "Could not find url property in settings"));
  return std::make_unique<SensuNotifier>(channel, services, std::move(settings));
}

}  // namespace

NotifierKind Sensu() {
  return {
      {.Type = "sensu",
       .Name = "Sensu",
       .Heading = "Sensu settings",
       .Description = "Sends HTTP POST request to a Sensu API",
       .Options = {forms::Input({.Label = "Url",
                                 .Placeholder = "http://sensu-api.local:4567/results",
                                 .PropertyName = "url",
                                 .Required = true}),
                   forms::Input(
                       {.Label = "Source", .Description = "If empty rule id will be used", .PropertyName = "source"}),
                   forms::Input({.Label = "Handler", .Placeholder = "default", .PropertyName = "handler"}),
                   forms::Input({.Label = "Username", .PropertyName = "username"}),
                   forms::Password({.Label = "Password", .PropertyName = "password"})}},
      NewSensuNotifier};
}

}  // namespace lumeris::alerting::notifiers
