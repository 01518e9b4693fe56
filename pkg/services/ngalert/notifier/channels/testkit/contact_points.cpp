#include "pkg/services/ngalert/notifier/channels/testkit/contact_points.h"

#include "alertmanager/notify/context_values.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/notifier/channels/sending.h"
#include "pkg/services/ngalert/notifier/channels/template_data.h"
#include "pkg/services/notifications/notificationsimpl/webhook.h"

namespace lumeris::ngalert::channels::testkit {
namespace {

alertmanager::templates::Template DefaultTemplates() {
  const lumeris::testkit::TempFolder folder;
  auto templates =
      MUST(alertmanager::templates::Template::FromGlobs({{folder.Write("default.tmpl", DefaultTemplateText())}}));
  templates.ExternalURL = MUST(url::Parse("http://console/"));
  return templates;
}

}  // namespace

ContactPointTest::ContactPointTest()
    : webhookClient(notifications::NewWebhookClient()),
      client(NewClient()),
      peer(std::bind_front(&ContactPointTest::Serve, this)),
      services{peer.URL(), peer.URL(), peer.URL(), peer.URL(), peer.URL(), peer.URL(), peer.URL(), peer.URL()},
      environment(std::make_shared<const Environment>(Environment{.NotificationService = *this,
                                                                  .ImageStore = *this,
                                                                  .Client = client,
                                                                  .Clock = Clock,
                                                                  .BuildVersion = "1.2.3",
                                                                  .Template = DefaultTemplates()})) {}

Result<std::unique_ptr<NotificationChannel>> ContactPointTest::Build(
    std::string_view kind, std::string_view settings, const std::map<std::string, std::string>& secrets) {
  const auto complete = [this](std::string_view text) { return text::ReplaceAll(text, "{peer}", peer.URL()); };
  const auto keep = [&](std::string_view value) -> Result<std::string> { return complete(value); };
  const auto decrypt = [keep](const encryption::SecureJsonData& values, const std::string& key,
                              std::string_view fallback) {
    return encryption::DecryptOne(values, key, fallback, keep);
  };
  return Factory(kind)({.Config = {.OrgID = 1,
                                   .UID = "uid",
                                   .Name = "ops",
                                   .Type = std::string(kind),
                                   .Settings = MUST(simplejson::NewJson(complete(settings))),
                                   .SecureSettings = MUST(encryption::EncryptEach(secrets, keep))},
                        .DecryptFunc = decrypt,
                        .Services = services,
                        .Environment = environment});
}

Result<> ContactPointTest::Notify(std::string_view kind, std::string_view settings,
                                  const std::map<std::string, std::string>& secrets) {
  const Context group = Context()
                            .With(alertmanager::notify::ReceiverName, "ops")
                            .With(alertmanager::notify::GroupKey, alertmanager::notify::Key("key"))
                            .With(alertmanager::notify::GroupLabels, {{"alertname", "Hot"}});
  return TRY(Build(kind, settings, secrets))->Notify(group, Alerts);
}

void ContactPointTest::AddAlert(alertmanager::types::LabelSet labels, alertmanager::types::LabelSet annotations,
                                Duration endsIn) {
  alertmanager::types::Alert alert;
  alert.Labels = std::move(labels);
  alert.Annotations = std::move(annotations);
  alert.StartsAt = Clock.Now() - 1min;
  alert.EndsAt = Clock.Now() + endsIn;
  alert.GeneratorURL = "http://console/rule";
  Alerts.push_back(std::make_shared<alertmanager::types::Alert>(std::move(alert)));
}

Result<> ContactPointTest::SendEmailCommandHandler(const Context&, const lumeris::models::SendEmailCommand&) {
  return errors::New("contact points wait until their mail is sent");
}

Result<> ContactPointTest::SendEmailCommandHandlerSync(const Context&,
                                                       const lumeris::models::SendEmailCommandSync& command) {
  Mails.push_back(command);
  return {};
}

Result<> ContactPointTest::SendWebhookSync(const Context& ctx, const lumeris::models::SendWebhookSync& command) {
  return notifications::SendWebRequestSync(ctx, webhookClient, log::New("notifications"), command);
}

Result<models::Image> ContactPointTest::GetImage(const Context&, std::string_view token) {
  const auto found = Images.find(token);
  return found != Images.end() ? Result<models::Image>(found->second) : models::ErrImageMissing;
}

void ContactPointTest::Serve(http::ResponseWriter& writer, http::Request& request) {
  Calls.Offer({.Method = request.Method,
               .Target = request.RequestURI,
               .Header = request.Header,
               .Body = request.Body ? MUST(io::ReadAll(*request.Body)) : ""});
  const PeerAnswer answer = Answers.Poll().value_or(PeerAnswer{});
  writer.WriteHeader(answer.Status);
  writer.Write(answer.Body).Ignore();
}

}  // namespace lumeris::ngalert::channels::testkit
