/*
 * Runs alert managers for tests and turns each webhook call that reaches the peer into a line of
 * text in a queue, from which `NextCall` reads. The fixture acts as the store of organisations
 * itself, so a test can change the list or make the lookup fail and then call `Start` again. Each
 * start makes new metrics and a new registry, while the database, the data folder and the peer
 * stay.
 */
#include "pkg/services/ngalert/notifier/testkit/alertmanagers.h"

#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/services/secrets/secrets.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::ngalert::notifier::testkit {

namespace {

/// With a default configuration that needs no mail server.
setting::Cfg SettingsWith(std::string_view dataPath) {
  setting::Cfg cfg = lumeris::testkit::LoadCfg(text::Concat("[paths]\ndata = ", dataPath));
  cfg.UnifiedAlerting.DefaultConfiguration =
      R"({"alertmanager_config":{"route":{"receiver":"first"},"receivers":[{"name":"first",)"
      R"("zephrin_managed_receiver_configs":[{"type":"webhook","settings":{"url":"http://127.0.0.1:1"}}]}]}})";
  return cfg;
}

}  // namespace

AlertmanagersTest::AlertmanagersTest()
    : Cfg(SettingsWith(Data.Path())),
      peer([this](http::ResponseWriter&, http::Request& request) {
        // Reads at most 1 << 20 bytes, which is 1 MiB.
        const json::Value message = MUST(json::Unmarshal<json::Value>(MUST(io::ReadAll(*request.Body, 1 << 20))));
        std::string call(*message["status"].AsString());
        for (const json::Value& alert : message["alerts"].Items()) {
          call += text::Concat(" ", *alert["labels"]["alertname"].AsString());
        }
        MUST(calls.Send({}, call));
      }),
      silent(MUST(net::Listen({}, net::Network::TCP, "127.0.0.1:0"))) {
  Start();
}

void AlertmanagersTest::Start() {
  // The alert managers hold a reference to the metrics, so they must be gone before these are
  // replaced. On the first start there are none yet, and this does nothing.
  Stop();
  registry = std::make_unique<prom::Registry>();
  metrics = std::make_unique<metrics::MultiOrgAlertmanager>(*registry);
  Alertmanagers = MUST(Registry::New(ServicesOfAlertmanagers()));
  MUST(Alertmanagers->LoadAndSyncAlertmanagersForOrgs(ctx));
}

void AlertmanagersTest::Stop() {
  if (Alertmanagers != nullptr) {
    // The context is cancelled before `Run` gets it, so the call does the work of a shutdown and
    // returns instead of blocking the test.
    const CancelScope ended = ctx.WithCancel();
    ended.Cancel();
    MUST(Alertmanagers->Run(ended));
    Alertmanagers.reset();
  }
}

Services AlertmanagersTest::ServicesOfAlertmanagers() {
  wiring::Graph& graph = console.Services();
  // The fixture inherits `OrgStore` privately, so `*this` converts to it only within the class.
  return {.Cfg = Cfg,
          .Configurations = store,
          .Orgs = *this,
          .Provenances = store,
          .Images = store,
          .KVStore = *graph.KVStore,
          .Secrets = *graph.Secrets,
          .Notifications = *graph.Notifications,
          .Metrics = *metrics,
          .Clock = tasks::Clock::System()};
}

// Nothing accepts connections on `silent`: a client can connect, since the system queues the
// connection, but then waits for an answer in vain.
std::string AlertmanagersTest::Expanded(std::string_view text) const {
  return text::ReplaceAll(text::ReplaceAll(text, "{peer}", peer.URL()), "{silent}",
                          "http://" + silent->Addr().String());
}

Result<> AlertmanagersTest::Apply(std::string_view parts) const {
  definitions::PostableUserConfig config;
  // The placeholders are replaced before parsing, so they may stand anywhere in the JSON. Errors
  // are returned rather than fatal, which lets a test expect a refusal.
  TRY(json::Unmarshal(
      text::Concat(R"({"alertmanager_config":{"route":{"receiver":"ops","group_by":["alertname"],"group_wait":"0s",)"
                   R"("group_interval":"10ms"},)",
                   Expanded(parts), "}}"),
      config));
  return Alertmanagers->ApplyAlertmanagerConfiguration(ctx, 1, config, {});
}

Result<> AlertmanagersTest::Put(alertmanager::types::LabelSet labels, bool fires) const {
  alertmanager::models::PostableAlert alert;
  alert.Alert.Labels = std::move(labels);
  const Time now = tasks::Clock::System().Now();
  // At 12:00, a firing alert runs from 11:00 to 13:00 and a resolved one from 11:00 to 12:00, so
  // its end has been reached when it arrives.
  alert.StartsAt = now - 1h;
  alert.EndsAt = fires ? now + 1h : now;
  return Own().PutAlerts({{alert}});
}

std::string AlertmanagersTest::NextCall() {
  // The test fails if no notification comes within 30 seconds.
  return MUST(calls.Receive(ctx.WithTimeout(30s)));
}

Result<std::vector<int64_t>> AlertmanagersTest::GetOrgs(const Context& /*ctx*/) {
  if (OrgsAreUnknown) {
    return errors::New("no database");
  }
  return Orgs;
}

}  // namespace lumeris::ngalert::notifier::testkit
