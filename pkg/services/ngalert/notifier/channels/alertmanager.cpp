/*
 * Passes alerts on to other Alertmanagers through their HTTP API. The factory turns the settings
 * into a list of endpoints and credentials, which the notifier never changes afterwards. `Notify`
 * composes one JSON body and posts it to each endpoint in turn; it succeeds if at least one takes
 * it. The description at the end joins the factory to the form that supplies the settings.
 */
#include "alertmanager/template/template.h"
#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/models/image.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/images.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/sending.h"

namespace lumeris::ngalert::channels {
namespace {

struct AlertmanagerConfig {
  // Complete endpoints with the API's path, not the bases that people enter.
  std::vector<std::string> URLs;
  std::string BasicAuthUser;
  std::string BasicAuthPassword;
};

struct PostedAlert {
  alertmanager::templates::KV Labels;
  alertmanager::templates::KV Annotations;
  Time StartsAt;
  Time EndsAt;
  std::string GeneratorURL;
  Time UpdatedAt;
  bool Timeout = false;
};
DESCRIBE(PostedAlert, FIELD(Labels, .json = "labels"), FIELD(Annotations, .json = "annotations"),
         FIELD(StartsAt, .json = "startsAt"), FIELD(EndsAt, .json = "endsAt"),
         FIELD(GeneratorURL, .json = "generatorURL"), FIELD(UpdatedAt), FIELD(Timeout));

Result<AlertmanagerConfig> NewAlertmanagerConfig(const FactoryConfig& parts) {
  const simplejson::Json& settings = parts.Config.Settings;
  const std::string urls = settings.Get("url").MustString();
  if (urls.empty()) {
    return errors::New("could not find url property in settings");
  }
  AlertmanagerConfig config{.BasicAuthUser = settings.Get("basicAuthUser").MustString(),
                            .BasicAuthPassword = parts.GetSecret("basicAuthPassword")};
  // From "X/, Y," come X/api/v1/alerts and Y/api/v1/alerts: spaces and one closing slash are cut
  // off, and the empty piece after the last comma is skipped. A single invalid piece fails the
  // whole configuration.
  for (const std::string_view piece : text::SplitViews(urls, ",")) {
    const std::string_view base = text::TrimSuffix(text::TrimSpace(piece), "/");
    if (base.empty()) {
      continue;
    }
    // The parser's own error quotes the URL.
    const url::URL target = TRY_OR(url::Parse(text::Concat(base, "/api/v1/alerts")),
                                   errors::Format("invalid url property in settings: %q", url::SchemeAndHost(base)));
    config.URLs.push_back(target.String());
  }
  return config;
}

class AlertmanagerNotifier final : public Base {
 public:
  AlertmanagerNotifier(const FactoryConfig& parts, AlertmanagerConfig config)
      : Base(parts, "prometheus-alertmanager"), config(std::move(config)) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    logger.Debug("sending Alertmanager alert", "alertmanager", name);
    if (alerts.empty()) {
      return {};
    }
    // Marshalled once for all endpoints. If that fails, nothing has been sent yet.
    const std::string body = TRY(json::Marshal(Compose(ctx, alerts)));
    bool isTaken = false;
    // Remains if the setting held only separators, for then there is no endpoint to try.
    Error lastFailure = errors::New("no URL");
    // Doesn't stop at the first success, as every endpoint is to get the alerts.
    for (const std::string& url : config.URLs) {
      const Result<std::string> answer =
          PostJSON(ctx, environment->Client, url, body, config.BasicAuthUser, config.BasicAuthPassword, logger);
      if (answer) {
        isTaken = true;
      } else {
        lastFailure = answer.Err();
        // Names only the scheme and host, since a URL may carry credentials.
        logger.Warn("failed to send to Alertmanager", "err", lastFailure, "alertmanager", name, "url",
                    url::SchemeAndHost(url));
      }
    }
    if (!isTaken) {
      logger.Warn("all attempts to send to Alertmanager failed", "alertmanager", name);
      // Wraps the failure of the last endpoint; those of the earlier ones are only in the log.
      return errors::Format("failed to send alert to Alertmanager: %w", lastFailure);
    }
    return {};
  }

 private:
  std::vector<PostedAlert> Compose(const Context& ctx, const alertmanager::types::AlertSlice& alerts) const {
    std::vector<PostedAlert> posted;
    posted.reserve(alerts.size());
    for (const alertmanager::types::AlertPtr& alert : alerts) {
      // One entry for each alert, in the same order, so that the index of an alert also finds its
      // entry when the images are added below.
      posted.push_back({alertmanager::templates::KV(alert->Labels), alertmanager::templates::KV(alert->Annotations),
                        alert->StartsAt, alert->EndsAt, alert->GeneratorURL, alert->UpdatedAt, alert->Timeout});
    }
    WithStoredImages(ctx, logger, environment->ImageStore, alerts, [&](size_t index, const models::Image& image) {
      if (image.HasURL()) {
        // Replaces an annotation called "image" if the alert has one. This changes the posted
        // copy, not the alert.
        posted[index].Annotations["image"] = image.URL;
      }
      return true;
    });
    return posted;
  }

  const AlertmanagerConfig config;
};

Result<std::unique_ptr<NotificationChannel>> AlertmanagerFactory(const FactoryConfig& parts) {
  // Unusable settings return their error here, before a notifier exists.
  return std::make_unique<AlertmanagerNotifier>(parts, TRY(NewAlertmanagerConfig(parts)));
}

}  // namespace

// The property names must be those that `NewAlertmanagerConfig` reads. The password is a secure
// setting, which is why it is read with `GetSecret` and not from the plain settings.
Kind Alertmanager() {
  return KindOf<AlertmanagerFactory>(
      {.Type = "prometheus-alertmanager",
       .Name = "Alertmanager",
       .Heading = "Alertmanager Settings",
       .Description = "Sends notifications to Alertmanager",
       .Options = {
           forms::Input(
               {.Label = "URL", .Placeholder = "http://localhost:9093", .PropertyName = "url", .Required = true}),
           forms::Input({.Label = "Basic Auth User", .PropertyName = "basicAuthUser"}),
           forms::Password({.Label = "Basic Auth Password", .PropertyName = "basicAuthPassword"})}});
}

}  // namespace lumeris::ngalert::channels
