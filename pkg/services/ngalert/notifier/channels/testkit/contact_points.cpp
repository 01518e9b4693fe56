/*
 * Builds real notifiers in surroundings that the fixture controls: it is itself their notification
 * service and image store, and its Clock is theirs. Build fills the peer's URL into settings and
 * secrets and runs the factory of the kind. Notify builds a new channel for each call and hands it
 * the alerts that AddAlert collected, so these have to be added before.
 */
#include "pkg/services/ngalert/notifier/channels/testkit/contact_points.h"

#include "alertmanager/notify/context_values.h"
#include "base/testkit/sandbox.h"
#include "pkg/services/ngalert/notifier/channels/sending.h"
#include "pkg/services/ngalert/notifier/channels/template_data.h"

namespace lumeris::ngalert::channels::testkit {
namespace {

// The folder goes away on return, so the templates must have been read by then. The external URL
// is fixed to make the links in messages predictable.
alertmanager::templates::Template DefaultTemplates() {
  const lumeris::testkit::TempFolder folder;
  auto templates =
      MUST(alertmanager::templates::Template::FromGlobs({{folder.Write("default.tmpl", DefaultTemplateText())}}));
  templates.ExternalURL = MUST(url::Parse("http://console/"));
  return templates;
}

}  // namespace

// `client` is declared before `environment` and so exists when the environment is put together.
// The same holds for Clock.
ContactPointTest::ContactPointTest()
    : client(NewClient()),
      environment(std::make_shared<const Environment>(Environment{.NotificationService = *this,
                                                                  .ImageStore = *this,
                                                                  .Client = client,
                                                                  .Clock = Clock,
                                                                  .BuildVersion = "1.2.3",
                                                                  .Template = DefaultTemplates()})) {}

Result<std::unique_ptr<NotificationChannel>> ContactPointTest::Build(
    std::string_view kind, std::string_view settings, const std::map<std::string, std::string>& secrets) {
  // Takes the place of both encryption and decryption. Secrets are stored readable with "{peer}"
  // filled in, and a second pass on the way out finds nothing more to replace.
  const auto keep = [&](std::string_view value) -> Result<std::string> { return Complete(value); };
  // Has its own copy of `keep`, which in turn only needs the fixture, so a channel can still
  // decrypt after Build has returned.
  const auto decrypt = [keep](const encryption::SecureJsonData& values, const std::string& key,
                              std::string_view fallback) {
    return encryption::DecryptOne(values, key, fallback, keep);
  };
  // Settings that are not JSON are a mistake of the test and end in MUST. What the factory rejects
  // is returned, so that tests can check the error.
  return Factory(kind)({.Config = {.OrgID = 1,
                                   .UID = "uid",
                                   .Name = "ops",
                                   .Type = std::string(kind),
                                   .Settings = MUST(simplejson::NewJson(Complete(settings))),
                                   .SecureSettings = MUST(encryption::EncryptEach(secrets, keep))},
                        .DecryptFunc = decrypt,
                        .Services = Hosts,
                        .Environment = environment});
}

Result<> ContactPointTest::Notify(std::string_view kind, std::string_view settings,
                                  const std::map<std::string, std::string>& secrets) {
  // Notifiers that call ExtractGroupKey return its error instead of sending if the key is missing
  // here.
  const Context group = Context()
                            .With(alertmanager::notify::ReceiverName, "ops")
                            .With(alertmanager::notify::GroupKey, alertmanager::notify::Key("key"))
                            .With(alertmanager::notify::GroupLabels, {{"alertname", "Hot"}});
  // An error in the settings comes back the same way as one in sending. The channel is gone once
  // Notify returns.
  return TRY(Build(kind, settings, secrets))->Notify(group, Alerts);
}

// A negative `endsIn` gives a resolved alert. Its times come from the Clock that notifiers ask
// too, so moving the Clock past the end resolves an alert later.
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

// A token that is not in Images gives ErrImageMissing, which lets tests try alerts whose image is
// gone.
Result<models::Image> ContactPointTest::GetImage(const Context&, std::string_view token) {
  const auto found = Images.find(token);
  return found != Images.end() ? Result<models::Image>(found->second) : models::ErrImageMissing;
}

}  // namespace lumeris::ngalert::channels::testkit
