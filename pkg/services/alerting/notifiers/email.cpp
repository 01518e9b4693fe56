/*
 * Turns an evaluated alert into a templated mail. NewEmailNotifier reads the channel's settings
 * once and splits the address text into a list; every Notify then builds one command from that
 * list and the evaluation and waits for the notification service's result. The rule's address,
 * title and state model are fetched first, so if one of them fails the call ends with nothing
 * sent. A picture is enclosed as a file only when it has no public address.
 */
#include "pkg/util/email.h"

#include "base/os/file.h"
#include "base/text/path.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/alerting/notifiers/messages.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/setting/cfg.h"

namespace lumeris::alerting::notifiers {
namespace {

struct EmailSettings {
  std::vector<std::string> Addresses;
  bool SingleEmail = false;  ///< One to all addresses, in place of one to each.
};

class EmailNotifier final : public Notifier {
 public:
  EmailNotifier(const models::AlertNotification& channel, const NotifierServices& services, EmailSettings settings)
      : Notifier(channel, services), settings(std::move(settings)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    Log.Info("Sending alert notification to", "addresses", settings.Addresses, "singleEmail", settings.SingleEmail);
    const std::string ruleURL = TRY(RuleURL(ctx, *this, evaluation));
    const std::string title = TRY(evaluation.GetNotificationTitle());
    const StateDescription state = TRY(evaluation.GetStateModel());
    models::SendEmailCommandSync command{
        .To = settings.Addresses,
        .SingleEmail = settings.SingleEmail,
        .Template = "alert_notification",
        .Subject = title,
        .Data = {{"Title", title},
                 {"State", evaluation.Rule.State.String()},
                 {"Name", evaluation.Rule.Name},
                 {"StateModel", tmpl::Map{{"Color", state.Color}, {"Text", state.Text}}},
                 {"Message", evaluation.Rule.Message},
                 {"Error", evaluation.Error ? evaluation.Error->Text() : ""},
                 {"RuleUrl", ruleURL},
                 {"ImageLink", ImageURL(*this, evaluation)},
                 {"EmbeddedImage", ""},
                 {"AlertPageUrl", Services.Cfg.AppURL + "alerting"},
                 {"EvalMatches", tmpl::Value::Own(evaluation.EvalMatches)}}};
    // Enclosing needs three things: the channel wants images, there is no public address to link
    // to, and the file exists. A path whose file has gone fails os::Stat, and the mail goes out
    // without a picture instead of failing.
    if (const std::string& image = evaluation.ImageOnDiskPath;
        UploadImage && evaluation.ImagePublicURL.empty() && os::Stat(image)) {
      command.EmbeddedFiles = {image};
      // The template refers to the enclosed file by its bare name: a path ending in "/1.png"
      // becomes "1.png", which the HTML part shows as "cid:1.png".
      command.Data["EmbeddedImage"] = path::Base(image);
    }
    const Result<> sent = Services.Notifications.SendEmailCommandHandlerSync(ctx, command);
    if (!sent) {
      // Logged here and still returned, so the caller sees the failure too.
      Log.Error("Failed to send alert notification email", "error", sent.Err());
    }
    return sent;
  }

 private:
  const EmailSettings settings;
};

Result<std::unique_ptr<Notifier>> NewEmailNotifier(const Context& /*ctx*/, const models::AlertNotification& channel,
                                                   const NotifierServices& services) {
  // A missing or non-boolean value counts as false, which means one mail to each address.
  EmailSettings settings{.SingleEmail = channel.Settings.Get("singleEmail").MustBool()};
  settings.Addresses =
      util::SplitEmails(TRY(RequireText(channel.Settings, "addresses", "Could not find addresses in settings")));
  return std::make_unique<EmailNotifier>(channel, services, std::move(settings));
}

}  // namespace

NotifierKind Email() {
  return {{.Type = "email",
           .Name = "Email",
           .Heading = "Email settings",
           .Description = "Sends notifications using Ardentix lumeris Tessaly server configured SMTP settings",
           .Options = forms::Email()},
          NewEmailNotifier};
}

}  // namespace lumeris::alerting::notifiers
