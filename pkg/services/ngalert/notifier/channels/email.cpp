#include "pkg/util/email.h"

#include <algorithm>

#include "base/os/file.h"
#include "base/text/path.h"
#include "pkg/services/ngalert/models/image.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/images.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/notifications/notifications.h"

namespace lumeris::ngalert::channels {
namespace {

struct EmailConfig {
  bool SingleEmail = false;  ///< One to all addresses, in place of one to each.
  std::vector<std::string> Addresses;
  std::string Message;
  std::string Subject;
};

Result<EmailConfig> NewEmailConfig(const simplejson::Json& settings) {
  const std::string addresses = settings.Get("addresses").MustString();
  if (addresses.empty()) {
    return errors::New("could not find addresses in settings");
  }
  EmailConfig config{.SingleEmail = settings.Get("singleEmail").MustBool(),
                     .Addresses = util::SplitEmails(addresses),
                     .Message = settings.Get("message").MustString(),
                     .Subject = settings.Get("subject").MustString()};
  SetDefault(config.Subject, DefaultTitle);
  return config;
}

class EmailNotifier final : public Base {
 public:
  EmailNotifier(const FactoryConfig& parts, EmailConfig config) : Base(parts, "email"), config(std::move(config)) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    lumeris::models::SendEmailCommandSync command{.To = config.Addresses,
                                                  .SingleEmail = config.SingleEmail,
                                                  .Template = "ng_alert_notification",
                                                  .Subject = CutToCharacters(render(config.Subject), MaxSubjectLength)};
    size_t roomForImages = MaxEmbeddedSize;
    WithStoredImages(ctx, logger, environment->ImageStore, alerts, [&](size_t index, const models::Image& image) {
      Show(image, *render.Data.Alerts[index], command.EmbeddedFiles, roomForImages);
      return true;
    });
    const std::string message = CutToBytes(render(config.Message), MaxMessageSize);
    ReportFailure(render, logger, "email message");

    ExtendedData& data = render.Data;
    const size_t room = MaxAnnotationsSize / std::clamp<size_t>(alerts.size(), 1, MaxShownAlerts);
    for (const std::shared_ptr<ExtendedAlert>& alert : data.Alerts) {
      ShortenAnnotations(alert->Annotations, room);
    }
    url::URL firingAlerts = environment->Template.ExternalURL;
    firingAlerts.Path = path::Join(firingAlerts.Path, "/alerting/list");
    firingAlerts.RawQuery = "alertState=firing&view=state";
    command.Data = {{"Title", command.Subject},
                    {"Message", message},
                    {"Status", data.Status},
                    {"Alerts", tmpl::Value::Own(std::move(data.Alerts))},
                    {"GroupLabels", tmpl::Value::Own(std::move(data.GroupLabels))},
                    {"CommonLabels", tmpl::Value::Own(std::move(data.CommonLabels))},
                    {"CommonAnnotations", tmpl::Value::Own(std::move(data.CommonAnnotations))},
                    {"ExternalURL", data.ExternalURL},
                    {"RuleUrl", RuleListURL(environment->Template)},
                    {"AlertPageUrl", firingAlerts.String()}};
    const Result<> sent = environment->NotificationService.SendEmailCommandHandlerSync(ctx, command);
    const auto* partly = sent ? nullptr : sent.Err().As<notifications::PartlySent>();
    if (partly == nullptr || !partly->IsFinal) {
      return sent;
    }
    logger.Error("some addresses get no mail", "err", sent.Err());
    ReportToTrial(ctx, sent.Err());
    return {};
  }

 private:
  // Many servers refuse a mail of over 10 MB, or a header of over 64 KB.
  static constexpr size_t MaxSubjectLength = 1000;
  static constexpr size_t MaxMessageSize = 500'000;
  static constexpr size_t MaxAnnotationsSize = 1'000'000;
  static constexpr size_t MaxShownAlerts = 1000;  ///< The template leaves out the others.
  static constexpr size_t MaxEmbeddedSize = 3'000'000;

  /// Only if together they are longer than `room`.
  static void ShortenAnnotations(alertmanager::templates::KV& annotations, size_t room) {
    size_t size = 0;
    for (const auto& [name, value] : annotations) {
      size += value.size();
    }
    if (size > room) {
      for (auto& [name, value] : annotations) {
        value = CutToBytes(std::move(value), std::max<size_t>(room / annotations.size(), 100));
      }
    }
  }

  /// Links an image that everybody can fetch, and encloses any other while there is `room`. Alerts of one panel share
  /// their image.
  void Show(const models::Image& image, ExtendedAlert& alert, std::vector<std::string>& embeddedFiles,
            size_t& room) const {
    if (image.HasURL()) {
      alert.ImageURL = image.URL;
    } else if (image.HasPath()) {
      const auto file = os::Stat(image.Path);
      if (!file) {
        logger.Warn("failed to get image file for email attachment", "file", image.Path, "err", file.Err());
        return;
      }
      if (std::ranges::find(embeddedFiles, image.Path) == embeddedFiles.end()) {
        const auto size = static_cast<size_t>(file->Size);
        if (size > room) {
          return;
        }
        room -= size;
        embeddedFiles.push_back(image.Path);
      }
      alert.EmbeddedImage = path::Base(image.Path);
    }
  }

  const EmailConfig config;
};

Result<std::unique_ptr<NotificationChannel>> EmailFactory(const FactoryConfig& parts) {
  return std::make_unique<EmailNotifier>(parts, TRY(NewEmailConfig(parts.Config.Settings)));
}

}  // namespace

Kind Email() {
  return KindOf<EmailFactory>(
      {.Type = "email",
       .Name = "Email",
       .Heading = "Email settings",
       .Description = "Sends notifications using Lumeris server configured SMTP settings",
       .Options = forms::Joined(
           {forms::Email(),
            {forms::TextArea(
                 {.Label = "Message",
                  .Description = "Optional message to include with the email. You can use template variables",
                  .PropertyName = "message"}),
             forms::Input({.Label = "Subject",
                           .Description = "Templated subject of the email",
                           .Placeholder = DefaultTitle,
                           .PropertyName = "subject"})}})});
}

}  // namespace lumeris::ngalert::channels
