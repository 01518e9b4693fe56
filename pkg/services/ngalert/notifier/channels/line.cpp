/*
 * Posts one text message per notification to LINE's notify endpoint, as a form with a bearer
 * token. The factory reads the token from the secret settings and builds no notifier without one.
 * A notification renders title and details, joins them around the URL of the rule list, cuts the
 * result and sends it. Failing templates are only logged, so what was rendered still goes out,
 * whereas a failed request is returned to the caller.
 */
#include "base/text/strings.h"
#include "base/url/values.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/setting/notification_services.h"

namespace lumeris::ngalert::channels {
namespace {

constexpr size_t MaxMessageLength = 1000;

class LineNotifier final : public Base {
 public:
  LineNotifier(const FactoryConfig& parts, std::string token)
      : Base(parts, "line"), endpoint(parts.Services.LineURL + "/api/notify"), token(std::move(token)) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    logger.Debug("executing line notification", "notification", name);
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    const std::string title = render(DefaultTitle);
    const std::string details = render(DefaultMessage);
    ReportFailure(render, logger, "Line message");
    // Counted in characters, not bytes, and before the form encoding, which may make the body
    // longer. The details stand last, so the cut takes from them first: of 1,200 characters, at
    // most 997 stay, followed by "...".
    const std::string message = CutToCharacters(
        text::Concat(title, "\n", RuleListURL(environment->Template), "\n\n", details), MaxMessageLength);
    const lumeris::models::SendWebhookSync command{
        .Url = endpoint,
        .Body = url::Values{{"message", message}}.Encode(),
        .HttpHeader = {{"Content-Type", "application/x-www-form-urlencoded;charset=UTF-8"},
                       {"Authorization", "Bearer " + token}}};
    if (const Result<> sent = environment->NotificationService.SendWebhookSync(ctx, command); !sent) {
      logger.Error("failed to send notification to LINE", "err", sent.Err(), "body", message);
      return sent;
    }
    return {};
  }

 private:
  const std::string endpoint;
  const std::string token;
};

Result<std::unique_ptr<NotificationChannel>> LineFactory(const FactoryConfig& parts) {
  std::string token = parts.GetSecret("token");
  if (token.empty()) {
    return errors::New("could not find token in settings");
  }
  return std::make_unique<LineNotifier>(parts, std::move(token));
}

}  // namespace

Kind Line() {
  return KindOf<LineFactory>({.Type = "LINE",
                              .Name = "LINE",
                              .Heading = "LINE notify settings",
                              .Description = "Send notifications to LINE notify",
                              .Options = forms::Line()});
}

}  // namespace lumeris::ngalert::channels
