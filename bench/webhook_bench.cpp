// From a webhook's `Notify` to the finished body. 1,000 firing alerts should take at most 12 times as long as a plain
// loop that writes the same bytes, and 10,000 alerts at most 11 times as long as 1,000.

#include <cstdio>

#include "alertmanager/notify/context_values.h"
#include "base/os/memory.h"
#include "base/tasks/clock.h"
#include "base/testkit/sandbox.h"
#include "bench/lib/timing.h"
#include "pkg/infra/log/output.h"
#include "pkg/services/ngalert/notifier/channels/factory.h"
#include "pkg/services/ngalert/notifier/channels/sending.h"
#include "pkg/services/ngalert/notifier/channels/template_data.h"
#include "pkg/services/ngalert/store/images.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/setting/notification_services.h"

namespace lumeris::ngalert::channels {
namespace {

// The report's text names both counts, so it must change along with them.
constexpr int Few = 1000;
constexpr int Many = 10'000;
constexpr int Rounds = 15;

/// Keeps the last body in place of sending it.
struct Outbox final : notifications::Service {
  Result<> SendEmailCommandHandler(const Context&, const lumeris::models::SendEmailCommand&) override { return {}; }
  Result<> SendEmailCommandHandlerSync(const Context&, const lumeris::models::SendEmailCommandSync&) override {
    return {};
  }
  Result<> SendWebhookSync(const Context&, const lumeris::models::SendWebhookSync& command) override {
    // The copy is made inside `Notify` and so counts towards its time. Only the latest body
    // survives, which `Run` relies on when it compares.
    Body = command.Body;
    return {};
  }

  std::string Body;
};

// With no image for any alert, the body has no image fields, and the plain loop writes none.
struct NoImages final : store::ImageStore {
  Result<models::Image> GetImage(const Context&, std::string_view) override { return models::ErrImageMissing; }
};

alertmanager::templates::Template DefaultTemplates() {
  // The folder is gone once this function returns, so the template has to be loaded before that.
  const testkit::TempFolder folder;
  auto templates =
      MUST(alertmanager::templates::Template::FromGlobs({{folder.Write("default.tmpl", DefaultTemplateText())}}));
  // Appears in the body as `externalURL` and at the start of every silence link. `ByAPlainLoop`
  // has the same address written into its text.
  templates.ExternalURL = MUST(url::Parse("http://console/"));
  return templates;
}

alertmanager::types::AlertSlice MakeAlerts(int count) {
  // Read once, so that all alerts start at the same instant. `ByAPlainLoop` formats only the first
  // alert's time and uses it for all.
  const Time now = tasks::Clock::System().Now();
  alertmanager::types::AlertSlice alerts;
  for (int number = 0; number < count; ++number) {
    alertmanager::types::Alert alert;
    // Only `alertname` is the same on every alert; the others vary, and number 23 gets cluster-3,
    // host-23, warning and team-3. The plain loop therefore lists `alertname` alone under
    // `commonLabels`, and likewise only `runbook` among the annotations.
    alert.Labels = {{"alertname", "HighLoad"},
                    {"cluster", text::Format("cluster-%d", number % 10)},
                    {"host", text::Format("host-%d", number)},
                    {"severity", number % 2 == 0 ? "critical" : "warning"},
                    {"team", text::Format("team-%d", number % 20)}};
    alert.Annotations = {{"runbook", "see the handbook"}, {"summary", text::Format("host-%d is busy", number)}};
    alert.StartsAt = now;
    // An end that lies ahead keeps the alerts firing during the run. The body shows the zero time
    // in its place.
    alert.EndsAt = now + 1h;
    alert.GeneratorURL = "http://console/rule";
    alerts.push_back(std::make_shared<alertmanager::types::Alert>(std::move(alert)));
  }
  return alerts;
}

/// The webhook's document, written by a loop that knows what the alerts look like.
std::string ByAPlainLoop(const alertmanager::types::AlertSlice& alerts) {
  // Needs at least one alert.
  const std::string start = alerts.front()->StartsAt.Format(layouts::RFC3339Nano);
  std::string body = R"({"receiver":"ops","status":"firing","alerts":[)";
  // The message is the last field of the document but is made from the same alerts, so it grows
  // beside the body and is appended at the end. In these raw strings `\n` stays two characters,
  // which is how JSON escapes a line break.
  std::string message = R"(**Firing**\n)";
  // Writes the pairs into the body as a JSON object and into the message as lines. Names and
  // values go in unescaped, so they must hold nothing that JSON would escape. At least one pair is
  // needed, because the opening brace is written with the first.
  const auto addPairs = [&](const alertmanager::types::LabelSet& pairs) {
    char before = '{';
    for (const auto& [name, value] : pairs) {
      body.append(1, before).append("\"").append(name).append("\":\"").append(value).append("\"");
      message.append(" - ").append(name).append(" = ").append(value).append("\\n");
      before = ',';
    }
    body += '}';
  };
  for (const alertmanager::types::AlertPtr& alert : alerts) {
    std::string silence = R"(http://console/alerting/silence/new?alertmanager=zephrin)";
    for (const auto& [name, value] : alert->Labels) {
      silence.append("\\u0026matcher=").append(name).append("%3D").append(value);
    }
    // Compares pointers, not contents: only the first alert goes without a leading comma.
    body += alert == alerts.front() ? R"({"status":"firing","labels":)" : R"(,{"status":"firing","labels":)";
    message += R"(\nValue: [no value]\nLabels:\n)";
    addPairs(alert->Labels);
    body += R"(,"annotations":)";
    message += R"(Annotations:\n)";
    addPairs(alert->Annotations);
    body.append(R"(,"startsAt":")").append(start).append(R"(","endsAt":"0001-01-01T00:00:00Z","generatorURL":")");
    body.append(alert->GeneratorURL).append(R"(","fingerprint":")").append(String(alert->Fingerprint()));
    body.append(R"(","silenceURL":")").append(silence);
    body.append(R"(","dashboardURL":"","panelURL":"","valueString":""})");
    message.append("Source: ").append(alert->GeneratorURL).append("\\nSilence: ").append(silence).append("\\n");
  }
  // These fixed parts repeat what `MakeAlerts` and the group in `Run` set. A change there has to
  // be made here too, or the comparison of the bodies fails.
  body += R"(],"groupLabels":{"alertname":"HighLoad"},"commonLabels":{"alertname":"HighLoad"},)"
          R"("commonAnnotations":{"runbook":"see the handbook"},"externalURL":"http://console/","version":"1",)"
          R"("groupKey":"key","truncatedAlerts":0,"orgId":1,"title":"[FIRING:)";
  // For 1,000 alerts the title reads `[FIRING:1000] HighLoad `, and the space at its end belongs
  // to it.
  body.append(std::to_string(alerts.size())).append(R"(] HighLoad ","state":"alerting","message":")");
  return body.append(message).append(R"("})");
}

void Run() {
  log::SetOutputs({});
  // The webhook delivers into this object, so it is declared first and outlives the webhook.
  Outbox outbox;
  NoImages images;
  const http::Client client = NewClient();
  const setting::NotificationServicesSettings hosts;
  // The decrypting function returns the fallback for every key, so the settings work without
  // stored secrets.
  const auto webhook = MUST(Factory("webhook")(
      {.Config = {.OrgID = 1,
                  .UID = "uid",
                  .Name = "ops",
                  .Type = "webhook",
                  .Settings = MUST(simplejson::NewJson(R"({"url":"http://peer/"})"))},
       .DecryptFunc = [](const auto&, const auto&, std::string_view fallback) { return std::string(fallback); },
       .Services = hosts,
       .Environment = std::make_shared<const Environment>(Environment{.NotificationService = outbox,
                                                                      .ImageStore = images,
                                                                      .Client = client,
                                                                      .Clock = tasks::Clock::System(),
                                                                      .BuildVersion = "1.2.3",
                                                                      .Template = DefaultTemplates()})}));
  // These values come back in the body as `receiver`, `groupKey` and `groupLabels`.
  const Context group = Context()
                            .With(alertmanager::notify::ReceiverName, "ops")
                            .With(alertmanager::notify::GroupKey, alertmanager::notify::Key("key"))
                            .With(alertmanager::notify::GroupLabels, {{"alertname", "HighLoad"}});
  Timing few;
  Timing many;
  Timing plain;
  const alertmanager::types::AlertSlice fewAlerts = MakeAlerts(Few);
  const alertmanager::types::AlertSlice manyAlerts = MakeAlerts(Many);
  for (int round = 0; round < Rounds; ++round) {
    // The large group has to go before the small one. The outbox keeps only the last body, and the
    // check after the loop expects that of the small group.
    many.Run([&] { MUST(webhook->Notify(group, manyAlerts)); });
    few.Run([&] { MUST(webhook->Notify(group, fewAlerts)); });
    plain.Run([&] { return ByAPlainLoop(fewAlerts); });
  }
  // The ratio means something only if both sides produce the same bytes. On a difference, the
  // first 1,500 characters of each are shown.
  if (const std::string expected = ByAPlainLoop(fewAlerts); outbox.Body != expected) {
    errors::Fail("the webhook sends\n%.1500s\nand not\n%.1500s", outbox.Body, expected);
  }
  // Ten times the alerts may take eleven times as long, which leaves a tenth above linear growth.
  std::printf(
      "1,000 alerts take %.2f ms, a plain loop %.2f ms: %.1f times as long (at most 12)\n"
      "10,000 alerts take %.1f ms: %.1f times as long (at most 11)\n",
      few.Best, plain.Best, few.Best / plain.Best, many.Best, many.Best / few.Best);
}

}  // namespace
}  // namespace lumeris::ngalert::channels

int main() {
  lumeris::os::KeepFreedMemory();  // As the server does.
  lumeris::ngalert::channels::Run();
}
